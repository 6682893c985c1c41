// Copying through file streams beside cat, and listing a large folder beside find -ls.

#include "foundation/files/file_find.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"

#include <Brimcore/foundation/text_conversion.h>

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace {

namespace fs = std::filesystem;

// A temporary folder that lives as long as the object. The file system picks its path, and the
// destructor deletes it with all that the benchmark has put there.
class Folder {
public:
    Folder() { g_pFileSystem->createTempFolder(path_, nullptr); }
    ~Folder() { g_pFileSystem->deleteFolder(path_, true); }

    // The standard library and the shell need the path in the system's own form; the toolkit's
    // functions take the wide one from operator/.
    fs::path native() const { return nativeFromWide(path_.view()); }
    ZuString operator/(wchar_t const* name) const
    {
        ZuString path;
        zuFileNameMakePath(path, path_, name);
        return path;
    }

private:
    ZuString path_;
};

// 256 MiB, or 268,435,456 bytes, copied in every iteration.
constexpr std::size_t fileSize = 256 << 20;

void copyWithStreams(benchmark::State& state)
{
    Folder const folder;
    // The temporary stream closes at the end of this statement, so the source is complete before
    // the loop.
    std::ofstream(folder.native() / "source") << std::string(fileSize, 'x');
    for (auto _ : state) {
        ZuPtr<ZuStream> const source =
            zuCreateFileStream(folder / L"source", ZuFileAccess::read, 0, ZuFileDisposition::openExisting);
        // createAlways starts the target afresh, so later iterations do not append to the copy of
        // the one before.
        ZuPtr<ZuStream> const target =
            zuCreateFileStream(folder / L"target", ZuFileAccess::write, 0, ZuFileDisposition::createAlways);
        zuStreamCopyTo(source, target, zuCopyAll);
        // Closing belongs to the copy and stays within the measured time.
        target->close();
    }
    state.SetBytesProcessed(state.iterations() * fileSize);
}
BENCHMARK(copyWithStreams)->UseRealTime();

void copyWithCat(benchmark::State& state)
{
    Folder const folder;
    std::ofstream(folder.native() / "source") << std::string(fileSize, 'x');
    std::string const command = "cd " + folder.native().native() + " && cat source > target";
    // Each iteration also pays for starting a shell and cat, which hardly counts beside 256 MiB.
    for (auto _ : state)
        benchmark::DoNotOptimize(std::system(command.c_str()));
    state.SetBytesProcessed(state.iterations() * fileSize);
}
BENCHMARK(copyWithCat)->UseRealTime();

constexpr int fileCount = 100'000;

void fill(Folder const& folder)
{
    // The files are empty, as only their names and attributes matter to a listing.
    for (int i = 0; i < fileCount; ++i)
        std::ofstream(folder.native() / ("file number " + std::to_string(i) + ".txt"));
}

void listWithFileFind(benchmark::State& state)
{
    Folder const folder;
    fill(folder);
    for (auto _ : state) {
        FileFind entries;
        ZuStat stat, link;
        // find delivers the first entry and next the following ones, until one of them returns
        // false. getStat is called for each, since -ls on the other side shows attributes too.
        for (bool found = entries.find(folder / L"*"); found; found = entries.next())
            entries.getStat(stat, ZU_NAME_LONG, &link);
    }
    state.SetItemsProcessed(state.iterations() * fileCount);
}
BENCHMARK(listWithFileFind)->Unit(benchmark::kMillisecond)->UseRealTime();

// The output goes to /dev/null, so the time covers walking the folder and formatting the lines but
// no terminal or file.
void listWithFind(benchmark::State& state)
{
    Folder const folder;
    fill(folder);
    std::string const command = "find " + folder.native().native() + " -ls > /dev/null";
    for (auto _ : state)
        benchmark::DoNotOptimize(std::system(command.c_str()));
    state.SetItemsProcessed(state.iterations() * fileCount);
}
BENCHMARK(listWithFind)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
