/*
 * Translates dates, owners, device numbers and link targets between ZuStat records and an entry's
 * extra fields. Reading prefers the NTFS field and fills the gaps from the Unix field; changing
 * reads the old values, lays the new ones over them and writes whole fields back. Info-ZIP fields
 * are handled apart: their full content is in the local header, so the first reader calls
 * resolvePending, which fetches it once and turns it into one of the other two fields. This has to
 * happen before a field is looked at, or the item would answer without its owner or target.
 */
#include "foundation/values/byte_order.h"
#include "zip/item/zip_archive_item.h"

#include <Brimcore/foundation/text_conversion.h>
#include <Brimcore/zip/extra_field.h>

#include <algorithm>
#include <array>
#include <optional>

namespace {

using Bytes = std::span<unsigned char const>;

constexpr int sizeWidth = 2;
constexpr unsigned short timesTag = 0x0001;
// Three dates of 8 bytes each.
constexpr unsigned int timesSize = 24;
// Two dates of 4 bytes, then user and group with 2 bytes each.
constexpr unsigned int unixSize = 12;
// Must have the same value as in item_model.cpp, which sets this mark.
constexpr unsigned int hardLinkMark = 0x0800;

// The times of an NTFS field, which follow 4 reserved bytes as an attribute of their own; empty when there are none.
Bytes ntfsTimes(Bytes field)
{
    if (field.size() < 4)
        return {};
    field = field.subspan(4);
    unsigned int size = 0;
    // The attributes inside the field are laid out like extra fields themselves, with a tag and a
    // size, so the same search works on them. A size other than 24 counts as no times at all.
    unsigned char const* const times = zuGetExtraFieldData(timesTag, size, field.data(), field.size(), sizeWidth);
    return times && size == timesSize ? Bytes(times, size) : Bytes();
}

// Nothing for a date that the writer didn't know.
std::optional<ZuDate> ntfsDate(Bytes times, ZU_DATE_TYPE type)
{
    // The order is modification, access, creation, just as setExtraNTFS writes it.
    unsigned int const offset = type == ZU_DATE_MODIFY ? 0 : type == ZU_DATE_ACCESS ? 8 : 16;
    if (times.empty())
        return {};
    auto const ticks = loadLittleEndian<std::uint64_t>(times.data() + offset);
    if (ticks == 0)
        return {};
    return ZuDate(_FILETIME{static_cast<std::uint32_t>(ticks), static_cast<std::uint32_t>(ticks >> 32)});
}

ZuDate secondsAt(Bytes field, unsigned int offset)
{
    // Reads four bytes without a check, so the caller has to make sure that they are there. The
    // number is unsigned and reaches into the year 2106.
    return ZuDate(static_cast<unsigned long long>(loadLittleEndian<std::uint32_t>(field.data() + offset)));
}

bool isDevice(unsigned int attributes)
{
    // The top four bits of the Unix mode are the file type: 2 is a character device, 6 a block
    // device.
    unsigned int const type = attributes >> 28;
    return type == 0x2 || type == 0x6;
}

// Cut to 16 bits, a large number would name somebody else. The system itself leaves a file's owner as it is for this.
constexpr std::uint16_t noOwner = 0xFFFF;

// A date outside of the field's range becomes the nearest one, not one from another century.
std::uint32_t shortSeconds(ZuDate date)
{
    // A date in 1960 becomes 1, and one in 2200 becomes 4294967295.
    return std::clamp<long long>(date.getStdTime64(), 1, UINT32_MAX);
}

std::uint16_t shortId(unsigned int id)
{
    // User 70000 becomes 65535, which getExtraUnix takes for unknown. Plain cutting would have
    // made it user 4464.
    return std::min<unsigned int>(id, noOwner);
}

// What follows the fixed fields of the Unix field: a link's target, or a device's numbers.
std::vector<unsigned char> variablePart(ZuStat const& stat)
{
    // A target goes before device numbers, as the field has room for one of them. It is stored in
    // the system's encoding, without an end mark.
    if (stat.knows(ZuStatField::linkName) && !stat.getLinkName().empty()) {
        std::string const target = nativeFromWide(stat.getLinkName().view());
        return {target.begin(), target.end()};
    }
    if (!stat.knows(ZuStatField::device) || !isDevice(stat.getAttributes()))
        return {};
    // Two numbers of 4 bytes; getExtraUnix recognises a device by this length of 8 together with
    // the type.
    std::vector<unsigned char> numbers(8);
    storeLittleEndian(storeLittleEndian(numbers.data(), stat.getMajorDevice()), stat.getMinorDevice());
    return numbers;
}

// Owner and group, by the layout of whichever generation of the field the header has.
bool readOwner(Bytes extra, ZuStat& stat)
{
    auto const find = [&](unsigned short id) {
        unsigned int size = 0;
        unsigned char const* const data = zuGetExtraFieldData(id, size, extra.data(), extra.size(), sizeWidth);
        return data ? Bytes(data, size) : Bytes();
    };
    auto const set = [&](unsigned int user, unsigned int group) {
        stat.setUserID(user);
        stat.setGroupID(group);
        return true;
    };
    // Two dates take the first 8 bytes, and the owner follows them. A shorter field has no owner,
    // and the search goes on to the next generation.
    if (Bytes const first = find(ZipExtraField::infoZipUnix1); first.size() >= 12)
        return set(loadLittleEndian<std::uint16_t>(first.data() + 8),
                   loadLittleEndian<std::uint16_t>(first.data() + 10));
    if (Bytes const second = find(ZipExtraField::infoZipUnix2); second.size() >= 4)
        return set(loadLittleEndian<std::uint16_t>(second.data()), loadLittleEndian<std::uint16_t>(second.data() + 2));
    // A version, then each number behind its own size.
    Bytes const third = find(ZipExtraField::infoZipUnix3);
    // The 11 bytes are the version, a size of 4, the user, another size of 4 at position 6, and
    // the group. Numbers of another width aren't read.
    if (third.size() == 11 && third[0] == 1 && third[1] == 4 && third[6] == 4)
        return set(loadLittleEndian<std::uint32_t>(third.data() + 2),
                   loadLittleEndian<std::uint32_t>(third.data() + 7));
    return false;
}

// Answers whether a creation time was among them.
bool readTimes(Bytes extra, ZuStat& stat)
{
    unsigned int size = 0;
    unsigned char const* data =
        zuGetExtraFieldData(ZipExtraField::infoZipTimes, size, extra.data(), extra.size(), sizeWidth);
    if (!data || size == 0)
        return false;
    // The first byte tells which dates are present, and they follow without gaps. With 0x5 the
    // modification date is at 0 and the creation date directly behind it at 4.
    Bytes times(data + 1, size - 1);
    unsigned char const present = *data;
    auto const take = [&](unsigned char bit, ZU_DATE_TYPE type) {
        // A field can announce more dates than it holds, so the remaining length decides as well.
        if (!(present & bit) || times.size() < 4)
            return false;
        ZuDate const date = secondsAt(times, 0);
        times = times.subspan(4);
        // A zero creation date counts as missing, but its four bytes have been passed over by now.
        if (type == ZU_DATE_CREATE && date == ZuDate())
            return false;
        stat.setDate(date, type);
        return true;
    };
    // The calls have to follow the order of the bits, since each one that finds its date moves on
    // to the next.
    take(0x1, ZU_DATE_MODIFY);
    take(0x2, ZU_DATE_ACCESS);
    return take(0x4, ZU_DATE_CREATE);
}

} // namespace

