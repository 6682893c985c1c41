/*
 * Keeps what a TAR entry knows beyond the common item, such as owners, device numbers and link
 * target, and translates between that and the general stat. The upper 16 bits of the attributes
 * hold the Unix mode. Together with the link name it decides whether the entry is a link and
 * whether data follow its header, so both have to be set before isLink or holdsData is asked.
 */
#include "formats/tar/tar_archive_item.h"

#include "archive/factory/tar_check_sum.h"

#include <sys/stat.h>

namespace {

constexpr unsigned int copied = 0x1000;

} // namespace

ZuPtr<TarArchiveItem> TarArchiveItem::create(TarArchiveItem const& other)
{
    ZuPtr<TarArchiveItem> const item = create();
    item->copy(other);
    item->flags_ |= copied;
    item->own_ = other.own_;
    return item;
}

void* TarArchiveItem::getInterface(unsigned int id)
{
    void* const part = partOf<ZuSHLink, TarArchiveItem>(this, id);
    return part ? part : BaseArchiveItem::getInterface(id);
}

void TarArchiveItem::getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo)
{
    // Read before the base class fills stat, so that the fields below go by what the caller asked
    // for.
    unsigned short const wanted = stat.getUsageMask();
    BaseArchiveItem::getStat(stat, mode, relativeTo);
    // Whoever wants the same archive from the same files each time may set all dates to 0.
    if (wanted & ZuStatField::modifyDate)
        stat.setModifyDate(modifyDate_);
    if (wanted & ZuStatField::groupId)
        stat.setGroupID(own_.groupId);
    if (wanted & ZuStatField::userId)
        stat.setUserID(own_.userId);
    unsigned int const type = attributes_ >> 16 & S_IFMT;
    if ((wanted & ZuStatField::device) && (type == S_IFCHR || type == S_IFBLK))
        stat.setDevice(own_.majorDevice, own_.minorDevice);
    if ((wanted & ZuStatField::linkName) && !own_.linkName.empty())
        stat.setLinkName(own_.linkName);
    if (wanted & ZuStatField::linkCount)
        stat.setLinkCount(isLink());
}

// Brings attributes into one form, with the Unix mode on top. Where there is none, it is made from
// the DOS bits: a read-only file gets 0644 without 0200, which is 0444. The volume label is kept
// as it is, since it would become a regular file otherwise.
void TarArchiveItem::setAttributes(unsigned int attributes)
{
    if (attributes == volumeLabel) {
        attributes_ = volumeLabel;
        return;
    }
    unsigned int mode = attributes >> 16;
    if (mode == 0) {
        mode = (attributes & ZuAttribute::folder) ? S_IFDIR | 0755U : S_IFREG | 0644U;
        if (attributes & ZuAttribute::readOnly)
            mode &= ~0200U;
    }
    BaseArchiveItem::setAttributes(mode << 16 | (S_ISDIR(mode) ? ZuAttribute::folder : 0));
}

// Changes only what stat knows, so it can be laid over a copied item.
void TarArchiveItem::setStat(ZuStat const& stat, unsigned short)
{
    if (stat.knows(ZuStatField::name))
        setName(stat.getName());
    if (stat.knows(ZuStatField::attributes))
        setAttributes(stat.getAttributes());
    if (stat.knows(ZuStatField::modifyDate))
        modifyDate_ = stat.getModifyDate();
    // TAR doesn't compress, so both sizes are the same.
    if (stat.knows(ZuStatField::size))
        size_ = compressSize_ = stat.getSize();
    // Other programs go by the names first, which are those of the old numbers.
    if (stat.knows(ZuStatField::groupId) && stat.getGroupID() != own_.groupId) {
        own_.groupId = stat.getGroupID();
        own_.groupName.clear();
    }
    if (stat.knows(ZuStatField::userId) && stat.getUserID() != own_.userId) {
        own_.userId = stat.getUserID();
        own_.ownerName.clear();
    }
    if (stat.knows(ZuStatField::device)) {
        own_.majorDevice = stat.getMajorDevice();
        own_.minorDevice = stat.getMinorDevice();
    }
    if (stat.knows(ZuStatField::linkName))
        own_.linkName = stat.getLinkName();
}

// A link name makes a hard link unless the mode says symbolic. A symbolic link whose target isn't
// known yet counts as none.
unsigned int TarArchiveItem::isLink()
{
    if (own_.linkName.empty())
        return ZU_LINK_NONE;
    return S_ISLNK(attributes_ >> 16) ? ZU_LINK_SYMBOLIC : ZU_LINK_HARD;
}

unsigned int TarArchiveItem::getLinkInfo(ZuString& target)
{
    unsigned int const kind = isLink();
    if (kind != ZU_LINK_NONE)
        target = own_.linkName;
    return kind;
}

ZuArchiveItem* TarArchiveItem::getLinkedItem(unsigned int allowContaining)
{
    ZuArchiveItem* const target = findLinkedItem(this);
    return allowContaining || !isParent(this, target) ? target : nullptr;
}

void TarArchiveItem::setLinkName(wchar_t const* target)
{
    own_.linkName = target;
}

// A hard link has the mode of a regular file, so only its link name tells that no data follow.
bool TarArchiveItem::holdsData() const
{
    unsigned int const mode = attributes_ >> 16;
    bool const isNode = S_ISLNK(mode) || S_ISCHR(mode) || S_ISBLK(mode) || S_ISFIFO(mode);
    return !(flags_ & ZuItemFlag::folder) && !isNode && own_.linkName.empty();
}

std::size_t TarArchiveItem::textSize() const
{
    std::size_t const wide = name_.view().size() + own_.linkName.view().size();
    return wide * sizeof(wchar_t) + own_.ownerName.size() + own_.groupName.size() + own_.otherRecords.size();
}

unsigned long long TarArchiveItem::paddedSize(unsigned long long size)
{
    // Rounds up to whole blocks: with 512 bytes each, 513 gives 1024, while 512 and 0 stay.
    return (size + tarBlockSize - 1) / tarBlockSize * tarBlockSize;
}
