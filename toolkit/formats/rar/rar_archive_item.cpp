/*
 * Turns an entry header of the RAR library into an archive item. create copies sizes, checksum and
 * method, and converts attributes, date, comment and name into the toolkit's forms; the other
 * methods answer from what it stored.
 */
#include "formats/rar/rar_archive_item.h"

#include <Brimcore/codecs/compress_method.h>
#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <cstring>

namespace {

enum HostSystem : unsigned int { dos = 0, os2 = 1, windows = 2, unixLike = 3, macOs = 4 };

unsigned long long sizeOf(unsigned int low, unsigned int high)
{
    // Widened before the shift, or the high half would be lost. Low 5 and high 1 give 4294967301.
    return static_cast<unsigned long long>(high) << 32 | low;
}

// Nobody could enter a folder with the mode of a file.
unsigned int modeOfDos(unsigned int attributes)
{
    return attributes & ZuAttribute::folder ? 0777 : 0666;
}

// An entry may have no date. Where that means DOS fields of 0, the library takes them for 30 November 1979.
ZuDate modifyDateIn(RARHeaderDataEx const& header)
{
    // Read as a DOS date, the upper half is year 127, month 11, day 30: fields of 0 that wrapped
    // to the time before 1980.
    constexpr std::uint32_t noDosDate = 0xFF7E'0000;

    return header.FileTime == noDosDate ? ZuDate() : ZuDate(_FILETIME{header.MtimeLow, header.MtimeHigh});
}

// The library ends its texts with 0, but may have had to cut them.
template <class Text>
auto textIn(Text const& field)
{
    return std::basic_string_view(field.begin(), std::find(field.begin(), field.end(), 0));
}

} // namespace

ZuPtr<RarArchiveItem> RarArchiveItem::create(RARHeaderDataEx const& header, unsigned long long index)
{
    ZuPtr<RarArchiveItem> const item = makeObject<RarArchiveItem>();
    // A Unix mode moves to the upper 16 bits: 0100644 becomes 0x81A40000. DOS attributes stay in
    // the lower ones and get a mode made up for them, so a folder's 0x10 becomes 0x01FF0010. Other
    // hosts leave the attributes unset.
    if (header.HostOS == unixLike || header.HostOS == macOs)
        item->setAttributes(header.FileAttr << 16);
    else if (header.HostOS <= windows)
        item->setAttributes(modeOfDos(header.FileAttr) << 16 | (header.FileAttr & 0xFFFF));
    item->checkSum_ = header.FileCRC;
    item->method_ = header.Method;
    item->compressSize_ = sizeOf(header.PackSize, header.PackSizeHigh);
    item->size_ = sizeOf(header.UnpSize, header.UnpSizeHigh);
    item->modifyDate_ = modifyDateIn(header);
    // The position is the number of the header, not an offset in bytes.
    item->setStreamPosition(index, 0, 0);
    if (header.Flags & Rar::encrypted)
        item->flags_ |= ZuItemFlag::encrypted;
    if (header.CmtBuf && *header.CmtBuf)
        item->comment_.append(header.CmtBuf, ::strnlen(header.CmtBuf, header.CmtBufSize), zuCodePageNative);
    std::wstring_view const name = textIn(header.FileNameW);
    // The native name serves only when the wide one is empty. The view is copied because a name
    // that was cut has no ending 0.
    item->setName(name.empty() ? wideFromNative(textIn(header.FileName)).c_str() : std::wstring(name).c_str());
    return item;
}

void* RarArchiveItem::getInterface(unsigned int id)
{
    void* const part = partOf<RarArchiveItem>(this, id);
    return part ? part : BaseArchiveItem::getInterface(id);
}

ZU_COMPRESS_METHOD RarArchiveItem::getCompressMethodID()
{
    constexpr auto unknownMethod = static_cast<ZU_COMPRESS_METHOD>(255);
    return method_ == 0 ? ZU_METHOD_STORE : unknownMethod;
}

wchar_t const* RarArchiveItem::getCompressMethodName(ZuString& out, unsigned int)
{
    // The method is a digit character already: '3' gives "RAR 3".
    char const digit = static_cast<char>(method_);
    out = L"RAR ";
    return out.append(&digit, 1, zuCodePageNative);
}