ZuDate ZipArchiveItem::getDate(ZU_DATE_TYPE type)
{
    resolvePending();
    if (auto const date = ntfsDate(ntfsTimes(findExtraField(ZipExtraField::ntfs)), type))
        return *date;
    // The Unix field has no creation date, so that question gets an empty date. The header's date
    // answers when neither field helps, and just for the modification.
    if (Bytes const field = findExtraField(ZipExtraField::unixData); field.size() >= unixSize)
        return type == ZU_DATE_MODIFY ? secondsAt(field, 4) : type == ZU_DATE_ACCESS ? secondsAt(field, 0) : ZuDate();
    return type == ZU_DATE_MODIFY ? modifyDate_ : ZuDate();
}

bool ZipArchiveItem::getExtraNTFS(unsigned int wanted, ZuStat& stat)
{
    resolvePending();
    Bytes const times = ntfsTimes(findExtraField(ZipExtraField::ntfs));
    if (times.empty())
        return false;
    for (auto const& [field, type] : {std::pair(ZuStatField::modifyDate, ZU_DATE_MODIFY),
                                      {ZuStatField::accessDate, ZU_DATE_ACCESS},
                                      {ZuStatField::createDate, ZU_DATE_CREATE}}) {
        // A date the writer left at zero is skipped, so it stays unknown in stat and the Unix
        // field can still supply it.
        if (auto const date = ntfsDate(times, type); date && (wanted & field))
            stat.setDate(*date, type);
    }
    return true;
}

