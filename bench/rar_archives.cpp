// What the toolkit adds to the library for RAR archives, whose double decodes nothing: four times the entries take four
// times as long.

#include "archive_benchmark.h"
#include "formats/rar/unrar_library.h"

#include <fstream>

void makeSamples()
{
    for (int const count : {10'000, 40'000}) {
        std::ofstream archive(std::to_string(count) + ".rar");
        archive << "Rar!\x1A\n";
        for (int i = 0; i < count; ++i)
            archive << "folder/entry " << i << "|||data " << i << '\n';
    }
}

namespace {

void extract(wchar_t const* archive)
{
    UnrarLibrary::setPath(UNRAR_DOUBLE);
    unpack(archive, 0, ZU_ARCHIVE_RAR);
}

MEASURE(pass_10000, extract(L"10000.rar"));
MEASURE(pass_40000, extract(L"40000.rar"));

} // namespace
