// Files of 100 MB into gzip and bzip2 files and out again, and one file out of a large archive inside one.

#include "archive_benchmark.h"

#include <string_view>

// Packs and unpacks a text and a binary file of 100 MB as gzip and bzip2, and takes one file out
// of a compressed tar archive, beside the usual programs. makeSamples has those programs make the
// archives, so unpackFrom reads what the library didn't write itself. packAs and unpackFrom abort
// on failure, or a run that did nothing would look like a very fast one.
void makeSamples()
{
    constexpr std::size_t size = 100'000'000;
    // The first pair settles the type of the list, which the bare braces of the second follow.
    // Pointers avoid copying the samples.
    for (auto const& [name, sample] : {std::pair("text", &sampleText()), {"binary", &sampleBinary()}}) {
        std::ofstream file(name, std::ios::binary);
        // The last round is cut to fit: a sample of 6,000,000 bytes is written whole sixteen
        // times, and the seventeenth round adds the 4,000,000 that are left.
        for (std::size_t written = 0; written < size; written += sample->size())
            file << std::string_view(*sample).substr(0, size - written);
    }
    // The plain files are kept, as split below and the packing measurements read them.
    run("for f in text binary; do gzip -5k $f; bzip2 -k $f; done");
    // Gives 2000 pieces of 50,000 bytes, named f and three letters: faaa is the first, and faab,
    // which is extracted later, the second.
    run("mkdir many && split -n 2000 -a 3 binary many/f && tar czf many.tar.gz many");
}

namespace {

void packAs(ZU_ARCHIVE_TYPE type, wchar_t const* path)
{
    Toolkit const toolkit;
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(toolkit.session, toolkit.context, L"out", type, nullptr, nullptr);
    writer->addFile(toolkit.context, path, nullptr, nullptr, nullptr, nullptr, 0);
    if (!writer->saveFile(toolkit.context, 0))
        std::abort();
}

void unpackFrom(wchar_t const* archive, wchar_t const* pattern = L"*")
{
    Toolkit const toolkit;
    unsigned int const count = zuOpenArchiveFile(toolkit.session, toolkit.context, archive, ZU_ARCHIVE_DETECT, nullptr)
                                   ->extractFilePattern(toolkit.context, pattern, L"out", nullptr, nullptr, nullptr,
                                                        ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
    // One file is expected each time: the content of a gzip or bzip2 file, or the one that the
    // pattern names.
    if (count != 1)
        std::abort();
}

MEASURE(gzip_text, packAs(ZU_ARCHIVE_GZIP, L"text"));
COMPARE(gzip_text_gzip, "gzip -5c text > out");
MEASURE(gzip_binary, packAs(ZU_ARCHIVE_GZIP, L"binary"));
COMPARE(gzip_binary_gzip, "gzip -5c binary > out");
MEASURE(gunzip_text, unpackFrom(L"text.gz"));
COMPARE(gunzip_text_gzip, "gzip -dc text.gz > out");
MEASURE(gunzip_binary, unpackFrom(L"binary.gz"));
COMPARE(gunzip_binary_gzip, "gzip -dc binary.gz > out");
MEASURE(bzip2_text, packAs(ZU_ARCHIVE_BZIP2, L"text"));
COMPARE(bzip2_text_bzip2, "bzip2 -9c text > out");
MEASURE(bzip2_binary, packAs(ZU_ARCHIVE_BZIP2, L"binary"));
COMPARE(bzip2_binary_bzip2, "bzip2 -9c binary > out");
MEASURE(bunzip2_text, unpackFrom(L"text.bz2"));
COMPARE(bunzip2_text_bzip2, "bzip2 -dc text.bz2 > out");
MEASURE(bunzip2_binary, unpackFrom(L"binary.bz2"));
COMPARE(bunzip2_binary_bzip2, "bzip2 -dc binary.bz2 > out");
MEASURE(one_file_of_tar, unpackFrom(L"many.tar.gz", L"many/faab"));
COMPARE(one_file_of_tar_tar, "mkdir out && tar xzf many.tar.gz -C out many/faab");

} // namespace
