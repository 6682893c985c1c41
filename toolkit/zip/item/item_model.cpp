/*
 * Models one entry of a ZIP archive in memory: its attributes, dates, positions, coding and
 * alternate streams, and the translation between these and a ZuStat record. Part of flags_ is a
 * summary of method_, generalFlags_, internalAttributes_, the extra fields and streams_;
 * resetFlags rebuilds that part after larger changes. Streams hang sorted by name under a main
 * item, which they reach through mainItem_ for their folder and path. getStat and setStat join the
 * header's values with the extra fields, so attributes and date have to be in place before
 * changeExtraStat runs.
 */
#include "zip/item/alt_stream_iterator.h"

#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/crypto/crypto_provider.h>

#include <algorithm>

namespace {

// Both link marks sit in the low half of attributes_; the Unix mode takes the high half.
constexpr unsigned int hardLinkMark = 0x0800;
constexpr unsigned int symbolicLinkMark = 0x0400;
constexpr unsigned int newFolderMode = 040777;
constexpr unsigned short textAttribute = 0x0001;
constexpr unsigned short foreignSignature = 0x0004;

// What the method has to tell its decoder, or only those who look at the archive.
unsigned short methodFlags(ZuCompressMethod const& method)
{
    constexpr unsigned short noEndMark = 1;

    switch (method.getMethodID()) {
    case ZU_METHOD_DEFLATE:
    case ZU_METHOD_DEFLATE64:
    case ZU_METHOD_BZIP2: {
        unsigned short const level = method.getLevel();
        // These are bits of the general flags. Level 9 gives 0x2, which getCompressMethodName
        // shifts right to 1 and shows as X. A level without a code of its own, such as 5, gives 0
        // and shows as N.
        return level == 9 ? 0x2 : level == 2 ? 0x4 : level == 1 ? 0x6 : 0;
    }
    case ZU_METHOD_LZMA:
        // For LZMA the same bit says that an end mark closes the data, so the option to leave the
        // mark out turns the bit off.
        return method.getOptions() & noEndMark ? 0 : 0x2;
    default:
        return 0;
    }
}

} // namespace

// Pending fields are settled first, because that may rewrite the source's extra data, and the copy
// would otherwise take the unsettled ones. The copied flag later makes setOptions keep method and
// encryption unless the options ask for copies to be coded anew.
ZuPtr<ZipArchiveItem> ZipArchiveItem::create(ZipArchiveItem& other)
{
    other.resolvePending();
    ZuPtr<ZipArchiveItem> item = create();
    item->copy(other);
    item->flags_ |= ZipItemFlag::copied;
    item->secondOffset_ = other.secondOffset_;
    item->secondSegment_ = other.secondSegment_;
    item->method_ = other.method_;
    item->checkSum_ = other.checkSum_;
    item->versionMadeBy_ = other.versionMadeBy_;
    item->versionNeeded_ = other.versionNeeded_;
    item->internalAttributes_ = other.internalAttributes_;
    item->headerDate_ = other.headerDate_;
    item->isDateSet_ = other.isDateSet_;
    item->comment_ = other.comment_;
    item->dosPath_ = other.dosPath_;
    item->setExtra(other.extra());
    item->streamKind_ = other.streamKind_;
    item->generalFlags_ = other.generalFlags_;
    // In traditional encryption the flag tells against which field the password is checked.
    if ((other.generalFlags_ & strongFlags) != ZipGeneralFlag::encrypted)
        item->generalFlags_ &= ~ZipGeneralFlag::descriptor;
    return item;
}

// A stream may be held elsewhere and outlive this item, so its pointer back is cleared before it
// would dangle.
ZipArchiveItem::~ZipArchiveItem()
{
    for (ZuPtr<ZipArchiveItem> const& stream : streams_)
        stream->mainItem_ = nullptr;
}

void* ZipArchiveItem::getInterface(unsigned int id)
{
    // The collection interface is denied while there are no streams, so getting it tells a caller
    // that the item has some.
    if (id == zuInterfaceNumber<ZuItemCollection>)
        return streams_.empty() ? nullptr : static_cast<ZuItemCollection*>(this);
    return partOf<ZuArchiveItem, ZuArchiveItemUpdate, BaseArchiveItem, ZipArchiveItem, ZuZipArchiveItem,
                  ZuSignatureList, ZuSHLink>(this, id);
}

