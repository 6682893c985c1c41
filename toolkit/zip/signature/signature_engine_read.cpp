// Checks the signatures of an archive that is read. The first headers bring the certificates, and the notice that the
// directory is signed and with which hash, so that the reader can compute it as the headers pass. The record behind the
// directory holds the signature over that hash. Evidence may follow, time-stamps that prove when the archive was
// signed: the signer's certificate only has to be good at that time. Items are checked one by one, when their data are
// extracted. Nothing of this throws because of damage or a false signature: that is a result, and listeners are told.

#include "archive/archive_context.h"
#include "crypto/certificates/x509_certificate.h"
#include "crypto/provider/algorithm_table.h"
#include "foundation/values/byte_order.h"
#include "zip/item/signature_fields.h"
#include "zip/item/zip_archive_item.h"
#include "zip/records/central_extra_data.h"
#include "zip/signature/digest_identifier.h"
#include "zip/signature/signature_engine.h"
#include "zip/signature/signature_records.h"

#include <Brimcore/crypto/base_certificate.h>
#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/zip/signature_results.h>

#include <array>

using namespace ZipSignatureState;

namespace {

// Refused by the table but still listed there means forbidden. A number without a row gives false,
// so missingHashResult can tell a refused hash from one that isn't offered.
bool isForbidden(unsigned int hashAlgorithm)
{
    ZuAlg const* row = nullptr;
    return !zuIsAlgorithmValid(hashAlgorithm, &row) && row;
}

// Why there is no hash of this algorithm.
unsigned int missingHashResult(unsigned int hashAlgorithm)
{
    return isForbidden(hashAlgorithm) ? ZuSignatureResult::hashRefusedInFips : ZuSignatureResult::hashNotOffered;
}

// A missing field gives a null pointer, so callers can test data() and still count a field without
// content as present.
std::span<unsigned char const> findField(ZipCentralExtraData& extraData, unsigned short id)
{
    constexpr int sizeWidth = 4;

    unsigned int size = 0;
    unsigned char const* const data =
        zuGetExtraFieldData(id, size, extraData.getExtraData(), extraData.getExtraSize(), sizeWidth);
    return data ? std::span(data, size) : std::span<unsigned char const>();
}

} // namespace

// The answer depends on what this session offers, and a null session offers nothing.
bool zuIsValidHashAlg(ZuSession* session, unsigned int algorithm)
{
    constexpr unsigned int hashes = 0x8000;

    if (!session)
        return false;
    auto const offered = session->getCryptoAlgIterator(hashes);
    while (ZuPtr<ZuCryptoAlg> const next = offered->next()) {
        if (next->id() == algorithm)
            return true;
    }
    return false;
}

// Hands out the evidence record and nothing else: null for other ids, and as long as no record has
// been made.
void* ZipDS::getInterface(unsigned int id)
{
    return evidenceRecord_ && id == zuInterfaceNumber<ZuZipEvidenceRecord> ? evidenceRecord_->getInterface(id)
                                                                           : nullptr;
}

// A store that can't be read is none, and its field goes all the same. False for a field of another kind.
bool ZipDS::loadStore(std::span<unsigned char const> field, ZuPtr<ZuCertificateStore>& store)
{
    constexpr std::size_t kindSize = 2;
    // For each signature the signer is looked for among them, and so are the issuers of each signer: thousands of them
    // would keep the machine busy for hours. A directory that everybody can read has room for 64 KB.
    constexpr std::size_t mostSigners = 1 << 20;

    // A two-byte little-endian kind comes first; 0, or a field too short for it, returns false and
    // the caller keeps the field. For 01 00 and 500 more bytes, the kind is 1 and the 500 bytes go
    // to the store.
    if (field.size() < kindSize || loadLittleEndian<std::uint16_t>(field.data()) == 0)
        return false;
    field = field.subspan(kindSize);
    // Emptied before the load, so that a field that fails doesn't leave the certificates of an
    // earlier one in use.
    store = {};
    // The address tells which member is filled, as the limit holds for signers and not for
    // recipients. Exactly 1,048,576 bytes still load; one more leaves the store empty.
    if (&store == &signingStore_ && field.size() > mostSigners)
        return true;
    try {
        ZuPtr<ZuCertificateStore> const loaded = zuCreateCertificateStore(session_, 0, nullptr);
        loaded->load(field.data(), field.size(), 0);
        store = loaded;
    } catch (ZuException const&) {
    }
    return true;
}

