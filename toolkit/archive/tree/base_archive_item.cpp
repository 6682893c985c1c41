/*
 * Keeps the values that the setters put into an item's fields and answers the item interface from
 * them, as stored and unencrypted data unless a class overrides that. The free functions need the
 * item interface alone: they climb from parent to parent, to find the archive or to put a path
 * together. getFullName and appendParentPath call each other on the way up, so the path grows from
 * the topmost folder down.
 */
#include "archive/tree/base_archive_item.h"

#include <Brimcore/codecs/compress_method.h>

void BaseArchiveItem::copy(BaseArchiveItem const& other)
{
    // The copy names the same parent, but no folder is told of it here.
    parent_ = other.parent_;
    attributes_ = other.attributes_;
    modifyDate_ = other.modifyDate_;
    name_ = other.name_;
    compressSize_ = other.compressSize_;
    size_ = other.size_;
    streamOffset_ = other.streamOffset_;
    streamSegment_ = other.streamSegment_;
    flags_ = other.flags_;
}

void* BaseArchiveItem::getInterface(unsigned int id)
{
    return partOf<ZuArchiveItem, ZuArchiveItemUpdate, BaseArchiveItem>(this, id);
}

ZuArchiveRootFolder* BaseArchiveItem::getArchive()
{
    return archiveOf(this);
}

ZU_COMPRESS_METHOD BaseArchiveItem::getCompressMethodID()
{
    return ZU_METHOD_STORE;
}

wchar_t const* BaseArchiveItem::getCompressMethodName(ZuString& out, unsigned int)
{
    out = ZuCompressMethod::getName(getCompressMethodID());
    return out;
}

float BaseArchiveItem::getCompressRatio()
{
    return size_ == 0 ? 0 : compressRatio(getSize(), getCompressSize());
}

ZuDate BaseArchiveItem::getDate(ZU_DATE_TYPE)
{
    return modifyDate_;
}

unsigned int BaseArchiveItem::getEncryptMethod(unsigned int* keyBits, unsigned int* flags)
{
    if (keyBits)
        *keyBits = 0;
    if (flags)
        *flags = 0;
    return ZU_ENCRYPT_NONE;
}

wchar_t const* BaseArchiveItem::getEncryptMethodName(ZuString& out, unsigned int)
{
    out.truncate(0);
    return out;
}

bool BaseArchiveItem::getFullName(ZuString& out, ZuArchiveFolder* upTo, bool reset)
{
    bool const toTheTop = appendParentPath(out, parent_, upTo, reset);
    out.append(name_);
    if (flags_ & ZuItemFlag::folder)
        out.append(L"/");
    return toTheTop;
}

void BaseArchiveItem::getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo)
{
    // The next line overwrites the mask that carries the request, so it is read first.
    unsigned short const wanted = stat.getUsageMask();
    stat.setUsageMask(ZuStatField::name);
    if (mode & ZuStatMode::fullName)
        getFullName(stat.getName(), relativeTo, true);
    else
        stat.getName() = getName();
    if (wanted & ZuStatField::attributes)
        stat.setAttributes(getAttributes());
    // A date that equals a default-constructed one counts as not set and is left out.
    if ((wanted & ZuStatField::modifyDate) && getDate(ZU_DATE_MODIFY) != ZuDate())
        stat.setModifyDate(getDate(ZU_DATE_MODIFY));
    if (wanted & ZuStatField::size)
        stat.setSize(getSize());
    if ((wanted & ZuStatField::comment) && getComment())
        stat.setComment(getComment());
}

unsigned long long BaseArchiveItem::getStreamOffset(unsigned short)
{
    return streamOffset_;
}

unsigned int BaseArchiveItem::getStreamSegment(unsigned short)
{
    return streamSegment_;
}

void BaseArchiveItem::setAttributes(unsigned int attributes)
{
    attributes_ = attributes;
    // Either the folder attribute or a 4 in the top four bits makes a folder: 0x41ED0000 >> 28 is
    // 4, while 0x81A40000 >> 28 is 8 and, without the attribute, makes a file.
    bool const folder = (attributes & ZuAttribute::folder) || attributes >> 28 == 0x4;
    flags_ &= ~ZuItemFlag::any;
    flags_ |= folder ? ZuItemFlag::folder : ZuItemFlag::file;
}

void BaseArchiveItem::setDate(ZuDate const& date, ZU_DATE_TYPE type)
{
    if (type == ZU_DATE_MODIFY)
        modifyDate_ = date;
}

unsigned int BaseArchiveItem::setFlags(unsigned int bits, unsigned int mask)
{
    // The new bits needn't lie within mask: flags 0x6 with mask 0x2 and bits 0x8 become 0x4 | 0x8
    // = 0xC.
    return flags_ = (flags_ & ~mask) | bits;
}

void BaseArchiveItem::setStat(ZuStat const& stat, unsigned short)
{
    // Through the setter, so that the folder or file flag follows the attributes.
    if (stat.knows(ZuStatField::attributes))
        setAttributes(stat.getAttributes());
    if (stat.knows(ZuStatField::comment))
        setComment(stat.getComment());
    if (stat.knows(ZuStatField::modifyDate))
        modifyDate_ = stat.getModifyDate();
    if (stat.knows(ZuStatField::name))
        name_ = stat.getName();
    if (stat.knows(ZuStatField::size))
        size_ = stat.getSize();
}

void BaseArchiveItem::setStreamPosition(unsigned long long offset, unsigned int segment, unsigned short)
{
    streamOffset_ = offset;
    streamSegment_ = segment;
}

ZuArchiveRootFolder* archiveOf(ZuArchiveItem* item)
{
    ZuArchiveFolder* folder = item->getParentFolder();
    // A folder that is itself an entry has a parent of its own; the first one that isn't ends the
    // climb and is the archive or nothing.
    while (auto* const entry = interfaceOf<ZuArchiveFolderItem>(folder))
        folder = static_cast<ZuArchiveItem*>(entry)->getParentFolder();
    return interfaceOf<ZuArchiveRootFolder>(folder);
}

bool isPartOfTree(ZuArchiveItem* item)
{
    // Only the item's own deleted flag is tested; for the folders above, the chain of parents
    // decides.
    return !(item->getFlags() & ZuItemFlag::deleted) && archiveOf(item);
}

bool appendParentPath(ZuString& out, ZuArchiveFolder* parent, ZuArchiveFolder* upTo, bool reset)
{
    // Room for most paths, and still a block that malloc hands out and takes back at once.
    constexpr unsigned int usualPath = 240;

    if (reset) {
        out.truncate(0);
        out.reallocate(usualPath);
    }
    auto* const entry = interfaceOf<ZuArchiveFolderItem>(parent);
    // Without reset, since text that the caller wants kept may already stand in out. With no entry
    // above, the top is reached and the answer is true.
    return !entry || static_cast<ZuArchiveItem*>(entry)->getFullName(out, upTo, false);
}

float compressRatio(unsigned long long size, unsigned long long compressSize)
{
    if (size == 0)
        return 0;
    auto const whole = static_cast<float>(static_cast<long long>(size));
    // The share saved, in percent: 200 bytes packed into 50 give 75, and 200 grown to 300 give
    // -50.
    return (whole - static_cast<float>(static_cast<long long>(compressSize))) / whole * 100;
}
