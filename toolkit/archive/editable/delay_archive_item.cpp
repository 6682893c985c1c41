/*
 * Works out the properties of an entry that waits for the save from its record, its options and
 * the data link it reads from. Much turns on whether that link leads to an item of an open
 * archive. The data can then be copied as they are, and setOptions keeps that item's method and
 * encryption unless the options ask for them to be redone. The same source item can supply
 * signatures, which are numbered before those in options_. setFileOptions refines the compression
 * method that setOptions chose, so it has to come second.
 */
#include "archive/editable/delay_archive_item.h"

#include "archive/format_extras.h"
#include "archive/tree/base_archive_item.h"

#include <Brimcore/crypto/certificate.h>
#include <Brimcore/crypto/crypto_provider.h>

namespace {

// getFlags works these out anew on each call, so a value stored for them through setFlags doesn't
// show there.
constexpr unsigned int computedFlags =
    ZuItemFlag::compressed | ZuItemFlag::encrypted | ZuItemFlag::authenticated | ZuItemFlag::text;

// setOptions compares against the whole mask, so keepSignatures or signCopies alone doesn't carry
// earlier signatures into new options.
constexpr unsigned short addsSignatures = ZuItemOption::keepSignatures | ZuItemOption::signCopies;

} // namespace

// The options and the data link count as parts of the entry. Without a data link the answer for
// the link interfaces is null, so callers have to test it.
void* DelayArchiveItem::getInterface(unsigned int id)
{
    switch (id) {
    case zuInterfaceNumber<ZuItemOptions>:
        return options_.getInterface(id);
    case zuInterfaceNumber<ZuDataLink>:
    case zuInterfaceNumber<ZuDataLink2>:
    case zuInterfaceNumber<DataLinkArchive>:
    case zuInterfaceNumber<DataLinkFile>:
    case zuInterfaceNumber<DataLinkMoniker>:
    case zuInterfaceNumber<DataLinkEx>:
        return dataLink_ ? dataLink_->getInterface(id) : nullptr;
    default:
        return partOf<ZuArchiveItem, ZuArchiveItemUpdate, DelayArchiveItem, ZuSignatureList>(this, id);
    }
}

ZuArchiveRootFolder* DelayArchiveItem::getArchive()
{
    return archiveOf(this);
}

wchar_t const* DelayArchiveItem::getCompressMethodName(ZuString& out, unsigned int)
{
    unsigned short level = 0;
    ZU_COMPRESS_METHOD const method = options_.getCompressMethodID(&level, nullptr);
    out = ZuCompressMethod::getName(method);
    // Just the two deflate methods carry a letter for the level: 9 gives X, 2 gives F, 1 gives S
    // and other levels N, so level 6 adds N.
    if (method == ZU_METHOD_DEFLATE || method == ZU_METHOD_DEFLATE64)
        out.append(level == 9 ? L"X" : level == 2 ? L"F" : level == 1 ? L"S" : L"N");
    return out;
}

ZuDate DelayArchiveItem::getDate(ZU_DATE_TYPE type)
{
    ZuDate date;
    return stat_.getDate(date, type);
}

unsigned int DelayArchiveItem::getEncryptMethod(unsigned int* keyBits, unsigned int* flags)
{
    return options_.getEncryptMethod(keyBits, flags);
}

wchar_t const* DelayArchiveItem::getEncryptMethodName(ZuString& out, unsigned int)
{
    unsigned int keyBits = 0;
    ZU_ENCRYPT_METHOD const method = options_.getEncryptMethod(&keyBits, nullptr);
    if (method == ZU_ENCRYPT_NONE)
        out.truncate(0);
    else
        out = method == ZU_ENCRYPT_TRADITIONAL ? L"Traditional" : zuGetCryptoAlgName(method, keyBits);
    return out;
}

unsigned int DelayArchiveItem::getFlags()
{
    unsigned int flags = flags_ & ~computedFlags;
    // A folder leaves here with its stored flags alone, since compression, encryption and the like
    // are asked for files.
    if (flags & ZuItemFlag::folder)
        return flags;
    if (getCompressMethodID() != ZU_METHOD_STORE)
        flags |= ZuItemFlag::compressed;
    if (options_.getEncryptMethod(nullptr, nullptr) != ZU_ENCRYPT_NONE)
        flags |= ZuItemFlag::encrypted;
    if (options_.getAuthMethod() & (ZuAuthMethod::signItem | ZuAuthMethod::foreignSignature))
        flags |= ZuItemFlag::authenticated;
    if (options_.getContentType() == ZU_CONTENT_TEXT)
        flags |= ZuItemFlag::text;
    return flags;
}

