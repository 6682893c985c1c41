// Extracts LHA and ARJ archives of text.

#include "archive_benchmark.h"

#include <fstream>

// makeSamples packs a hundred copies of the sample text into an LHA and an ARJ file; each
// extraction then runs with a toolkit of its own, beside lhasa and arj on the same archives.
void makeSamples()
{
    std::ofstream text("text");
    for (int i = 0; i < 100; ++i)
        text << sampleText();
    // Closed before the packers run, or they would miss what is still in the buffer.
    text.close();
    run("jlha co7 text.lzh text");
    run("arj a text.arj text");
}

namespace {

void extract(wchar_t const* archive, ZU_ARCHIVE_TYPE type)
{
    Toolkit const toolkit;
    toolkit.open(archive, 0, type)
        ->extractFilePattern(toolkit.context, L"*", L"out", nullptr, nullptr, nullptr, ZuExtractFileFlag::keepPaths);
}

MEASURE(lha, extract(L"text.lzh", ZU_ARCHIVE_LHA));
COMPARE(lha_lhasa, "lhasa xfw=other text.lzh");
MEASURE(arj, extract(L"text.arj", ZU_ARCHIVE_ARJ));
COMPARE(arj_arj, "arj e -y text.arj other2/");

} // namespace
