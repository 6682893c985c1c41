// Deflate beside zlib, which gzip's speed and sizes follow closely.

#include "sample_data.h"

#include <Brimcore/codecs/codec_library.h>

#include <benchmark/benchmark.h>
#include <zlib.h>

#include <vector>

namespace {

std::uint32_t countOutput(void const*, std::uint32_t size, void* total)
{
    *static_cast<std::size_t*>(total) += size;
    return size;
}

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
    deflateInit2(&stream, level, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
    stream.avail_in = data.size();
    do {
        stream.next_out = output.data();
        stream.avail_out = output.size();
    } while (deflate(&stream, Z_FINISH) != Z_STREAM_END);
    std::size_t const size = stream.total_out;
    deflateEnd(&stream);
    return size;
}

void run(benchmark::State& state, std::size_t (*compress)(std::string const&, int), std::string const& (*sample)())
{
    std::string const& data = sample();
    std::size_t size = 0;
    for (auto _ : state)
        size = compress(data, state.range(0));
    state.SetBytesProcessed(state.iterations() * data.size());
    state.counters["percent"] = 100.0 * size / data.size();
}

BENCHMARK_CAPTURE(run, text, deflateHere, sampleText)->Arg(1)->Arg(5)->Arg(9)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run, text_zlib, deflateByZlib, sampleText)->Arg(1)->Arg(5)->Arg(9)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run, binary, deflateHere, sampleBinary)->Arg(1)->Arg(5)->Arg(9)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run, binary_zlib, deflateByZlib, sampleBinary)->Arg(1)->Arg(5)->Arg(9)->Unit(benchmark::kMillisecond);

} // namespace