// Tools that pack what comes out of a pipe give the entry the pipe's type. What has content is a file.
unsigned int ZipArchiveItem::getAttributes()
{
    constexpr unsigned int typeMask = 0xF000'0000, pipe = 0x1000'0000, regularFile = 0x8000'0000;

    // An entry with this mark gives just its low byte, and nothing is derived or stored for it.
    if (internalAttributes_ & foreignSignature)
        return attributes_ & 0xFF;
    // Without a Unix half, one is derived from the DOS attributes and kept in attributes_, where
    // later calls find it.
    if (attributes_ <= 0xFFFF)
        attributes_ |= zuFileNameConvertAttributes(attributes_, ZU_OS_DOS, ZU_OS_UNIX) << 16;
    // A stored 0x11A40000 with 5 bytes of content comes out as 0x81A40000: the type changes, the
    // permissions stay. attributes_ itself keeps the pipe.
    if ((attributes_ & typeMask) == pipe && size_ != 0)
        return (attributes_ & ~typeMask) | regularFile;
    return attributes_;
}

wchar_t const* ZipArchiveItem::getCompressMethodName(ZuString& out, unsigned int)
{
    ZU_COMPRESS_METHOD const method = getCompressMethodID();
    out = ZuCompressMethod::getName(method);
    if (method == ZU_METHOD_DEFLATE || method == ZU_METHOD_DEFLATE64) {
        wchar_t const letter[] = {L"NXFS"[(generalFlags_ & ZipGeneralFlag::level) >> 1], 0};
        out.append(letter);
    }
    return out;
}

wchar_t const* ZipArchiveItem::getEncryptMethodName(ZuString& out, unsigned int)
{
    unsigned int keyBits = 0;
    unsigned int const method = getEncryptMethod(&keyBits, nullptr);
    if (method == ZU_ENCRYPT_NONE)
        out = L"";
    else
        out = method == ZU_ENCRYPT_TRADITIONAL ? L"Traditional" : zuGetCryptoAlgName(method, keyBits);
    return out;
}

ZuArchiveFolder* ZipArchiveItem::getParentFolder()
{
    // A stream's own parent_ is ignored as long as it has a main item, so the stream follows when
    // that item moves.
    return mainItem_ ? mainItem_->getParentFolder() : parent_;
}

bool ZipArchiveItem::getFullName(ZuString& out, ZuArchiveFolder* upTo, bool reset)
{
    if (!mainItem_)
        return BaseArchiveItem::getFullName(out, upTo, reset);
    // The main name is built in a string of its own, since out may hold text that the finished
    // name is appended to. A folder named "docs/" gives "docs" before the stream's part is added.
    ZuString mainName;
    bool const toTheTop = mainItem_->getFullName(mainName, upTo, true);
    // The streams of a folder stand beside it, too, so the slash at its end goes.
    if (mainItem_->flags_ & ZuItemFlag::folder)
        mainName.truncate(mainName.length() - 1);
    ZuString streamName;
    zuAltStreamMakeName(streamName, mainName, streamKind_, name_);
    if (reset)
        out = streamName;
    else
        out.append(streamName);
    return toTheTop;
}

