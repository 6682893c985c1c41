/*
 * Checks files stored as text, by uuencode, its base64 form and xxencode, in both directions
 * between the toolkit and other tools. Such a text has a line with mode and name, data lines and
 * an end mark, and little that reveals damage, so the tests cut and change it in many places and
 * expect no content instead of a wrong one. The last tests edit and create texts, where one file
 * and a name of one line is the limit.
 */
#include "formats/packed_files.h"

namespace {

class EncodedText : public PackedFiles {
protected:
    // A full line of uuencode holds 45 bytes. So 44 falls just short of one, 90 makes exactly two,
    // and 91 leaves one byte for a third. Groups have 3 bytes, which 1, 2, 44 and 91 don't fill.
    EncodedText()
    {
        writeFile(folder / "noise", noise);
        writeFile(folder / "empty", "");
        // Whole lines, and groups that aren't full.
        for (std::size_t const size : {1, 2, 44, 45, 90, 91})
            writeFile(folder / std::to_string(size), noise.substr(0, size));
    }
};

TEST_F(EncodedText, OfOtherToolsOpens)
{
    // The mail has a line with "begins" in it that mustn't be taken for the start. The others have
    // line ends with a carriage return, and base64, which goes by the same type as plain uuencode.
    struct {
        char const* command;
        ZU_ARCHIVE_TYPE type;
    } const cases[] = {
        {"uuencode noise noise", ZU_ARCHIVE_UU},
        {"{ echo 'Subject: begins here'; echo; uuencode noise noise; echo Regards; }", ZU_ARCHIVE_UU},
        {"uuencode noise noise | sed 's/$/\\r/'", ZU_ARCHIVE_UU},
        {"uuencode -m noise noise", ZU_ARCHIVE_UU},
        {"uuenview -x noise", ZU_ARCHIVE_XX},
    };
    for (auto const& [command, type] : cases) {
        run(std::string(command) + " > text");
        for (unsigned int const flags : {0U, ZuArchiveOption::sequential})
            EXPECT_EQ(difference(extract("text", type, flags), {{"noise", noise}}), "") << command << flags;
        ZuPtr<ZuExtractArchiveFile> const reader = open("text", type);
        ZuArchiveItem* const item = reader->getItem(0, ZuItemFlag::file);
        // A missing item counts as size 0, which fails the check but lets the other commands run.
        EXPECT_EQ(item ? item->getSize() : 0, noise.size()) << command;
    }
}

TEST_F(EncodedText, ThatIsCutShortIsNotExtracted)
{
    run("uuencode noise noise > whole");
    std::string const whole = readFile(folder / "whole");
    // The end mark and the empty line in front of it take 6 characters, so cutting 10 also reaches
    // into the last data line.
    for (std::size_t const size : {whole.size() / 2, whole.size() - 10}) {
        writeFile(folder / "text", whole.substr(0, size));
        for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
            EXPECT_TRUE(extract("text", ZU_ARCHIVE_UU, flags).empty()) << size;
            EXPECT_EQ(log->failures["noise"], ZuStatus::wrongCheckValue) << size;
        }
    }
    // The last line lacks characters that it counts, and another one has some that no encoder writes.
    std::string const small = run("uuencode 91 91");
    // Place 40 is in the first data line, as the line with the name takes 13 characters. The end
    // mark stays in both texts, so it can't be the only thing that is checked.
    for (std::string const& text :
         {std::string(small).erase(small.rfind("\n`") - 3, 3), std::string(small).replace(40, 1, "~")}) {
        writeFile(folder / "text", text);
        EXPECT_TRUE(extract("text", ZU_ARCHIVE_UU).empty()) << text;
    }
    // A start needs the word begin by itself, a mode and a name. Without such a line there is
    // nothing to list, and open throws.
    for (char const* const text : {"", "no line begins\n", "begin 644\n", "beginning 644 a\n"}) {
        writeFile(folder / "text", text);
        EXPECT_THROW(open("text", ZU_ARCHIVE_UU), ZuException) << text;
    }
}

