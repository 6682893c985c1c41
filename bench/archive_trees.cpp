// Archives and folders with very many entries, each task beside the tool that one would take for it otherwise.

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/file_search.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/archive/session.h>
#include <Brimcore/foundation/text_conversion.h>

#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

constexpr unsigned int entries = 200'000;
constexpr unsigned int files = 100'000;

void run(std::string const& command)
{
    if (std::system((command + " >/dev/null 2>&1").c_str()) != 0)
        throw std::runtime_error(command);
}

// Made once, removed at the end.
struct Samples {
    Samples()
    {
        fs::remove_all(folder);
        for (unsigned int i = 0; i < files; ++i) {
            fs::path const parent = folder / "tree" / std::to_string(i / 1000);
            if (i % 1000 == 0)
                fs::create_directories(parent);
            std::ofstream(parent / ("file " + std::to_string(i) + ".txt")) << std::string(1024, 'a' + i % 26);
        }
        run("cd " + folder.native() +
            " && zip -qr tree.zip tree && python3 -c \"\n"
            "import random, zipfile\n"
            "names = ['folder/entry number %d' % i for i in range(" +
            std::to_string(entries) +
            ")]\n"
            "for archive in 'sorted.zip', 'random.zip':\n"
            "    names.sort() if archive[0] == 's' else random.Random(1).shuffle(names)\n"
            "    with zipfile.ZipFile(archive, 'w') as z:\n"
            "        for n in names: z.writestr(zipfile.ZipInfo(n), b'')\n\"");
    }
    ~Samples() { fs::remove_all(folder); }

    fs::path const folder = fs::temp_directory_path() / ("archive_bench_" + std::to_string(::getpid()));
};

fs::path const& samples()
{
    static Samples const made;
    return made.folder;
}

std::wstring wide(fs::path const& path)
{
    return wideFromNative(path.native());
}

struct Toolkit {
    ZuPtr<ZuSession> session = zuCreateSession(nullptr);
    ZuPtr<ZuArchiveContext> context = zuCreateArchiveContext(session);

    ZuPtr<ZuExtractArchiveFile> open(char const* archive) const
    {
        return zuOpenArchiveFile(session, context, wide(samples() / archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    }
};

void list(char const* archive, ZU_ITEM_SORT sort)
{
    Toolkit const toolkit;
    ZuPtr<ZuExtractArchiveFile> const reader = toolkit.open(archive);
    ZuPtr<ZuIterator> const items = reader->itemIterator(ZuItemFlag::any, true, sort, 0);
    ZuString name;
    while (ZuArchiveItem* const item = items->next())
        item->getFullName(name, nullptr, true);
}

void add()
{
    Toolkit const toolkit;
    ZuPtr<ZuCreateArchiveFile> const writer = zuCreateArchiveFile(
        toolkit.session, toolkit.context, wide(samples() / "out.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr, nullptr);
    writer->addFile(toolkit.context, wide(samples() / "tree").c_str(), nullptr, nullptr, nullptr, nullptr,
                    ZuAddFlag::recurse);
    writer->saveFile(toolkit.context, 0);
}

void extract()
{
    Toolkit const toolkit;
    toolkit.open("tree.zip")
        ->extractFilePattern(toolkit.context, L"*", wide(samples() / "out").c_str(), nullptr, nullptr, nullptr,
                             ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
}

// What a program does that keeps every file in an archive of its own.
void makeOneEntryArchives()
{
    fs::create_directory(samples() / "out");
    for (int i = 0; i < 1000; ++i) {
        Toolkit const toolkit;
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(toolkit.session, toolkit.context, wide(samples() / "out" / std::to_string(i)).c_str(),
                                ZU_ARCHIVE_ZIP, nullptr, nullptr);
        writer->addFile(toolkit.context, wide(samples() / "tree/0/file 1.txt").c_str(), nullptr, nullptr,
                        zuCreateItemOptions(ZU_ARCHIVE_ZIP), nullptr, 0);
        writer->saveFile(toolkit.context, 0);
    }
}

void search()
{
    ZuPtr<ZuFileSearch> const found = zuCreateFileSearch(nullptr);
    if (found->find((wide(samples() / "tree") + L"/*7.txt").c_str(), ZuSearchFlag::recurse, nullptr, nullptr) !=
        files / 10)
        throw std::runtime_error("The search missed files");
}

// Each run begins without the files of the one before.
template <class Task>
void measure(benchmark::State& state, Task task)
{
    samples();
    for (auto _ : state) {
        state.PauseTiming();
        fs::remove_all(samples() / "out");
        fs::remove(samples() / "out.zip");
        state.ResumeTiming();
        task();
    }
}

#define MEASURE(name, ...)                                                                                             \
    void name(benchmark::State& state)                                                                                 \
    {                                                                                                                  \
        measure(state, [] { __VA_ARGS__; });                                                                           \
    }                                                                                                                  \
    BENCHMARK(name)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(2)
#define COMPARE(name, command) MEASURE(name, run("cd " + samples().native() + " && " command))

MEASURE(listSorted, list("sorted.zip", ZU_SORT_NONE));
MEASURE(listRandom, list("random.zip", ZU_SORT_NONE));
COMPARE(listRandom_unzip, "unzip -l random.zip");
COMPARE(listRandom_7z, "7z l random.zip");
MEASURE(listByPath, list("random.zip", ZU_SORT_FULL_NAME));
COMPARE(listByPath_sort, "unzip -Z1 random.zip | sort");
MEASURE(addFiles, add());
COMPARE(addFiles_zip, "zip -qr out.zip tree");
COMPARE(addFiles_tar, "tar cf out.zip tree");
MEASURE(extractFiles, extract());
COMPARE(extractFiles_unzip, "unzip -q tree.zip -d out");
MEASURE(oneEntryArchives, makeOneEntryArchives());
MEASURE(searchFiles, search());
COMPARE(searchFiles_find, "find tree -name '*7.txt' -ls");

} // namespace