bool DelayArchiveItem::getFullName(ZuString& out, ZuArchiveFolder* upTo, bool reset)
{
    // The name is appended without clearing out, so whatever appendParentPath leaves there stands
    // before it.
    bool const toTheTop = appendParentPath(out, parent_, upTo, reset);
    out.append(stat_.getName());
    if (flags_ & ZuItemFlag::folder)
        out.append(L"/");
    return toTheTop;
}

void DelayArchiveItem::getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo)
{
    // The caller's record may still describe another entry; the mask is cleared so that its fields
    // don't pass for fields of this one.
    stat.setUsageMask(0);
    stat.copy(stat_);
    // The path takes the place of the bare name in the caller's record; stat_ keeps its own name.
    if (mode & ZuStatMode::fullName)
        getFullName(stat.getName(), relativeTo, true);
}

unsigned int DelayArchiveItem::getUsageMask()
{
    constexpr unsigned int always =
        ZuStatField::name | ZuStatField::attributes | ZuStatField::size | ZuStatField::comment;

    unsigned int mask = always | ZuItemField::encryptMethod | ZuItemField::compressMethod;
    // What a named item's data are like is known when its archive is opened.
    if (getLinkType() == ZuDataLink::namedItem) {
        // Method and encryption are reported here only when the save is to redo them. With
        // compressCopies alone, compressMethod is in the mask and encryptMethod is not.
        unsigned short const flags = options_.getOptionFlags();
        mask = always | ((flags & ZuItemOption::encryptCopies) ? ZuItemField::encryptMethod : 0) |
               ((flags & ZuItemOption::compressCopies) ? ZuItemField::compressMethod : 0);
    }
    constexpr struct {
        ZU_DATE_TYPE type;
        unsigned int field;
    } dates[] = {{ZU_DATE_ACCESS, ZuStatField::accessDate},
                 {ZU_DATE_MODIFY, ZuStatField::modifyDate},
                 {ZU_DATE_CREATE, ZuStatField::createDate}};
    // A date equal to a default ZuDate counts as unset, and its field stays out of the mask.
    for (auto const& [type, field] : dates) {
        if (getDate(type) != ZuDate())
            mask |= field;
    }
    return mask;
}

// Lets the profile choose the compression method by the file's own record. For a folder, or
// without a profile, the method stays as it was.
void DelayArchiveItem::setFileOptions(ZuItemOptions* options, ZuStat const& fileStat)
{
    if (!fileStat.isFolder()) {
        if (ZuPtr<ZuCompressProfile> const profile = options->getCompressProfile())
            options_.setCompressMethod(profile->getCompressMethod(fileStat));
    }
    // The mask of 0 passed to setFlags clears nothing, so a removeSource set earlier stays even if
    // these options don't ask for it.
    unsigned short const actions = options->getSaveActions();
    if ((actions & ZuSaveAction::removeSource) ||
        ((actions & ZuSaveAction::removeEncryptedSource) && (flags_ & ZuItemFlag::encrypted)))
        setFlags(ZuItemFlag::removeSource, 0);
}

void DelayArchiveItem::setOptions(ZuItemOptions* options)
{
    if (!options)
        throw ZuException(ZuStatus::invalidArgument);
    // The two copy flags are tested apart: with encryptCopies alone, the encryption comes from the
    // new options and the compression method still from the source.
    unsigned short const wanted = options->getOptionFlags();
    ZuArchiveItem* const from = source();
    unsigned int keyBits = 0, encryptFlags = 0;
    // Data that are copied as they are keep their method and encryption.
    if (from && !(wanted & ZuItemOption::encryptCopies)) {
        unsigned int const method = from->getEncryptMethod(&keyBits, &encryptFlags);
        options_.setEncryptMethod(static_cast<ZU_ENCRYPT_METHOD>(method), keyBits, encryptFlags);
    } else {
        ZU_ENCRYPT_METHOD const method = options->getEncryptMethod(&keyBits, &encryptFlags);
        options_.setEncryptMethod(method, keyBits, encryptFlags);
    }
    // Where the method isn't kept from the source, a profile goes before the method that the
    // options name themselves.
    ZuPtr<ZuCompressProfile> const profile = options->getCompressProfile();
    if (from && !(wanted & ZuItemOption::compressCopies))
        options_.setCompressMethod(from->getCompressMethodID(), 0, 0);
    else
        options_.setCompressMethod(profile ? profile->getCompressMethod() : options->getCompressMethod());

    bool const mergesSignatures = (wanted & addsSignatures) == addsSignatures;
    // Reads the signatures that the entry had up to now, so it must run before options_ takes over
    // the new options below. It adds them to the caller's object, not to a copy.
    if (mergesSignatures && (options_.getAuthMethod() & ZuAuthMethod::signItem))
        mergeSignatures(*options);
    options_.setOptionFlags(wanted);
    options_.setSaveActions(options->getSaveActions());
    options_.share(options);
    // Comes after the new options are shared, so that it checks the list the entry ends up with.
    if (mergesSignatures && from)
        dropKeptSignatures(from);
}

