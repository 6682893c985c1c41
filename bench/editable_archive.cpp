// Changes to archives that exist, and saves on several threads, beside what else would do it.

#include "sample_data.h"

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/archive/session.h>
#include <Brimcore/foundation/text_conversion.h>

#include <benchmark/benchmark.h>

#include <random>

namespace {

namespace fs = std::filesystem;

constexpr std::size_t largeSize = 1 << 30;
constexpr unsigned int entryCount = 200'000;
constexpr unsigned int textFiles = 200;

void run(std::string const& command)
{
    if (std::system((command + " >/dev/null 2>&1").c_str()) != 0)
        throw std::runtime_error(command);
}

std::wstring wide(fs::path const& path)
{
    return wideFromNative(path.native());
}

struct Toolkit {
    ZuPtr<ZuSession> session = zuCreateSession(nullptr);
    ZuPtr<ZuArchiveContext> context = zuCreateArchiveContext(session);
    ZuPtr<ZuItemOptions> options = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
    Toolkit() { options->setOverwrite(ZU_OVERWRITE_ALWAYS); }

    ZuPtr<ZuDelayArchive> open(fs::path const& archive)
    {
        return zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    }
    void add(ZuDelayArchive* archive, fs::path const& file)
    {
        archive->addFile(context, wide(file).c_str(), nullptr, nullptr, options, nullptr, ZuAddFlag::recurse);
    }
};

// Made once, removed at the end.
struct Samples {
    Samples()
    {
        fs::create_directories(folder / "text");
        std::mt19937_64 random;
        std::string noise(1 << 20, 0);
        std::ofstream large(folder / "noise", std::ios::binary);
        for (std::size_t size = 0; size < largeSize; size += noise.size()) {
            for (std::size_t i = 0; i < noise.size(); i += 8)
                reinterpret_cast<std::uint64_t&>(noise[i]) = random();
            large.write(noise.data(), noise.size());
        }
        large.close();
        std::ofstream(folder / "small") << "a small file";
        for (unsigned int i = 0; i < textFiles; ++i)
            std::ofstream(folder / "text" / std::to_string(i)).write(sampleText().data() + i * 10'000, 2'000'000);
        run("cd " + folder.native() + " && zip -q0 large.zip noise small && rm noise");
        run("python3 -c 'import zipfile\nz = zipfile.ZipFile(\"" + (folder / "many.zip").native() +
            "\", \"w\")\nfor i in range(" + std::to_string(entryCount) + "): z.writestr(\"f/%d\" % i, b\"x\" * 100)'");
    }
    ~Samples() { fs::remove_all(folder); }

    fs::path const folder = fs::temp_directory_path() / ("edit_bench_" + std::to_string(::getpid()));
};

fs::path const& samples()
{
    static Samples const made;
    return made.folder;
}

void replaceEntry(benchmark::State& state, char const* archive, char const* temporary)
{
    fs::path const file = samples() / archive;
    for (auto _ : state) {
        Toolkit toolkit;
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setTempPath(wide(temporary ? fs::path(temporary) : samples()).c_str());
        ZuPtr<ZuDelayArchive> const edited = toolkit.open(file);
        toolkit.add(edited, samples() / "small");
        edited->save(toolkit.context, nullptr, nullptr, options, nullptr, ZU_SORT_NONE);
    }
    state.SetBytesProcessed(state.iterations() * fs::file_size(file));
}

void command(benchmark::State& state, std::string const& text)
{
    samples();
    for (auto _ : state)
        run("cd " + samples().native() + " && " + text);
}

void compressMany(benchmark::State& state, unsigned int flags)
{
    samples();
    for (auto _ : state) {
        Toolkit toolkit;
        ZuPtr<ZuDelayArchive> const archive =
            zuOpenDelayFile(toolkit.session, toolkit.context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
        archive->setArchiveFlags(archive->getArchiveFlags() | flags);
        toolkit.add(archive, samples() / "text");
        archive->save(toolkit.context, wide(samples() / "out.zip").c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
    }
    state.SetBytesProcessed(state.iterations() * textFiles * 2'000'000ULL);
}

} // namespace

BENCHMARK_CAPTURE(replaceEntry, in_1_GB, "large.zip", nullptr)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(replaceEntry, in_1_GB_by_way_of_memory, "large.zip", "/dev/shm")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(command, cp_and_sync_1_GB, "cp large.zip copy && sync copy")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(command, zip_replaces_in_1_GB, "zip -q0 large.zip small")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

BENCHMARK_CAPTURE(replaceEntry, among_200000, "many.zip", nullptr)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(command, zip_replaces_among_200000, "zip -q many.zip small")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

BENCHMARK_CAPTURE(compressMany, on_one_thread, 0)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(compressMany, on_all_threads, ZuArchiveFlag::threaded)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(command, sevenzip_on_all_threads, "rm -f 7.zip && 7z a -tzip -mmt -mx5 7.zip text")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
