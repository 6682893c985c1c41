/*
 * Packs sample files with the arj tool in a temporary folder and checks what the toolkit reads
 * back. Most checks compare a map of paths and contents, as extract returns it, with the map of
 * what went in; log->failures then tells which entries failed and why. Archives are cut, changed
 * or joined as plain bytes between the two steps. Where the state of the archive itself matters,
 * open gives a reader whose load status can differ from zero although files can still be had.
 */
#include "archive/extract_archive.h"
#include "formats/packed_files.h"

#include <sys/stat.h>

namespace {

class ArjFiles : public PackedFiles {
protected:
    // The folder on disk and the map in files have to stay in step: a file added here but not
    // there makes the comparisons with the whole map fail.
    ArjFiles()
    {
        std::filesystem::create_directories(folder / "sub");
        writeFile(folder / "text.txt", text);
        writeFile(folder / "sub/noise", noise);
        // The literal is split because a hex escape takes every hex digit that follows: without
        // the break, 9F and the letter e would be read as one escape.
        writeFile(folder / "sub/gr\xC3\xB6\xC3\x9F"
                           "e",
                  "small");
        writeFile(folder / "sub/empty", "");
    }

    Files const files{{"text.txt", text},
                      {"sub/noise", noise},
                      {"sub/gr\xC3\xB6\xC3\x9F"
                       "e",
                       "small"},
                      {"sub/empty", ""}};
};

TEST_F(ArjFiles, OpenWithAllMethods)
{
    ::chmod((folder / "text.txt").c_str(), 0640);
    // Each method gets an archive of its own, m0.arj to m4.arj, so that no round adds to the one
    // before.
    for (char const method : {'0', '1', '2', '3', '4'}) {
        std::string const archive = std::string("m") + method + ".arj";
        run("arj a -r -m" + std::string(1, method) + " " + archive + " text.txt sub/");
        EXPECT_EQ(difference(extract(archive), files), "") << method;
        ZuPtr<ZuExtractArchiveFile> const opened = open(archive);
        ZuArchiveItem* const item = opened->findItem(L"text.txt", ZuItemFlag::file);
        ASSERT_TRUE(item) << method;
        // The upper 16 bits of the attributes hold the Unix mode. The chmod above makes it 0640
        // whatever the umask is, so a regular file gives 0100640 here.
        EXPECT_EQ(item->getAttributes() >> 16, S_IFREG | 0640U);
    }
}

TEST_F(ArjFiles, MayHaveNamesFromBeforeUtf8)
{
    // A lone FC byte isn't valid UTF-8, so the name has to be kept byte by byte. The second file
    // shows that reading goes on behind such a name.
    Files const old{{"gr\xFCn", "green"}, {"later", "behind it"}};
    for (auto const& [name, content] : old)
        writeFile(folder / name, content);
    run("arj a old.arj gr* later");
    EXPECT_EQ(difference(extract("old.arj"), old), "");
}

TEST_F(ArjFiles, WithSeveralNamesHaveTheirDataUnderEach)
{
    std::string const longName(40, 'n');
    // Both rounds add to the same linked.arj, which ends up with four names for the same content:
    // a, a.2, forty times n, and that with .2 behind it.
    for (std::string const& name : {std::string("a"), longName}) {
        writeFile(folder / name, noise);
        std::filesystem::create_hard_link(folder / name, folder / (name + ".2"));
        run("arj a linked.arj " + name + " " + name + ".2");
    }
    EXPECT_EQ(
        difference(extract("linked.arj"), {{"a", noise}, {"a.2", noise}, {longName, noise}, {longName + ".2", noise}}),
        "");
    // Without a, the entry a.2 has nothing left to refer to. It has to fail by itself instead of
    // coming out empty.
    run("arj d linked.arj a");
    EXPECT_FALSE(extract("linked.arj").contains("a.2"));
    EXPECT_EQ(log->failures["a.2"], ZuStatus::missingData);

    // Where a cut file should go on, a link gives it no data of another one, and gets none of the set's own.
    run("echo newer > a && touch -d 2020-02-02 a && arj a -y -v150k set.arj a noise");
    // The rename puts linked.arj in place of the set's second volume. So noise, cut at 150k, finds
    // no continuation there, and a.2, which lost its own a above, meets the other a with "newer"
    // in it. Neither may be put together from such parts.
    std::filesystem::rename(folder / "linked.arj", folder / "set.a01");
    Files const found = extract("set.arj");
    EXPECT_TRUE(found.contains("a"));
    for (char const* const name : {"noise", "a.2"}) {
        EXPECT_FALSE(found.contains(name)) << name;
        EXPECT_TRUE(log->failures.contains(name)) << name;
    }
}

TEST_F(ArjFiles, ComeWithoutWhatIsNoFile)
{
    run("ln -s text.txt link; mkfifo pipe; arj a -a1 special.arj text.txt link pipe; arj ac chapter.arj text.txt");
    using Failures = std::map<std::string, unsigned int>;
    // The link, the pipe and the chapter mark are reported as not implemented, while text.txt next
    // to them still comes out.
    for (auto const& [name, failures] :
         {std::pair("special.arj", Failures{{"link", ZuStatus::notImplemented}, {"pipe", ZuStatus::notImplemented}}),
          {"chapter.arj", Failures{{"<<<001>>>", ZuStatus::notImplemented}}}}) {
        EXPECT_TRUE(extract(name) == Files({{"text.txt", text}}));
        EXPECT_EQ(log->failures, failures);
        // Extraction by pattern takes another way than extract, so the folder is listed too:
        // nothing may be created for the entries that were refused.
        open(name)->extractFilePattern(newContext(), L"*", wide(folder / "out").c_str(), nullptr, nullptr, nullptr, 0);
        EXPECT_EQ(run("ls out"), "text.txt\n");
    }
}

TEST_F(ArjFiles, OpenBehindAProgram)
{
    run("arj a -r plain.arj text.txt sub/");
    // Bytes that only look like a header don't count.
    writeFile(folder / "program.arj", noise + "\x60\xEA\x22" + std::string(200, '\0') + readFile(folder / "plain.arj"));
    // The type is given because the file begins with noise. The false start is 60 EA 22 and 200
    // zero bytes; the search has to go on behind it to the real archive.
    EXPECT_EQ(difference(extract("program.arj", ZU_ARCHIVE_ARJ), files), "");
}

TEST_F(ArjFiles, KeepWhatStandsInFrontOfADamage)
{
    run("arj a -r whole.arj text.txt sub/");
    std::string const whole = readFile(folder / "whole.arj");
    // Searching from 2 skips the mark at the very start, so first is the header of text.txt. The
    // next search starts 1000 bytes further on, which makes second the header behind its data, and
    // keeps second - 1000 from lying in front of first.
    std::size_t const first = whole.find("\x60\xEA", 2);
    std::size_t const second = whole.find("\x60\xEA", first + 1000);
    // Twenty bytes of the second header remain, too few to describe a file, but text.txt in front
    // of it is whole.
    writeFile(folder / "cut.arj", whole.substr(0, second + 20));
    EXPECT_TRUE(extract("cut.arj") == Files({{"text.txt", text}}));
    // Whoever only looks at the list has to learn that there was more.
    writeFile(folder / "cut.arj", whole.substr(0, second - 1000));
    // Here the cut falls into the data of text.txt. Its header is still there, so the list has one
    // file and only the load status shows the loss.
    ZuPtr<ZuExtractArchiveFile> const cut = open("cut.arj");
    EXPECT_EQ(cut->itemCount(ZuItemFlag::file, true), 1U);
    EXPECT_NE(interfaceOf<ExtractArchive>(static_cast<ZuExtractArchive*>(cut))->getLoadStatus(), 0U);

    std::string wrongData = whole;
    // One bit in the data of text.txt changes, but no header does, so the files behind it are
    // still found and only this one is missing.
    wrongData[second - 500] ^= 1;
    writeFile(folder / "wrong.arj", wrongData);
    Files expected = files;
    expected.erase("text.txt");
    EXPECT_TRUE(extract("wrong.arj") == expected);
    EXPECT_TRUE(log->failures.contains("text.txt"));
}

TEST_F(ArjFiles, KeepTheFirstOneBehindADamagedStart)
{
    run("arj a -r archive.arj text.txt sub/");
    std::string damaged = readFile(folder / "archive.arj");
    // Byte 20 lies in the archive's own header, in front of the first file. No file may be lost by
    // that, yet the load status has to tell of it.
    damaged[20] ^= 1;
    writeFile(folder / "archive.arj", damaged);
    EXPECT_EQ(difference(extract("archive.arj"), files), "");
    ZuPtr<ZuExtractArchiveFile> const opened = open("archive.arj");
    EXPECT_EQ(interfaceOf<ExtractArchive>(static_cast<ZuExtractArchive*>(opened))->getLoadStatus(), 1251U);
}

TEST_F(ArjFiles, ThatAreGarbledNeedAPassword)
{
    run("arj a -gsecret locked.arj text.txt");
    EXPECT_TRUE(extract("locked.arj").empty());
    // The entry is listed without a password; only its extraction fails, and with a status that
    // tells a missing password from damaged data.
    EXPECT_EQ(log->failures["text.txt"], ZuStatus::noPasswordGiven);
}

} // namespace
