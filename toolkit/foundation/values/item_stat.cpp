/*
 * Holds what is known of a file system item, along with usage_, a mask with a bit for each
 * property. Setters store a value and turn on its bit, while an empty name or link name turns its
 * bit off again. copy takes over only what the other object knows, so partial descriptions can be
 * merged. The attributes hold two systems at once: the Unix mode in the upper 16 bits and DOS
 * attributes in the lower ones.
 */
#include <Brimcore/foundation/item_stat.h>

#include <algorithm>
#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace {

constexpr unsigned int typeMask = S_IFMT << 16;
constexpr unsigned int folderType = S_IFDIR << 16;
// As 0777 is 0x1FF, this is 0x01FF0000.
constexpr unsigned int allPermissions = 0777 << 16;

// The product moves the access date's bit up to that of the given type. The assertion below ties
// the other two dates to it, so that a change to their values stops the build.
constexpr unsigned short dateBit(ZU_DATE_TYPE type)
{
    return type * ZuStatField::accessDate;
}
static_assert(dateBit(ZU_DATE_MODIFY) == ZuStatField::modifyDate && dateBit(ZU_DATE_CREATE) == ZuStatField::createDate);

// The text may be a part of the field itself.
bool replaceText(ZuString& field, wchar_t const* text, unsigned int count)
{
    ZuString copy;
    copy.append(text, count);
    field = std::move(copy);
    // The field has been replaced by now, even if the answer is false.
    return text && count != 0;
}

} // namespace

ZuStat& ZuStat::operator=(struct stat const& system)
{
    bool const device = S_ISCHR(system.st_mode) || S_ISBLK(system.st_mode);
    // A folder of mode 040755 gets 0x41ED in the upper half and the DOS folder bit in the lower
    // one.
    attributes_ = system.st_mode << 16 | (S_ISDIR(system.st_mode) ? ZuAttribute::folder : 0);
    // For a folder or a link the system reports the size of its entry or its target's path, not of
    // any content.
    size_ = device || S_ISDIR(system.st_mode) || S_ISLNK(system.st_mode) ? 0 : system.st_size;
    accessDate_ = system.st_atime;
    modifyDate_ = system.st_mtime;
    groupId_ = system.st_gid;
    userId_ = system.st_uid;
    majorDevice_ = device ? major(system.st_rdev) : 0;
    minorDevice_ = device ? minor(system.st_rdev) : 0;
    // 70000 links become 65535; cutting off the upper bits would give 4464.
    linkCount_ = std::min<nlink_t>(system.st_nlink, 0xFFFF);
    linkName_.truncate(0);
    setUsageMask(ZuStatField::attributes | ZuStatField::accessDate | ZuStatField::modifyDate | ZuStatField::size |
                     ZuStatField::groupId | ZuStatField::userId | ZuStatField::linkCount |
                     (device ? ZuStatField::device : 0),
                 ZuStatField::device);
    return *this;
}

void ZuStat::init(wchar_t const* name, unsigned short usage)
{
    // Must come first: setName changes the mask, and the loop gives the current time only to dates
    // whose bit is set in it.
    usage_ = usage;
    attributes_ = 0;
    size_ = 0;
    groupId_ = 0;
    userId_ = 0;
    majorDevice_ = 0;
    minorDevice_ = 0;
    linkCount_ = 0;
    if (name)
        setName(name);
    for (ZU_DATE_TYPE const type : {ZU_DATE_ACCESS, ZU_DATE_MODIFY, ZU_DATE_CREATE})
        if (knows(dateBit(type)))
            setDate(ZuDate::currentTime(), type);
}

