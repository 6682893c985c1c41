/*
 * Reads, adds, rates and removes the signatures of an entry, which lie in its extra data, one to a
 * field. SignatureFields walks them, and they are named by their order; fields that can't be
 * loaded are counted too, so an index from one method fits the others. Byte 1 of a field holds its
 * check status. Adding a signature hashes the data, signs the hash and appends a record; after
 * adding or removing, resetFlags has to run before the changed flag is set, since it clears that
 * flag.
 */
#include "zip/item/signature_fields.h"
#include "zip/item/zip_archive_item.h"

#include <Brimcore/archive/items/archive_folder.h>
#include <Brimcore/crypto/crypto_provider.h>
#include <Brimcore/zip/zip_extract_archive.h>

namespace {

// This has to match the constant of the same name in item_model.cpp, where the same bit is tested.
constexpr unsigned short foreignSignature = 0x0004;

bool isSigner(CAVMethod const& record, CertificateID const& id)
{
    // Issuer and serial number together identify a certificate, so the record can be compared
    // without looking into a store.
    return record.signer.isEqual(id.getIssuer(), id.getIssuerSize(), id.getSerial(), id.getSerialSize());
}

CertificateID identify(ZuCertificate* certificate)
{
    if (!certificate || !certificate->getInterface(zuInterfaceNumber<BaseCert>))
        throw ZuException(ZuStatus::invalidArgument);
    CertificateID id;
    certificate->getCertificateID(id);
    return id;
}

} // namespace

unsigned int ZipArchiveItem::getAuthMethod()
{
    // resetFlags sets the authenticated flag for a foreign signature too, so such an entry can
    // answer with both bits.
    return ((internalAttributes_ & foreignSignature) ? ZuAuthMethod::foreignSignature : 0) |
           ((flags_ & ZuItemFlag::authenticated) ? ZuAuthMethod::signItem : 0);
}

unsigned int ZipArchiveItem::getSignatureCount()
{
    unsigned int count = 0;
    for (SignatureFields fields(extra()); fields.next();)
        ++count;
    return count;
}

ZuPtr<ZuCertificate> ZipArchiveItem::getSignature(unsigned int index, unsigned short* hashAlgorithm,
                                                  unsigned short* status)
{
    auto* const archive = interfaceOf<ZuZipExtractArchive>(getArchive());
    // Without an extract archive the store is null, but the algorithm and the status can still be
    // read from the field.
    ZuPtr<ZuCertificateStore> const store = archive ? archive->getCertificateStore() : ZuPtr<ZuCertificateStore>();
    return getSignature(store, index, hashAlgorithm, status);
}

ZuPtr<ZuCertificate> ZipArchiveItem::getSignature(ZuCertificateStore* store, unsigned int index,
                                                  unsigned short* hashAlgorithm, unsigned short* status)
{
    SignatureFields fields(extra());
    // The loop takes index + 1 steps, as the first next() leads to field 0. Running out of fields
    // gives an empty result and leaves the outputs untouched.
    for (unsigned int i = 0; i <= index; ++i) {
        if (!fields.next())
            return {};
    }
    CAVMethod record;
    if (!fields.load(record))
        return {};
    if (hashAlgorithm)
        *hashAlgorithm = record.hashAlgorithm;
    if (status) {
        *status = fields.getData()[1];
        // The mark for a changed item is passed on only while this item counts as changed.
        if (!(flags_ & ZipItemFlag::changed))
            *status &= ~ZipSignatureCheck::itemChanged;
        bool const known = zuIsAlgorithmValid(record.hashAlgorithm, false);
        // Marks an algorithm that is valid in general but not in FIPS mode. Outside that mode both
        // calls ask the same, so the bit isn't added.
        if (known && !zuIsAlgorithmValid(record.hashAlgorithm, zuIsFIPS()))
            *status |= ZipSignatureCheck::refusedInFips;
    }
    return findSigner(store, record.signer);
}

void ZipArchiveItem::setSignatureCheck(unsigned int index, unsigned short result)
{
    // These bits outlast a new result; the others are replaced by it. A status of 0xA0 with the
    // result 0x02 becomes 0xA2.
    constexpr unsigned short kept = 0xE0 | ZipSignatureCheck::itemChanged;

    SignatureFields fields(extra());
    for (unsigned int i = 0; i <= index; ++i) {
        if (!fields.next())
            return;
    }
    // The field is a read-only view into extraData_, so its offset there is worked out to reach
    // the same byte for writing.
    unsigned char& status = extraData_.bytes()[fields.getData().data() + 1 - extraData_.bytes()];
    status = (status & kept) | result;
}

