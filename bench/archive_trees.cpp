// Archives and folders with very many entries.

#include "archive_benchmark.h"

#include <Brimcore/archive/file_search.h>

// Measures work whose cost lies in the number of entries rather than in their size. makeSamples
// builds a tree of small files, a zip of it, and two zips that hold the same empty entries in
// sorted and in shuffled order. The tasks list, pack, extract and search these through the
// toolkit, beside command-line tools that work on the same samples. What they write goes to names
// that measure clears before each run.
constexpr unsigned int entries = 200'000;
constexpr unsigned int files = 100'000;

void makeSamples()
{
    for (unsigned int i = 0; i < files; ++i) {
        std::filesystem::path const parent = "tree/" + std::to_string(i / 1000);
        if (i % 1000 == 0)
            std::filesystem::create_directories(parent);
        // The letter changes from file to file: number 27 is 1,024 times "b", as 27 % 26 is 1.
        std::ofstream(parent / ("file " + std::to_string(i) + ".txt")) << std::string(1024, 'a' + i % 26);
    }
    // The sort is by text, so "entry number 10" comes before "entry number 2". The fixed seed
    // gives the same shuffled order each time the samples are made.
    run("zip -qr tree.zip tree && python3 -c \"\n"
        "import random, zipfile\n"
        "names = ['folder/entry number %d' % i for i in range(" +
        std::to_string(entries) +
        ")]\n"
        "for archive in 'sorted.zip', 'random.zip':\n"
        "    names.sort() if archive[0] == 's' else random.Random(1).shuffle(names)\n"
        "    with zipfile.ZipFile(archive, 'w') as z:\n"
        "        for n in names: z.writestr(zipfile.ZipInfo(n), b'')\n\"");
}

namespace {

void list(wchar_t const* archive, ZU_ITEM_SORT sort)
{
    Toolkit const toolkit;
    ZuPtr<ZuExtractArchiveFile> const reader = toolkit.open(archive);
    ZuPtr<ZuIterator> const items = reader->itemIterator(ZuItemFlag::any, true, sort, 0);
    ZuString name;
    // Asking for the full name makes the listing produce what a user would see, not just step
    // through the items.
    while (ZuArchiveItem* const item = items->next())
        item->getFullName(name, nullptr, true);
}

// What a program does that keeps every file in an archive of its own.
void makeOneEntryArchives()
{
    // measure has removed "out" before the run, so the folder must be made again before archives
    // can go into it.
    std::filesystem::create_directory("out");
    for (int i = 0; i < 1000; ++i) {
        // A new session and context for each archive: their cost, a thousand times over, belongs
        // to the result.
        Toolkit const toolkit;
        ZuPtr<ZuCreateArchiveFile> const writer = toolkit.create((L"out/" + std::to_wstring(i)).c_str());
        writer->addFile(toolkit.context, L"tree/0/file 1.txt", nullptr, nullptr, zuCreateItemOptions(ZU_ARCHIVE_ZIP),
                        nullptr, 0);
        writer->saveFile(toolkit.context, 0);
    }
}

void search()
{
    ZuPtr<ZuFileSearch> const found = zuCreateFileSearch(nullptr);
    // One number in ten ends in 7, so 100,000 files must give 10,000 matches. Any other count
    // throws, which makes the benchmark fail instead of showing a fast but wrong search.
    if (found->find(L"tree/*7.txt", ZuSearchFlag::recurse, nullptr, nullptr) != files / 10)
        throw std::runtime_error("The search missed files");
}

MEASURE(listSorted, list(L"sorted.zip", ZU_SORT_NONE));
MEASURE(listRandom, list(L"random.zip", ZU_SORT_NONE));
COMPARE(listRandom_unzip, "unzip -l random.zip");
COMPARE(listRandom_7z, "7z l random.zip");
MEASURE(listByPath, list(L"random.zip", ZU_SORT_FULL_NAME));
COMPARE(listByPath_sort, "unzip -Z1 random.zip | sort");
MEASURE(addStored, pack(L"tree", ZU_METHOD_STORE));
// The content is a tar in spite of the name. Under "out.zip" it is cleared like the others.
COMPARE(addStored_tar, "tar cf out.zip tree");
MEASURE(addDeflated, pack(L"tree", ZU_METHOD_DEFLATE));
COMPARE(addDeflated_zip, "zip -qr out.zip tree");
MEASURE(extractFiles, unpack(L"tree.zip"));
COMPARE(extractFiles_unzip, "unzip -q tree.zip -d out");
MEASURE(oneEntryArchives, makeOneEntryArchives());
MEASURE(searchFiles, search());
COMPARE(searchFiles_find, "find tree -name '*7.txt' -ls");

} // namespace