void ZipArchiveItem::setExtraNTFS(ZuStat const& stat)
{
    constexpr unsigned short dates = ZuStatField::modifyDate | ZuStatField::accessDate | ZuStatField::createDate;
    if (!stat.knows(dates))
        return;
    std::array<unsigned char, timesSize> times;
    // A date that stat doesn't know is written as 0, which ntfsDate reads as unknown. The field's
    // former dates are lost unless stat contains them, which is why changeExtraStat passes a
    // merged record.
    unsigned char* to = times.data();
    to = storeLittleEndian(to, stat.knows(ZuStatField::modifyDate) ? stat.getModifyDate().getFileTime() : 0ULL);
    to = storeLittleEndian(to, stat.knows(ZuStatField::accessDate) ? stat.getAccessDate().getFileTime() : 0ULL);
    storeLittleEndian(to, stat.knows(ZuStatField::createDate) ? stat.getCreateDate().getFileTime() : 0ULL);

    // Other attributes of an earlier field stay.
    Bytes const old = findExtraField(ZipExtraField::ntfs);
    std::uint32_t const reserved = old.size() >= 4 ? loadLittleEndian<std::uint32_t>(old.data()) : 0;
    Bytes const attributes = old.size() >= 4 ? old.subspan(4) : Bytes();
    unsigned int length = 0;
    ZuBuffer list;
    if (unsigned char* const block =
            zuAddExtraField(attributes.data(), attributes.size(), timesTag, timesSize, times.data(), length, sizeWidth))
        list.assign(block, length, false);
    // When the times are the sole attribute this makes 32 bytes: 4 reserved, 4 for tag and size,
    // and 24 for the dates.
    std::vector<unsigned char> field(4 + length);
    std::copy_n(list.bytes(), length, storeLittleEndian(field.data(), reserved));
    addExtraField(ZipExtraField::ntfs, field.data(), field.size());
}

bool ZipArchiveItem::getExtraUnix(unsigned int wanted, ZuStat& stat)
{
    resolvePending();
    Bytes const field = findExtraField(ZipExtraField::unixData);
    if (field.size() < unixSize)
        return false;
    unsigned int const attributes = getAttributes();
    if (wanted & ZuStatField::accessDate)
        stat.setAccessDate(secondsAt(field, 0));
    if (wanted & ZuStatField::modifyDate)
        stat.setModifyDate(secondsAt(field, 4));
    auto const user = loadLittleEndian<std::uint16_t>(field.data() + 8);
    auto const group = loadLittleEndian<std::uint16_t>(field.data() + 10);
    // The number 0xFFFF stands for an owner that didn't fit, so it is left unknown instead of
    // being reported as a user.
    if ((wanted & ZuStatField::userId) && user != noOwner)
        stat.setUserID(user);
    if ((wanted & ZuStatField::groupId) && group != noOwner)
        stat.setGroupID(group);
    Bytes const variable = field.subspan(unixSize);
    // Derived, not stored: 0 with nothing behind the fixed part, 2 for the hard link mark,
    // otherwise 1.
    if (wanted & ZuStatField::linkCount)
        stat.setLinkCount(variable.empty() ? 0 : attributes > 0xFFFF && (attributes & hardLinkMark) ? 2 : 1);
    // The length alone wouldn't do, since a target such as "file.txt" has 8 bytes too; the type
    // from the attributes decides.
    if (variable.size() == 8 && isDevice(attributes)) {
        stat.setDevice(loadLittleEndian<std::uint32_t>(variable.data()),
                       loadLittleEndian<std::uint32_t>(variable.data() + 4));
        // The count set above took the numbers for a target, so the link fields are made unknown
        // again.
        stat.setUsageMask(0, ZuStatField::linkCount | ZuStatField::linkName);
    } else if (!variable.empty()) {
        std::string_view const target(reinterpret_cast<char const*>(variable.data()), variable.size());
        stat.setLinkName(wideFromNative(target).c_str());
    }
    return true;
}

