/*
 * Packs files with the compress command and checks that each opens as an archive with one entry,
 * with the same result whether or not it is read sequentially. Data that isn't in the format must
 * give no file and a failure against the entry.
 */
#include "formats/packed_files.h"
#include "helpers/test_stream.h"

namespace {

class CompressedFiles : public PackedFiles {};

} // namespace

TEST_F(CompressedFiles, OfOtherToolsOpen)
{
    struct {
        std::string command, file;
        // The entry is named after the archive: .Z and .z are dropped, while noise.gz keeps its
        // ending and gets .out behind it.
        char const* name;
        std::string content;
    } const cases[] = {
        {"compress -fc text", "text.Z", "text", text},
        {"compress -f -b 10 -c text", "a.tar.z", "a.tar", text},
        {"compress -fc noise", "noise.gz", "noise.gz.out", noise},
    };
    for (auto const& [command, file, name, content] : cases) {
        SCOPED_TRACE(command);
        run(command + " > " + file);
        for (unsigned int const flags : {0U, ZuArchiveOption::sequential})
            EXPECT_EQ(difference(extract(file, ZU_ARCHIVE_COMPRESS, flags), {{name, content}}), "");
        ZuPtr<ZuExtractArchiveFile> const reader = open(file);
        ZuArchiveItem* const item = reader->getItem(0, ZuItemFlag::file);
        ZuPtr<TestStream> const raw = makeObject<TestStream>();
        reader->extractToStream(newContext(), item, raw, ZuExtractFlag::raw);
        // Raw extraction has to hand over the packed file byte for byte, header included.
        EXPECT_TRUE(raw->data == readFile(folder / file));
    }
}

TEST_F(CompressedFiles, OfAnotherFormatFailWhenTheyAreExtracted)
{
    for (char const* const data : {"", "\x1F", "something else"}) {
        writeFile(folder / "x.Z", data);
        EXPECT_EQ(extract("x.Z", ZU_ARCHIVE_COMPRESS), Files());
        EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"x", ZuStatus::damagedData}}));
    }
}
