// Cycles over 100,000 files, beside "rsync -an" of the plain tree onto a copy of it. The engine's pauses are switched
// off.

#include "engine/content_hashes.h"
#include "engine/copy_handler_interface.h"
#include "engine/sync_pair.h"
#include "support/clock.h"

#include <benchmark/benchmark.h>
#include <boost/filesystem/operations.hpp>
#include <log4cplus/logger.h>

#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string>
#include <sys/stat.h>

namespace {

namespace fs = std::filesystem;
using namespace Daxel;

// Builds three trees of 100,000 small files and times the cycles of a SyncPair between the plain
// and the encrypted one: without changes, after a folder is renamed and after a file is deleted.
// The benchmarks share these trees and have to leave the two in step for the next. quietPair gives
// each of them a new pair that has been through one cycle, so that the first isn't timed. The
// third tree is there for rsync to compare.
constexpr int folders = 100;
constexpr int filesInEach = 1000;

// Nothing is to be copied here. The containers are as plain as the files.
class NoCopies : public ISyncCopyHandler {
public:
    // Set when the engine wants a file copied, which means that it takes the trees for different.
    // Static, so that runCycle can read it without the handler; it isn't reset, so later cycles
    // fail as well.
    static inline bool isAsked = false;

    bool copyFile(boost::filesystem::path, boost::filesystem::path) override
    {
        isAsked = true;
        return false;
    }
    bool copyDir(boost::filesystem::path, boost::filesystem::path) override { return true; }
    std::vector<std::wstring> conflictCopy(std::wstring&, std::wstring&) override { return {}; }
    std::wstring handleExtension(std::wstring path) override { return path; }
    std::wstring addExtension(std::wstring path) override { return path; }
    std::wstring removeExtension(std::wstring path) override { return path; }
    bool mayRename(std::wstring, std::wstring) override { return true; }
    std::optional<timespec> savedAt(std::wstring const&) override { return std::nullopt; }
    std::optional<std::uint32_t> checkSumOf(std::wstring const& container) override
    {
        // Containers hold the same bytes as the plain files here, so the checksum of the file is
        // also that of its contents.
        return checkSumOfFile(boost::filesystem::path(container).native());
    }
    Copied lastCopy() const override { return {}; }
};

class Trees {
public:
    Trees()
    {
        for (int folder = 0; folder < folders; ++folder) {
            std::string const name = "all/folder " + std::to_string(folder);
            for (char const* const root : {"plain", "copy", "encrypted"})
                fs::create_directories(top_ / root / name);
            for (int file = 0; file < filesInEach; ++file) {
                std::string const path = name + "/document " + std::to_string(file) + ".txt";
                for (std::string const& target : {"plain/" + path, "copy/" + path, "encrypted/" + path + ".daxel"}) {
                    // The temporary stream is closed at the end of this statement, before the time
                    // is set. A later write would change the time again.
                    std::ofstream(top_ / target) << path;
                    // Access and modification time, the same for all three trees; rsync takes
                    // files for equal by size and modification time.
                    timespec const times[] = {{1'700'000'000, 0}, {1'700'000'000, 0}};
                    utimensat(AT_FDCWD, (top_ / target).c_str(), times, 0);
                }
            }
        }
    }
    ~Trees() { fs::remove_all(top_); }

    fs::path operator/(char const* name) const { return top_ / name; }

private:
    // mkdtemp replaces the X's in place and returns a pointer into name, so the string has to be
    // writable, and the path copies it before name goes.
    fs::path const top_ = [] {
        std::string name = (fs::temp_directory_path() / "bench_XXXXXX").native();
        return fs::path(mkdtemp(name.data()));
    }();
};

Trees const& trees()
{
    // Made at first use, outside the timed loops, and destroyed at the end of the program, which
    // removes the temporary folder.
    static Trees const made;
    return made;
}

void runCycle(SyncPair& pair)
{
    pair.syncCycle();
    // Checked after each cycle, so that an engine that failed or began to copy doesn't yield a
    // time that looks valid.
    if (!pair.isOk() || NoCopies::isAsked)
        throw std::logic_error("The two folders aren't in step");
}

std::unique_ptr<SyncPair> quietPair()
{
    auto pair = std::make_unique<SyncPair>();
    log4cplus::Logger::getRoot().setLogLevel(log4cplus::OFF_LOG_LEVEL);
    // Holds for the whole process, like the log level. With the pauses, a cycle would be timed for
    // its waiting.
    Clock::sleep = [](auto) {};
    // Only the first pair creates it; for later ones it exists already, which create_directory
    // doesn't treat as an error.
    fs::create_directory(trees() / "state");
    pair->setSyncCopyHandler(new NoCopies);
    pair->setStatePath((trees() / "state").wstring());
    pair->setSourceFolder((trees() / "plain").wstring());
    pair->setDestFolder((trees() / "encrypted").wstring());
    pair->initState();
    runCycle(*pair);
    return pair;
}

void idleCycle(benchmark::State& state)
{
    auto const pair = quietPair();
    for ([[maybe_unused]] auto _ : state)
        runCycle(*pair);
}

void renamedFolder(benchmark::State& state)
{
    auto const pair = quietPair();
    bool isRenamed = false;
    for ([[maybe_unused]] auto _ : state) {
        // The name goes back and forth, so each iteration is one rename: from all to renamed, then
        // from renamed to all.
        fs::rename(trees() / "plain" / (isRenamed ? "renamed" : "all"),
                   trees() / "plain" / (isRenamed ? "all" : "renamed"));
        isRenamed = !isRenamed;
        runCycle(*pair);
        // isRenamed has been turned over by now, so this asks for the new name.
        if (!fs::exists(trees() / "encrypted" / (isRenamed ? "renamed" : "all")))
            state.SkipWithError("The folder wasn't renamed");
    }
    // After an odd number of iterations the folder is still called renamed. It gets its name back,
    // and a cycle carries that over, because deletedFile and the next call of this function look
    // for all.
    if (isRenamed) {
        fs::rename(trees() / "plain/renamed", trees() / "plain/all");
        runCycle(*pair);
    }
}

void deletedFile(benchmark::State& state)
{
    auto const pair = quietPair();
    for ([[maybe_unused]] auto _ : state) {
        // Static, because the function can be called several times with different iteration
        // counts. Starting again at 0 would name files that are already gone, and the cycle would
        // have nothing to delete.
        static int number = 0;
        std::string const name = "all/folder 7/document " + std::to_string(number++) + ".txt";
        fs::remove(trees() / "plain" / name);
        runCycle(*pair);
        if (fs::exists(trees() / "encrypted" / (name + ".daxel")))
            state.SkipWithError("The container wasn't deleted");
    }
}

void rsyncDryRun(benchmark::State& state)
{
    // With the slash behind the source, rsync compares what is in the two folders; without it, it
    // would look for a folder named plain within the copy.
    std::string const command =
        "rsync -an '" + (trees() / "plain").native() + "/' '" + (trees() / "copy").native() + "/'";
    for ([[maybe_unused]] auto _ : state)
        if (std::system(command.c_str()) != 0)
            state.SkipWithError("No rsync");
}

BENCHMARK(idleCycle)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(renamedFolder)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(deletedFile)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(rsyncDryRun)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
