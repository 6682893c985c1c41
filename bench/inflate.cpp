// Inflate beside zlib and libdeflate: all in memory, in one run.

#include "sample_data.h"

#include <Brimcore/codecs/codec_library.h>

#include <benchmark/benchmark.h>
#include <libdeflate.h>
#include <zlib.h>

#include <cstdlib>

namespace {

// The state that the two callbacks share during one run of inflateHere. It refers to the
// compressed string without copying it, so that string must outlive it; "output" moves forward as
// data arrives.
struct Memory {
    std::string const& compressed;
    std::size_t position = 0;
    char* output;
};

std::uint32_t readMemory(void* buffer, std::uint32_t size, void* parameter)
{
    auto& memory = *static_cast<Memory*>(parameter);
    // copy takes at most what is left. Of 100,000 bytes, reads of 65,536 get 65,536, then 34,464,
    // then 0, which marks the end of the input.
    std::size_t const count = memory.compressed.copy(static_cast<char*>(buffer), size, memory.position);
    memory.position += count;
    return count;
}

std::uint32_t writeMemory(void const* data, std::uint32_t size, void* parameter)
{
    auto& memory = *static_cast<Memory*>(parameter);
    // copy_n returns the place after the last byte, where the next piece goes. The output must
    // have room for the whole result beforehand.
    memory.output = std::copy_n(static_cast<char const*>(data), size, memory.output);
    return size;
}

bool inflateHere(std::string const& compressed, std::string& output)
{
    // Allocated in the first call and reused, so its cost does not recur in each iteration.
    static std::string workArea(zuGetInflateBufferSize(), 0);
    Memory memory = {.compressed = compressed, .output = output.data()};
    return zuinflate(readMemory, writeMemory, workArea.data(), &memory, 1) == 0;
}

// The same library through its stream interface: input and output are each given as one whole
// buffer, so a single call can finish. The result is kept before the stream is ended.
bool inflateInSteps(std::string const& compressed, std::string& output)
{
    zu_stream stream = {};
    // The stream gets its working memory from these two functions in every iteration, so that the
    // allocation is timed here.
    stream.zalloc = [](void*, std::uint32_t items, std::uint32_t size) { return std::malloc(items * size); };
    stream.zfree = [](void*, void* block) { std::free(block); };
    zuInflateStreamInit(&stream, 1);
    stream.next_in = reinterpret_cast<std::uint8_t const*>(compressed.data());
    stream.avail_in = compressed.size();
    stream.next_out = reinterpret_cast<std::uint8_t*>(output.data());
    stream.avail_out = output.size();
    bool const isWhole = zuInflateStream(&stream, 2) == 1;
    zuInflateStreamEnd(&stream);
    return isWhole;
}

bool inflateByZlib(std::string const& compressed, std::string& output)
{
    z_stream stream = {};
    inflateInit2(&stream, -MAX_WBITS);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(compressed.data()));
    stream.avail_in = compressed.size();
    stream.next_out = reinterpret_cast<Bytef*>(output.data());
    stream.avail_out = output.size();
    // With Z_FINISH and room for everything, one call is enough. Any other result means that the
    // data is damaged or the output too small.
    bool const isWhole = inflate(&stream, Z_FINISH) == Z_STREAM_END;
    inflateEnd(&stream);
    return isWhole;
}

bool inflateByLibdeflate(std::string const& compressed, std::string& output)
{
    static libdeflate_decompressor* const decompressor = libdeflate_alloc_decompressor();
    // Without a place for the actual size, libdeflate succeeds only if the data fills the output
    // exactly, so success also confirms the length.
    return libdeflate_deflate_decompress(decompressor, compressed.data(), compressed.size(), output.data(),
                                         output.size(), nullptr) == LIBDEFLATE_SUCCESS;
}

// Makes the common input for all decoders: raw deflate data at level 9, without a header, as the
// negative window bits ask.
std::string compressed(std::string const& data)
{
    z_stream stream = {};
    deflateInit2(&stream, 9, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
    // deflateBound gives the most that this stream can need, so the single deflate call below can
    // finish. The string is then cut to the real size.
    std::string result(deflateBound(&stream, data.size()), 0);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
    stream.avail_in = data.size();
    stream.next_out = reinterpret_cast<Bytef*>(result.data());
    stream.avail_out = result.size();
    deflate(&stream, Z_FINISH);
    result.resize(stream.total_out);
    deflateEnd(&stream);
    return result;
}

void run(benchmark::State& state, bool (*extract)(std::string const&, std::string&), std::string const& (*sample)())
{
    std::string const input = compressed(sample());
    // Every decoder relies on the output having exactly the size of the original sample.
    std::string output(sample().size(), 0);
    for (auto _ : state)
        if (!extract(input, output))
            state.SkipWithError("damaged");
    // Counts the bytes that come out, not the compressed ones, so the rates of text and binary
    // data mean the same.
    state.SetBytesProcessed(state.iterations() * output.size());
}

BENCHMARK_CAPTURE(run, text, inflateHere, sampleText);
BENCHMARK_CAPTURE(run, text_in_steps, inflateInSteps, sampleText);
BENCHMARK_CAPTURE(run, text_zlib, inflateByZlib, sampleText);
BENCHMARK_CAPTURE(run, text_libdeflate, inflateByLibdeflate, sampleText);
BENCHMARK_CAPTURE(run, binary, inflateHere, sampleBinary);
BENCHMARK_CAPTURE(run, binary_in_steps, inflateInSteps, sampleBinary);
BENCHMARK_CAPTURE(run, binary_zlib, inflateByZlib, sampleBinary);
BENCHMARK_CAPTURE(run, binary_libdeflate, inflateByLibdeflate, sampleBinary);

} // namespace
