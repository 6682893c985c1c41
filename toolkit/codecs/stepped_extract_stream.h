// What decoders share whose codec is fed piece by piece.

#pragma once

#include "codecs/compress_stream.h"

#include <span>

class SteppedExtractStream : public CompressStream {
public:
    // At the end of the data, an inner stream that can seek stands right behind them.
    unsigned int read(void* buffer, unsigned int size) override;

protected:
    // Size 0 asks for the usual one.
    explicit SteppedExtractStream(unsigned int bufferSize);

    void algorithmStart() override;

    // Uses up input and fills output, and shortens both by as much; answers true at the end of the data, and throws
    // when they are damaged. If it leaves room before, it gets more input behind the few bytes that it may have left.
    // isLast says that there is no more.
    virtual bool extract(std::span<unsigned char const>& input, std::span<unsigned char>& output, bool isLast) = 0;

private:
    void readMore();

    ZuBuffer buffer_;
    std::span<unsigned char const> input_;
};