// An unknown record takes methodKnown back, which reportCentralDS turns into unknownRecord for a
// signed directory. Other failures set damaged, and verifyCentralDS then stops before it looks for
// the signer.
void ZipDS::noteFailure(ZuException const& failure)
{
    if (failure.getStatus() == ZuStatus::unknownSignatureRecord)
        state_ &= ~methodKnown;
    else
        state_ |= damaged;
}

void ZipDS::loadSignatureMethod(std::span<unsigned char const> field, bool mustFill)
try {
    // Set before the field is read, so that an unreadable one still counts as the notice that the
    // directory is signed.
    state_ |= directorySigned;
    CAVMethod method;
    unsigned int const used = method.load(field.data(), field.size(), 0);
    signatureMethod_ = std::move(method);
    // With mustFill, a 40-byte field of which load uses 36 ends here: the method is taken over,
    // but methodKnown and the hash flags stay as they were.
    if (mustFill && used != field.size())
        return;
    state_ |= methodKnown;
    // Taken back first, as an earlier field may have named a hash that the session offers, and
    // this one another that it doesn't.
    state_ &= ~hashAvailable;
    if (zuIsValidHashAlg(session_, signatureMethod_.hashAlgorithm))
        state_ |= hashAvailable;
    if (isForbidden(signatureMethod_.hashAlgorithm))
        state_ |= hashForbidden;
} catch (ZuException const& failure) {
    noteFailure(failure);
}

// The flags gather over the calls, so the result covers the headers read so far and not this item
// alone.
unsigned int ZipDS::parseItem(ZipArchiveItem* item)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (loadStore(item->findExtraField(ZipExtraField::signers), signingStore_)) {
        if (signingStore_)
            state_ |= storeLoaded;
        item->delExtraField(ZipExtraField::signers);
    }
    if (auto const field = item->findExtraField(ZipExtraField::directorySigner); field.data()) {
        loadSignatureMethod(field, false);
        item->delExtraField(ZipExtraField::directorySigner);
    }
    if (item->findExtraField(ZipExtraField::timestamp).data())
        state_ |= hasField0020;
    if (item->hasInfoZIPFields())
        state_ |= hasInfoZipFields;
    // Counts once evidence has been loaded, and empty items are exempt. The flag makes
    // verifyEvidenceRecord answer itemNotSigned even if the time-stamps prove good.
    if (evidenceBytes_.size() != 0 && item->getSize() != 0 &&
        !item->isSignedBy(nullptr, signatureMethod_.hashAlgorithm))
        state_ |= itemUnsigned;
    return state_;
}

// Unlike parseItem, this reads recipients too and wants the method to fill its field. An
// unreadable store of recipients sets no flag, and its field is deleted all the same.
unsigned int ZipDS::parseCentral(ZipCentralExtraData* extraData)
{
    if (!extraData)
        throw ZuException(ZuStatus::invalidArgument);
    if (loadStore(findField(*extraData, ZipExtraField::signers), signingStore_)) {
        if (signingStore_)
            state_ |= storeLoaded;
        extraData->delExtraField(ZipExtraField::signers);
    }
    if (loadStore(findField(*extraData, ZipExtraField::recipients), recipientStore_))
        extraData->delExtraField(ZipExtraField::recipients);
    if (auto const field = findField(*extraData, ZipExtraField::directorySigner); field.data()) {
        loadSignatureMethod(field, true);
        extraData->delExtraField(ZipExtraField::directorySigner);
    }
    return state_;
}

// Reads from where the stream stands. The signature record has to be there, or this throws;
// evidence is optional, and without it evidenceBytes_ stays as verifyCentralDS emptied it.
void ZipDS::readRecords(ZuStream* stream)
{
    using namespace ZipSignatureRecord;

    std::array<unsigned char, signatureHeaderSize> header;
    if (readFully(stream, header.data(), header.size()) != header.size() ||
        loadLittleEndian<std::uint32_t>(header.data()) != signature)
        throw ZuException(ZuSignatureResult::damagedRecord);
    ZuBuffer const record =
        readExactly(stream, loadLittleEndian<std::uint16_t>(&header[4]), ZuSignatureResult::damagedRecord);
    CAVMethod method;
    method.load(record.bytes(), record.size(), 0);
    signatureMethod_ = std::move(method);

    std::array<unsigned char, evidenceHeaderSize> next;
    // Without evidence, up to ten bytes of whatever follows have been consumed, so the stream's
    // position afterwards doesn't mark the end of the records.
    if (readFully(stream, next.data(), next.size()) != next.size() ||
        loadLittleEndian<std::uint32_t>(next.data()) != evidence)
        return;
    // The word counts as part of the evidence.
    auto const length = loadLittleEndian<std::uint32_t>(&next[4]);
    if (length == 0)
        return;
    // The length includes the two-byte word, so 1 and 2 leave no room for evidence and would break
    // the subtraction below. A length of 34 means 32 bytes of evidence.
    if (length <= evidenceWordSize)
        throw ZuException(ZuSignatureResult::damagedRecord);
    evidenceWord_ = loadLittleEndian<std::uint16_t>(&next[8]);
    evidenceBytes_ = readExactly(stream, length - evidenceWordSize, ZuSignatureResult::damagedRecord);
}