void ZuStat::copy(ZuStat const& other)
{
    if (other.knows(ZuStatField::name))
        name_ = other.name_;
    if (other.knows(ZuStatField::attributes))
        attributes_ = other.attributes_;
    // No test is needed for the dates, because getDate leaves its output alone when the date is
    // unknown.
    other.getDate(accessDate_, ZU_DATE_ACCESS);
    other.getDate(modifyDate_, ZU_DATE_MODIFY);
    other.getDate(createDate_, ZU_DATE_CREATE);
    if (other.knows(ZuStatField::comment))
        comment_ = other.comment_;
    if (other.knows(ZuStatField::groupId))
        groupId_ = other.groupId_;
    if (other.knows(ZuStatField::userId))
        userId_ = other.userId_;
    // Before the size, which it clears: where every field counts as known, that may be a file's.
    if (other.knows(ZuStatField::device))
        setDevice(other.majorDevice_, other.minorDevice_);
    if (other.knows(ZuStatField::size))
        size_ = other.size_;
    if (other.knows(ZuStatField::linkCount))
        linkCount_ = other.linkCount_;
    if (other.knows(ZuStatField::linkName))
        linkName_ = other.linkName_;
    // Bits are only added, so what was known here before stays known.
    usage_ |= other.usage_;
}

void ZuStat::setName(wchar_t const* text, unsigned int count)
{
    bool const given = replaceText(name_, text, count);
    setUsageMask(given ? ZuStatField::name : 0, ZuStatField::name);
}

void ZuStat::setLinkName(wchar_t const* text, unsigned int count)
{
    bool const given = replaceText(linkName_, text, count);
    setUsageMask(given ? ZuStatField::linkName : 0, ZuStatField::linkName);
}

// Unlike a name, an empty comment counts as known, and copy will then replace another comment with
// it.
void ZuStat::setComment(wchar_t const* text, unsigned int count)
{
    replaceText(comment_, text, count);
    usage_ |= ZuStatField::comment;
}

void ZuStat::setAttributes(unsigned int attributes)
{
    attributes_ = attributes;
    usage_ |= ZuStatField::attributes;
}

bool ZuStat::isFolder() const
{
    return (getAttributes() & ZuAttribute::folder) || (getAttributes() & typeMask) == folderType;
}

// From attributes of 0 this makes 0x41FF0000. From a file of mode 0100644, 0x81A4 in the upper
// half, it makes 0x41A4 and adds the DOS bit. Without the folder, 0x41A4 goes back to 0x01A4, with
// no type at all.
void ZuStat::setFolder(bool folder)
{
    unsigned int attributes = attributes_ & ~ZuAttribute::folder;
    if (folder) {
        // A mode made up of the type alone would be that of a folder that nobody may enter.
        unsigned int const permissions = attributes >> 16 ? 0 : allPermissions;
        unsigned int const dosBit = attributes ? ZuAttribute::folder : 0;
        attributes = (attributes & ~typeMask) | folderType | permissions | dosBit;
    } else if ((attributes & typeMask) == folderType) {
        attributes &= ~folderType;
    }
    setAttributes(attributes);
}

// Null for a value outside the enumeration; setDate and getDate then do nothing.
ZuDate ZuStat::*ZuStat::dateField(ZU_DATE_TYPE type)
{
    switch (type) {
    case ZU_DATE_ACCESS:
        return &ZuStat::accessDate_;
    case ZU_DATE_MODIFY:
        return &ZuStat::modifyDate_;
    case ZU_DATE_CREATE:
        return &ZuStat::createDate_;
    }
    return nullptr;
}

void ZuStat::setDate(ZuDate const& date, ZU_DATE_TYPE type)
{
    if (auto const field = dateField(type)) {
        this->*field = date;
        usage_ |= dateBit(type);
    }
}

ZuDate& ZuStat::getDate(ZuDate& out, ZU_DATE_TYPE type) const
{
    if (auto const field = dateField(type); field && knows(dateBit(type)))
        out = this->*field;
    return out;
}

void ZuStat::setGroupID(unsigned int id)
{
    groupId_ = id;
    usage_ |= ZuStatField::groupId;
}

void ZuStat::setUserID(unsigned int id)
{
    userId_ = id;
    usage_ |= ZuStatField::userId;
}

void ZuStat::setDevice(unsigned int major, unsigned int minor)
{
    majorDevice_ = major;
    minorDevice_ = minor;
    size_ = 0;
    usage_ |= ZuStatField::device;
}

void ZuStat::setLinkCount(unsigned short count)
{
    linkCount_ = count;
    usage_ |= ZuStatField::linkCount;
}
