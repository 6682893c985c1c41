#include "zip/signature/concurrent_hash.h"
#include "zip/signature/signature_engine.h"
#include "zip/writer/zip_create_archive.h"

#include <Brimcore/zip/signature_results.h>

namespace {

// A copied item may bring signatures along. Where they hold for its data, or are only meant to keep room, nobody has to
// sign twice.
bool isSigned(ZipSignRequest const& request, ZipCreateItemData const& data)
{
    ZuCertificate* const signer = request.anySigner ? nullptr : &*request.signer;
    return data.item->isSignedBy(signer, request.hashAlgorithm) &&
           (data.zeroSignatures || (data.original && data.original->isGenuineBy(signer, request.hashAlgorithm)));
}

} // namespace

bool ZipCreateArchive::signsEverything() const
{
    return archiveOptions_->getAuthMethod() & ZuAuthMethod::signEverything;
}

void ZipCreateArchive::setupHash(ZuStream* stream, ZuItemOptions* options, ZipCreateItemData& data)
{
    data.hashStream = HashStream::create(session_, stream, ZU_HASH_CRC32);
    data.hashStream->setContentType(options->getContentType());
    requestSignatures(*options, data);
}

void ZipCreateArchive::requestSignatures(ZuItemOptions& options, ZipCreateItemData& data)
{
    data.signRequests.clear();
    data.zeroSignatures = options.getAuthMethod() & ZuAuthMethod::blankSignature;
    auto const request = [&](ZuSignatureList& signers, unsigned int index, bool anySigner) {
        unsigned short hashAlgorithm = 0;
        ZuPtr<ZuCertificate> const signer = signers.getSignature(index, &hashAlgorithm, nullptr);
        data.signRequests.push_back({hashAlgorithm, signer, anySigner});
        try {
            data.hashStream->addHash(ConcurrentHash::create(session_, hashAlgorithm));
        } catch (ZuException const&) {
            // That there is no such hash is reported when it is to be signed.
        }
    };
    if (signsEverything() && archiveOptions_->getSignatureCount() != 0) {
        request(*archiveOptions_, 0, true);
    } else if (options.getAuthMethod() & ZuAuthMethod::signItem) {
        for (unsigned int i = 0; i < options.getSignatureCount(); ++i)
            request(options, i, false);
    }
}

void ZipCreateArchive::saveHash(ZipCreateItemData& data)
{
    data.item->setCheckSum(data.hashStream->getCheckSum(ZU_HASH_CRC32));
    data.item->setContentType(data.hashStream->getContentType());
    saveSignatures(data);
}

void ZipCreateArchive::saveSignatures(ZipCreateItemData& data)
{
    if (!data.signRequests.empty() && signHash(data) == 0 && signsEverything())
        throw ZuException(ZuStatus::notSigned);
    data.hashStream = nullptr;
}

unsigned int ZipCreateArchive::signHash(ZipCreateItemData& data)
{
    unsigned int made = 0;
    for (ZipSignRequest const& request : std::exchange(data.signRequests, {})) {
        auto const endsTheItem = [&](unsigned int status) {
            ZuString name;
            request.signer->getText(name, 0);
            return data.context && data.context->notifyProgressResult(this, data.item, ZU_PROGRESS_NOT_SIGNED, name,
                                                                      status) == ZuStatus::cancelled;
        };
        try {
            if (!isSigned(request, data))
                sign(request, data);
            ++made;
        } catch (ZuException const& failure) {
            if (endsTheItem(failure.getStatus()))
                throw;
        } catch (std::exception const&) {
            if (endsTheItem(ZuStatus::foreignException))
                throw ZuException(ZuStatus::cancelled);
        }
    }
    return made;
}

void ZipCreateArchive::sign(ZipSignRequest const& request, ZipCreateItemData& data)
{
    ZuPtr<ZuHash> const hash = data.hashStream->getHash(request.hashAlgorithm);
    if (!hash)
        throw ZuException(ZuSignatureResult::unknownHash);
    CertificateID id;
    request.signer->getCertificateID(id);
    signatureEngine_->addSignatureCert(request.signer, id);
    data.item->appendSignature(session_, request.signer, hash, data.zeroSignatures);
}