void ZipArchiveItem::setExtraUnix(ZuStat const& stat)
{
    constexpr unsigned short fields = ZuStatField::modifyDate | ZuStatField::accessDate | ZuStatField::groupId |
                                      ZuStatField::userId | ZuStatField::device | ZuStatField::linkName;
    if (!stat.knows(fields))
        return;
    ZuDate modified, accessed;
    // The field has no way to leave a date out, so the header's date stands in for the
    // modification, and the modification for the access.
    if (stat.getDate(modified, ZU_DATE_MODIFY) == ZuDate())
        modified = modifyDate_;
    if (stat.getDate(accessed, ZU_DATE_ACCESS) == ZuDate())
        accessed = modified;
    // An owner without room in the field mustn't become root when something else changes.
    unsigned int const unknown = findExtraField(ZipExtraField::unixData).empty() ? 0 : noOwner;
    std::vector<unsigned char> const variable = variablePart(stat);
    // A target of 6 bytes makes a field of 18, and isLink knows by the length above 12 that there
    // is one.
    std::vector<unsigned char> field(unixSize + variable.size());
    // Here access comes before modification, the reverse of the NTFS field. getExtraUnix reads at
    // 0, 4, 8 and 10.
    unsigned char* to = storeLittleEndian(field.data(), shortSeconds(accessed));
    to = storeLittleEndian(to, shortSeconds(modified));
    to = storeLittleEndian(to, shortId(stat.knows(ZuStatField::userId) ? stat.getUserID() : unknown));
    to = storeLittleEndian(to, shortId(stat.knows(ZuStatField::groupId) ? stat.getGroupID() : unknown));
    std::ranges::copy(variable, to);
    addExtraField(ZipExtraField::unixData, field.data(), field.size());
}

void ZipArchiveItem::readExtraStat(unsigned int wanted, ZuStat& stat)
{
    // The NTFS field tells dates more exactly. Only the other one tells the owner, and where a link leads.
    getExtraNTFS(wanted, stat);
    // What the NTFS field has supplied is taken out of the request, so the whole seconds of this
    // field don't overwrite a finer date.
    getExtraUnix(wanted & ~stat.getUsageMask(), stat);
}

void ZipArchiveItem::changeExtraStat(ZuStat const& stat)
{
    constexpr unsigned short dates = ZuStatField::accessDate | ZuStatField::modifyDate | ZuStatField::createDate;
    constexpr unsigned short unixFields =
        ZuStatField::groupId | ZuStatField::userId | ZuStatField::device | ZuStatField::linkName;
    if (!stat.knows(dates | unixFields))
        return;
    // Both setters write complete fields, so everything the item knows is collected first and the
    // new values are laid over it. Passing stat directly would drop the dates or the owner it
    // doesn't mention.
    ZuStat whole(nullptr, 0);
    readExtraStat(dates | unixFields, whole);
    // The attributes, which may be new, tell whether a target or a device's numbers still belong to the item.
    if (isLink() == ZU_LINK_NONE)
        whole.setUsageMask(0, ZuStatField::linkName);
    // setStat has already stored the new attributes. variablePart needs them to see whether device
    // numbers still apply.
    whole.setAttributes(attributes_);
    whole.copy(stat);
    // An item may have its dates in both fields, and other programs believe either.
    bool const isOwned = stat.knows(unixFields);
    // Owner, device and target have room in the Unix field alone, while dates by themselves go to
    // the NTFS field. The other field is rewritten only if it exists: a new date for an item with
    // just a Unix field updates that one and adds an NTFS field.
    if (isOwned || !findExtraField(ZipExtraField::unixData).empty())
        setExtraUnix(whole);
    if (!isOwned || !findExtraField(ZipExtraField::ntfs).empty())
        setExtraNTFS(whole);
}