// Passes on each certificate with its hash algorithm, but no signature data.
void DelayArchiveItem::mergeSignatures(ZuItemOptions& options)
{
    for (unsigned int i = 0; i < options_.getSignatureCount(); ++i) {
        unsigned short hashAlgorithm = 0;
        ZuPtr<ZuCertificate> const certificate = options_.getSignature(i, &hashAlgorithm, nullptr);
        options.addSignature(certificate, hashAlgorithm, nullptr, 0);
    }
}

// Each signature exists once.
void DelayArchiveItem::dropKeptSignatures(ZuArchiveItem* source)
{
    // A source that isn't a SignedItem can't tell who signed it, and the list stays as it is.
    auto* const signedItem = dynamic_cast<SignedItem*>(source);
    if (!signedItem)
        return;
    // Goes from the end, so that a removal can't shift an index still to be visited: once 1 is
    // removed from 0 to 2, only 0 is left to check.
    for (unsigned int i = options_.getSignatureCount(); i-- > 0;) {
        unsigned short hashAlgorithm = 0;
        ZuPtr<ZuCertificate> const certificate = options_.getSignature(i, &hashAlgorithm, nullptr);
        if (signedItem->isSignedBy(certificate, hashAlgorithm))
            options_.removeSignature(i);
    }
}

// Null unless the options keep signatures and the source is a SignedItem; a missing source fails
// the cast too. The list is the source's own, so a change through it reaches the source item.
ZuSignatureList* DelayArchiveItem::keptSignatures()
{
    bool const keeps = options_.getOptionFlags() & ZuItemOption::keepSignatures;
    return keeps && dynamic_cast<SignedItem*>(source()) ? interfaceOf<ZuSignatureList>(source()) : nullptr;
}

// Worked out on each call, so indexes given out before may shift when the option flags or the data
// link change.
unsigned int DelayArchiveItem::keptCount()
{
    ZuSignatureList* const kept = keptSignatures();
    return kept ? kept->getSignatureCount() : 0;
}

unsigned int DelayArchiveItem::addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm,
                                            unsigned char const* data, unsigned int size)
{
    // The number from options_ is moved past the kept signatures: with 2 kept, a 0 is returned as
    // 2.
    return keptCount() + options_.addSignature(certificate, hashAlgorithm, data, size);
}

ZuPtr<ZuCertificate> DelayArchiveItem::getSignature(unsigned int index, unsigned short* hashAlgorithm,
                                                    unsigned short* kind)
{
    unsigned int const kept = keptCount();
    // With 2 kept, index 1 asks the source, and index 3 asks options_ for its 1. keptSignatures
    // can't be null in the first case, as kept would then be 0.
    return index < kept ? keptSignatures()->getSignature(index, hashAlgorithm, kind)
                        : options_.getSignature(index - kept, hashAlgorithm, kind);
}

// Uses the numbering of getSignature. A kept signature is taken off the source item itself, not
// merely hidden in this entry.
void DelayArchiveItem::removeSignature(unsigned int index)
{
    unsigned int const kept = keptCount();
    if (index < kept)
        keptSignatures()->removeSignature(index);
    else
        options_.removeSignature(index - kept);
}

void DelayArchiveItem::clearSignatureList()
{
    // Kept signatures are cleared on the source item as well; clearing options_ alone would leave
    // them in the count.
    if (ZuSignatureList* const kept = keptSignatures())
        kept->clearSignatureList();
    options_.clearSignatureList();
}
