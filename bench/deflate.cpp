// Deflate beside zlib, which gzip's speed and sizes follow closely, and beside libdeflate, which needs all data at
// once.

#include "sample_data.h"

#include <Brimcore/codecs/codec_library.h>

#include <benchmark/benchmark.h>
#include <libdeflate.h>
#include <zlib.h>

#include <vector>

namespace {

// Only adds up the sizes and drops the data, so no output buffer distorts the measurement.
// Returning the full size tells the encoder that all was taken.
std::uint32_t countOutput(void const*, std::uint32_t size, void* total)
{
    *static_cast<std::size_t*>(total) += size;
    return size;
}

// The encoder keeps its state in the work area and hands its output to countOutput, with &size as
// the total. The size is complete only after the flush, which delivers what is still held back.
std::size_t deflateHere(std::string const& data, int level)
{
    std::vector<char> workArea(zuGetDeflateBufferSize());
    std::size_t size = 0;
    zudeflate_reset(countOutput, workArea.data(), &size, level, 1);
    zudeflate_write(workArea.data(), data.data(), data.size());
    zudeflate_flush(workArea.data());
    return size;
}

std::size_t deflateByZlib(std::string const& data, int level)
{
    std::vector<Bytef> output(65'536);
    z_stream stream = {};
    // Negative window bits give raw deflate data without zlib's header and checksum, so that the
    // sizes can be compared.
    deflateInit2(&stream, level, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
    stream.avail_in = data.size();
    // The input is there as a whole, but the output buffer holds 64 KiB. Each round overwrites the
    // last one and total_out keeps the sum, until zlib reports the end of the stream.
    do {
        stream.next_out = output.data();
        stream.avail_out = output.size();
    } while (deflate(&stream, Z_FINISH) != Z_STREAM_END);
    std::size_t const size = stream.total_out;
    deflateEnd(&stream);
    return size;
}

std::size_t deflateByLibdeflate(std::string const& data, int level)
{
    libdeflate_compressor* const compressor = libdeflate_alloc_compressor(level);
    // The bound covers the worst case for this size, so the single call has enough room.
    std::vector<char> output(libdeflate_deflate_compress_bound(compressor, data.size()));
    std::size_t const size =
        libdeflate_deflate_compress(compressor, data.data(), data.size(), output.data(), output.size());
    libdeflate_free_compressor(compressor);
    return size;
}

void run(benchmark::State& state, std::size_t (*compress)(std::string const&, int), std::string const& (*sample)())
{
    // Fetched before the loop, so that producing the sample is not timed.
    std::string const& data = sample();
    std::size_t size = 0;
    for (auto _ : state)
        size = compress(data, state.range(0));
    state.SetBytesProcessed(state.iterations() * data.size());
    // Smaller is better: 350,000 bytes from 1,000,000 show as 35.
    state.counters["percent"] = 100.0 * size / data.size();
}

// Every pairing of encoder and sample runs at levels 1, 6 and 9, which reach run as
// state.range(0).
#define MEASURE(name, compress, sample)                                                                                \
    BENCHMARK_CAPTURE(run, name, compress, sample)->Arg(1)->Arg(6)->Arg(9)->Unit(benchmark::kMillisecond)

MEASURE(text, deflateHere, sampleText);
MEASURE(text_zlib, deflateByZlib, sampleText);
MEASURE(text_libdeflate, deflateByLibdeflate, sampleText);
MEASURE(binary, deflateHere, sampleBinary);
MEASURE(binary_zlib, deflateByZlib, sampleBinary);
MEASURE(binary_libdeflate, deflateByLibdeflate, sampleBinary);

} // namespace
