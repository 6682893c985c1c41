// Deflate's bits on their way out: they fill each byte from its lowest bit on, and the bytes gather in a buffer.

#pragma once

#include "codecs/deflate/byte_access.h"

#include <Brimcore/codecs/codec_library.h>

#include <span>

// The writing end by itself, so that loops can keep it in registers.
struct BitWriter {
    std::uint8_t* next;
    std::uint64_t bits = 0;
    unsigned count = 0;

    // Takes up to 56 bits. Whatever their number, 8 bytes are stored.
    void put(std::uint64_t value, unsigned length)
    {
        bits |= value << count;
        count += length;
        store(next, bits);
        next += count / 8;
        bits >>= count & ~7u;
        count &= 7;
    }
};

class BitOutput {
public:
    // Writers may go this far beyond the end of the buffer before they look whether it is full: enough for sixteen
    // tokens or the codes that head a block.
    static constexpr unsigned slack = 384;

    // The buffer goes to the callback whole whenever it is full. Without one, the caller takes the bytes between two
    // blocks, and the buffer is large enough for each.
    BitOutput(std::span<std::uint8_t> buffer, zu_write_func* write, void* parameter);

    bool hasCallback() const { return write_; }
    bool isFull(BitWriter const& writer) const { return writer.next >= end_; }
    BitWriter handOver(BitWriter writer);

    void alignToByte();
    void putBytes(std::span<std::uint8_t const> bytes);

    // Complete bytes that were neither handed over nor taken.
    std::span<std::uint8_t const> waiting() const { return {buffer_, writer.next}; }
    void take();
    // For the last bytes, which don't fill the buffer.
    void handOverRest();

    // What was written so far, as the limit for short matches sees it: bytes of the present round, which ends when the
    // buffer is full, count a quarter. That keeps the limit strict until more of the data was seen.
    std::uint64_t weighedSize() const;

    BitWriter writer;

private:
    std::uint8_t* const buffer_;
    std::uint8_t* const end_;
    std::uint32_t const roundSize_;
    zu_write_func* const write_;
    void* const parameter_;
    std::uint64_t takenSize_ = 0;
};
