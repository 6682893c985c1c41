// Archives whose end is missing.

#include "archive/extract_archive.h"
#include "zip/zip_fixture.h"

namespace {

class ZipLocalHeaders : public ZipTest {
protected:
    Files const files = {{"a", compressible(20'000)}, {"b/stored", incompressible(5'000)}, {"c", ""}, {"d", "last"}};

    // Written into a pipe, an archive has sizes only behind the data.
    void zip(bool streamed)
    {
        for (auto const& [name, content] : files) {
            std::filesystem::create_directories((folder / "files" / name).parent_path());
            writeFile(folder / "files" / name, content);
        }
        std::string const target = streamed ? " - a b/stored c d | cat > ../test.zip" : " ../test.zip a b/stored c d";
        CommandResult const made = runCommand("cd '" + (folder / "files").native() + "' && zip -qX" + target);
        ASSERT_EQ(made.status, 0) << made.output;
    }
};

TEST_F(ZipLocalHeaders, GiveAllWholeItems)
{
    for (bool const streamed : {false, true}) {
        std::filesystem::remove(archive);
        zip(streamed);
        std::string const whole = readFile(archive);
        std::size_t const directory = whole.find("PK\1\2"), end = whole.find("PK\5\6");
        for (std::size_t const size : {end, end - 10, directory}) {
            writeFile(archive, whole.substr(0, size));
            EXPECT_EQ(difference(readAll(newContext(), ZU_ARCHIVE_DETECT), files), "") << streamed << size;
        }
        // In the middle of the second one.
        writeFile(archive, whole.substr(0, whole.find("b/stored") + 2'000));
        EXPECT_EQ(readAll(newContext(), ZU_ARCHIVE_DETECT), Files({{"a", files.at("a")}})) << streamed;
        EXPECT_EQ(log->failures.size(), 1u) << streamed;
        EXPECT_TRUE(log->failures.contains("b/stored")) << streamed;
    }
}

TEST_F(ZipLocalHeaders, LetOnlyWholeArchivesBeReplaced)
{
    zip(false);
    std::string const whole = readFile(archive);
    for (auto const& [size, status] :
         {std::pair(whole.find("PK\5\6"), 0u), std::pair(whole.find("PK\1\2"), +ZuStatus::damagedDirectory)}) {
        writeFile(archive, whole.substr(0, size));
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_ZIP_LOCAL, nullptr);
        EXPECT_EQ(interfaceOf<ExtractArchive>(static_cast<ZuExtractArchiveFile*>(reader))->getLoadStatus(), status);
    }
}

} // namespace
