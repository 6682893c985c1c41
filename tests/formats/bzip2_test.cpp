/*
 * Reads bzip2 files made by the bzip2 tool, and has the tool read files written by the toolkit.
 * The format stores neither a name nor the unpacked size, so the tests check that the name comes
 * from the file's own name and that the size is known once the data has been read. Damage shows on
 * extraction, while a file that is too short or of another kind already fails to open.
 */
#include "formats/packed_files.h"
#include "helpers/test_stream.h"

namespace {

class BZip2Files : public PackedFiles {};

} // namespace

TEST_F(BZip2Files, OfOtherToolsOpen)
{
    // The name loses its ending whatever its case, and .tbz becomes .tar. README has no ending to
    // lose and gets .out, and .bz2 alone leaves nothing, so it becomes data. Streams in a row give
    // their contents joined, an empty one included; text behind the last stream is left out.
    struct {
        std::string command, file;
        char const* name;
        std::string content;
    } const cases[] = {
        {"bzip2 -c text", "text.bz2", "text", text},
        {"bzip2 -1c noise", "noise.BZIP2", "noise", noise},
        {"bzip2 -c empty", "a.tbz", "a.tar", ""},
        {"{ bzip2 -c text; bzip2 -c empty; bzip2 -c noise; }", "README", "README.out", text + noise},
        {"{ bzip2 -c text; echo behind the end; }", ".bz2", "data", text},
    };
    for (auto const& [command, file, name, content] : cases) {
        SCOPED_TRACE(command);
        run(command + " > " + file);
        ZuPtr<ZuExtractArchiveFile> const reader = open(file, ZU_ARCHIVE_BZIP2);
        ZuArchiveItem* const item = reader->getItem(0, ZuItemFlag::file);
        ASSERT_TRUE(item);
        // The order matters: the size is unknown until the data has been read, so it is absent
        // here and checked only after extractToStream.
        EXPECT_FALSE(item->getUsageMask() & ZuStatField::size);
        // The packed size is that of the whole file, with all its streams and whatever stands
        // behind them.
        EXPECT_EQ(item->getCompressSize(), std::filesystem::file_size(folder / file));
        ZuPtr<TestStream> const target = makeObject<TestStream>();
        reader->extractToStream(newContext(), item, target, ZuExtractFlag::verify);
        EXPECT_EQ(item->getSize(), content.size());
        for (unsigned int const flags : {0U, ZuArchiveOption::sequential})
            EXPECT_EQ(difference(extract(file, ZU_ARCHIVE_BZIP2, flags), {{name, content}}), "");
    }
}

TEST_F(BZip2Files, ThatAreDamagedAreNotExtracted)
{
    run("bzip2 -c noise > whole");
    std::string const whole = readFile(folder / "whole");
    std::string changed = whole;
    changed[whole.size() / 2] ^= 1;
    // A further stream that only begins is an error, even if just its first byte B is there,
    // unlike the other text behind the end in the test above.
    for (std::string const& data :
         {changed, whole.substr(0, whole.size() - 1), whole + whole.substr(0, 1), whole + whole.substr(0, 10),
          whole + whole.substr(0, 1000), std::string("BZ is no signature")}) {
        writeFile(folder / "packed.bz2", data);
        EXPECT_TRUE(extract("packed.bz2", ZU_ARCHIVE_BZIP2).empty()) << data.size();
        EXPECT_EQ(log->failures.size(), 1U) << data.size();
    }
    // These are no bzip2 files at all, so there is no item to fail: open itself throws. The text
    // with BZ above still opens and fails only on extraction.
    for (char const* const data : {"", "B", "PK"}) {
        writeFile(folder / "packed.bz2", data);
        EXPECT_EQ(statusOf([&] { open("packed.bz2", ZU_ARCHIVE_BZIP2); }), ZuStatus::directoryNotLoaded) << data;
    }
}

TEST_F(BZip2Files, WrittenHereOpenElsewhere)
{
    // Levels 1 and 9 are the smallest and the largest block size, 100k and 900k.
    for (unsigned short const level : {1, 9}) {
        for (std::string const* const content : {&text, &noise}) {
            ZuPtr<ZuCreateArchiveFile> const writer = create("out.bz2", ZU_ARCHIVE_BZIP2);
            ZuPtr<ZuItemOptions> const options = itemOptions(ZU_METHOD_BZIP2);
            options->setCompressMethod(ZU_METHOD_BZIP2, level, 0);
            // The name given here is lost in the file: the reader below calls the item out, after
            // out.bz2.
            add(newContext(), writer, L"folder/name", *content, options);
            ZuPtr<ZuExtractArchiveFile> const reader = writer->saveFile(nullptr, 0);
            ASSERT_TRUE(reader);
            ZuArchiveItem* const item = reader->getItem(0, ZuItemFlag::file);
            EXPECT_EQ(std::wstring(item->getName()), L"out");
            EXPECT_EQ(item->getSize(), content->size());
            EXPECT_EQ(item->getCompressSize(), std::filesystem::file_size(folder / "out.bz2"));
            // Reading back with the toolkit alone would miss an error that writer and reader
            // share, so the tool unpacks the file as well.
            run("bzip2 -dc out.bz2 > out");
            EXPECT_TRUE(readFile(folder / "out") == *content);
        }
    }
}

TEST_F(BZip2Files, KeepTheirNameWhenTheyAreEditedInPlace)
{
    run("bzip2 -k text");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited =
        zuOpenDelayFile(session, context, wide(folder / "text.bz2").c_str(), ZU_ARCHIVE_BZIP2, nullptr);
    ZuPtr<ZuItemOptions> const options = itemOptions();
    // The archive already has an item called text. Overwriting makes the new data take its place,
    // which the count of 1 after saving confirms.
    options->setOverwrite(ZU_OVERWRITE_ALWAYS);
    ASSERT_TRUE(edited->addFile(context, wide(folder / "noise").c_str(), nullptr, L"text", options, nullptr, 0));
    // Without a target path the archive is saved over itself. Its item has to be called text
    // afterwards too, not after some file used on the way.
    edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
    ASSERT_EQ(edited->itemCount(ZuItemFlag::file, true), 1U);
    EXPECT_EQ(std::wstring(edited->getItem(0, ZuItemFlag::file)->getName()), L"text");
    EXPECT_EQ(difference(extract("text.bz2"), {{"text", noise}}), "");
}
