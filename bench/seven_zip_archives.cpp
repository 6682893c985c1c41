// 7z archives of very many files, and one file out of a large solid one.

#include "archive_benchmark.h"

void makeSamples()
{
    makeManyFiles();
    run("7z a -mx1 many.7z many");
}

namespace {

void takeOne()
{
    Toolkit const toolkit;
    ZuPtr<ZuExtractArchiveFile> const archive = toolkit.open(L"many.7z", 0, ZU_ARCHIVE_7Z);
    archive->extractToStream(toolkit.context, archive->findItem(L"many/0/7", ZuItemFlag::file), nullptr,
                             ZuExtractFlag::verify);
}

MEASURE(list, Toolkit().open(L"many.7z", 0, ZU_ARCHIVE_7Z));
COMPARE(list_7z, "7z l many.7z");
MEASURE(extract, unpack(L"many.7z", 0, ZU_ARCHIVE_7Z));
COMPARE(extract_7z, "7z x -oout many.7z");
MEASURE(extractOne, takeOne());
COMPARE(extractOne_7z, "7z x -oout many.7z many/0/7");

} // namespace
