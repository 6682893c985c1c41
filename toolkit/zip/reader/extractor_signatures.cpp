/*
 * Answers questions about the archive's signatures, certificates and evidence records, and starts
 * the check of the directory's signature. The work itself lies with the signature engine, whose
 * state bits are turned into the values of the public interface. Where there is an inner archive,
 * many calls go to it instead, while evidence records of both are joined in one numbering. The
 * state is read through one method, so that a change of the archive clears it for the callers that
 * depend on it.
 */
#include "zip/reader/zip_extract_archive.h"

#include "foundation/streams/hash_stream.h"
#include "zip/item/signature_fields.h"

#include <Brimcore/crypto/base_certificate.h>

void ZipExtractArchive::setChangeCheck(std::function<bool()> isChanged)
{
    // The inner archive gets its copy first, because the move below empties the parameter.
    if (innerArchive_)
        innerArchive_->setChangeCheck(isChanged);
    isChanged_ = std::move(isChanged);
}

unsigned int ZipExtractArchive::getSignatureState() const
{
    // A changed archive yields 0, so no bit for a signed or verified directory survives. The check
    // runs again at each call; without one, the engine's state counts as it is.
    return isChanged_ && isChanged_() ? 0 : signatureEngine_->getState();
}

unsigned short ZipExtractArchive::getAuthMethod()
{
    if (innerArchive_)
        return innerArchive_->getAuthMethod();
    return (getSignatureState() & ZipSignatureState::directorySigned) ? ZuAuthMethod::signDirectory : 0;
}

unsigned char ZipExtractArchive::getZuDSInfo(ZuCertificate** signer)
{
    if (innerArchive_)
        return innerArchive_->getZuDSInfo(signer);
    unsigned int const state = getSignatureState();
    // With a state of 0 the caller gets a null signer, even if the engine still knows one.
    if (signer)
        *signer = state ? signatureEngine_->getSigner() : nullptr;
    return (state & ZipSignatureState::verified) != 0;
}

void ZipExtractArchive::reportZuDSStatus(ZuArchiveContext* context)
{
    ArchiveContext* const own = ownContext(context);
    // The engine is tested before the state is asked for, since getSignatureState goes through
    // that pointer.
    if (!own || !signatureEngine_ || !(getSignatureState() & ZipSignatureState::directorySigned))
        return;
    if (innerArchive_)
        innerArchive_->reportZuDSStatus(context);
    signatureEngine_->reportCentralDS(own, this);
}

ZuPtr<ZuCertificateStore> ZipExtractArchive::getCertificateStore()
{
    return innerArchive_ ? innerArchive_->getCertificateStore() : signatureEngine_->getSigningStore();
}

void ZipExtractArchive::addCertificate(ZuCertificate* certificate)
{
    if (innerArchive_)
        return innerArchive_->addCertificate(certificate);
    // Only certificates that offer BaseCert reach the engine; others end in an exception.
    if (!interfaceOf<BaseCert>(certificate))
        throw ZuException(ZuStatus::invalidArgument);
    signatureEngine_->addCertificate(certificate);
}

ZuPtr<ZuCertificateStore> ZipExtractArchive::getRecipientList()
{
    return innerArchive_ ? innerArchive_->getRecipientList() : signatureEngine_->getRecipientStore();
}

unsigned int ZipExtractArchive::addSignature(ZuCertificate*, unsigned short, unsigned char const*, unsigned int)
{
    constexpr unsigned int readOnly = 3;

    // The refusal is a return value, not an exception, and the arguments aren't looked at.
    return readOnly;
}

unsigned int ZipExtractArchive::getSignatureCount()
{
    // The comparison gives 0 or 1: this interface shows one directory signature at most.
    return signatureEngine_->getSignatureMethod().hashAlgorithm != ZU_HASH_NONE;
}

ZuPtr<ZuCertificate> ZipExtractArchive::getSignature(unsigned int index, unsigned short* hashAlgorithm,
                                                     unsigned short* status)
{
    constexpr unsigned short incomplete = 0x40;

    if (innerArchive_)
        return innerArchive_->getSignature(index, hashAlgorithm, status);
    unsigned int const state = getSignatureState();
    if (hashAlgorithm)
        *hashAlgorithm = signatureEngine_->getSignatureMethod().hashAlgorithm;
    if (status) {
        using namespace ZipSignatureCheck;
        *status = ((state & ZipSignatureState::verified) ? good : bad) |
                  ((state & ZipSignatureState::hashAvailable) ? hashCompared : 0) |
                  ((state & ZipSignatureState::hashForbidden) ? refusedInFips : 0) |
                  ((state & ZipSignatureState::methodKnown) ? 0 : incomplete);
    }
    return signatureEngine_->getSigner();
}

unsigned int ZipExtractArchive::getEvidenceRecordCount()
{
    unsigned int const inner = innerArchive_ ? innerArchive_->getEvidenceRecordCount() : 0;
    // The engine counts as one more record when it offers the evidence interface itself.
    return inner + (interfaceOf<ZuZipEvidenceRecord>(&*signatureEngine_) != nullptr);
}

// The records of an archive inside this one come first.
ZuPtr<ZuZipEvidenceRecord> ZipExtractArchive::getEvidenceRecord(unsigned int index)
{
    unsigned int const inner = innerArchive_ ? innerArchive_->getEvidenceRecordCount() : 0;
    if (index < inner)
        return innerArchive_->getEvidenceRecord(index);
    // With two inner records, indexes 0 and 1 went to the inner archive, 2 asks the engine, and 3
    // gives null.
    return index == inner ? interfaceOf<ZuZipEvidenceRecord>(&*signatureEngine_) : nullptr;
}

// The first header of a directory that everybody can read announces the signature, and is signed itself.
void ZipExtractArchive::hashHeadersFrom(std::span<unsigned char const> first, HashStream& headers)
{
    unsigned short const algorithm = signatureEngine_->getSignatureMethod().hashAlgorithm;
    // The header's bytes are fed straight into the new hash. With an algorithm that isn't valid,
    // no hash is created here.
    if (zuIsValidHashAlg(session_, algorithm))
        headers.createHash(algorithm)->calculate(first.data(), first.size());
}

void ZipExtractArchive::verifyDirectory(ArchiveContext* context, HashStream& headers, ZuStream* plain, ZuDate* date)
{
    ZipDirectoryCoding const& coding = end_.getCoding();
    // A directory that isn't coded is checked with the signature's own algorithm and the plain
    // stream; a coded one with the algorithm named by its coding and the raw archive stream.
    if (!coding.isCoded()) {
        unsigned short const algorithm = signatureEngine_->getSignatureMethod().hashAlgorithm;
        signatureEngine_->verifyCentralDS(context, this, plain, headers.getHash(algorithm), date);
        return;
    }
    // The decoder may have stopped before the end of its input, or read beyond it.
    seekDirectory();
    // Reading exactly the coded size to nowhere leaves the stream right behind the coded
    // directory, where the check reads on.
    zuStreamCopyTo(archiveStream_, nullptr, coding.compressSize);
    signatureEngine_->verifyCentralDS(context, this, archiveStream_, headers.getHash(coding.hashAlgorithm), date);
}