void ZipArchiveItem::getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo)
{
    // The mask is a request on entry and an answer on return. It is saved first and cut down to
    // the name; the fields set below then show what was really found.
    unsigned short const wanted = stat.getUsageMask();
    stat.setUsageMask(ZuStatField::name);
    if (mode & ZuStatMode::fullName)
        getFullName(stat.getName(), relativeTo, true);
    else
        stat.getName() = getName();
    if (wanted & ZuStatField::attributes)
        stat.setAttributes(getAttributes());
    if (wanted & ZuStatField::size)
        stat.setSize(size_);
    if (wanted & ZuStatField::comment)
        stat.setComment(comment_);
    if (mode & ZuStatMode::dosOnly) {
        stat.setModifyDate(modifyDate_);
        return;
    }
    readExtraStat(wanted, stat);
    if ((wanted & ZuStatField::modifyDate) && !stat.knows(ZuStatField::modifyDate))
        stat.setModifyDate(modifyDate_);
    if (!(mode & ZuStatMode::localTime) || !stat.knows(ZuStatField::modifyDate))
        return;
    // The header holds local time and the extra fields universal time, so the difference is the
    // time zone. With 12:00 in the field and 14:00 in the header it is -2 hours: the modification
    // date becomes 14:00, and a creation date of 10:00 becomes 12:00. Less than an hour is put
    // down to the coarser steps of the DOS date and left alone.
    ZuDateSpan const difference = stat.getModifyDate() - modifyDate_;
    if (difference.getTotalHours() == 0)
        return;
    stat.setModifyDate(stat.getModifyDate() - difference);
    if (stat.knows(ZuStatField::createDate))
        stat.setCreateDate(stat.getCreateDate() - difference);
    if (stat.knows(ZuStatField::accessDate))
        stat.setAccessDate(stat.getAccessDate() - difference);
}

// The order matters. The old link state is read before the attributes are replaced, and
// changeExtraStat comes after attributes and date because the fields it writes draw on attributes_
// and modifyDate_.
void ZipArchiveItem::setStat(ZuStat const& stat, unsigned short mode)
{
    constexpr unsigned int dosAttributes = 0x3F;
    constexpr unsigned short linkFields = ZuStatField::linkCount | ZuStatField::linkName;

    if (stat.knows(ZuStatField::name))
        name_ = stat.getName();
    if (stat.knows(ZuStatField::attributes)) {
        // A record from the disk doesn't tell that another entry has the data.
        bool const staysLink = isLink() == ZU_LINK_HARD && !stat.knows(linkFields);
        unsigned int const attributes = stat.getAttributes() | (staysLink ? hardLinkMark : 0);
        // A folder may tell what it is by its Unix mode alone.
        unsigned int const dosFolder = stat.isFolder() ? ZuAttribute::folder : 0;
        // In DOS mode the six low bits survive: 0x81A40021 becomes 0x21, and the Unix half is
        // dropped.
        setAttributes((mode & ZuStatMode::dosOnly) ? (attributes & dosAttributes) | dosFolder : attributes);
    }
    if (stat.knows(ZuStatField::size))
        size_ = stat.getSize();
    if (stat.knows(ZuStatField::comment))
        comment_ = stat.getComment();
    if (stat.knows(ZuStatField::modifyDate))
        setDate(stat.getModifyDate(), ZU_DATE_MODIFY);
    // An item left without a date gets the present time, by way of setDate, so that it counts as
    // set.
    if (modifyDate_ == ZuDate())
        setDate(ZuDate::currentTime(), ZU_DATE_MODIFY);
    bool const namesTarget = stat.knows(ZuStatField::linkName) && !stat.getLinkName().empty();
    // A link's target is written even in DOS mode, since its place is the extra field.
    if (namesTarget || !(mode & ZuStatMode::dosOnly))
        changeExtraStat(stat);
    // A count of 2 or more stands for a hard link, the same limit that getLinkInfo uses. Folders
    // get neither mark.
    if (namesTarget) {
        if (!stat.isFolder() && stat.getLinkCount() >= 2)
            setAttributes(stat.getAttributes() | hardLinkMark);
        else if (!stat.isFolder())
            setAttributes(stat.getAttributes() | symbolicLinkMark);
    }
    flags_ |= ZipItemFlag::changed;
}

void ZipArchiveItem::setDate(ZuDate const& date, ZU_DATE_TYPE type)
{
    // From here on getRawDosDateTime encodes modifyDate_ instead of repeating the header's value,
    // unless the password check hangs on the old one.
    if (type == ZU_DATE_MODIFY)
        isDateSet_ = true;
    BaseArchiveItem::setDate(date, type);
}

unsigned int ZipArchiveItem::getRawDosDateTime() const
{
    // The header's value goes back unaltered until a date is set. It also stays when the password
    // is checked against it: the encrypted data were made with that value, and with a new one the
    // right password would fail.
    return headerDate_ && (!isDateSet_ || isCheckedByDate()) ? *headerDate_ : modifyDate_.getDosDateTime();
}

