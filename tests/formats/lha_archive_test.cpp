/*
 * Reads LHA archives made by jlha with different headers and methods, and then the same archives
 * with bytes changed or cut off. The fixture lays out a small tree and keeps the expected files as
 * a map, which the results of extract() are compared with. Damage found while the list is read
 * shows in getLoadStatus(), damage in the data in the log of failures. The last test goes without
 * archives and gives packed bytes straight to LHarc::meltStream.
 */
#include "archive/extract_archive.h"
#include "formats/lha/lharc.h"
#include "formats/packed_files.h"

#include <sys/stat.h>

namespace {

class LhaFiles : public PackedFiles {
protected:
    LhaFiles()
    {
        std::filesystem::create_directories(folder / "sub/empty folder");
        writeFile(folder / "text.txt", text);
        writeFile(folder / "sub/noise", noise);
        writeFile(folder / "sub/empty", "");
    }

    // The empty folder is missing here because extract() collects regular files only. The first
    // test looks for it separately.
    Files const files{{"text.txt", text}, {"sub/noise", noise}, {"sub/empty", ""}};
};

TEST_F(LhaFiles, OpenWithAllHeadersAndMethods)
{
    // The digit in front is the level of the header, the rest chooses the method.
    for (char const* const kind : {"0o5", "1o5", "2o5", "1o6", "2o7", "0z"}) {
        std::string const archive = std::string(kind) + ".lzh";
        run("jlha c" + std::string(kind) + " " + archive + " text.txt sub");
        EXPECT_EQ(difference(extract(archive), files), "") << kind;
        ZuPtr<ZuExtractArchiveFile> const opened = open(archive);
        ZuArchiveItem* const item = opened->findItem(L"text.txt", ZuItemFlag::file);
        ASSERT_TRUE(item) << kind;
        struct stat onDisk;
        ASSERT_EQ(::stat((folder / "text.txt").c_str(), &onDisk), 0);
        // Older headers store DOS times, which go in steps of two seconds.
        EXPECT_NEAR(item->getDate(ZU_DATE_MODIFY).getStdTime64(), onDisk.st_mtime, 2) << kind;
        EXPECT_TRUE(opened->findItem(L"sub/empty folder", ZuItemFlag::folder)) << kind;
    }
}

TEST_F(LhaFiles, GoIntoOtherFormatsWithTheirFolders)
{
    run("jlha c2o5 packed.lzh text.txt sub");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const packed =
        zuOpenDelayFile(session, context, wide(folder / "packed.lzh").c_str(), ZU_ARCHIVE_DETECT, nullptr);
    // Both copies come from the one opened archive, so the first copy must leave it fit for the
    // second.
    for (auto const& [name, type] : {std::pair("copy.zip", ZU_ARCHIVE_ZIP), {"copy.tar", ZU_ARCHIVE_TAR}}) {
        packed->saveCopy(context, wide(folder / name).c_str(), nullptr, type, nullptr, nullptr, ZU_SORT_NONE);
        EXPECT_EQ(difference(extract(name), files), "") << name;
    }
}

TEST_F(LhaFiles, KeepWhatStandsInFrontOfADamage)
{
    run("jlha c2o5 whole.lzh text.txt sub");
    std::string const whole = readFile(folder / "whole.lzh");
    // The method, such as "-lh5-", stands two bytes behind the start of a header. Searching from
    // 30 passes the one of the first header at 2, and going back by 2 gives the start of the
    // second entry.
    std::size_t const second = whole.find("-lh", 30) - 2;
    std::string wrongData = whole;
    // The middle of the first entry's packed data: its header stays right and only the data are
    // wrong.
    wrongData[second / 2] ^= 1;
    Files withoutText = files;
    withoutText.erase("text.txt");
    // A cut in the second header leaves the first file whole and without a failure. A cut 1000
    // bytes in front of it hits the data of text.txt, which then has to be logged. With wrong data
    // only text.txt is lost, as the entries behind it can still be found.
    struct {
        std::string data;
        Files left;
        bool failed;
    } const cases[] = {
        {whole.substr(0, second + 10), {{"text.txt", text}}, false},
        {whole.substr(0, second - 1000), {}, true},
        {wrongData, withoutText, true},
    };
    for (auto const& [data, left, failed] : cases) {
        writeFile(folder / "damaged.lzh", data);
        EXPECT_TRUE(extract("damaged.lzh") == left) << data.size();
        EXPECT_EQ(log->failures.contains("text.txt"), failed) << data.size();
    }
}

TEST_F(LhaFiles, GiveNoFileAnotherNameOrSize)
{
    for (char const level : {'0', '1', '2'}) {
        run("jlha c" + std::string(1, level) + "o5 whole.lzh text.txt sub/noise sub/empty");
        std::string const whole = readFile(folder / "whole.lzh");
        std::size_t const second = whole.find("-lh", 30) - 2;
        // Two bytes, five of the method and four of the packed size stand in front of the unpacked
        // size. Its lowest byte is set to 0 below, which makes 199,936 out of the 200,000 of
        // sub/noise.
        constexpr std::size_t sizeAt = 11;
        // In level 1 no size depends on the folder.
        std::size_t const name = whole.find("noise"), path = level == '1' ? name : whole.find("sub");
        // One byte at a time in the second entry: the start of its header, its size, its name and
        // its folder. Whichever is hit, neither this entry nor those behind it may come out, as
        // their names or sizes could be wrong.
        for (std::size_t const changed : {second, second + sizeAt, name, path}) {
            std::string damaged = whole;
            damaged[changed] = 0;
            writeFile(folder / "damaged.lzh", damaged);
            EXPECT_EQ(difference(extract("damaged.lzh"), {{"text.txt", text}}), "") << level;
            ZuPtr<ZuExtractArchiveFile> const reader = open("damaged.lzh");
            // The archive still opens with what stands in front; the status of loading tells that
            // the list is not complete.
            EXPECT_EQ(interfaceOf<ExtractArchive>(&*reader)->getLoadStatus(), 1251U) << level << changed;
        }
    }
}

// In level 1 the folder stands outside the sum over sizes and name, and has a checksum of its own.
TEST_F(LhaFiles, TellOfAFolderThatMayBeWrong)
{
    run("jlha c1o5 archive.lzh text.txt sub/noise sub/empty");
    std::string damaged = readFile(folder / "archive.lzh");
    // Only the first "sub" is changed, so the noise moves to "rub" while sub/empty keeps its
    // folder.
    damaged[damaged.find("sub")] = 'r';
    writeFile(folder / "archive.lzh", damaged);
    EXPECT_EQ(difference(extract("archive.lzh"), {{"text.txt", text}, {"rub/noise", noise}, {"sub/empty", ""}}), "");
    // The files are given all the same, so this status is what tells of the wrong checksum.
    EXPECT_EQ(interfaceOf<ExtractArchive>(&*open("archive.lzh"))->getLoadStatus(), 1251U);
}

TEST(LHarc, RefusesTablesAndDataThatCantBe)
{
    // A block of one repetition, without any tables: three bytes from right before the data, which are spaces.
    std::string const repetition{"\x00\x01\x00\x00\x10\x00\x00\x00", 8};
    struct {
        std::string data;
        unsigned long long size;
        unsigned int status;
    } const cases[] = {
        {repetition, 3, 0},
        // The rest of the data would have to come from nowhere.
        {repetition, 1'000'000'000'000, ZuStatus::truncatedData},
        // Three codes of one bit each.
        {std::string("\x00\x01\x19\x24\x00\x00\x00\x00", 8), 3, ZuStatus::damagedData},
        // More symbols than there are.
        {std::string("\x00\x01\xF9\x24\x92\x49\x24\x92", 8), 3, ZuStatus::damagedData},
    };
    for (auto const& [data, size, status] : cases) {
        std::string bytes = data;
        ZuPtr<ZuStream> const in = streamOver(bytes);
        // Room for three bytes where so few are asked for. The case of a trillion bytes has no
        // target, and has to end when its input does instead of going on with made-up data.
        ZuPtr<ZuStream> const out = size == 3 ? zuCreateMemoryStream(nullptr, 3) : nullptr;
        EXPECT_EQ(statusOf([&] { LHarc::meltStream('5', size, in, out); }), status);
        if (status == 0) {
            out->seek(0, ZU_SEEK_BEGIN);
            // Asking for 10 shows that no more than three came out.
            EXPECT_EQ(readText(out, 10), "   ");
        }
    }
}

} // namespace
