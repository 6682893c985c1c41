/*
 * Signs the central directory of an archive that is written, and gathers the certificates that
 * readers will need. signCentralInit has to come first: it picks the signer and produces the
 * notice for the headers, while the directory's hash is still open. signCentral then signs the
 * finished hash, may fetch a time-stamp over the signature, and writes both records in one go.
 * Signer, method and evidence are handed on in members, which renewTimestamp uses again later. The
 * list of signing certificates is guarded by a mutex and kept so that their private keys can be
 * cleared at the end.
 */
#include "archive/archive_context.h"
#include "foundation/values/record_fields.h"
#include "zip/fetch/connection.h"
#include "zip/item/signature_fields.h"
#include "zip/signature/digest_identifier.h"
#include "zip/signature/signature_engine.h"
#include "zip/signature/signature_records.h"

#include <Brimcore/crypto/base_certificate.h>
#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/zip/signature_results.h>

#include <algorithm>
#include <string>

using namespace ZipSignatureState;

namespace {

// An authority usually answers within a second.
constexpr std::chrono::seconds timeLimit(120);

// The address as it may be shown.
std::wstring withoutPassword(std::wstring_view url)
{
    constexpr std::wstring_view schemeEnd = L"://";

    // The search starts behind the scheme, or its colon would be taken for the one in front of the
    // password.
    std::size_t const scheme = url.find(schemeEnd);
    std::size_t const start = scheme == url.npos ? 0 : scheme + schemeEnd.size();
    std::size_t const at = url.find(L'@', start);
    std::size_t const colon = url.find(L':', start);
    std::wstring shown(url);
    // A colon behind the @ belongs to a port. If there is no colon, npos is the largest value and
    // fails the comparison too, so an address without a password stays whole.
    if (at != url.npos && colon < at)
        shown.replace(colon, at - colon, L":****");
    return shown;
}

CertificateID idOf(ZuCertificate& certificate)
{
    CertificateID id;
    certificate.getCertificateID(id);
    return id;
}

// False when the store has it already.
bool addMissing(ZuCertificateStore& store, ZuCertificate* certificate)
{
    constexpr unsigned int addUnseen = 6;

    // Compared by ID and not by object. The false also ends the walk in storeWithIssuers.
    if (findSigner(&store, idOf(*certificate)))
        return false;
    store.add(certificate, addUnseen, nullptr);
    return true;
}

// The store is made at first use, so a member stays null until something is to be added.
ZuCertificateStore& storeIn(ZuPtr<ZuCertificateStore>& place, ZuSession* session)
{
    if (!place)
        place = zuCreateCertificateStore(session, ZuStoreType::memory, nullptr);
    return *place;
}

} // namespace

// Takes the first signature of the options, and its hash goes straight into signatureMethod_.
// Without one signer_ keeps its value, which is why signCentralInit empties it before.
void ZipDS::takeSigner(ZuArchiveOptions& options)
{
    if (options.getSignatureCount() != 0)
        signer_ = options.getSignature(0, &signatureMethod_.hashAlgorithm, nullptr);
}

void ZipDS::signInit(ZuArchiveContext*, ZuArchiveOptions* options)
{
    if (!options)
        throw ZuException(ZuStatus::invalidArgument);
    authMethod_ = options->getAuthMethod();
    takeSigner(*options);
}

// True if the certificate is new to the list, which is kept apart from the store: one whose ID the
// store knows already still joins the list. The id has to be that of the certificate.
bool ZipDS::addSignatureCert(ZuCertificate* certificate, CertificateID& id)
{
    std::lock_guard const lock(mutex_);
    if (std::find(signatureCertificates_.begin(), signatureCertificates_.end(), certificate) !=
        signatureCertificates_.end())
        return false;
    try {
        signatureCertificates_.emplace_back(certificate);
    } catch (std::bad_alloc const&) {
        throw ZuException(ZuStatus::outOfMemory);
    }
    if (!findSigner(signingStore_, id))
        storeWithIssuers(certificate);
    return true;
}

