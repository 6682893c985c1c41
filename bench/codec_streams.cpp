// Codec streams from file to file, each beside the tool of its format.

#include "archive_benchmark.h"
#include "codecs/kvd_streams/kvd_extract_stream.h"

#include <Brimcore/foundation/file_system.h>

// Times single codecs that read one sample file and write to "out", without an archive around them
// except for the PPMd extraction. makeSamples writes a mixed text and binary file and lets the
// usual tools compress it into each format. compress then feeds the plain file through a codec,
// and extract and extractGzip decode what the tools made. Each task is followed by the tool that
// does the same work.
void makeSamples()
{
    std::ofstream text("text", std::ios::binary);
    for (int i = 0; i < 8; ++i)
        text << sampleText() << sampleBinary();
    // The tools below read the file by name, so all buffered data must be in it first.
    text.close();
    run("7z a -mm=PPMd -mo=8 -mmem=16m text.zip text");
    run("gzip -nk text && bzip2 -k text && compress -c text > text.Z");
    // ZIP's head, the properties, and the data without the size that the tool puts between them.
    run("xz -k --format=lzma --lzma1=dict=16MiB,lc=4,mode=normal,nice=128,mf=bt4 text"
        " && { printf '\\4\\101\\5\\0'; head -c 5 text.lzma; tail -c +14 text.lzma; } > text.zip-lzma");
}

namespace {

ZuPtr<ZuStream> openToRead(wchar_t const* path)
{
    return zuCreateFileStream(path, ZuFileAccess::read, 0, ZuFileDisposition::openExisting);
}

ZuPtr<ZuStream> openOutput()
{
    return zuCreateFileStream(L"out", ZuFileAccess::write, 0, ZuFileDisposition::createAlways);
}

// Takes one of two routes: a codec that can pull from a source gets the source and its size, and
// any other has the data pushed into it by a stream copy.
void compress(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options = 0)
{
    Toolkit const toolkit;
    ZuPtr<ZuStream> const source = openToRead(L"text");
    ZuPtr<ZuCompressStream> const codec =
        zuCreateCompressStreamEx(toolkit.session, openOutput(), true, method, level, options, 0);
    // The codec is asked for the pulling interface at run time; a null answer selects the pushing
    // route.
    if (auto* const pulling = interfaceOf<ZuCompressStreamCopyFrom>(static_cast<ZuCompressStream*>(codec)))
        pulling->copyFrom(source, std::filesystem::file_size("text"), nullptr, nullptr);
    else
        zuStreamCopyTo(source, codec, zuCopyAll);
    // Both routes end here, so finishing the compressed stream is part of the measured time.
    codec->close();
}

void extract(ZU_COMPRESS_METHOD method, wchar_t const* path)
{
    Toolkit const toolkit;
    zuCreateCompressStreamEx(toolkit.session, openToRead(path), false, method, 0, 0, 0)
        ->copyTo(openOutput(), zuCopyAll, nullptr, nullptr);
}

void extractGzip()
{
    // A gzip header has ten bytes when it carries no optional fields. The sample was made with
    // "gzip -n", which leaves out the file name, so the raw deflate data starts right at offset
    // 10.
    constexpr int plainHead = 10;

    ZuPtr<ZuStream> const file = openToRead(L"text.gz");
    file->seek(plainHead, ZU_SEEK_BEGIN);
    KVDExtractStream::create(file, ZU_METHOD_DEFLATE, 0)->copyTo(openOutput(), zuCopyAll, nullptr, nullptr);
}

MEASURE(gunzip, extractGzip());
COMPARE(gunzip_gzip, "gzip -dc text.gz > out");
MEASURE(bzip2, compress(ZU_METHOD_BZIP2, 9));
COMPARE(bzip2_bzip2, "bzip2 -c text > out");
MEASURE(bunzip2, extract(ZU_METHOD_BZIP2, L"text.bz2"));
COMPARE(bunzip2_bzip2, "bzip2 -dc text.bz2 > out");
MEASURE(lzma, compress(ZU_METHOD_LZMA, 1));
COMPARE(lzma_xz, "xz -c --format=lzma --lzma1=dict=16MiB,lc=4,mode=normal,nice=128,mf=bt4 text > out");
MEASURE(unlzma, extract(ZU_METHOD_LZMA, L"text.zip-lzma"));
COMPARE(unlzma_xz, "xz -dc text.lzma > out");
// The 8 and the 16 are the same numbers as in the tool's -mo=8 and -mmem=16m.
MEASURE(ppmd, compress(ZU_METHOD_PPMD, 8, 16));
COMPARE(ppmd_7z, "7z a -mm=PPMd -mo=8 -mmem=16m out.zip text");
// Goes through a whole zip archive, as the tool beside it does, and not through a bare codec
// stream.
MEASURE(unppmd, unpack(L"text.zip"));
COMPARE(unppmd_7z, "7z x -so text.zip > out");
MEASURE(uncompress, extract(ZU_METHOD_COMPRESS, L"text.Z"));
COMPARE(uncompress_uncompress, "uncompress -c text.Z > out");

} // namespace
