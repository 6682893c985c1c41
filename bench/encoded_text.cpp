// Files that were sent as text. Extracting one decodes it twice: first nobody knows its size.

#include "archive_benchmark.h"

void makeSamples()
{
    writeNoise("noise", 75 << 20);
    run("uuencode noise noise > text.uu");
}

namespace {

void extract()
{
    Toolkit const toolkit;
    toolkit.open(L"text.uu", 0, ZU_ARCHIVE_UU)
        ->extractFilePattern(toolkit.context, L"*", L"out", nullptr, nullptr, nullptr, ZuExtractFileFlag::keepPaths);
}

MEASURE(decode, extract());
COMPARE(decode_uudecode, "uudecode -o out.zip text.uu");

} // namespace