unsigned long long ZipArchiveItem::getStreamOffset(unsigned short stream)
{
    // An item has two places in the archive, and this bit chooses the one of its directory entry.
    // setStreamPosition splits them in the same way.
    return (stream & ZuItemPosition::directoryEntry) ? secondOffset_ : streamOffset_;
}

unsigned int ZipArchiveItem::getStreamSegment(unsigned short stream)
{
    return (stream & ZuItemPosition::directoryEntry) ? secondSegment_ : streamSegment_;
}

void ZipArchiveItem::setStreamPosition(unsigned long long offset, unsigned int segment, unsigned short stream)
{
    if (stream & ZuItemPosition::directoryEntry) {
        secondOffset_ = offset;
        secondSegment_ = segment;
    } else {
        streamOffset_ = offset;
        streamSegment_ = segment;
    }
}

unsigned int ZipArchiveItem::getUsageMask()
{
    constexpr unsigned int all = 0x3F007F, withoutSizes = 0x3A005F;
    // Together these values describe an entry met before its descriptor: the sizes are still
    // filled with ones, and there is neither a checksum nor a place in the directory. A single one
    // that differs is enough for the full mask.
    bool const waits = (generalFlags_ & ZipGeneralFlag::descriptor) && compressSize_ == 0xFFFFFFFF &&
                       size_ == 0xFFFFFFFF && checkSum_ == 0 && secondOffset_ == 0 && secondSegment_ == 0;
    return waits ? withoutSizes : all;
}

void ZipArchiveItem::setCompressMethodID(ZU_COMPRESS_METHOD method)
{
    method_ = method;
    // The bit is replaced, not just added, so that going back to plain storing clears it.
    flags_ = (flags_ & ~ZuItemFlag::compressed) | (method != ZU_METHOD_STORE ? ZuItemFlag::compressed : 0);
}

void ZipArchiveItem::setCompressMethod(ZuCompressMethod const& method)
{
    setCompressMethodID(method.getMethodID());
    // The level bits mean something different for each method, so they are rewritten along with
    // it; setCompressMethodID alone leaves the old ones.
    setGeneralFlags(methodFlags(method), ZipGeneralFlag::level);
}

void ZipArchiveItem::setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int, unsigned int)
{
    unsigned short const bits = method == ZU_ENCRYPT_NONE          ? 0
                                : method == ZU_ENCRYPT_TRADITIONAL ? +ZipGeneralFlag::encrypted
                                                                   : +strongFlags;
    // strongFlags is the mask for both kinds, so a change from strong to traditional encryption
    // drops the surplus bits and keeps the shared one.
    setGeneralFlags(bits, strongFlags);
    flags_ = (flags_ & ~ZuItemFlag::encrypted) | (bits != 0 ? ZuItemFlag::encrypted : 0);
}

void ZipArchiveItem::setOptions(ZuItemOptions* options)
{
    if (!options)
        throw ZuException(ZuStatus::invalidArgument);
    // A folder has no data to code, so it takes nothing from the options.
    if (flags_ & ZuItemFlag::folder) {
        method_ = ZU_METHOD_STORE;
        generalFlags_ &= ~strongFlags;
        internalAttributes_ &= ~textAttribute;
        return;
    }
    // New items follow the options in full. A copy follows them only where the option flags say
    // so, and otherwise keeps its coding.
    unsigned short const copyOptions = (flags_ & ZipItemFlag::copied) ? options->getOptionFlags() : 0xFFFF;
    if (copyOptions & ZuItemOption::compressCopies)
        setCompressMethod(options->getCompressMethod());
    if (copyOptions & ZuItemOption::encryptCopies) {
        ZU_ENCRYPT_METHOD const method = options->getEncryptMethod(nullptr, nullptr);
        // Options without a method leave the encryption bits as they are.
        if (method != ZU_ENCRYPT_NONE)
            generalFlags_ |= method == ZU_ENCRYPT_TRADITIONAL ? ZipGeneralFlag::encrypted : strongFlags;
    }
    setGeneralFlags((flags_ & ZipItemFlag::alternateStream) ? ZipGeneralFlag::alternateStream : 0,
                    ZipGeneralFlag::alternateStream);
}

