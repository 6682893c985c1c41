/*
 * Spreads ARJ, LHA and 7z data over several files and checks that they read as one. The fixture
 * writes three source files, the tests pack or cut them, and some then move volumes to a folder
 * that only the listener knows. A volume that isn't beside the others is asked for through finder,
 * which records the numbers it was asked for in requests. Where a volume is missing or out of
 * order, the entries that need it must fail while whole ones still come out.
 */
#include "archive/extract_archive.h"
#include "formats/packed_files.h"
#include "formats/volumes/seven_zip_volumes.h"

namespace {

class Volumes : public PackedFiles {
protected:
    Volumes()
    {
        writeFile(folder / "first", noise.substr(0, 20'000));
        writeFile(folder / "second", noise.substr(20'000, 20'000));
        writeFile(folder / "third", text);
    }

    // Puts files where only the listener finds them.
    void moveAway(std::string const& names)
    {
        // The shell expands names, so patterns work too.
        run("mkdir -p elsewhere && mv " + names + " elsewhere/");
        finder = makeObject<SegmentFinder>(folder / "elsewhere");
    }

    void cut(std::string const& file, std::vector<std::pair<std::string, std::size_t>> const& parts)
    {
        // The whole is read and removed before the parts are written, because the first part may
        // have the same name, as set.lzh does. Removing it later would delete that part. substr
        // stops at the end, so a last size that is too large, such as 500'000, takes all that is
        // left.
        std::string const whole = readFile(folder / file);
        std::filesystem::remove(folder / file);
        std::size_t start = 0;
        for (auto const& [name, size] : parts) {
            writeFile(folder / name, whole.substr(start, size));
            start += size;
        }
    }

    // Has to match what the constructor writes, since the tests compare extracted files with it.
    Files const files{{"first", noise.substr(0, 20'000)}, {"second", noise.substr(20'000, 20'000)}, {"third", text}};
};

TEST_F(Volumes, OfArjArchivesOpenAsOne)
{
    // With arj, -m0 stores, -m1 packs and -v gives the volume size in bytes. At 10'000 a stored
    // file of 20'000 bytes can't fit in one volume.
    struct {
        char const* what;
        char const* options;
    } const sets[] = {
        {"many volumes for each file", "-m0 -v10000"},
        {"packed", "-m1 -v15000"},
        {"a volume that ends between two files", "-m0 -v20800"},
    };
    for (auto const& [what, options] : sets) {
        SCOPED_TRACE(what);
        // The rounds make different numbers of volumes, so those of the round before have to go
        // first, or they could be taken for part of the new set.
        run("rm -rf set.a* elsewhere; arj a -y " + std::string(options) + " set.arj first second third");
        // Without a listener the reader has to find the volumes beside set.arj by itself.
        finder = nullptr;
        EXPECT_EQ(difference(extract("set.arj"), files), "");
        moveAway("set.a[0-9]*");
        EXPECT_EQ(difference(extract("set.arj"), files), "");
        // Numbers count from 0 for the first volume, so 1 is set.a01. One request does for the
        // set: the later volumes are found without asking again.
        EXPECT_EQ(finder->requests, std::vector<unsigned>{1});
    }
    // As DOS had them.
    finder = nullptr;
    run("mv elsewhere/* . && for f in set.a*; do mv $f $(echo $f | tr a-z A-Z); done");
    EXPECT_EQ(difference(extract("SET.ARJ"), files), "");
}

TEST_F(Volumes, OfArjArchivesThatAreMissingFailTheirEntries)
{
    // Stored in volumes of 30'000 bytes, set.arj holds first and about half of second, and set.a01
    // holds the rest of second and the start of third. Without set.a02 only third is incomplete.
    run("arj a -y -m0 -v30000 set.arj first second third && mkdir away && mv set.a02 away/");
    EXPECT_TRUE(extract("set.arj") == Files({{"first", files.at("first")}, {"second", files.at("second")}}));
    EXPECT_EQ(log->failures["third"], ZuStatus::missingSegment);
    // A stream in memory knows no volumes.
    std::string first = readFile(folder / "set.arj");
    ZuPtr<ZuExtractArchive> const reader =
        zuOpenArchiveStream(session, newContext(), streamOver(first), ZU_ARCHIVE_ARJ, nullptr);
    // Second is listed since it begins in this volume, but extracting it fails because its other
    // half is in set.a01.
    EXPECT_EQ(reader->itemCount(ZuItemFlag::file, true), 2);
    EXPECT_EQ(statusOf([&] {
                  reader->extractToStream(newContext(), reader->findItem(L"second", ZuItemFlag::file), nullptr, 0);
              }),
              ZuStatus::missingSegment);
    // The end of an entry must not pass for all of it.
    EXPECT_TRUE(extract("set.a01").empty());
    EXPECT_EQ(log->failures["second"], ZuStatus::missingSegment);
}

// Each part of a file has a checksum, which is right wherever the part stands.
TEST_F(Volumes, OfArjArchivesMustFollowEachOther)
{
    // Swaps two volumes, so that third goes on in the wrong one. Second still comes out.
    run("arj a -y -m0 -v30000 set.arj first third second && mv set.a02 x && mv set.a03 set.a02 && mv x set.a03");
    Files sound = files;
    sound.erase("third");
    EXPECT_TRUE(extract("set.arj") == sound);
    EXPECT_EQ(log->failures["third"], ZuStatus::missingSegment);
    // One that begins with a file of its own.
    run("arj a -y -m0 other.arj second && mv other.arj set.a02 && rm set.a03");
    EXPECT_TRUE(extract("set.arj") == sound);
    EXPECT_EQ(log->failures["third"], ZuStatus::missingSegment);
    // The archive as a whole reports the gap too, not just the entry.
    EXPECT_EQ(interfaceOf<ExtractArchive>(&*open("set.arj"))->getLoadStatus(), ZuStatus::missingSegment);
}

TEST_F(Volumes, OfLhaArchivesOpenAsOne)
{
    run("jlha c2o5 set.lzh noise first second");
    cut("set.lzh", {{"set.lzh", 50'000}, {"set.l01", 50'000}, {"set.l02", 500'000}});
    Files const packed{{"noise", noise}, {"first", files.at("first")}, {"second", files.at("second")}};
    EXPECT_EQ(difference(extract("set.lzh"), packed), "");
    // Only the last volume moves. Set.l01 is still beside set.lzh, so the first number asked for
    // is 2.
    moveAway("set.l02");
    EXPECT_EQ(difference(extract("set.lzh"), packed), "");
    EXPECT_EQ(finder->requests, std::vector<unsigned>{2});
    // This finder has no folder to look in. Not even noise, the first entry, is complete without
    // set.l02.
    finder = makeObject<SegmentFinder>();
    EXPECT_TRUE(extract("set.lzh").empty());
    EXPECT_EQ(finder->requests, std::vector<unsigned>{2}) << "asked once";
}

TEST_F(Volumes, OfLhaArchivesMayEndBetweenTwoFiles)
{
    run("jlha c2o5 set.lzh first second");
    // The method id, such as -lh5-, stands 2 bytes into an LHA header. The search starts at 30 to
    // pass over the id of the first header, and a match at 18'040 would put the second header at
    // 18'038.
    std::size_t const second = readFile(folder / "set.lzh").find("-lh", 30) - 2;
    cut("set.lzh", {{"set.lzh", second}, {"set.l01", 500'000}});
    EXPECT_EQ(difference(extract("set.lzh"), {{"first", files.at("first")}, {"second", files.at("second")}}), "");
    std::filesystem::remove(folder / "set.l01");
    EXPECT_EQ(difference(extract("set.lzh"), {{"first", files.at("first")}}), "");
    ZuPtr<ZuExtractArchiveFile> const reader = open("set.lzh");
    // First is whole and extracts without trouble, so the load status has to show that more should
    // follow.
    EXPECT_EQ(interfaceOf<ExtractArchive>(&*reader)->getLoadStatus(), ZuStatus::missingSegment);
}

TEST_F(Volumes, AreNotMissedInASingleFile)
{
    run("arj a -y one.arj first && jlha c2o5 one.lzh first");
    finder = makeObject<SegmentFinder>();
    for (char const* const archive : {"one.arj", "one.lzh"})
        EXPECT_EQ(difference(extract(archive), {{"first", files.at("first")}}), "") << archive;
    EXPECT_EQ(statusOf([&] { open("empty", ZU_ARCHIVE_LHA); }), ZuStatus::directoryNotLoaded);
    EXPECT_TRUE(finder->requests.empty());
}

TEST_F(Volumes, OfSevenZipArchivesAreOneStream)
{
    std::string const whole = numberedText(2500);
    // Hides the fixture's open. It looks at finder on each call, so it uses the listener that
    // moveAway sets later.
    auto const open = [&]() -> ZuPtr<ZuStream> {
        return makeObject<SevenZipMultiStream>(finder, wide(folder / "archive.7z.001").c_str());
    };
    writeFile(folder / "whole", whole);
    cut("whole", {{"archive.7z.001", 1000}, {"archive.7z.002", 1000}, {"archive.7z.003", 500}});
    finder = makeObject<SegmentFinder>();
    ZuPtr<ZuStream> const stream = open();
    EXPECT_EQ(stream->seek(0, ZU_SEEK_END), 2500);
    EXPECT_EQ(readText(stream, 10), "");
    EXPECT_TRUE(finder->requests.empty()) << "a short volume is the last";
    // The reads cross the borders at 1000 and 2000 in both directions of travel. From 1999 only
    // 501 of the 1200 bytes are left, and tell stops at 2500.
    for (unsigned int const position : {1999, 0, 1000, 2400, 500}) {
        EXPECT_EQ(stream->seek(position, ZU_SEEK_BEGIN), position);
        EXPECT_EQ(readText(stream, 1200), whole.substr(position, 1200));
        EXPECT_EQ(stream->tell(), std::min(position + 1200, 2500U));
    }
    // A clone starts at 0, although the last read left the stream at 500 + 1200 = 1700. Moving the
    // stream to 2500 - 1600 = 900 doesn't move the clone.
    ZuPtr<ZuStream> const copy = stream->clone();
    stream->seek(-1600, ZU_SEEK_END);
    EXPECT_EQ(readText(copy, 3000), whole);
    EXPECT_EQ(readText(stream, 3000), whole.substr(900));
    EXPECT_EQ(statusOf([&] { stream->seek(2501, ZU_SEEK_BEGIN); }), ZuStatus::cannotSeek);

    moveAway("archive.7z.002 archive.7z.003");
    EXPECT_EQ(readText(open(), 3000), whole);
    EXPECT_EQ(finder->requests, std::vector<unsigned>{1});
    // Without an answer the stream ends with the first volume.
    EXPECT_EQ(open()->seek(0, ZU_SEEK_END), 1000) << "the listener gives up";
}

} // namespace