void ZipDS::addCertificate(ZuCertificate* certificate)
{
    std::lock_guard const lock(mutex_);
    storeWithIssuers(certificate);
}

// Takes no lock itself: both callers hold mutex_ already.
void ZipDS::storeWithIssuers(ZuCertificate* certificate)
{
    ZuCertificateStore& store = storeIn(signingStore_, session_);
    // Authorities may have certified each other.
    for (ZuPtr<ZuCertificate> next = certificate; next && addMissing(store, next);)
        next = next->getIssuer();
}

unsigned int ZipDS::signCentralInit(ArchiveContext*, ZuArchiveRootFolder* root, ZuArchiveOptions* options,
                                    ZuBuffer& record)
{
    if (!root || !options)
        throw ZuException(ZuStatus::invalidArgument);
    record.release();
    signer_ = {};
    evidenceBytes_.release();
    authMethod_ = options->getAuthMethod();
    if (auto* const further = interfaceOf<ZuArchiveOptions2>(options))
        timestampUrl_ = further->getTimestampURL();
    // signer_ was emptied above, so after this return signCentral finds no signer and writes
    // nothing.
    if (!(authMethod_ & (ZuAuthMethod::signDirectory | ZuAuthMethod::signEverything)))
        return 0;
    takeSigner(*options);
    if (!interfaceOf<BaseCert>(static_cast<ZuCertificate*>(signer_)))
        return 0;

    // A new method, so that no signature of an earlier archive is carried along. The hash is
    // copied out of the old one, where takeSigner has just put it, before the move replaces it.
    CAVMethod method;
    method.hashAlgorithm = signatureMethod_.hashAlgorithm;
    method.signer = idOf(*signer_);
    addSignatureCert(signer_, method.signer);
    signatureMethod_ = std::move(method);
    unsigned int const size = signatureMethod_.sizeMax(0);
    signatureMethod_.save(record.allocate(size), size, 0);
    state_ |= directorySigned | methodKnown | hashAvailable;
    return size;
}

// Ids other than the two stores are passed over without an error. Issuers aren't followed here:
// what the given store holds is what gets copied.
void ZipDS::addStore(unsigned short id, ZuCertificateStore* store)
{
    if (!store)
        throw ZuException(ZuStatus::invalidArgument);
    if (id != ZipExtraField::signers && id != ZipExtraField::recipients)
        return;
    ZuCertificateStore& target = storeIn(id == ZipExtraField::signers ? signingStore_ : recipientStore_, session_);
    // A store added to itself would be changed while it is iterated.
    if (&target == store)
        return;
    auto const certificates = store->getIterator(0);
    while (ZuPtr<ZuCertificate> const certificate = certificates->next())
        addMissing(target, certificate);
}

// Works on members and writes nothing to the stream, so signCentral can still give up the
// signature if this throws.
void ZipDS::signHash(ArchiveContext* context, ZuArchiveRootFolder* root, ZuHashStream* hashes)
{
    if (!interfaceOf<BaseCert>(static_cast<ZuCertificate*>(signer_)))
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<ZuHash> const hash = hashes->getHash(signatureMethod_.hashAlgorithm);
    if (!signer_->signHash(session_, hash, signatureMethod_.data, 0))
        throw ZuException(ZuStatus::cipherFailed);
    // Zeroing keeps the size, so the record has the same length as with a real signature. verified
    // isn't set for it.
    if (authMethod_ & ZuAuthMethod::blankSignature)
        signatureMethod_.data.zeroMemory();
    else
        state_ |= verified;
    // Comes after the signature, because the time-stamp covers its bytes. If the request yields no
    // proof, the signature is still written, without evidence.
    if ((authMethod_ & ZuAuthMethod::signEverything) && !timestampUrl_.empty() &&
        requestTimeStamp(context, root, signatureMethod_, timestampUrl_, false) == 0)
        evidenceStatus_ = verifyEvidenceRecord(context, nullptr);
    // A certificate that isn't good doesn't stop the signing; it merely leaves the flag unset.
    if (signer_->check(0, nullptr) == 0)
        state_ |= certificateGood;
}