void ZipArchiveItem::dropCoding()
{
    // The two extra fields go together with the flags, as they would describe an encryption that
    // is gone. Version 10 stands for 1.0, which is enough for a stored entry.
    setEncryptMethod(ZU_ENCRYPT_NONE, 0, 0);
    setCompressMethod(ZuCompressMethod(ZU_METHOD_STORE));
    setGeneralFlags(0, ZipGeneralFlag::descriptor);
    delExtraField(ZipExtraField::winZipAes);
    delExtraField(ZipExtraField::strongEncryption);
    setVersion(10);
}

void ZipArchiveItem::setContentType(ZU_CONTENT_TYPE type)
{
    // Content that is still to be detected counts as binary for now. Other types change nothing.
    if (type == ZU_CONTENT_TEXT)
        setFlags(ZuItemFlag::text, 0);
    else if (type == ZU_CONTENT_BINARY || type == ZU_CONTENT_DETECT)
        setFlags(0, ZuItemFlag::text);
}

unsigned int ZipArchiveItem::setFlags(unsigned int bits, unsigned int mask)
{
    BaseArchiveItem::setFlags(bits, mask);
    if (bits & ZuItemFlag::folder) {
        method_ = ZU_METHOD_STORE;
        // Without a Unix half the folder gets full permissions, 0x41FF0000 after the shift. With
        // one, just the folder type is added: 0x01ED0000 becomes 0x41ED0000 and keeps its
        // permissions.
        unsigned int const mode = attributes_ < 0x10000 ? newFolderMode : 0040000;
        attributes_ |= ZuAttribute::folder | mode << 16;
    }
    // When text is in both bits and mask, setting it wins.
    if (bits & ZuItemFlag::text)
        internalAttributes_ |= textAttribute;
    else if (mask & ZuItemFlag::text)
        internalAttributes_ &= ~textAttribute;
    return flags_;
}

void ZipArchiveItem::resetFlags()
{
    // This also clears the changed flag, which can't be derived again, so a caller that altered
    // the item has to set it afterwards, as addSignature does. Flags that aren't listed, such as
    // folder and copied, stay.
    flags_ &= ~(ZuItemFlag::compressed | ZuItemFlag::encrypted | ZuItemFlag::authenticated | ZuItemFlag::text |
                ZipItemFlag::changed | ZipItemFlag::alternateStream | ZuItemFlag::alternateStreams);
    if (method_ != ZU_METHOD_STORE)
        flags_ |= ZuItemFlag::compressed;
    if (isEncrypted())
        flags_ |= ZuItemFlag::encrypted;
    if ((internalAttributes_ & foreignSignature) || findExtraField(ZipExtraField::signature).data())
        flags_ |= ZuItemFlag::authenticated;
    if (internalAttributes_ & textAttribute)
        flags_ |= ZuItemFlag::text;
    if (streamKind_ != 0)
        flags_ |= ZipItemFlag::alternateStream;
    if (streamKind_ == 0 && !streams_.empty())
        flags_ |= ZuItemFlag::alternateStreams;
}

unsigned int ZipArchiveItem::isLink()
{
    constexpr unsigned int typeMask = 0170000, symbolicLink = 0120000;

    if (attributes_ <= 0xFFFF)
        return ZU_LINK_NONE;
    // The hard link mark is tested first and wins over the Unix type.
    unsigned int const kind = (attributes_ & hardLinkMark)                     ? ZU_LINK_HARD
                              : (attributes_ >> 16 & typeMask) == symbolicLink ? ZU_LINK_SYMBOLIC
                                                                               : ZU_LINK_NONE;
    if (kind == ZU_LINK_NONE)
        return ZU_LINK_NONE;
    // A mark without a target makes no link. The fixed part of the Unix field takes 12 bytes, so
    // from 13 on something follows it. An Info-ZIP field counts too, since the target may still
    // wait to be fetched from the entry's data.
    bool const hasTarget =
        findExtraField(ZipExtraField::infoZipUnix1).data() || findExtraField(ZipExtraField::infoZipUnix2).data() ||
        findExtraField(ZipExtraField::infoZipUnix3).data() || findExtraField(ZipExtraField::unixData).size() > 12;
    return hasTarget ? kind : +ZU_LINK_NONE;
}

