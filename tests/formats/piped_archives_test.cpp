#include "formats/packed_files.h"

#include <thread>

namespace {

// Formats that lead back and forth in their file.
TEST_F(PackedFiles, ComeThroughPipesToReadersThatSeek)
{
    run("mkfifo pipe; jlha co5 a.lzh text noise && arj a a.arj text noise && 7z a -mx1 a.7z text noise");
    for (auto const& [name, type] :
         {std::pair("a.lzh", ZU_ARCHIVE_LHA), {"a.arj", ZU_ARCHIVE_ARJ}, {"a.7z", ZU_ARCHIVE_7Z}}) {
        std::string const bytes = readFile(folder / name);
        std::thread feeder([&] { std::ofstream(folder / "pipe") << bytes; });
        EXPECT_EQ(difference(extract("pipe", type), {{"text", text}, {"noise", noise}}), "") << name;
        feeder.join();
        // Whoever reads front to back, as options may ask, gets no less.
        EXPECT_EQ(difference(extract(name, type, ZuArchiveOption::sequential), {{"text", text}, {"noise", noise}}), "");
    }
}

} // namespace
