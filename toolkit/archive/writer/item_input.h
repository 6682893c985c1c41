// The data of an item that a caller writes piece by piece.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <exception>

// Belongs to the writer. It doesn't keep the stream that it gives away, which may refer to the writer in turn.
class ItemInput {
public:
    ItemInput() = default;
    ~ItemInput() { end(); }
    ItemInput(ItemInput const&) = delete;
    ItemInput& operator=(ItemInput const&) = delete;

    // The caller's stream over data. It ends with the item: the codec behind it goes on to the next one.
    ZuPtr<ZuStream> open(ZuStream* data)
    {
        end();
        ZuPtr<Stream> const stream = makeObject<Stream>(data, this);
        stream_ = stream;
        isOpen_ = true;
        return stream;
    }

    // Also when the caller has closed the stream.
    bool isOpen() const { return isOpen_; }

    void end()
    {
        isOpen_ = false;
        failure_ = nullptr;
        if (stream_)
            stream_->close();
    }

    // For an item that is to be kept: throws what has failed while the caller wrote. Whatever came later, a piece is
    // missing.
    void finish()
    {
        std::exception_ptr const failure = failure_;
        end();
        if (failure)
            std::rethrow_exception(failure);
    }

private:
    class Stream : public FilteredStream {
    public:
        Stream(ZuStream* data, ItemInput* input) : FilteredStream(data), input_(input) {}
        ~Stream() override { leave(); }

        unsigned int read(void*, unsigned int) override { throw ZuException(ZuStatus::cannotRead); }
        unsigned int write(void const* buffer, unsigned int size) override
        {
            ZuStream& data = openParent();
            if (input_->failure_)
                std::rethrow_exception(input_->failure_);
            try {
                return data.write(buffer, size);
            } catch (...) {
                input_->failure_ = std::current_exception();
                throw;
            }
        }
        // Codecs and ciphers would take it for the end of the data.
        void flush() override { openParent(); }
        void close() override
        {
            leave();
            FilteredStream::close();
        }

    private:
        void leave()
        {
            if (input_)
                input_->stream_ = nullptr;
            input_ = nullptr;
        }

        ItemInput* input_;
    };

    Stream* stream_ = nullptr;
    bool isOpen_ = false;
    std::exception_ptr failure_;
};
