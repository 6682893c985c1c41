// What one copy between the two folders costs, safely on the disk, beside ordinary tools.

#include "container/crypto_copy_handler.h"
#include "sample_data.h"
#include "support/log.h"

#include <benchmark/benchmark.h>

#include <unistd.h>

namespace {

namespace fs = std::filesystem;

// 1 GiB, against 1,000 small files of 4 KiB, which come to 4,096,000 bytes together.
constexpr std::size_t largeSize = 1 << 30;
constexpr unsigned int smallFiles = 1'000;
constexpr std::size_t smallSize = 4096;

// Made once, removed at the end.
struct Folders {
    Folders()
    {
        // Clears what an earlier process with the same number may have left behind.
        fs::remove_all(top);
        for (char const* const name : {"in", "out", "back"})
            fs::create_directories(top / name);
        writeNoise(top / "in/large", largeSize);
        // Neighbouring files begin 100 bytes apart in the sample, so their contents differ. The
        // last one reads up to byte 103,996.
        for (unsigned int i = 0; i < smallFiles; ++i)
            std::ofstream(top / "in" / std::to_string(i)).write(sampleText().data() + i * 100, smallSize);
        Daxel::Log::init();
        handler.setInsideFolder((top / "in").wstring());
        handler.setOutsideFolder((top / "out").wstring());
        handler.setTempFolder((top / "temp").wstring());
        // The folders and the key must be set before the first copy.
        handler.setAssetKey("me", 1, "key", L"");
    }
    ~Folders() { fs::remove_all(top); }

    void copy(std::string const& from, std::string const& to)
    {
        if (!handler.copyFile((top / from).native(), (top / to).native()))
            throw std::runtime_error("Can't copy " + from);
    }

    void run(std::string const& command) const
    {
        // The braces keep the redirection around the whole list, and the "cd" lets commands use
        // the same relative names as copy().
        if (std::system(("cd " + top.native() + " && { " + command + "; } >/dev/null 2>&1").c_str()) != 0)
            throw std::runtime_error(command);
    }

    // Declared before the handler and initialized before the constructor's body, which builds all
    // other paths from it.
    fs::path const top = fs::temp_directory_path() / ("container_bench_" + std::to_string(::getpid()));
    Daxel::CryptoSyncCopyHandler handler;
};

Folders& folders()
{
    static Folders made;
    return made;
}

template <class Task>
void measure(benchmark::State& state, std::size_t bytes, Task task)
{
    // Writes out what the preparation or the benchmark before has left in the system's cache, so
    // that this one does not pay for it. The first call also creates the folders outside the timed
    // loop.
    folders().run("sync");
    for (auto _ : state)
        task();
    // Three iterations over the small files count as 12,288,000 bytes.
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * bytes));
}

// The task comes last as a variadic argument, so commas in it do no harm. Its lambda captures
// nothing and reaches the folders through folders().
#define MEASURE(name, size, ...)                                                                                       \
    void name(benchmark::State& state)                                                                                 \
    {                                                                                                                  \
        measure(state, size, [] { __VA_ARGS__; });                                                                     \
    }                                                                                                                  \
    BENCHMARK(name)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3)

MEASURE(largeOut, largeSize, folders().copy("in/large", "out/large"));
// Reads the container that largeOut has left, so the order of these lines matters: benchmarks run
// as they are registered. The result gets a name of its own and leaves in/large alone for the
// tools below.
MEASURE(largeIn, largeSize, folders().copy("out/large.daxel", "in/again"));
// cp may return while the data is still only in memory; sync makes the tool wait for the disk as
// well.
MEASURE(large_cp, largeSize, folders().run("cp in/large back/large && sync back/large"));
MEASURE(large_openssl, largeSize,
        folders().run("openssl enc -aes-256-cbc -pbkdf2 -k secret -in in/large -out back/large && sync back/large"));

MEASURE(smallOut, smallFiles* smallSize,
        for (unsigned int i = 0; i < smallFiles; ++i) folders().copy("in/" + std::to_string(i),
                                                                     "out/" + std::to_string(i)));
// Needs the containers of smallOut, and writes over the plain files from which they were made.
MEASURE(smallIn, smallFiles* smallSize,
        for (unsigned int i = 0; i < smallFiles; ++i) folders().copy("out/" + std::to_string(i) + ".daxel",
                                                                     "in/" + std::to_string(i)));
// One process for each file, as each is a container of its own. The range in the shell must agree
// with smallFiles.
MEASURE(small_7z, smallFiles* smallSize,
        folders().run("for i in $(seq 0 999); do 7z a -tzip -mem=AES256 -psecret back/$i.zip in/$i; done"));

} // namespace
