// TAR archives of very many files, and of a very large one.

#include "archive_benchmark.h"

void makeSamples()
{
    makeManyFiles();
    // Empty on the disk: writing and reading it there would be all that is measured.
    run("truncate -s 4G large && tar cf many.tar many && tar cf large.tar large");
}

namespace {

void write(wchar_t const* source)
{
    Toolkit const toolkit;
    ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_TAR);
    options->setOptionFlags(options->getOptionFlags() | ZuItemOption::storeFolders);
    ZuPtr<ZuCreateArchiveFile> const writer = toolkit.create(L"out.tar", ZU_ARCHIVE_TAR);
    writer->addFile(toolkit.context, source, nullptr, nullptr, options, nullptr, ZuAddFlag::recurse);
    writer->saveFile(toolkit.context, 0);
}

MEASURE(writeMany, write(L"many"));
COMPARE(writeMany_tar, "tar cf out.tar many");
MEASURE(listMany, Toolkit().open(L"many.tar", 0, ZU_ARCHIVE_TAR));
COMPARE(listMany_tar, "tar tf many.tar");
MEASURE(extractMany, unpack(L"many.tar", 0, ZU_ARCHIVE_TAR));
COMPARE(extractMany_tar, "mkdir out && tar xf many.tar -C out");
MEASURE(writeLarge, write(L"large"));
COMPARE(writeLarge_tar, "tar cf out.tar large");
MEASURE(listLarge, Toolkit().open(L"large.tar", 0, ZU_ARCHIVE_TAR));
COMPARE(listLarge_tar, "tar tf large.tar");
MEASURE(extractLarge, unpack(L"large.tar", 0, ZU_ARCHIVE_TAR));
COMPARE(extractLarge_tar, "mkdir out && tar xf large.tar -C out");

} // namespace
