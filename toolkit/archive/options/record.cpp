#include "archive/options/record.h"

RecordReader::RecordReader(void const* data, unsigned int size) : FieldReader(data, size, ZuStatus::invalidArgument)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::missingObject);
}

std::wstring RecordReader::takeText()
{
    auto const size = take<std::uint16_t>();
    auto const bytes = take(size);
    std::wstring wide;
    wide.reserve(size / 2);
    auto const unitAt = [&](std::size_t at) -> wchar_t { return loadLittleEndian<std::uint16_t>(&bytes[at]); };
    for (std::size_t at = 0; at + 1 < bytes.size(); at += 2) {
        wchar_t unit = unitAt(at);
        if (unit >= 0xD800 && unit < 0xDC00 && at + 3 < bytes.size()) {
            wchar_t const low = unitAt(at + 2);
            if (low >= 0xDC00 && low < 0xE000) {
                unit = 0x10000 + ((unit - 0xD800) << 10) + (low - 0xDC00);
                at += 2;
            }
        }
        wide += unit;
    }
    return wide;
}

void RecordReader::take(ZuPersistMemory& object, unsigned int flags)
{
    require(1);
    auto const rest = FieldReader(*this).take(left());
    take(object.load(rest.data(), rest.size(), flags));
}

RecordWriter::RecordWriter(void* data, unsigned int size, unsigned int sizeMax) : FieldWriter(data)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::missingObject);
    if (size < sizeMax)
        throw ZuException(ZuStatus::invalidArgument);
}

void RecordWriter::putText(wchar_t const* text)
{
    std::u16string const units = utf16FromWide(text);
    put(static_cast<std::uint16_t>(units.size() * 2));
    for (char16_t const unit : units)
        put(static_cast<std::uint16_t>(unit));
}

void RecordWriter::put(ZuPersistMemory const& object, unsigned int flags)
{
    next_ += object.save(next_, object.sizeMax(flags), flags);
}

void RecordWriter::putPadded(ZuPersistMemory const& object, unsigned int size, unsigned int flags)
{
    std::fill_n(next_, size, 0);
    object.save(next_, size, flags);
    next_ += size;
}

std::u16string utf16FromWide(wchar_t const* text)
{
    std::u16string units;
    for (; text && *text; ++text) {
        wchar_t const character = *text;
        if (character > 0xFFFF) {
            units += static_cast<char16_t>(0xD800 + ((character - 0x10000) >> 10 & 0x3FF));
            units += static_cast<char16_t>(0xDC00 + (character & 0x3FF));
        } else {
            units += static_cast<char16_t>(character);
        }
    }
    return units;
}

unsigned int recordTextSize(wchar_t const* text)
{
    std::size_t const size = utf16FromWide(text).size() * 2;
    if (size > UINT16_MAX)
        throw ZuException(ZuStatus::invalidArgument);
    return size + 2;
}