// Runs after the headers are parsed, since the signer is looked for in signingStore_. The outcome
// stays in state_, signer_ and evidenceStatus_, where reportCentralDS picks it up.
void ZipDS::verifyCentralDS(ArchiveContext* context, ZuArchiveRootFolder* root, ZuStream* stream, ZuHash* hash,
                            ZuDate* date)
{
    if (!root || !stream)
        throw ZuException(ZuStatus::invalidArgument);
    signer_ = {};
    evidenceWord_ = 1;
    evidenceBytes_.release();
    recordPosition_ = stream->tell();
    recordSegment_ = stream->getSegment();
    try {
        readRecords(stream);
    } catch (ZuException const& failure) {
        noteFailure(failure);
        return;
    }
    // The flag may stem from a header read long before, so it is tested even though readRecords
    // succeeded.
    if (state_ & damaged)
        return;
    signer_ = findSigner(signingStore_, signatureMethod_.signer);
    if (signer_)
        state_ |= signerFound;
    // A time-stamp tells when the signature was made already: the signer's certificate may have expired since.
    ZuDate* signedAt = nullptr;
    // The evidence goes first, because verifySignature judges the certificate at the time taken
    // from it.
    if (evidenceBytes_.size() != 0) {
        evidenceStatus_ = verifyEvidenceRecord(context, date);
        signedAt = &evidenceTime_;
    }
    state_ |= verifySignature(context, root, nullptr, signer_, hash, signatureMethod_, signedAt) &
              (verified | certificateGood);
    // The record may name another hash than the field in front of the directory did.
    if ((state_ & verified) && !(state_ & hashForbidden))
        state_ |= hashAvailable;
    // Without methodKnown, reportCentralDS would call the record unknown although its signature
    // was verified.
    constexpr unsigned int everythingGood = hashAvailable | verified | certificateGood;
    if ((state_ & everythingGood) == everythingGood)
        state_ |= methodKnown;
}

// The time-stamps cover a digest of the signature bytes, not the directory itself, so readRecords
// or signHash must have filled signatureMethod_.data before.
unsigned int ZipDS::verifyEvidenceRecord(ArchiveContext* context, ZuDate* date)
{
    if (!zuIsValidHashAlg(session_, signatureMethod_.hashAlgorithm)) {
        state_ &= ~hashAvailable;
        if (!isForbidden(signatureMethod_.hashAlgorithm))
            return ZuSignatureResult::unknownHash;
        state_ |= hashForbidden;
        return ZuSignatureResult::hashRefusedInFips;
    }
    ZuBuffer const digest =
        digestOf(context ? context->getSession() : session_, signatureMethod_.hashAlgorithm, signatureMethod_.data);
    ZuDate const judgedAt = date ? *date : ZuDate::currentTime();
    evidenceRecord_ = {};
    bool proven = false;
    ZuPtr<ZuCertificate> authority;
    // A failure means not proven. If create succeeds and verify throws, the record stays, so that
    // its time-stamps can still be reported.
    try {
        evidenceRecord_ = ZipEvidenceRecord::create(session_, evidenceBytes_);
        proven = evidenceRecord_->verify(signatureMethod_.hashAlgorithm, digest, judgedAt);
        // The last time-stamp is the newest: of three, index 2. With a count of 0, count - 1 would
        // wrap. The authority is fetched even if nothing is proven, for the expiry check below.
        if (unsigned int const count = evidenceRecord_->getTimestampCount()) {
            ZuPtr<ZuZipTimestamp> const newest = evidenceRecord_->getTimestamp(count - 1);
            authority = newest->getSigner();
            if (proven)
                evidenceTime_ = newest->getTime();
        }
    } catch (ZuException const&) {
    }

    // The later tests outweigh this: an unsigned item comes before an expired authority, and both
    // replace good as well as notProven.
    unsigned int result = proven ? ZuSignatureResult::good : ZuSignatureResult::notProven;
    auto* const certificate = interfaceOf<BaseCertOpenSSL>(static_cast<ZuCertificate*>(authority));
    if (state_ & itemUnsigned)
        result = ZuSignatureResult::itemNotSigned;
    else if (certificate && !certificate->isValidAt(judgedAt))
        result = ZuSignatureResult::authorityExpired;
    if (evidenceRecord_)
        evidenceRecord_->setStatus(result);
    return result;
}

