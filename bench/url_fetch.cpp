// Downloading over HTTP and FTP beside curl. HTTP_URL and FTP_URL name a large file on a server of this machine.

#include <Brimcore/zip/url_fetch.h>

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <string>
#include <vector>

namespace {

void fetch(benchmark::State& state, char const* setting, FILE* (*open)(fetch_url*))
{
    char const* const address = std::getenv(setting);
    if (!address) {
        state.SkipWithError("No server is set");
        return;
    }
    std::vector<char> piece(1 << 16);
    std::size_t total = 0;
    for (auto _ : state) {
        fetch_url* const url = fetchParseURL(address);
        FILE* const stream = open(url);
        while (std::size_t const count = stream ? std::fread(piece.data(), 1, piece.size(), stream) : 0)
            total += count;
        if (!stream || std::fclose(stream) != 0)
            state.SkipWithError(fetchLastErrString);
        fetchFreeURL(url);
    }
    state.SetBytesProcessed(total);
}

void fetchWithCurl(benchmark::State& state, char const* setting)
{
    std::string const command = std::string("curl -s -o /dev/null \"$") + setting + '"';
    for (auto _ : state)
        benchmark::DoNotOptimize(std::system(command.c_str()));
}

BENCHMARK_CAPTURE(fetch, http, "HTTP_URL",
                  [](fetch_url* url) { return fetchGetHTTP(url, nullptr, "d", nullptr, 0, nullptr); })
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(fetchWithCurl, http, "HTTP_URL")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(fetch, ftp, "FTP_URL", [](fetch_url* url) { return fetchGetFTP(url, "dp"); })
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(fetchWithCurl, ftp, "FTP_URL")->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
