// ZIP archives with large entries, with many small ones, with encrypted ones, and such as are read front to back.

#include "archive_benchmark.h"

// Inputs come from makeSamples: a file of noise, one of text, two folders of small files, and
// archives that zip and 7z make of them. The MEASURE lines pack, unpack, open or copy these
// through the library, and the COMPARE lines after each give commands that do comparable work on
// the same input. Both find the samples by name only, so a name changed in makeSamples has to
// change in the measurements and commands, too.
constexpr std::size_t largeSize = 128 << 20;

void makeSamples()
{
    writeNoise("noise", largeSize);
    std::ofstream text("text", std::ios::binary);
    // Each piece of 1 MiB starts elsewhere in the sample text: the fifth at 4,194,304 % 4,000,000
    // = 194,304. Offsets stay below 4,000,000, so the text must reach 1 MiB beyond the last one
    // used.
    for (std::size_t size = 0; size < largeSize; size += 1 << 20)
        text.write(sampleText().data() + size % 4'000'000, 1 << 20);
    // What is still buffered has to be in the file before the commands below read it.
    text.close();
    std::filesystem::create_directory("many");
    // Neighbours start 100 bytes apart and so share 924 of their 1024 bytes, yet each file begins
    // elsewhere. The last one starts at 1,999,900.
    for (unsigned int i = 0; i < 20'000; ++i)
        std::ofstream("many/" + std::to_string(i)).write(sampleText().data() + i * 100, 1024);
    std::filesystem::create_directory("thousands");
    for (unsigned int i = 0; i < 4'000; ++i)
        std::filesystem::copy("many/" + std::to_string(i), "thousands");
    // The order matters, as cut.zip is made from stored.zip. Its missing 100 bytes include the end
    // record, which takes at least 22. For piped.zip, zip writes into a pipe and can't go back to
    // fill in sizes in the headers.
    run("zip -qr many.zip many && zip -q0 stored.zip noise && zip -q small.zip many/1"
        " && 7z a -tzip -mx1 -mem=AES256 -psecret winzip.zip text && zip -qr - text many | cat > piped.zip"
        " && head -c -100 stored.zip > cut.zip");
}

namespace {

// All entries go on as they are.
void copy(wchar_t const* archive)
{
    Toolkit const toolkit;
    ZuPtr<ZuExtractArchiveFile> const reader = toolkit.open(archive);
    // Declared after the reader, the writer is destroyed first, so the source of the entries
    // outlives it.
    ZuPtr<ZuCreateArchiveFile> const writer = toolkit.create(L"out.zip");
    ZuPtr<ZuIterator> const items = reader->itemIterator(ZuItemFlag::any, false, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = items->next())
        writer->addExistingItem(toolkit.context, reader, item, nullptr, nullptr, nullptr);
    writer->saveFile(toolkit.context, 0);
}

MEASURE(encryptStored, pack(L"noise", ZU_METHOD_STORE, 0, ZU_ENCRYPT_AES_256));
COMPARE(encryptStored_openssl, "openssl enc -aes-256-cbc -pbkdf2 -k secret -in noise -out out.zip");
COMPARE(encryptStored_cp, "cp noise out.zip");
// The zip command beside it compresses at the same level but doesn't encrypt.
MEASURE(encryptDeflated, pack(L"text", ZU_METHOD_DEFLATE, 9, ZU_ENCRYPT_AES_256));
COMPARE(encryptDeflated_zip, "zip -q9 out.zip text");
MEASURE(incompressible, pack(L"noise", ZU_METHOD_DEFLATE, 9));
COMPARE(incompressible_zip, "zip -q9 out.zip noise");
MEASURE(manyFiles, pack(L"many", ZU_METHOD_DEFLATE));
COMPARE(manyFiles_zip, "zip -qr out.zip many");
// Codecs that want megabytes of memory, for a kilobyte of data each time.
MEASURE(smallFilesByLzma, pack(L"thousands", ZU_METHOD_LZMA, 1));
COMPARE(smallFilesByLzma_7z, "7z a -tzip -mm=LZMA -mx5 out.zip thousands");
MEASURE(smallFilesByPpmd, pack(L"thousands", ZU_METHOD_PPMD, 8));
COMPARE(smallFilesByPpmd_7z, "7z a -tzip -mm=PPMd -mo=8 -mmem=16m out.zip thousands");
MEASURE(smallFilesByBzip2, pack(L"thousands", ZU_METHOD_BZIP2, 9));
COMPARE(smallFilesByBzip2_7z, "7z a -tzip -mm=BZip2 -mx9 out.zip thousands");
MEASURE(extractManyFiles, unpack(L"many.zip"));
COMPARE(extractManyFiles_unzip, "unzip -q many.zip -d out");
MEASURE(openManyEntries, Toolkit().open(L"many.zip"));
COMPARE(openManyEntries_unzip, "unzip -l many.zip");
// With its end cut off, the archive has to be opened by its local headers; cat shows what reading
// the whole file costs.
MEASURE(openWithoutEnd, Toolkit().open(L"cut.zip", 0, ZU_ARCHIVE_ZIP_LOCAL));
COMPARE(openWithoutEnd_cat, "cat cut.zip > /dev/null");
MEASURE(copyEntry, copy(L"stored.zip"));
COMPARE(copyEntry_cp, "cp stored.zip out.zip");
MEASURE(frontToBack, unpack(L"piped.zip", ZuArchiveOption::sequential));
COMPARE(frontToBack_bsdtar, "mkdir out && cat piped.zip | bsdtar -xf - -C out");
MEASURE(decryptWinZip, unpack(L"winzip.zip"));
COMPARE(decryptWinZip_7z, "7z x -psecret -oout winzip.zip");

// Their peaks beside those of the large entries above: memory doesn't grow with an entry.
MEASURE(smallEntry, pack(L"many/1", ZU_METHOD_DEFLATE, 9));
COMPARE(smallEntry_zip, "zip -q9 out.zip many/1");
MEASURE(extractSmallEntry, unpack(L"small.zip"));
COMPARE(extractSmallEntry_unzip, "unzip -q small.zip -d out");

} // namespace