// Returns flags and leaves state_ alone; the caller picks what it keeps. No signer gives 0, and a
// signer without BaseCert gives signerFound by itself.
unsigned int ZipDS::verifySignature(ArchiveContext*, ZuArchiveRootFolder* root, ZipArchiveItem*, ZuCertificate* signer,
                                    ZuHash* hash, CAVMethod const& method, ZuDate* date)
{
    if (!root)
        throw ZuException(ZuStatus::invalidArgument);
    if (!signer)
        return 0;
    unsigned int outcome = signerFound;
    if (!interfaceOf<BaseCert>(signer))
        return outcome;
    try {
        // hashAvailable here means that a comparison was made, so a false signature gives it
        // without verified. With no hash neither is set.
        if (!hash)
            outcome |= state_ & hashForbidden;
        else if (signer->verifyHash(session_, hash, method.data.bytes(), method.data.size(), 0))
            outcome |= hashAvailable | verified;
        else
            outcome |= hashAvailable;
        if (getCertStatus(signer, date) == 0)
            outcome |= certificateGood;
    } catch (ZuException const& failure) {
        // Cancelling has to reach the caller. After other failures the flags gathered so far
        // count: if verifyHash throws, that is signerFound alone.
        if (failure.getStatus() == ZuStatus::cancelled)
            throw;
    }
    return outcome;
}

// The signer goes out through the reference as soon as it is found, so that verifyItemDS can name
// it even if a later step throws.
unsigned int ZipDS::checkItemSignature(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item,
                                       unsigned int index, std::span<unsigned char const> field, ZuHashStream* hashes,
                                       ZuPtr<ZuCertificate>& signer)
{
    CAVMethod record;
    if (record.load(field.data(), field.size(), 0) != field.size())
        return ZuSignatureResult::damagedRecord;
    signer = findSigner(signingStore_, record.signer);
    ZuPtr<ZuHash> const hash = hashes->getHash(record.hashAlgorithm);
    unsigned int outcome = 0;
    if (signer && hash)
        outcome = verifySignature(context, root, item, signer, hash, record, nullptr);
    // The certificate's state plays no part here, as reportStatus tells it separately. A known
    // signer without a computed hash gives outcome 0 and so the reason from missingHashResult; a
    // hash that was compared and differs stays notGenuine.
    unsigned int result = ZuSignatureResult::notGenuine;
    if (outcome & verified)
        result = ZuSignatureResult::good;
    else if (signer && !(outcome & hashAvailable))
        result = missingHashResult(record.hashAlgorithm);

    using namespace ZipSignatureCheck;
    item->setSignatureCheck(index, (outcome & verified ? good : bad) | (outcome & hashAvailable ? hashCompared : 0) |
                                       (!hash && isForbidden(record.hashAlgorithm) ? refusedInFips : 0));
    return result;
}

// An item can carry several signatures, and they are reported one by one: a damaged one doesn't
// stop the next. The signer is made anew in the loop, so a failed field isn't reported under the
// certificate before it.
void ZipDS::verifyItemDS(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item, ZuHashStream* hashes)
{
    if (!root || !item || !hashes)
        throw ZuException(ZuStatus::invalidArgument);
    SignatureFields fields({item->getExtraData(), item->getExtraSize()});
    for (unsigned int index = 0; fields.next(); ++index) {
        ZuPtr<ZuCertificate> signer;
        unsigned int result = 0;
        try {
            result = checkItemSignature(context, root, item, index, fields.getData(), hashes, signer);
        } catch (ZuException const& failure) {
            // The caller's pointers were checked above, so invalidArgument is put down to the
            // field's content.
            result = failure.getStatus() == ZuStatus::invalidArgument ? ZuSignatureResult::damagedRecord
                                                                      : failure.getStatus();
        }
        reportStatus(context, root, item, signer, result);
    }
}

// A verdict for a given time isn't cached, as it holds for that time alone. One for the present is
// kept and given again without a new check.
unsigned int ZipDS::getCertStatus(ZuCertificate* certificate, ZuDate* date)
{
    if (date)
        return certificate->checkEx(0, date, nullptr);
    // Held during the check, so that threads that wait for the same verdict don't all look for it.
    std::lock_guard const lock(mutex_);
    auto const known = certificateStatus_.find(certificate);
    if (known != certificateStatus_.end())
        return known->second;
    // The right side is evaluated first, so a check that throws leaves no entry and the next call
    // asks again.
    return certificateStatus_[certificate] = certificate->checkEx(0, nullptr, nullptr);
}
