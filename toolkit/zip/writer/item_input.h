// Where a caller writes an item's data piece by piece. It ends with the item: the codec behind it goes on to the next.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <exception>

class ItemInput : public FilteredStream {
public:
    explicit ItemInput(ZuStream* data) : FilteredStream(data) {}

    // Throws what has failed before. Whatever came later, the item lacks a piece.
    void requireWhole() const
    {
        if (failure_)
            std::rethrow_exception(failure_);
    }

    unsigned int read(void*, unsigned int) override { throw ZuException(ZuStatus::cannotRead); }
    unsigned int write(void const* buffer, unsigned int size) override
    {
        requireWhole();
        ZuStream& data = openParent();
        try {
            return data.write(buffer, size);
        } catch (...) {
            failure_ = std::current_exception();
            throw;
        }
    }
    // Codecs and ciphers would take it for the end of the data.
    void flush() override { openParent(); }

private:
    std::exception_ptr failure_;
};
