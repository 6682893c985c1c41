// How long it takes to find out that a file and its container, changed in the same second, hold the same: beside
// decrypting the container and comparing with "cmp".

#include "container/crypto_copy_handler.h"
#include "engine/pair_parts.h"

#include <benchmark/benchmark.h>
#include <log4cplus/logger.h>

#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;
using namespace Daxel;

// Holds a large random file, the container made from it, and the pair of folders that both
// benchmarks work on. The constructor does all the slow preparation, so that a benchmark only has
// to touch files() before its loop.
struct ChangedInBoth {
    ChangedInBoth()
    {
        log4cplus::Logger::getRoot().setLogLevel(log4cplus::OFF_LOG_LEVEL);
        for (char const* const name : {"in", "out", "temp"})
            fs::create_directories(top / name);
        run("head -c 500M /dev/urandom > in/large");
        // The pair owns the handler from here on and deletes it. The raw pointer stays for calls
        // on the concrete type and must not be deleted here.
        pair.copyHandler.reset(handler);
        pair.source.folder = (top / "in").wstring();
        pair.dest.folder = (top / "out").wstring();
        pair.tempFolder = (top / "temp").native();
        // The handler gets the same folders as the pair, and its key as well, before the first
        // copy below, which needs them to make the container.
        handler->setInsideFolder(pair.source.folder);
        handler->setOutsideFolder(pair.dest.folder);
        handler->setTempFolder(pair.tempFolder.wstring());
        handler->setAssetKey("me", 1, "key", L"");
        copy("in/large", "out/large.daxel");
    }
    ~ChangedInBoth() { fs::remove_all(top); }

    void copy(char const* from, char const* to)
    {
        if (!handler->copyFile((top / from).native(), (top / to).native()))
            throw std::runtime_error("Can't copy");
    }

    void run(std::string const& command) const
    {
        if (std::system(("cd " + top.native() + " && " + command).c_str()) != 0)
            throw std::runtime_error(command);
    }

    fs::path const top = fs::temp_directory_path() / ("conflict_bench_" + std::to_string(::getpid()));
    PairParts pair;
    CryptoSyncCopyHandler* const handler = new CryptoSyncCopyHandler; // the pair's
};

// Made at the first call and shared afterwards; the folder goes when the program ends.
ChangedInBoth& files()
{
    static ChangedInBoth made;
    return made;
}

void conflictCheck(benchmark::State& state)
{
    // The first call of files() happens here, before the loop, so making the samples is not timed.
    SyncObject const plain{false, 1, (files().top / "in/large").wstring()};
    SyncObject const container{false, 1, (files().top / "out/large.daxel").wstring()};
    // An iteration passes only if the check returns false, meaning no conflict, and source.states
    // has an entry afterwards.
    for ([[maybe_unused]] auto _ : state)
        if (files().pair.isFileConflictCopy(plain, container) || files().pair.source.states.empty())
            state.SkipWithError("The files are the same");
}

void decryptAndCmp(benchmark::State& state)
{
    for ([[maybe_unused]] auto _ : state) {
        files().copy("out/large.daxel", "temp/large");
        // cmp ends with a non-zero status at a difference, which run turns into an exception. The
        // decrypted copy is removed so that the next iteration writes a new file.
        files().run("cmp in/large temp/large && rm temp/large");
    }
}

BENCHMARK(conflictCheck)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(4);
BENCHMARK(decryptAndCmp)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(4);

} // namespace
