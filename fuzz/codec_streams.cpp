// The extracting streams have to get through anything, and to give the same bytes in pieces of any size.

#include "codecs/bzip2/bzip2_extract_stream.h"
#include "codecs/kvd_streams/kvd_extract_stream.h"
#include "codecs/lzma/lzma_streams.h"
#include "helpers/test_stream.h"

#include <cstdlib>

namespace {

// Bounds the output, since a few damaged bytes can expand enormously. The read loop checks it
// between reads, so a result may exceed it by less than one output piece.
constexpr std::size_t mostOutput = 300'000;

struct Result {
    unsigned int status = 0;
    std::string output;

    bool operator==(Result const&) const = default;
};

ZuPtr<ZuCompressStream> extractor(unsigned int kind, ZuStream* source)
{
    switch (kind % 5) {
    case 0:
        return KVDExtractStream::create(source, ZU_METHOD_DEFLATE, 0);
    case 1:
        return KVDExtractStream::create(source, ZU_METHOD_DEFLATE64, 0);
    case 2:
        return BZip2ExtractStream::create(source, 0);
    case 3:
        return LZMAExtractStream::create(source, mostOutput / 2);
    default:
        return KVDExtractStream::create(source, ZU_METHOD_KVD_IMPLODE, 0);
    }
}

Result extract(unsigned int kind, std::string const& data, unsigned int atOnce, std::size_t outputPiece)
{
    ZuPtr<TestStream> const source = new TestStream(data);
    source->atOnce = atOnce;
    Result result;
    try {
        ZuPtr<ZuCompressStream> const stream = extractor(kind, source);
        // A stream that cannot be read is run through copyTo instead, in one go, so outputPiece
        // has no effect on it.
        if (!(stream->getStat(nullptr) & ZuStreamState::readable)) {
            ZuPtr<TestStream> const target = new TestStream;
            target->room = mostOutput;
            stream->copyTo(target, zuCopyAll, nullptr, nullptr);
            result.output = target->data;
            return result;
        }
        // The starting count of 1 only gets the loop going. Each turn grows the string by a full
        // piece, reads into the new part and trims it to what arrived; a count of 0 ends the loop.
        for (std::size_t count = 1; count > 0 && result.output.size() < mostOutput;) {
            std::size_t const size = result.output.size();
            result.output.resize(size + outputPiece);
            count = stream->read(result.output.data() + size, outputPiece);
            result.output.resize(size + count);
        }
    } catch (ZuException const& failure) {
        // What came out before depends on the pieces.
        return {.status = failure.getStatus(), .output = {}};
    }
    return result;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    if (size < 3)
        return 0;
    std::string const input(data + 3, data + size);
    Result const whole = extract(data[0], input, ~0U, mostOutput);
    // Output that reached the limit is not compared, because the piece size decides where reading
    // stops: full pieces of 301 bytes would end at 300,097, not 300,000. A failure has empty
    // output, so there the second run has to end with the same status.
    if (whole.output.size() < mostOutput && extract(data[0], input, 1 + data[1], 1 + data[2] * 300) != whole)
        std::abort();
    return 0;
}