// Returns the number of bytes written, and 0 when the archive goes on without a signature.
unsigned int ZipDS::signCentral(ArchiveContext* context, ZuArchiveRootFolder* root, ZuHashStream* hashes,
                                ZuStream* stream)
{
    if (!hashes || !stream)
        throw ZuException(ZuStatus::invalidArgument);
    if (!signer_)
        return 0;
    ZuString name;
    signer_->getText(name, 0);
    // Passes on the listener's answer, since cancelling is possible at the end as well. Without a
    // context the 0 counts as going on.
    auto const end = [&](unsigned int result) {
        return context ? context->notifyProgressEnd(root, nullptr, ZU_PROGRESS_SIGN_DIRECTORY, name, result) : 0;
    };
    try {
        if (context)
            throwIfCancelled(context->notifyProgressBegin(root, nullptr, ZU_PROGRESS_SIGN_DIRECTORY, name, 0));
        signHash(context, root, hashes);
    } catch (ZuException const& failure) {
        // Whoever cancels wants no archive, and not one without the signature that it announces.
        if (end(failure.getStatus()) == ZuStatus::cancelled || failure.getStatus() == ZuStatus::cancelled)
            throw;
        return 0;
    } catch (std::exception const&) {
        throwIfCancelled(end(ZuStatus::foreignException));
        return 0;
    }
    // From here on a failure would leave half a record in front of the end records.
    try {
        unsigned int const written = saveCentralDS(context, stream);
        end(0);
        return written;
    } catch (ZuException const& failure) {
        end(failure.getStatus());
        throw;
    }
}

// Without renew, this gets new evidence for the signature in method; with renew, it extends the
// record at hand. The result is good or notProven, while cancelling and wrong use throw.
unsigned int ZipDS::requestTimeStamp(ArchiveContext* context, ZuArchiveRootFolder* root, CAVMethod& method,
                                     wchar_t const* url, bool renew)
{
    if (method.data.size() == 0 || !url)
        throw ZuException(ZuStatus::invalidArgument);
    if (renew && !evidenceRecord_)
        throw ZuException(ZuStatus::wrongState);
    std::wstring const shown = withoutPassword(url);
    if (context)
        throwIfCancelled(context->notifyProgressBegin(root, nullptr, ZU_PROGRESS_REQUEST_TIMESTAMP, shown.c_str(), 0));

    // No exception may pass through the fetch client.
    std::exception_ptr ended;
    // An exception from the listener is parked in ended, and false tells the client to stop. It is
    // thrown again below, once the client has returned and the end has been told.
    auto const goesOn = [&] {
        try {
            if (context)
                throwIfCancelled(
                    context->notifyProgress(root, nullptr, ZU_PROGRESS_REQUEST_TIMESTAMP, shown.c_str(), 0, 0));
        } catch (...) {
            ended = std::current_exception();
        }
        return !ended;
    };
    // The deadline is a fixed point, 120 seconds from here, and not a limit that starts anew with
    // a further step.
    FetchLimit const limit{std::chrono::steady_clock::now() + timeLimit, goesOn};
    unsigned int result = ZuSignatureResult::good;
    // New evidence replaces the old even if the request fails, as the old one belongs to another
    // signature.
    if (!renew) {
        evidenceRecord_ = {};
        evidenceBytes_.release();
    }
    try {
        // The renewal works on a copy: should it fail, the old proof still counts.
        ZuPtr<ZipEvidenceRecord> record;
        if (renew) {
            record = ZipEvidenceRecord::create(session_, evidenceRecord_->encode());
            record->update(method.hashAlgorithm, url, nullptr, limit);
        } else {
            ZuBuffer const digest =
                digestOf(context ? context->getSession() : session_, method.hashAlgorithm, method.data);
            record = ZipEvidenceRecord::create(session_, method.hashAlgorithm, digest, url, nullptr, limit);
        }
        // The last time-stamp is the one just fetched. The throw ends in the handler below as
        // notProven, before the members are touched.
        if (record->getTimestamp(record->getTimestampCount() - 1)->getStatus() != ZuTimestampStatus::verified)
            throw ZuException(ZuSignatureResult::badTimestamp);
        // The bytes go first: should encode throw, the record held so far stays in place too.
        evidenceBytes_ = record->encode();
        evidenceRecord_ = record;
    } catch (ZuException const&) {
        result = ZuSignatureResult::notProven;
    }
    if (context)
        throwIfCancelled(
            context->notifyProgressEnd(root, nullptr, ZU_PROGRESS_REQUEST_TIMESTAMP, shown.c_str(), result));
    if (ended)
        std::rethrow_exception(ended);
    return result;
}

