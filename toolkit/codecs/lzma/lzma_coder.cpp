/*
 * Runs liblzma's raw LZMA coders between callbacks, with the short head that ZIP wants in front.
 * The encoder writes the head in start(), takes data in encode() and flushes in finish(), in that
 * order. The decoder reads the head, sets itself up from the properties in it, and then pulls
 * input until the size or the end mark is reached. Both send their output through step().
 */
#include "codecs/lzma/lzma_coder.h"
#include "codecs/record_step.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

namespace {

constexpr unsigned int propertiesSize = 5;
// The last two bytes are the size of the properties, low byte first. The decoder checks these two
// and ignores the version before them.
constexpr std::array<std::uint8_t, 4> versionAndSize = {4, 65, propertiesSize, 0};
using Head = std::array<std::uint8_t, versionAndSize.size() + propertiesSize>;

constexpr std::uint32_t smallestDictionary = 4096;
constexpr std::uint64_t unknownSize = ~std::uint64_t{0};

// LZMA_STREAM_END would come out as otherFailure, so callers that can meet it have to test for it
// first.
LzmaResult resultOf(lzma_ret answer, LzmaResult otherFailure)
{
    return answer == LZMA_OK ? LzmaResult::success : answer == LZMA_MEM_ERROR ? LzmaResult::noMemory : otherFailure;
}

bool readHead(zu_read_func* read, void* parameter, std::span<std::uint8_t> head)
{
    // A read may bring less than was asked for: if 4 of the 9 bytes come, the next round asks for
    // the other 5. Only 0 means the end.
    while (!head.empty()) {
        std::uint32_t const size = read(head.data(), head.size(), parameter);
        if (size == 0)
            return false;
        head = head.subspan(size);
    }
    return true;
}

} // namespace

lzma_ret LzmaCoder::step(std::span<std::uint8_t const>& input, lzma_action action, std::uint64_t limit)
{
    // With 100 bytes left to the limit, the coder sees a buffer of 100 bytes and can't write past
    // the size that the caller expects.
    std::span const output = std::span(output_).first(std::min<std::uint64_t>(output_.size(), limit));
    std::span<std::uint8_t> room = output;
    lzma_ret const answer = stepOnRecord(stream_, input, room, [&] { return lzma_code(&stream_, action); });
    if (room.size() < output.size())
        write(output.first(output.size() - room.size()));
    return answer;
}

LzmaResult LzmaEncoder::start(std::uint32_t level, std::uint32_t option, std::uint32_t dictionarySize)
{
    // From here on longer contexts for literals pay off.
    constexpr std::uint32_t largeDictionary = 12 << 20;

    lzma_options_lzma options = {};
    options.dict_size = std::max(dictionarySize, smallestDictionary);
    // liblzma allows lc and lp to add up to 4 at most, so lp has to stay 0 for the larger lc.
    options.lc = dictionarySize > largeDictionary ? 4 : 3;
    options.lp = 0;
    options.pb = 2;
    options.mode = level & 1 ? LZMA_MODE_NORMAL : LZMA_MODE_FAST;
    options.nice_len = 128;
    options.mf = LZMA_MF_BT4;
    // The plain LZMA1 filter would always write an end mark; the extended one leaves the choice to
    // this flag.
    options.ext_flags = option & 1 ? 0 : LZMA_LZMA1EXT_ALLOW_EOPM;
    lzma_filter const filters[] = {{LZMA_FILTER_LZMA1EXT, &options}, {LZMA_VLI_UNKNOWN, nullptr}};

    if (lzma_ret const answer = lzma_raw_encoder(&stream_, filters); answer != LZMA_OK)
        return resultOf(answer, LzmaResult::refused);
    Head head;
    std::uint8_t* const properties = std::ranges::copy(versionAndSize, head.data()).out;
    if (lzma_properties_encode(filters, properties) != LZMA_OK)
        return LzmaResult::refused;
    // Written last, so that a refused start puts nothing out.
    write(head);
    return LzmaResult::success;
}

LzmaResult LzmaEncoder::encode(std::span<std::uint8_t const> data)
{
    lzma_ret answer = LZMA_OK;
    while (!data.empty() && answer == LZMA_OK)
        answer = step(data, LZMA_RUN);
    return resultOf(answer, LzmaResult::failed);
}

LzmaResult LzmaEncoder::finish()
{
    std::span<std::uint8_t const> none;
    lzma_ret answer = LZMA_OK;
    // LZMA_OK means that more output is waiting than the buffer could hold.
    while (answer == LZMA_OK)
        answer = step(none, LZMA_FINISH);
    return answer == LZMA_STREAM_END ? LzmaResult::success : resultOf(answer, LzmaResult::failed);
}

LzmaResult LzmaDecoder::start(zu_read_func* read, void* parameter, std::uint64_t size)
{
    Head head;
    if (!readHead(read, parameter, head) || head[2] != propertiesSize || head[3] != 0)
        return LzmaResult::noHead;
    // Data of known size may have an end mark or not. liblzma can find out by itself, but takes good data for damaged
    // ones when the mark lies across two pieces of input: so it isn't told the size, and stopped there.
    lzma_filter filters[] = {{LZMA_FILTER_LZMA1, nullptr}, {LZMA_VLI_UNKNOWN, nullptr}};
    if (lzma_properties_decode(filters, nullptr, &head[versionAndSize.size()], propertiesSize) != LZMA_OK)
        return LzmaResult::refused;
    // liblzma takes the options from malloc when it is given no allocator, and leaves it to the
    // caller to free them.
    std::unique_ptr<void, decltype(&std::free)> const owner(filters[0].options, &std::free);
    // The data may ask for gigabytes, but nothing refers to what lies before their start.
    std::uint32_t& dictionary = static_cast<lzma_options_lzma*>(filters[0].options)->dict_size;
    // A dictionary of 64 MB for 1 MB of data shrinks to 1 MB, and for 100 bytes to 4096. With an
    // unknown size the wish of the data stands.
    dictionary = std::max<std::uint64_t>(std::min<std::uint64_t>(dictionary, size), smallestDictionary);
    return resultOf(lzma_raw_decoder(&stream_, filters), LzmaResult::refused);
}

LzmaResult LzmaDecoder::decode(zu_read_func* read, void* parameter, std::uint64_t size)
{
    if (LzmaResult const result = start(read, parameter, size); result != LzmaResult::success)
        return result;
    std::array<std::uint8_t, 32 * 1024> buffer;
    std::span<std::uint8_t const> input;
    lzma_action action = LZMA_RUN;
    // For a known size this ends without waiting for a mark, and at once for size 0. An unknown
    // size is never reached, so that only the mark ends the loop well.
    while (stream_.total_out < size) {
        if (input.empty() && action == LZMA_RUN) {
            input = std::span(buffer).first(read(buffer.data(), buffer.size(), parameter));
            // No more reads after this. If the data are cut off, liblzma soon answers
            // LZMA_BUF_ERROR for want of progress, which ends the loop as failed.
            if (input.empty())
                action = LZMA_FINISH;
        }
        lzma_ret const answer = step(input, action, size - stream_.total_out);
        // A mark that comes before the known size means that data are missing.
        if (answer == LZMA_STREAM_END)
            return size == unknownSize || stream_.total_out == size ? LzmaResult::success : LzmaResult::failed;
        if (answer != LZMA_OK)
            return resultOf(answer, LzmaResult::failed);
    }
    return LzmaResult::success;
}
