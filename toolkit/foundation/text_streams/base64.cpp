/*
 * Converts whole blocks of memory to Base64 and back by running the encoding and decoding streams
 * over memory streams. Results grow in a local buffer and reach the caller's only when finished,
 * so it stays as it was for null or empty input.
 */
#include "foundation/text_streams/decode_stream.h"
#include "foundation/text_streams/encode_stream.h"

#include <cstring>
#include <limits>

namespace {

constexpr unsigned int untilZero = 0xFFFFFFFF;

// Callers calculate in 64 bits, so a size that is too large shows up here instead of wrapping
// around.
unsigned int blockSize(unsigned long long size)
{
    if (size > std::numeric_limits<unsigned int>::max())
        throw ZuException(ZuStatus::outOfMemory);
    return size;
}

} // namespace

unsigned int zuBase64Encode(ZuBuffer& buffer, void const* data, unsigned int length)
{
    if (!data || length == 0)
        return 0;
    ZuBuffer text;
    // Leaves room for the padded last group: 5 bytes become 8 characters, and 5 * 4 / 3 + 4 is 10.
    text.allocate(blockSize(length * 4ULL / 3 + 4), true);
    ZuPtr<ZuStream> const target = zuCreateMemoryStream(text.bytes(), text.size());
    ZuPtr<EncodeStream> const encoder = EncodeStream::create(target, ZU_ENCODE_BASE64, ZU_EOL_NONE, 0);
    encoder->write(data, length);
    // Writes the last, incomplete group, so it has to come before the text is moved away.
    encoder->close();
    buffer = std::move(text);
    return buffer.size();
}

unsigned int zuBase64Decode(ZuBuffer& buffer, char const* text, unsigned int length)
{
    if (!text || length == 0)
        return 0;
    if (length == untilZero)
        length = blockSize(std::strlen(text));
    // The stream only reads, but memory streams can also be written to.
    auto* const block = reinterpret_cast<unsigned char*>(const_cast<char*>(text));
    ZuPtr<DecodeStream> const decoder =
        DecodeStream::create(zuCreateMemoryStream(block, length), ZU_ENCODE_BASE64, 4096);
    ZuBuffer data;
    // More than the text can yield, so one read gets everything: 8 characters hold at most 6
    // bytes, and there is room for 10.
    data.allocate(length * 3ULL / 4 + 4);
    unsigned int const count = decoder->read(data, data.size());
    if (count > 0)
        buffer.assign(data, count);
    return count;
}