// Its lines don't tell how long they are.
TEST_F(EncodedText, InBase64MissesEachCharacter)
{
    std::string const whole = run("uuencode -m 91 91");
    auto const isExtracted = [&](std::string const& text) {
        writeFile(folder / "text", text);
        return difference(extract("text", ZU_ARCHIVE_UU), {{"91", noise.substr(0, 91)}}).empty();
    };
    // Every place behind the first line is tried, once with that character taken out and once with
    // the text ending in front of it. Only the newline at the very end is left out.
    for (std::size_t at = whole.find('\n') + 1; at < whole.size() - 1; ++at) {
        // Lines may have any length.
        bool const joinsData = whole[at] == '\n' && whole[at + 1] != '=';
        // Taking out a newline between two data lines merely joins them. The one in front of the
        // end mark is needed, since the mark would no longer stand on a line of its own.
        EXPECT_EQ(isExtracted(std::string(whole).erase(at, 1)), joinsData) << at;
        EXPECT_FALSE(isExtracted(whole.substr(0, at))) << at;
    }
    // The word end is accepted in place of the four equals signs.
    EXPECT_TRUE(isExtracted(std::string(whole).replace(whole.find("===="), 4, "end")));
}

TEST_F(EncodedText, IsReadByOtherTools)
{
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_UU, ZU_ARCHIVE_XX}) {
        for (char const* const name : {"noise", "empty", "1", "2", "44", "45", "90", "91"}) {
            std::string const content = readFile(folder / name);
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuCreateArchiveFile> const writer = create("text", type);
            // Only the name itself goes into the text.
            add(context, writer, L"folder/" + wideFromNative(name), content, nullptr);
            ZuPtr<ZuExtractArchive> const reader = writer->saveFile(context, 0);
            ASSERT_TRUE(reader) << name;
            EXPECT_EQ(difference(extract("text", type), {{name, content}}), "");
            // uudeview writes under the stored name, over the input file, and mv then takes that
            // away. This works because content was read before and the XX round comes last, with
            // each name used once.
            run(type == ZU_ARCHIVE_UU ? "uudecode -o back text"
                                      : std::string("uudeview -i -q -o -p . text && mv ") + name + " back");
            EXPECT_EQ(readFile(folder / "back"), content) << name;
            EXPECT_EQ(run("head -1 text"), std::string("begin 644 ") + name + "\n");
        }
    }
}

// Other packed files hand over what they store, which isn't this text.
TEST_F(EncodedText, IsWrittenAnewWhenItIsChangedOrCopied)
{
    run("uuencode noise noise > text && zip -q0 stored.zip noise");
    ZuPtr<ZuArchiveContext> const context = newContext();
    auto const edit = [&](char const* name) {
        return zuOpenDelayFile(session, context, wide(folder / name).c_str(), ZU_ARCHIVE_DETECT, nullptr);
    };
    // One source is already such a text and the other holds the file unpacked in a zip. Passing on
    // the stored bytes as they are would give a wrong text in the second case.
    for (char const* const source : {"text", "stored.zip"}) {
        edit(source)->saveCopy(context, wide(folder / "copy").c_str(), nullptr, ZU_ARCHIVE_UU, nullptr, nullptr,
                               ZU_SORT_NONE);
        EXPECT_EQ(difference(extract("copy", ZU_ARCHIVE_UU), {{"noise", noise}}), "") << source;
    }
    auto const rename = [&] {
        ZuPtr<ZuDelayArchive> const text = edit("text");
        text->renameItem(context, text->getItem(0, ZuItemFlag::file), nullptr, L"renamed");
        text->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
    };
    rename();
    EXPECT_EQ(difference(extract("text", ZU_ARCHIVE_UU), {{"renamed", noise}}), "");

    run("uuencode 90 second >> text");
    std::string const both = readFile(folder / "text");
    // With a second text appended the file holds two, which can't be written back as one. The
    // change has to be refused, and the file must stay as it was, byte for byte.
    EXPECT_EQ(statusOf(rename), ZuStatus::invalidTarget);
    EXPECT_EQ(readFile(folder / "text"), both);
}

TEST_F(EncodedText, TakesOneFileWithANameOfOneLine)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = create("text", ZU_ARCHIVE_UU);
    add(context, writer, L"a", "first", nullptr);
    // The refused second file mustn't spoil the writer: saving afterwards still gives the first
    // one.
    EXPECT_THROW(add(context, writer, L"b", "second", nullptr), ZuException);
    EXPECT_TRUE(writer->saveFile(context, 0));
    EXPECT_EQ(difference(extract("text", ZU_ARCHIVE_UU), {{"a", "first"}}), "");

    ZuPtr<ZuCreateArchiveFile> const other = create("other", ZU_ARCHIVE_UU);
    // The name would go into the text as it is, so its line breaks would end the file at once and
    // start another one called b.
    EXPECT_THROW(add(context, other, L"a\nend\nbegin 644 b", "forged", nullptr), ZuException);
}

} // namespace