unsigned int ZipDS::saveCentralDS(ArchiveContext*, ZuStream* stream)
{
    using namespace ZipSignatureRecord;

    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int const size = signatureMethod_.sizeMax(0);
    // The length field has 16 bits, so a size of 65536 would be written as 0.
    if (size > UINT16_MAX)
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer method;
    signatureMethod_.save(method.allocate(size), size, 0);
    // With 32 bytes of evidence this is 42: four for the signature, four for the length, two for
    // the word, then the evidence. A method of 100 bytes then gives 6 + 100 + 42 = 148 in all.
    unsigned int const evidenceSize = evidenceBytes_.size() ? evidenceHeaderSize + evidenceBytes_.size() : 0;
    ZuBuffer records;
    FieldWriter writer(records.allocate(signatureHeaderSize + size + evidenceSize));
    writer.put(signature);
    writer.put<std::uint16_t>(size);
    writer.put(method.span());
    if (evidenceSize != 0) {
        writer.put(evidence);
        // Counts the word but not the eight bytes in front of it, so 32 bytes of evidence give 34.
        // readRecords takes the two off again.
        writer.put<std::uint32_t>(evidenceBytes_.size() + evidenceWordSize);
        writer.put(evidenceWord_);
        writer.put(evidenceBytes_.span());
    }
    recordPosition_ = stream->tell();
    recordSegment_ = stream->getSegment();
    if (stream->write(records.bytes(), records.size()) != records.size())
        throw ZuException(ZuStatus::shortWrite);
    return records.size();
}

// Needs a signature and an evidence record from an earlier step, or requestTimeStamp throws. The
// renewed evidence is held in memory until saveCentralDS writes it.
unsigned int ZipDS::renewTimestamp(ArchiveContext* context, ZuArchiveRootFolder* root, ZuArchiveOptions* options)
{
    auto* const further = interfaceOf<ZuArchiveOptions2>(options);
    wchar_t const* const url = further ? further->getTimestampURL() : nullptr;
    if (!url || !*url)
        return ZuSignatureResult::notProven;
    authMethod_ |= ZuAuthMethod::signEverything;
    unsigned int const result = requestTimeStamp(context, root, signatureMethod_, url, true);
    if (result != ZuSignatureResult::good)
        return result;
    return evidenceStatus_ = verifyEvidenceRecord(context, nullptr);
}

// The keys are cleared before the list is emptied, as the list is what leads to them here.
// Certificates that came through addCertificate or addStore alone aren't in it and stay untouched.
void ZipDS::clearSignatureCertCache()
{
    std::lock_guard const lock(mutex_);
    for (ZuCertificate* const certificate : signatureCertificates_) {
        if (interfaceOf<BaseCert>(certificate))
            certificate->clearPrivateKey();
    }
    signatureCertificates_.clear();
}
