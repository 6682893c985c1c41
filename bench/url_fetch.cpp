// Downloading 1 GB over HTTP and FTP beside curl, from servers on this machine.

#include "helpers/temporary_folder.h"
#include "zip/fetch/python_server.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <vector>

namespace {

// Each benchmark reads the same file of 1 GiB to its end over the loopback address, either through
// the library's stream or by a curl process, and reports bytes per second. urlOf prepares the file
// and both servers when it is called, which happens before the timed loop, so that none of this is
// measured. Real time is what counts, since curl's work happens outside of the benchmark's own
// process.
constexpr std::uint32_t fileSize = 1 << 30;

// Its large file on a server that goes on until the benchmarks end.
std::string urlOf(std::string const& scheme)
{
    // Statics are destroyed in reverse order: the servers, constructed later, go before the folder
    // they serve.
    static TemporaryFolder const folder;
    std::ofstream(folder / "file").close();
    // Growing the emptied file gives zeros to read without any being written here.
    std::filesystem::resize_file(folder / "file", fileSize);
    static PythonServer const http("http_server.py", folder.path()), ftp("ftp_server.py", folder.path());
    return scheme + "://anna:word@127.0.0.1:" + (scheme == "http" ? http : ftp).port + "/file";
}

void fetch(benchmark::State& state, char const* scheme, FILE* (*open)(fetch_url*))
{
    std::string const address = urlOf(scheme);
    std::vector<char> piece(1 << 16);
    std::size_t total = 0;
    for (auto _ : state) {
        FetchUrl const url(fetchParseURL(address.c_str()));
        FILE* const stream = open(url.get());
        // Without a stream the count is 0 at once, and the loop is left before fread could get a
        // null pointer.
        while (std::size_t const count = stream ? std::fread(piece.data(), 1, piece.size(), stream) : 0)
            total += count;
        if (!stream || std::fclose(stream) != 0)
            state.SkipWithError(fetchLastErrString);
    }
    state.SetBytesProcessed(total);
}

void fetchWithCurl(benchmark::State& state, char const* scheme)
{
    std::string const command = "curl -s -o /dev/null " + urlOf(scheme);
    for (auto _ : state) {
        if (std::system(command.c_str()) != 0)
            state.SkipWithError("curl failed");
    }
    // The output is thrown away, so the bytes are computed. The product has 64 bits: 4 rounds give
    // 4,294,967,296, which would be 0 in 32 bits.
    state.SetBytesProcessed(state.iterations() * fileSize);
}

BENCHMARK_CAPTURE(fetch, http, "http",
                  [](fetch_url* url) { return fetchGetHTTP(url, nullptr, "d", nullptr, 0, nullptr); })
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(fetchWithCurl, http, "http")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(fetch, ftp, "ftp", [](fetch_url* url) { return fetchGetFTP(url, "dp"); })
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(fetchWithCurl, ftp, "ftp")->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