unsigned int ZipArchiveItem::getLinkInfo(ZuString& target)
{
    ZuStat stat(nullptr, 0);
    getExtraUnix(ZuStatField::linkCount | ZuStatField::linkName, stat);
    target = stat.getLinkName();
    if (target.empty())
        return ZU_LINK_NONE;
    // The count isn't stored anywhere: getExtraUnix makes it 2 for an item with the hard link mark
    // and 1 for another target.
    return stat.getLinkCount() >= 2 ? ZU_LINK_HARD : ZU_LINK_SYMBOLIC;
}

ZuArchiveItem* ZipArchiveItem::getLinkedItem(unsigned int allowContaining)
{
    ZuArchiveItem* const target = findLinkedItem(this);
    return allowContaining || !isParent(this, target) ? target : nullptr;
}

// An archive may have a million streams on one file.
std::vector<ZuPtr<ZipArchiveItem>>::iterator ZipArchiveItem::findStream(wchar_t const* name)
{
    // This binary search needs streams_ sorted by the same comparison. It gives the first name
    // that isn't less than the wanted one, possibly a different name or the end, so callers have
    // to compare again.
    return std::ranges::lower_bound(
        streams_, name, [](wchar_t const* a, wchar_t const* b) { return ZuString::compare(a, b) < 0; },
        [](ZuPtr<ZipArchiveItem> const& stream) { return stream->getStreamName(); });
}

unsigned int ZipArchiveItem::addAltStream(ZipArchiveItem* stream, unsigned int kind)
{
    // A stream can't have streams of its own. Both checks come before the insertion, so a refusal
    // leaves the list as it was.
    if (!stream || (flags_ & ZipItemFlag::alternateStream))
        throw ZuException(ZuStatus::invalidArgument);
    auto const place = findStream(stream->name_);
    if (place != streams_.end() && (*place)->name_ == stream->name_)
        throw ZuException(ZuStatus::invalidArgument);
    // Inserting at the place found keeps the order that findStream needs. The flags are rebuilt
    // after the insertion here, and after the kind is set for the stream, because resetFlags reads
    // both.
    streams_.insert(place, stream);
    stream->mainItem_ = this;
    resetFlags();
    stream->streamKind_ = kind;
    stream->resetFlags();
    return 1;
}

void ZipArchiveItem::removeAltStream(ZipArchiveItem* stream)
{
    auto const place = std::ranges::find_if(streams_, [&](auto const& other) { return other == stream; });
    if (place == streams_.end())
        return;
    // The pointer back is cleared before the erasure, which may release the last reference to the
    // stream.
    stream->mainItem_ = nullptr;
    streams_.erase(place);
    resetFlags();
}

ZipArchiveItem* ZipArchiveItem::getAltStream(std::size_t index) const
{
    return index < streams_.size() ? static_cast<ZipArchiveItem*>(streams_[index]) : nullptr;
}

ZuPtr<ZuIterator> ZipArchiveItem::itemIterator(unsigned int flags, bool, ZU_ITEM_SORT, unsigned int)
{
    // Streams count as files, so a request without that flag finds nothing. The other arguments
    // have no effect.
    if (!(flags & ZuItemFlag::file))
        return {};
    return makeObject<ZipAltStreamIterator>(this);
}

unsigned int ZipArchiveItem::itemCount(unsigned int flags, bool)
{
    return (flags & ZuItemFlag::file) ? streams_.size() : 0;
}

ZuArchiveItem* ZipArchiveItem::getItem(unsigned int index, unsigned int flags)
{
    return (flags & ZuItemFlag::file) ? getAltStream(index) : nullptr;
}

ZuArchiveItem* ZipArchiveItem::findItem(wchar_t const* name, unsigned int flags)
{
    if (!(flags & ZuItemFlag::file))
        return nullptr;
    auto const stream = findStream(name);
    // With streams "a" and "c", a search for "b" lands on "c", and this comparison turns it away.
    return stream == streams_.end() || (*stream)->name_ != name ? nullptr : static_cast<ZipArchiveItem*>(*stream);
}
