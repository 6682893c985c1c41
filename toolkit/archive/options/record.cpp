#include "archive/options/record.h"

#include <cstring>

RecordReader::RecordReader(void const* data, unsigned int size)
    : start_(static_cast<unsigned char const*>(data)), position_(start_), left_(size)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::missingObject);
}

unsigned char const* RecordReader::take(std::size_t size)
{
    if (size > left_)
        throw ZuException(ZuStatus::invalidArgument);
    left_ -= size;
    return std::exchange(position_, position_ + size);
}

std::wstring RecordReader::takeText()
{
    auto const size = take<std::uint16_t>();
    RecordReader const text = *this;
    take(size);
    std::wstring wide;
    wide.reserve(size / 2);
    RecordReader units = text;
    for (unsigned int left = size / 2; left > 0; --left) {
        wchar_t unit = units.take<std::uint16_t>();
        if (unit >= 0xD800 && unit < 0xDC00 && left > 1) {
            RecordReader next = units;
            wchar_t const low = next.take<std::uint16_t>();
            if (low >= 0xDC00 && low < 0xE000) {
                unit = 0x10000 + ((unit - 0xD800) << 10) + (low - 0xDC00);
                units = next;
                --left;
            }
        }
        wide += unit;
    }
    return wide;
}

void RecordReader::take(ZuPersistMemory& object, unsigned int flags)
{
    take(object.load(position_, left(), flags));
}

RecordWriter::RecordWriter(void* data, unsigned int size, unsigned int sizeMax)
    : start_(static_cast<unsigned char*>(data)), position_(start_), end_(start_ + size)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::missingObject);
    if (size < sizeMax)
        throw ZuException(ZuStatus::invalidArgument);
}

void RecordWriter::put(void const* data, std::size_t size)
{
    if (size > 0)
        std::memcpy(position_, data, size);
    position_ += size;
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
    position_ += object.save(position_, end_ - position_, flags);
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
