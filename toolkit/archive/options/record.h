// Options save themselves into little-endian records, their texts in UTF-16 behind a 16-bit length in bytes.

#pragma once

#include "foundation/values/field_loader.h"

#include <Brimcore/foundation/object_interfaces.h>

#include <concepts>
#include <string>

// Reads what may come from anywhere: 104 as soon as a field goes beyond the record.
class RecordReader {
public:
    RecordReader(void const* data, unsigned int size);

    template <std::unsigned_integral T>
    T take();
    unsigned char const* take(std::size_t size);
    std::wstring takeText();
    // Lets another object load itself from the rest.
    void take(ZuPersistMemory& object, unsigned int flags);

    unsigned char const* position() const { return position_; }
    unsigned int left() const { return left_; }
    unsigned int used() const { return position_ - start_; }

private:
    unsigned char const* start_;
    unsigned char const* position_;
    unsigned int left_;
};

template <std::unsigned_integral T>
T RecordReader::take()
{
    constexpr bool littleEndian = true;
    if constexpr (sizeof(T) == 1) {
        unsigned char value = 0;
        position_ = zuLoadVerifyBYTE(position_, left_, value);
        return value;
    } else if constexpr (sizeof(T) == 2) {
        unsigned short value = 0;
        position_ = zuLoadVerifyUINT16(position_, left_, value, littleEndian);
        return value;
    } else if constexpr (sizeof(T) == 4) {
        unsigned int value = 0;
        position_ = zuLoadVerifyUINT32(position_, left_, value, littleEndian);
        return value;
    } else {
        unsigned long long value = 0;
        position_ = zuLoadVerifyUINT64(position_, left_, value, littleEndian);
        return value;
    }
}

// Writes into a block that holds at least sizeMax bytes, as it checks first.
class RecordWriter {
public:
    RecordWriter(void* data, unsigned int size, unsigned int sizeMax);

    template <std::unsigned_integral T>
    void put(T value)
    {
        for (std::size_t i = 0; i < sizeof(T); ++i)
            *position_++ = static_cast<unsigned char>(value >> (8 * i));
    }
    void put(void const* data, std::size_t size);
    void putText(wchar_t const* text);
    void put(ZuPersistMemory const& object, unsigned int flags);

    unsigned char* position() { return position_; }
    void skip(unsigned int size) { position_ += size; }
    unsigned int used() const { return position_ - start_; }

private:
    unsigned char* start_;
    unsigned char* position_;
    unsigned char* end_;
};

// Lone surrogates pass unchanged: in names they stand for bytes that are no UTF-8.
std::u16string utf16FromWide(wchar_t const* text);

// The bytes that putText writes for a text, its length included. Throws 104 when 16 bits can't tell the length.
unsigned int recordTextSize(wchar_t const* text);
