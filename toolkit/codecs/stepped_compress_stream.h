// What compressors share whose codec takes its input piece by piece and fills one output buffer after the other.

#pragma once

#include "codecs/push_compress_stream.h"

class SteppedCompressStream : public PushCompressStream {
public:
    // Leaves the compressed data open: what the codec holds back comes out when they end.
    void flush() override;

protected:
    enum class Step { goesOn, complete, failed };

    // Size 0 asks for the usual one.
    explicit SteppedCompressStream(unsigned int bufferSize);

    // Uses up input and fills output, and shortens both by as much. isLast says that all input was given: then it
    // answers complete once the end of the compressed data is in the output.
    virtual Step compress(std::span<unsigned char const>& input, std::span<unsigned char>& output, bool isLast) = 0;

private:
    void compressData(std::span<unsigned char const> data) override;
    void finishData() override;
    Step compressPiece(std::span<unsigned char const>& input, bool isLast);

    ZuBuffer buffer_;
};
