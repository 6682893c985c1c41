/*
 * Checks tar archives inside gzip or bzip2, in both directions between the toolkit and the usual
 * tools. Whole folders are compared through describe, single files byte by byte. The later tests
 * cut or change the packed bytes and hold the toolkit to two rules: what stands whole in front of
 * the damage comes out, and no file comes out with wrong content. Since the check sums of the
 * wrapper stand apart from the tar headers, a file may have to be refused although its own header
 * is sound.
 */
#include "archive/extract_archive.h"
#include "formats/tar/tar_fixture.h"
#include "helpers/full_disk.h"

#include <sstream>

namespace {

namespace fs = std::filesystem;

class PackedTar : public TarTest {
protected:
    // What the toolkit makes of the archive, described as the folder that went in.
    std::string extracted(std::string const& archive)
    {
        ZuPtr<ZuArchiveContext> const context = newContext();
        fs::path const target = folder / "target";
        // Tests extract more than once into this folder, and files left from an earlier archive
        // would hide that one is missing now.
        fs::remove_all(target);
        extractAll(context, open(context, archive), target);
        EXPECT_TRUE(log->failures.empty()) << archive;
        return describe(target);
    }

    // For commands that have to succeed. Where a tool may fail on purpose, the tests append ||
    // true or call runCommand themselves.
    void run(std::string const& command)
    {
        CommandResult const result = runCommand("cd '" + folder.path().native() + "' && " + command);
        EXPECT_EQ(result.status, 0) << result.output;
    }
};

} // namespace

TEST_F(PackedTar, OfOtherToolsOpens)
{
    std::string const expected = describe(makeFullSample());
    // Besides plain archives, these have pigz's independent blocks and wrappers of several members
    // or streams. Pieces of 300000 bytes end anywhere in the tar data, so headers and files run
    // across the borders.
    for (auto const& [name, command] : std::map<std::string, std::string>{
             {"a.tar.gz", "tar czf a.tar.gz -C full ."},
             {"b.tgz", "tar c -C full . | pigz -p3 -b32 -i > b.tgz"},
             // Each piece a member of its own, as if appended.
             {"c.tar.gz", "tar cf c.tar -C full . && split -b 300000 c.tar piece. && gzip piece.* && "
                          "cat piece.*.gz > c.tar.gz"},
             {"d.tar.bz2", "tar cjf d.tar.bz2 -C full ."},
             {"e.tbz", "tar cf e.tar -C full . && split -b 300000 e.tar part. && bzip2 part.* && "
                       "cat part.*.bz2 > e.tbz"},
         }) {
        SCOPED_TRACE(name);
        run(command);
        EXPECT_EQ(extracted((folder / name).native()), expected);
    }
}

TEST_F(PackedTar, WrittenHereOpensElsewhere)
{
    fs::path const sample = makeFullSample();
    std::string const expected = describe(sample);
    for (auto const& [name, type] :
         {std::pair("out.tar.gz", ZU_ARCHIVE_TAR_GZIP), {"out.tar.bz2", ZU_ARCHIVE_TAR_BZIP2}}) {
        SCOPED_TRACE(name);
        fs::path const archive = folder / name;
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuStat const stat(wide(archive).c_str(), ZuStatField::name);
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(session, context, wide(archive).c_str(), type, &stat, nullptr);
        // The entries are added one by one, not the sample folder itself, so the names inside
        // start below it and the result can be compared with the sample directly.
        for (auto const& entry : fs::directory_iterator(sample)) {
            std::wstring path = wide(entry.path());
            // Every backslash in the path is doubled. The step of 2 goes past both; a smaller one
            // would find the inserted one again and never end. With a\b, the backslash at 1
            // becomes two and the search goes on at 3, with b.
            for (std::size_t at = 0; (at = path.find(L'\\', at)) != path.npos; at += 2)
                path.insert(at, 1, L'\\');
            writer->addFile(context, path.c_str(), nullptr, nullptr, tarOptions(), nullptr, ZuAddFlag::recurse);
        }
        ZuPtr<ZuExtractArchiveFile> const reader = writer->saveFile(context, 0);
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->getArchiveType(), type);
        run("rm -rf other && mkdir other && tar xf " + std::string(name) + " -C other");
        EXPECT_EQ(describe(folder / "other"), expected);
        EXPECT_EQ(extracted(archive.native()), expected);
    }
    // The name that gzip keeps is that of the archive inside.
    run("gunzip -N out.tar.gz && test -f out.tar");
}

