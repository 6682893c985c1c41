/*
 * Gathers bits into bytes in a buffer, which goes to a callback when it is full or is emptied by
 * the caller, and counts what has left it.
 */
#include "codecs/deflate/bit_output.h"

#include <algorithm>

namespace {

// Without a callback no buffer gets full, so the rounds have a length of their own.
constexpr std::uint32_t roundSizeOfSteps = 8'252;

} // namespace

BitOutput::BitOutput(std::span<std::uint8_t> buffer, zu_write_func* write, void* parameter)
    : writer{buffer.data()}, buffer_(buffer.data()), end_(buffer_ + buffer.size()),
      roundSize_(write ? buffer.size() : roundSizeOfSteps), write_(write), parameter_(parameter)
{
}

BitWriter BitOutput::handOver(BitWriter writer)
{
    // Only the part up to end_ goes out: with a buffer of 1000 bytes and 1010 written, the last 10
    // move to the front.
    write_(buffer_, end_ - buffer_, parameter_);
    takenSize_ += end_ - buffer_;
    writer.next = std::copy(end_, writer.next, buffer_);
    return writer;
}

void BitOutput::alignToByte()
{
    // With 3 bits waiting, 5 zeros complete the byte.
    if (writer.count > 0)
        writer.put(0, 8 - writer.count);
}

// Waiting bits aren't looked at, so alignToByte must come first.
void BitOutput::putBytes(std::span<std::uint8_t const> bytes)
{
    while (!bytes.empty()) {
        if (isFull(writer))
            writer = handOver(writer);
        std::size_t const count = std::min<std::size_t>(bytes.size(), end_ - writer.next);
        writer.next = std::copy_n(bytes.data(), count, writer.next);
        bytes = bytes.subspan(count);
    }
}

void BitOutput::take()
{
    takenSize_ += waiting().size();
    writer.next = buffer_;
}

void BitOutput::handOverRest()
{
    // Bytes beyond the end go out in a second call, so that none gets more than the buffer's size.
    if (isFull(writer))
        writer = handOver(writer);
    if (!waiting().empty())
        write_(buffer_, waiting().size(), parameter_);
    take();
}

std::uint64_t BitOutput::weighedSize() const
{
    // With rounds of 1000, 2600 bytes weigh 2000 + 600 / 4 = 2150.
    std::uint64_t const size = takenSize_ + waiting().size();
    std::uint64_t const round = size % roundSize_;
    return size - round + round / 4;
}