unsigned int ZipArchiveItem::addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm,
                                          unsigned char const* data, unsigned int size)
{
    if (!certificate || !data || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int const count = getSignatureCount();
    // A signer who already has a record with this algorithm isn't added twice, whatever that
    // record's status says. This is also why count + 1 holds below: appendSignature finds nothing
    // older to cut.
    if (isSignedBy(certificate, hashAlgorithm))
        return count;
    ZuPtr<ZuHash> const hash = certificate->createHash(hashAlgorithm);
    if (!hash)
        throw ZuException(ZuStatus::cipherFailed);
    hash->calculate(data, size);
    ZuArchiveRootFolder* const archive = getArchive();
    auto* const zip = interfaceOf<ZuZipExtractArchive>(archive);
    if (!zip)
        throw ZuException(ZuStatus::emptyObject);
    zip->addCertificate(certificate);
    appendSignature(archive->getSession(), certificate, hash, false);
    resetFlags();
    flags_ |= ZipItemFlag::changed;
    return count + 1;
}

// An older signature by the same signer gives way, since it didn't hold for the data.
void ZipArchiveItem::appendSignature(ZuSession* session, ZuCertificate* signer, ZuHash* hash, bool blank)
{
    CAVMethod record;
    record.signer = identify(signer);
    record.hashAlgorithm = hash->getAlgorithmID();
    // Signing comes before the older record is cut, so a failure here leaves the existing
    // signatures in place.
    if (!signer->signHash(session, hash, record.data, 0))
        throw ZuException(ZuStatus::cipherFailed);
    // Zeroing after a real signing leaves a blank record of the same length.
    if (blank)
        record.data.zeroMemory();
    ZuBuffer field;
    // The capacity is an upper limit; save tells how many bytes were really used, and just those
    // go into the field.
    unsigned int const capacity = record.sizeMax(0);
    unsigned int const used = record.save(field.allocate(capacity), capacity, 0);
    // Cutting a record shifts the index of those behind it, so the search starts anew each time.
    while (auto const older = findSignature(signer, record.hashAlgorithm, 0))
        cutSignature(*older);
    appendExtraField(ZipExtraField::signature, field.bytes(), used);
}

std::optional<unsigned int> ZipArchiveItem::findSignature(ZuCertificate* certificate, unsigned short hashAlgorithm,
                                                          unsigned short check)
{
    // A null certificate matches any signer, and a check of 0 matches any status.
    CertificateID const wanted = certificate ? identify(certificate) : CertificateID();
    unsigned int index = 0;
    for (SignatureFields fields(extra()); fields.next(); ++index) {
        CAVMethod record;
        if (fields.load(record) && record.hashAlgorithm == hashAlgorithm && (fields.getData()[1] & check) == check &&
            (!certificate || isSigner(record, wanted)))
            return index;
    }
    return {};
}

bool ZipArchiveItem::isSignedBy(ZuCertificate* certificate, unsigned short hashAlgorithm)
{
    return findSignature(certificate, hashAlgorithm, 0).has_value();
}

bool ZipArchiveItem::isGenuineBy(ZuCertificate* certificate, unsigned short hashAlgorithm)
{
    // This relies on the status byte that setSignatureCheck wrote and verifies nothing itself.
    return findSignature(certificate, hashAlgorithm, ZipSignatureCheck::good).has_value();
}

void ZipArchiveItem::cutSignature(unsigned int index)
{
    constexpr unsigned int fieldHeader = 4;

    SignatureFields fields(extra());
    for (unsigned int i = 0; i <= index; ++i) {
        if (!fields.next())
            return;
    }
    // The block begins 4 bytes before its data, with the field's id and size. Take 100 bytes of
    // extra data and a field with 30 bytes of data at 24: the block starts at 20, the 46 bytes
    // from 54 on move there, and the length becomes 66. Copying forwards is right for this
    // overlap, because the target lies before the source.
    unsigned char* const block = extraData_.bytes() + (fields.getData().data() - extraData_.bytes()) - fieldHeader;
    unsigned char const* const behind = fields.getData().data() + fields.getData().size();
    std::copy(behind, static_cast<unsigned char const*>(extraData_.bytes()) + extraLength_, block);
    extraLength_ -= behind - block;
}

void ZipArchiveItem::removeSignature(unsigned int index)
{
    // An index out of range must not mark the item as changed.
    if (index >= getSignatureCount())
        return;
    cutSignature(index);
    resetFlags();
    flags_ |= ZipItemFlag::changed;
}

void ZipArchiveItem::clearSignatureList()
{
    delExtraField(ZipExtraField::signature);
    // The bit for a foreign signature isn't touched here, so an entry that has it still counts as
    // authenticated.
    resetFlags();
    flags_ |= ZipItemFlag::changed;
}

ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> ZipArchiveItem::certificateIterator()
{
    auto* const archive = interfaceOf<ZuZipExtractArchive>(getArchive());
    if (!archive)
        throw ZuException(ZuStatus::emptyObject);
    ZuPtr<ZuCertificateStore> const store = archive->getCertificateStore();
    if (!store)
        return {};
    ZuPtr<ObjectIterator<ZuPtr<ZuCertificate>>> signers;
    for (SignatureFields fields(extra()); fields.next();) {
        CAVMethod record;
        if (!fields.load(record))
            continue;
        // The list is made at the first record that loads. A null result therefore means that
        // there was none, and an empty list that no signer's certificate was found. Skipped
        // records also mean that a position in the list needn't be the index getSignature takes.
        if (!signers)
            signers = makeObject<ObjectIterator<ZuPtr<ZuCertificate>>>();
        if (ZuPtr<ZuCertificate> const signer = findSigner(store, record.signer))
            signers->push_back(signer);
    }
    return signers;
}