TEST_F(PackedTar, GivesOneFileOutOfMany)
{
    // The 2000 lines become one file each, from faaa on, and large makes it 2001. Its random bytes
    // hardly shrink and span several bzip2 blocks.
    run("mkdir many && cd many && seq 2000 | split -l 1 -a 3 - f && head -c 3000000 /dev/urandom > large && cd .. &&"
        " tar czf many.tar.gz many && tar cjf many.tar.bz2 many");
    for (char const* const name : {"many.tar.gz", "many.tar.bz2"}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuExtractArchiveFile> const reader = open(context, (folder / name).native());
        ASSERT_EQ(reader->itemCount(ZuItemFlag::file, true), 2001U);
        fs::path const target = folder / (name + std::string(".out"));
        // One reader serves all three requests, and faaa comes after fabc, so an earlier request
        // mustn't leave the reader where a later one can't find its file.
        for (char const* const file : {"fabc", "large", "faaa"}) {
            ZuArchiveItem* const item =
                reader->findItem(wideFromNative("many/" + std::string(file)).c_str(), ZuItemFlag::file);
            ASSERT_TRUE(item) << file;
            EXPECT_EQ(reader->extractFile(context, item, wide(target).c_str(), nullptr, nullptr, nullptr, 0), 1U);
            EXPECT_TRUE(readFile(target / file) == readFile(folder / "many" / file)) << file;
        }
    }
}

// One file out of many comes from a temporary copy.
TEST_F(PackedTar, GivesAFileOnceThereIsRoomForACopy)
{
    run("mkdir many && seq 10 | split -l 1 -a 1 - many/ && tar czf many.tgz many");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader = open(context, (folder / "many.tgz").native());
    ZuArchiveItem* const item = reader->findItem(L"many/c", ZuItemFlag::file);
    ZuPtr<ZuStream> const out = zuCreateMemoryStream(nullptr, 10);
    {
        // The limit of 100 bytes holds only inside these braces and is too small for the unpacked
        // archive.
        FullDisk const limit(100);
        EXPECT_EQ(statusOf([&] { reader->extractToStream(context, item, out, 0); }), ZuStatus::fileTooLarge);
    }
    // The same reader and item are used again: the failed copy mustn't be kept as if it were
    // complete. The file c holds the third line, "3" and a newline, hence 2 bytes.
    EXPECT_EQ(reader->extractToStream(context, item, out, 0), 2U);
}

// Only the wrapper knows, and only behind the data.
TEST_F(PackedTar, GivesNothingWhenItsCheckSumIsWrong)
{
    run("seq 20000 > numbers && echo short > short && tar czf a.tar.gz numbers short && tar cjf a.tar.bz2 numbers "
        "short");
    // A negative place counts from the end. The last 8 bytes of gzip are the check sum and the
    // size, so -8 hits the sum. In bzip2, 4 bytes of file header and 6 of block mark stand in
    // front of the block's sum at 10. The packed data itself stays as it was.
    struct {
        char const* name;
        long sumAt;
        unsigned int status;
    } const cases[] = {{"a.tar.gz", -8, ZuStatus::wrongCheckValue}, {"a.tar.bz2", 10, ZuStatus::damagedData}};
    for (auto const& [name, sumAt, status] : cases) {
        std::string data = readFile(folder / name);
        *((sumAt < 0 ? data.end() : data.begin()) + sumAt) ^= 1;
        writeFile(folder / name, data);
        ZuPtr<ZuArchiveContext> const context = newContext();
        fs::path const target = folder / "target";
        EXPECT_EQ(statusOf([&] { extractAll(context, open(context, (folder / name).native()), target); }), status);
        // Nothing tells which file the wrong sum belongs to, so both are refused, and numbers
        // mustn't stay behind on the disk.
        EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"numbers", status}, {"short", status}}));
        EXPECT_FALSE(fs::exists(target / "numbers"));

        ZuPtr<ZuExtractArchiveFile> const reader = open(context, (folder / name).native());
        ZuArchiveItem* const item = reader->findItem(L"numbers", ZuItemFlag::file);
        ASSERT_TRUE(item) << name;
        // Taking a single file must fail in the same way as extracting everything. The stream has
        // room for 200,000 bytes, more than numbers needs, so a lack of space can't be the cause.
        ZuPtr<ZuStream> const none = zuCreateMemoryStream(nullptr, 200'000);
        EXPECT_EQ(statusOf([&] { reader->extractToStream(context, item, none, 0); }), status) << name;
    }
}

