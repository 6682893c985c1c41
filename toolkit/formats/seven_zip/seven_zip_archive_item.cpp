/*
 * Answers an entry's properties from what was set on it, and leaves the rest to the base class.
 * Setters of optional values note them in usageMask_, which getUsageMask joins to the base's bits,
 * so that a caller can tell what was set. One text serves both method names.
 */
#include "formats/seven_zip/seven_zip_archive_item.h"

#include <Brimcore/codecs/compress_method.h>

void* SevenZipArchiveItem::getInterface(unsigned int id)
{
    void* const part = partOf<SevenZipArchiveItem>(this, id);
    return part ? part : BaseArchiveItem::getInterface(id);
}

ZU_COMPRESS_METHOD SevenZipArchiveItem::getCompressMethodID()
{
    constexpr auto unknownToZip = static_cast<ZU_COMPRESS_METHOD>(255);
    return unknownToZip;
}

wchar_t const* SevenZipArchiveItem::getCompressMethodName(ZuString& out, unsigned int)
{
    std::wstring_view const method = method_.view();
    // "LZMA2:24 7zAES:19" gives "LZMA2:24". Without a space, find answers npos and substr takes
    // the whole text.
    out = method.empty() ? ZuString(ZuCompressMethod::getName(ZU_METHOD_STORE))
                         : ZuString(method.substr(0, method.find(L' ')));
    return out;
}

wchar_t const* SevenZipArchiveItem::getEncryptMethodName(ZuString& out, unsigned int)
{
    std::wstring_view const method = method_.view();
    // An entry that isn't encrypted gets an empty name, even if its method has a space.
    std::size_t const space = (flags_ & ZuItemFlag::encrypted) ? method.find(L' ') : method.npos;
    out = space == method.npos ? ZuString(L"") : ZuString(method.substr(space + 1));
    return out;
}

ZuDate SevenZipArchiveItem::getDate(ZU_DATE_TYPE type)
{
    return type == ZU_DATE_CREATE ? createDate_ : type == ZU_DATE_ACCESS ? accessDate_ : modifyDate_;
}

void SevenZipArchiveItem::setDate(ZuDate const& date, ZU_DATE_TYPE type)
{
    switch (type) {
    case ZU_DATE_CREATE:
        createDate_ = date;
        usageMask_ |= ZuStatField::createDate;
        break;
    case ZU_DATE_ACCESS:
        accessDate_ = date;
        usageMask_ |= ZuStatField::accessDate;
        break;
    default:
        // This date belongs to the base class, so no bit is added here.
        modifyDate_ = date;
    }
}

void SevenZipArchiveItem::getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo)
{
    // Read before the base class fills stat, so that it is what the caller asked for.
    unsigned short const wanted = stat.getUsageMask();
    BaseArchiveItem::getStat(stat, mode, relativeTo);
    if ((wanted & ZuStatField::linkName) && !linkName_.empty())
        stat.setLinkName(linkName_);
}

void SevenZipArchiveItem::setCheckSum(unsigned int checkSum)
{
    checkSum_ = checkSum;
    usageMask_ |= ZuItemField::checkSum;
}