bool ZipArchiveItem::hasInfoZIPFields() const
{
    return std::ranges::any_of(ZipExtraField::ofInfoZip,
                               [this](unsigned short id) { return findExtraField(id).data(); });
}

bool ZipArchiveItem::hasOtherInfoZIPData(Bytes localFields)
{
    ZuStat told(nullptr, 0);
    readTimes(localFields, told);
    readOwner(localFields, told);
    resolvePending();
    // Without a field of its own the item was never changed, and knows its date less exactly.
    if (told.getUsageMask() == 0 ||
        (!findExtraField(ZipExtraField::ntfs).data() && !findExtraField(ZipExtraField::unixData).data()))
        return false;
    // The local fields are compared with what the item says now, field by field, and just where
    // both sides know a value.
    ZuStat own;
    getStat(own, 0, nullptr);
    auto const differs = [&](unsigned short field, auto value) {
        return told.knows(field) && own.knows(field) && value(told) != value(own);
    };
    // Whole seconds are compared, because Info-ZIP stores no finer ones: half a second in the NTFS
    // field is no difference.
    return differs(ZuStatField::modifyDate, [](ZuStat const& stat) { return stat.getModifyDate().getStdTime64(); }) ||
           differs(ZuStatField::userId, [](ZuStat const& stat) { return stat.getUserID(); }) ||
           differs(ZuStatField::groupId, [](ZuStat const& stat) { return stat.getGroupID(); });
}

void ZipArchiveItem::resolveInfoZIPUnix(ZuStream* archiveStream)
{
    constexpr unsigned int typeMask = 0170000, symbolicLink = 0120000;
    constexpr unsigned long long longestTarget = 4096;

    if (!hasInfoZIPFields())
        return;
    ZuBuffer local;
    readLocalExtraData(archiveStream, local);
    ZuStat stat(nullptr, 0);
    stat.setLinkCount(1);
    bool const hasCreationTime = readTimes(local.span(), stat);
    bool const hasOwner = readOwner(local.span(), stat);
    // The target is the entry's content, and it can be taken straight from the archive only if it
    // is neither compressed nor encrypted. The limit keeps a false size from causing a huge read.
    bool const readable = method_ == ZU_METHOD_STORE && !isEncrypted() && size_ <= longestTarget;
    if (hasOwner && readable && (getAttributes() >> 16 & typeMask) == symbolicLink) {
        // Reading goes on where readLocalExtraData left the stream, so nothing may move it in
        // between. It also comes before the old fields are deleted, so a failed read leaves them
        // in place.
        ZuBuffer const target = readExactly(archiveStream, size_, ZuStatus::missingData);
        std::string_view const text(reinterpret_cast<char const*>(target.bytes()), target.size());
        stat.setLinkName(wideFromNative(text).c_str());
    }

    // Converting the fields is no change to the item, so flags_ gets its old value back at the
    // end, whatever the calls in between do to it.
    unsigned int const flags = flags_;
    for (unsigned short const id : ZipExtraField::ofInfoZip)
        delExtraField(id);
    // A creation time fits in the NTFS field alone, an owner or target in the Unix field alone,
    // and one of the two is written. With user 1000 the Unix field is chosen and the creation time
    // is given up.
    if (hasCreationTime && stat.getUserID() == 0 && stat.getGroupID() == 0 && stat.getLinkName().empty())
        setExtraNTFS(stat);
    else
        setExtraUnix(stat);
    flags_ = flags;
}

void ZipArchiveItem::resolvePending()
{
    // Emptied before the work starts, so a call from within finds nothing pending instead of
    // starting over, and a failed attempt isn't repeated. The local pointer keeps the source alive
    // meanwhile.
    ZuPtr<LocalHeaderSource> const source = std::exchange(unresolved_, {});
    if (!source)
        return;
    try {
        source->withStream([this](ZuStream* stream) { resolveInfoZIPUnix(stream); });
    } catch (ZuException const&) {
        // The entry keeps what its central header says; its data show whether the archive is damaged.
    }
}