// As after a broken download.
TEST_F(PackedTar, GivesTheFilesInFrontOfACut)
{
    run("for i in 1 2 3 4 5 6 7; do head -c 30000 /dev/urandom > $i; done; tar czf a.tar.gz ?");
    // Each file takes 30720 bytes in the tar, 512 of header and 30000 of data padded to 30208.
    // Random data hardly shrinks, so six files end near 184,000 and the cut at 200,000 falls into
    // the seventh.
    fs::resize_file(folder / "a.tar.gz", 200'000);
    ZuPtr<ZuArchiveContext> const context = newContext();
    fs::path const target = folder / "target";
    EXPECT_NE(statusOf([&] { extractAll(context, open(context, (folder / "a.tar.gz").native()), target); }), 0U);
    EXPECT_EQ(log->failures.size(), 1U);
    EXPECT_TRUE(log->failures.contains("7"));
    EXPECT_FALSE(fs::exists(target / "7"));
    ZuPtr<ZuExtractArchiveFile> const reader = open(context, (folder / "a.tar.gz").native());
    // A file in front of the cut can also be had alone, from a reader that hasn't extracted
    // anything yet.
    EXPECT_EQ(reader->extractFile(context, reader->findItem(L"3", ZuItemFlag::file), wide(folder / "one").c_str(),
                                  nullptr, nullptr, nullptr, 0),
              1U);
    for (fs::path const& file : {target / "6", folder / "one/3"})
        EXPECT_TRUE(readFile(file) == readFile(folder / file.filename())) << file;
}

// The codes in front of a cut may look like the size of the data, with which a whole file ends.
TEST_F(PackedTar, GivesEachFileThatEndsInFrontOfACut)
{
    // Each file holds a digit and a newline, 2 bytes behind a header of 512, and padding brings an
    // entry to 1024.
    constexpr unsigned int shortest = 20, entry = 1024, header = 512, text = 2;

    run("for i in 0 1 2 3; do echo $i > $i; done; tar czf a.tar.gz --mtime=@0 --owner=0 --group=0 --mode=644 ?");
    std::string const whole = readFile(folder / "a.tar.gz");
    // For each length from 20 to one less than the whole, gzip tells how many bytes of tar can be
    // unpacked from the cut file. The lines of sizes are in that order, and length counts along
    // with them below.
    run("for i in $(seq " + std::to_string(shortest) + ' ' + std::to_string(whole.size() - 1) +
        "); do head -c $i a.tar.gz | gzip -dc 2> log | wc -c; done > sizes");
    std::istringstream sizes(readFile(folder / "sizes"));
    std::size_t length = shortest;
    for (unsigned int size; sizes >> size; ++length) {
        writeFile(folder / "cut.tar.gz", whole.substr(0, length));
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuExtractArchiveFile> const reader = open(context, (folder / "cut.tar.gz").native());
        for (unsigned int i = 0; i < 4; ++i) {
            ZuArchiveItem* const item = reader->findItem(std::to_wstring(i).c_str(), ZuItemFlag::file);
            bool const isGiven = item && statusOf([&] { reader->extractToStream(context, item, nullptr, 0); }) == 0;
            // File i is complete once its header and its 2 bytes are there; the padding isn't
            // needed. File 1 needs 1024 + 512 + 2 = 1538 bytes, so it has to be given from a size
            // of 1538 on, and not before.
            EXPECT_EQ(isGiven, i * entry + header + text <= size) << i << " cut at " << length;
        }
    }
    // If the shell loop had ended early, the checks above would have covered fewer cuts without a
    // word.
    EXPECT_EQ(length, whole.size());
}

TEST_F(PackedTar, GivesAllInFrontOfTheFileThatIsDamaged)
{
    run("for i in 1 2 3 4 5 6 7; do seq $i$i > $i; done; seq 99999 > 8; "
        "tar cf a.tar ? && gzip -k a.tar");
    std::string const whole = readFile(folder / "a.tar.gz");
    // Files 1 to 7 have at most 77 short lines and take one data block each. Nearly all of the
    // packed data belongs to 8, so the middle lies in it.
    std::size_t const middle = whole.size() / 2;
    std::string wrongHeader = readFile(folder / "a.tar");
    // With 1024 bytes for each of the seven entries, the search starts at the header of 8. The
    // word ustar stands at 257 in a header, so 157 less is 100, the 8 bytes of the mode. The
    // header's own sum no longer fits, while gzip finds nothing wrong.
    wrongHeader.replace(wrongHeader.find("ustar", 7 * 1024) - 157, 8, "damaged!");
    writeFile(folder / "b.tar", wrongHeader);
    run("gzip b.tar");
    struct {
        char const* what;
        std::string archive;
    } const cases[] = {
        {"a piece is missing", std::string(whole).erase(middle, 3000)},
        {"room for data that never came", std::string(whole).replace(middle, whole.npos, whole.size() - middle, '\0')},
        {"a wrong header in sound data", readFile(folder / "b.tar.gz")},
    };
    for (auto const& [what, archive] : cases) {
        SCOPED_TRACE(what);
        writeFile(folder / "c.tar.gz", archive);
        fs::path const target = folder / "target";
        fs::remove_all(target);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuExtractArchiveFile> const reader = open(context, (folder / "c.tar.gz").native());
        // Opening succeeds in each case, but the load status has to tell that the list may lack
        // something.
        EXPECT_NE(interfaceOf<ExtractArchive>(&*reader)->getLoadStatus(), 0U);
        EXPECT_EQ(reader->extractFile(context, reader->findItem(L"7", ZuItemFlag::file), wide(target).c_str(), nullptr,
                                      nullptr, nullptr, 0),
                  1U);
        EXPECT_EQ(readFile(target / "7"), readFile(folder / "7"));
        // The status isn't compared, as the three cases needn't fail alike. What counts is which
        // files are there afterwards.
        statusOf([&] { extractAll(context, reader, target); });
        // The output must be this one line: cmp says nothing about files that are equal, so 1 to 7
        // are right and only 8 is missing. A missing file makes cmp fail, which run wouldn't
        // accept.
        EXPECT_EQ(runCommand("cd '" + folder.path().native() + "' && for i in ?; do cmp $i target/$i; done").output,
                  "cmp: target/8: No such file or directory\n");
    }
}

// Among small files, most cuts fall into headers and padding.
TEST_F(PackedTar, GivesAllThatStandsInFrontOfTheDamage)
{
    // The 29 files have 110 to 418 bytes, so each fills a header and a single block.
    run("mkdir all && cd all && for i in $(seq 10 38); do head -c $((i * 11)) /dev/urandom > $i; done");
    for (std::string const name : {"a.tar.gz", "a.tar.bz2"}) {
        run("tar caf " + name + " -C all $(seq 10 38)");
        std::string const whole = readFile(folder / name);
        for (std::size_t const length : {whole.size() - 3, whole.size() - 20, whole.size() / 2, whole.size() / 3}) {
            for (bool const isCut : {true, false}) {
                SCOPED_TRACE(name + (isCut ? " cut at " : " changed at ") + std::to_string(length));
                std::string damaged = whole;
                // The change overwrites 20 bytes, from length - 30 up to length - 10, and keeps
                // the size. The cast to void gives both branches the same type.
                isCut ? damaged.resize(length) : void(damaged.replace(length - 30, 20, 20, '\x55'));
                writeFile(folder / name, damaged);
                fs::path const target = folder / "target", expected = folder / "expected";
                fs::remove_all(target);
                // What tar gets out of the same damaged archive is the measure below. It may fail
                // here, hence || true, and the folder is emptied for each case.
                run("rm -rf expected && mkdir expected && tar xf " + name + " -C expected 2> log || true");
                ZuPtr<ZuArchiveContext> const context = newContext();
                ZuPtr<ZuExtractArchiveFile> const reader = open(context, (folder / name).native());
                EXPECT_NE(interfaceOf<ExtractArchive>(&*reader)->getLoadStatus(), 0U);
                statusOf([&] { extractAll(context, reader, target); });
                for (auto const& entry : fs::directory_iterator(folder / "all")) {
                    fs::path const file = entry.path().filename();
                    std::string const content = readFile(entry.path());
                    bool const isThere = fs::exists(target / file);
                    // A file that is there must be right, whether the archive was cut or changed.
                    EXPECT_TRUE(!isThere || readFile(target / file) == content) << file;
                    bool const canBeHad = fs::exists(expected / file) && readFile(expected / file) == content;
                    // After a cut, a file that tar restored correctly has to be there as well.
                    // After a change it may be missing, since sound data can't always be told from
                    // wrong data then.
                    EXPECT_TRUE(isThere || !isCut || !canBeHad) << file;
                }
            }
        }
    }
}

// BZip2 sorts the bytes of a block, so that a wrong bit may change few of them, in any of its files.
TEST_F(PackedTar, GivesNoWrongFileOutOfADamagedBlock)
{
    run("mkdir all && cd all && for i in $(seq 10 49); do seq 1000 1400 | sed s/^1[0-3]$i/$i/ > $i; done && "
        "tar cjf ../a.tar.bz2 --sort=name --mtime=@0 --owner=0 --group=0 --mode=644 *");
    std::string const whole = readFile(folder / "a.tar.bz2");
    // Some of these bits leave all headers as they were.
    for (std::size_t place = 2340; place < 2380; ++place) {
        std::string damaged = whole;
        // One bit is flipped per round, a different one from byte to byte: place 2340 gives 2340 %
        // 8 = 4, so bit 4.
        damaged.at(place) ^= 1 << place % 8;
        writeFile(folder / "a.tar.bz2", damaged);
        fs::path const target = folder / "target";
        fs::remove_all(target);
        // Nothing may come out at all, and the loop over the folder below would throw if it didn't
        // exist.
        fs::create_directory(target);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuExtractArchiveFile> const reader = open(context, (folder / "a.tar.bz2").native());
        EXPECT_EQ(interfaceOf<ExtractArchive>(&*reader)->getLoadStatus(), ZuStatus::damagedData);
        statusOf([&] { extractAll(context, reader, target); });
        for (auto const& file : fs::directory_iterator(target))
            EXPECT_TRUE(readFile(file) == readFile(folder / "all" / file.path().filename())) << place << file;
    }
}

TEST_F(PackedTar, GivesAllInFrontOfADamagedLastBlock)
{
    // Every file takes 30720 bytes in the tar. The first part ends at 250000, behind the eighth
    // file at 245760, so 10 to 17 lie in the first stream and 18 crosses into the second. Each
    // part is small enough for one block.
    run("mkdir all && cd all && for i in $(seq 10 20); do head -c 30000 /dev/urandom > $i; done && "
        "tar cf ../a.tar --sort=name * && cd .. && split -b 250000 a.tar part. && bzip2 part.* && "
        "cat part.*.bz2 > a.tar.bz2");
    std::string damaged = readFile(folder / "a.tar.bz2");
    std::string const blockStart = "1AY&SY";
    // The last block mark belongs to the second stream, and the byte behind it is the first of
    // that block's check sum.
    damaged.at(damaged.rfind(blockStart) + blockStart.size()) ^= 1;
    writeFile(folder / "a.tar.bz2", damaged);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader = open(context, (folder / "a.tar.bz2").native());
    EXPECT_EQ(statusOf([&] { extractAll(context, reader, folder / "target"); }), ZuStatus::damagedData);
    EXPECT_EQ(reader->extractFile(context, reader->findItem(L"17", ZuItemFlag::file), wide(folder / "one").c_str(),
                                  nullptr, nullptr, nullptr, 0),
              1U);
    EXPECT_TRUE(readFile(folder / "one/17") == readFile(folder / "all/17"));
    // What is left of the source is 10 to 17. The comparison also fails if target has a piece of
    // 18 or anything of the later files.
    run("rm all/18 all/19 all/20 && diff -r all target");
}
