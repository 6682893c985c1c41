// Reads and writes records of little-endian fields.

#pragma once

#include "foundation/values/byte_order.h"

#include <Brimcore/foundation/exception.h>

#include <algorithm>
#include <span>

// Every field must lie within the record, else the given status is thrown.
class FieldReader {
public:
    FieldReader(void const* data, std::size_t size, unsigned int status)
        : left_(static_cast<unsigned char const*>(data), size), size_(size), status_(status)
    {
    }

    template <std::unsigned_integral T>
    T take()
    {
        return loadLittleEndian<T>(take(sizeof(T)).data());
    }

    std::span<unsigned char const> take(std::size_t size)
    {
        require(size);
        auto const field = left_.first(size);
        left_ = left_.subspan(size);
        return field;
    }

    // For counts that would cost memory before their fields are reached.
    void require(unsigned long long size) const
    {
        if (size > left_.size())
            throw ZuException(status_);
    }

    std::size_t left() const { return left_.size(); }
    std::size_t used() const { return size_ - left_.size(); }

private:
    std::span<unsigned char const> left_;
    std::size_t size_;
    unsigned int status_;
};

// Writes to a block that is large enough: savers compare it with their sizeMax first.
class FieldWriter {
public:
    explicit FieldWriter(void* data) : start_(static_cast<unsigned char*>(data)), next_(start_) {}

    template <std::unsigned_integral T>
    void put(T value)
    {
        next_ = storeLittleEndian(next_, value);
    }

    void put(std::span<unsigned char const> bytes) { next_ = std::ranges::copy(bytes, next_).out; }

    std::size_t used() const { return next_ - start_; }

protected:
    unsigned char* start_;
    unsigned char* next_;
};
