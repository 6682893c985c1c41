// What is known of a file, folder, link or device, on disk or in an archive. The usage mask tells which fields are
// known, so that a record from a format that stores little can be merged into a fuller one.

#pragma once

#include <Brimcore/foundation/date.h>
#include <Brimcore/foundation/wide_string.h>

struct stat;

enum ZU_DATE_TYPE { ZU_DATE_ACCESS = 1, ZU_DATE_MODIFY = 2, ZU_DATE_CREATE = 4 };

namespace ZuStatField {

inline constexpr unsigned short name = 0x0001;
inline constexpr unsigned short attributes = 0x0002;
inline constexpr unsigned short accessDate = 0x0004;
inline constexpr unsigned short modifyDate = 0x0008;
inline constexpr unsigned short createDate = 0x0010;
inline constexpr unsigned short size = 0x0020;
inline constexpr unsigned short comment = 0x0040;
inline constexpr unsigned short groupId = 0x0080;
inline constexpr unsigned short userId = 0x0100;
inline constexpr unsigned short device = 0x0200;
inline constexpr unsigned short linkCount = 0x0400;
inline constexpr unsigned short linkName = 0x0800;

} // namespace ZuStatField

// The low half of the attributes are DOS bits, the high half is the Unix mode; 0 there means that none is known.
namespace ZuAttribute {

inline constexpr unsigned int readOnly = 0x01;
inline constexpr unsigned int hidden = 0x02;
inline constexpr unsigned int folder = 0x10;
inline constexpr unsigned int normal = 0x80;

} // namespace ZuAttribute

class BRIMCORE_API ZuStat {
public:
    // Every field counts as known, with the value 0. The empty record is ZuStat(nullptr, 0).
    ZuStat() = default;
    // Dates that usage asks for are set to the current time.
    ZuStat(wchar_t const* name, unsigned short usage) { init(name, usage); }
    explicit ZuStat(struct stat const& system) : usage_(0) { *this = system; }
    ZuStat& operator=(struct stat const& system);
    void init(wchar_t const* name, unsigned short usage);

    // Takes over what other knows.
    void copy(ZuStat const& other);

    ZuString& getName() { return name_; }
    ZuString const& getName() const { return name_; }
    ZuString& getComment() { return comment_; }
    ZuString const& getComment() const { return comment_; }
    ZuString& getLinkName() { return linkName_; }
    ZuString const& getLinkName() const { return linkName_; }
    void setName(wchar_t const* text, unsigned int count = -1);
    void setLinkName(wchar_t const* text, unsigned int count = -1);
    void setComment(wchar_t const* text, unsigned int count = -1);

    unsigned int getAttributes() const { return knows(ZuStatField::attributes) ? attributes_ : 0; }
    void setAttributes(unsigned int attributes);
    // The Unix mode alone, with its type.
    unsigned int getMode() const { return getAttributes() >> 16; }
    bool isFolder() const;
    void setFolder(bool folder);

    ZuDate getAccessDate() const { return accessDate_; }
    ZuDate getModifyDate() const { return modifyDate_; }
    ZuDate getCreateDate() const { return createDate_; }
    void setAccessDate(ZuDate const& date) { setDate(date, ZU_DATE_ACCESS); }
    void setModifyDate(ZuDate const& date) { setDate(date, ZU_DATE_MODIFY); }
    void setCreateDate(ZuDate const& date) { setDate(date, ZU_DATE_CREATE); }
    void setDate(ZuDate const& date, ZU_DATE_TYPE type);
    // Leaves out as it is when the date isn't known.
    ZuDate& getDate(ZuDate& out, ZU_DATE_TYPE type) const;

    unsigned long long getSize() const { return knows(ZuStatField::size) ? size_ : 0; }
    void setSize(unsigned long long size)
    {
        size_ = size;
        usage_ |= ZuStatField::size;
    }
    unsigned int getGroupID() const { return knows(ZuStatField::groupId) ? groupId_ : 0; }
    void setGroupID(unsigned int id);
    unsigned int getUserID() const { return knows(ZuStatField::userId) ? userId_ : 0; }
    void setUserID(unsigned int id);
    unsigned int getMajorDevice() const { return knows(ZuStatField::device) ? majorDevice_ : 0; }
    unsigned int getMinorDevice() const { return knows(ZuStatField::device) ? minorDevice_ : 0; }
    void setDevice(unsigned int major, unsigned int minor);
    unsigned short getLinkCount() const { return knows(ZuStatField::linkCount) ? linkCount_ : 0; }
    void setLinkCount(unsigned short count);

    unsigned short getUsageMask() const { return usage_; }
    void setUsageMask(unsigned short mask) { usage_ = mask; }
    // Clears the bits of mask, then sets bits.
    void setUsageMask(unsigned short bits, unsigned short mask) { usage_ = (usage_ & ~mask) | bits; }
    bool knows(unsigned short field) const { return (usage_ & field) != 0; }

private:
    // Null for a type that is none.
    static ZuDate ZuStat::*dateField(ZU_DATE_TYPE type);

    ZuString name_;
    ZuString comment_;
    unsigned int attributes_ = 0;
    ZuDate accessDate_;
    ZuDate modifyDate_;
    ZuDate createDate_;
    unsigned long long size_ = 0;
    unsigned int groupId_ = 0;
    unsigned int userId_ = 0;
    unsigned int majorDevice_ = 0;
    unsigned int minorDevice_ = 0;
    unsigned short linkCount_ = 0;
    ZuString linkName_;
    unsigned short usage_ = 0xFFFF;
};
