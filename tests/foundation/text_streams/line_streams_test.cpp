/*
 * Sends short texts through two stream filters, one that rewrites line ends and one that gives a
 * line for each read, and compares what comes out. Both sit on a parent stream that they read from
 * or write to, in these tests mostly one in memory. The same text is passed whole and in single
 * bytes, because a line end cut between two calls must not count twice. Positions, seeking,
 * closing and a full disk are checked as well.
 */
#include "foundation/streams/hash_stream.h"
#include "foundation/text_streams/eol_translation_stream.h"
#include "foundation/text_streams/line_stream.h"

#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"

#include <gtest/gtest.h>

namespace {

// Gives one byte a read, so that every line end is cut.
class SlowStream : public TestStream {
public:
    using TestStream::TestStream;
    unsigned int read(void* buffer, unsigned int size) override { return TestStream::read(buffer, std::min(size, 1u)); }
};

ZuPtr<ZuStream> translation(ZuStream* parent, int mode, unsigned int detectLength = 0)
{
    // The mode comes as a plain number so that a test can also pass one the enumeration lacks,
    // such as 7.
    return EOLTranslationStream::create(parent, static_cast<ZU_EOL>(mode), detectLength);
}

TEST(EOLTranslation, KnowsEveryKindOfLineEnd)
{
    // The tail holds three line ends, \r, \r\n and \r, so \r\r\n counts as two and not as one or
    // three.
    std::string const text = "a\r\nb\rc\nd\n\ne\r\r\n\r";
    struct {
        int mode;
        std::string expected;
    } const cases[] = {
        {ZU_EOL_NONE, text},
        {ZU_EOL_CRLF, "a\r\nb\r\nc\r\nd\r\n\r\ne\r\n\r\n\r\n"},
        {ZU_EOL_CR, "a\rb\rc\rd\r\re\r\r\r"},
        {ZU_EOL_LF, "a\nb\nc\nd\n\ne\n\n\n"},
        {ZU_EOL_CR_2, "a\rb\rc\rd\r\re\r\r\r"},
        {ZU_EOL_REMOVE, "abcde"},
        {7, text},
    };
    // An unknown mode, like ZU_EOL_NONE, passes the text on unchanged.
    for (auto const& [mode, expected] : cases) {
        EXPECT_EQ(readText(translation(ZuPtr<ZuStream>(new TestStream(text)), mode), 100), expected) << mode;
        EXPECT_EQ(readText(translation(ZuPtr<ZuStream>(new SlowStream(text)), mode), 100), expected) << mode;

        ZuPtr<TestStream> const whole = new TestStream, pieces = new TestStream;
        EXPECT_EQ(translation(whole, mode)->write(text.data(), text.size()), text.size());
        EXPECT_EQ(whole->data, expected) << mode;
        ZuPtr<ZuStream> const writer = translation(pieces, mode);
        for (char const byte : text)
            EXPECT_EQ(writer->write(&byte, 1), 1u);
        // The text ends with \r and the writer is still open, so a line end has to go out at the
        // \r itself, and a \n that follows in a later call has to be dropped.
        EXPECT_EQ(pieces->data, expected) << mode;
        // The position counts the translated bytes that reached the parent, not those handed to
        // write.
        EXPECT_EQ(writer->tell(), expected.size()) << mode;
    }
}

TEST(EOLTranslation, LeavesBinaryDataAlone)
{
    // The length is given because the text holds a 0, at which a plain literal would end.
    std::string const binary("a\n\0b\n", 5), utf8 = "\xC3\xA9\n";
    EXPECT_EQ(readText(translation(ZuPtr<ZuStream>(new TestStream(binary)), ZU_EOL_CRLF, 16), 100), binary);
    // Detection looks at the first 2 bytes here, "a\n", and takes the data for text. The 0 behind
    // them no longer matters, and both line ends are translated.
    EXPECT_EQ(readText(translation(ZuPtr<ZuStream>(new TestStream(binary)), ZU_EOL_CRLF, 2), 100),
              std::string("a\r\n\0b\r\n", 7));

    // Bytes above 0x7F don't make data binary; the 0 does.
    for (auto const& [data, type] : {std::pair(binary, ZU_CONTENT_BINARY), {utf8, ZU_CONTENT_TEXT}}) {
        ZuPtr<TestStream> const file = new TestStream;
        ZuPtr<HashStream> const hashing = HashStream::create(nullptr, file, 0);
        hashing->setContentType(ZU_CONTENT_DETECT);
        // What the translation finds out is handed down to the parent, which was set to detect and
        // afterwards reports the type.
        translation(hashing, ZU_EOL_CRLF, 16)->write(data.data(), data.size());
        EXPECT_EQ(hashing->getContentType(), type);
        EXPECT_EQ(file->data, type == ZU_CONTENT_TEXT ? "\xC3\xA9\r\n" : binary);
    }
}

TEST(EOLTranslation, StartsAnewAndNoticesAFullDisk)
{
    std::string text = "one\ntwo\n";
    ZuPtr<ZuStream> const reader = translation(streamOver(text), ZU_EOL_CRLF);
    // Four characters end in the middle of a translated line end, so the \n has to wait for the
    // next read.
    EXPECT_EQ(readText(reader, 4), "one\r");
    EXPECT_FALSE(reader->getStat(nullptr) & ZuStreamState::atEnd) << "there is more in the buffer";
    // Going back to the start must also drop that waiting \n, or the next text would begin with
    // it.
    EXPECT_EQ(reader->seek(0, ZU_SEEK_BEGIN), 0u);
    EXPECT_EQ(readText(reader, 100), "one\r\ntwo\r\n");
    // Another place than the start is refused, and so is an unknown origin, 3.
    for (auto const& [offset, origin] : {std::pair(5, 0), {0, 3}})
        EXPECT_EQ(statusOf([&] { reader->seek(offset, static_cast<ZU_SEEK_DIR>(origin)); }), ZuStatus::cannotSeek);
    // When reading, the position is that in the parent: 8 bytes were taken from it, though 10 came
    // out. The refused seeks didn't move it.
    EXPECT_EQ(reader->tell(), text.size());
    reader->close();
    EXPECT_EQ(statusOf([&] { readText(reader, 1); }), ZuStatus::missingObject);

    ZuPtr<TestStream> const fullDisk = new TestStream;
    // The 8 bytes given would fit, but the 10 translated ones don't, and the missing byte must be
    // reported.
    fullDisk->room = 9;
    EXPECT_EQ(statusOf([&] { translation(fullDisk, ZU_EOL_CRLF)->write(text.data(), text.size()); }),
              ZuStatus::shortWrite);
}

// The lines as a caller sees them, up to the end of the text.
std::string readLines(ZuStream* lines, unsigned int size = 100)
{
    std::string all, line(size, 0);
    for (;;) {
        unsigned int const length = lines->read(line.data(), size);
        // A length of 0 may also be an empty line, so the loop ends only if the stream says that
        // it is at its end too.
        if (length == 0 && (lines->getStat(nullptr) & ZuStreamState::atEnd))
            return all;
        all += line.substr(0, length) + "|";
    }
}

TEST(LineStream, GivesOneLineARead)
{
    // A line that fills the buffer comes without its end, so the read after "def" gives the rest
    // of that line, which is empty. With holdsBackBase64, an empty line is put before Base64 that
    // follows a header directly; where one is there already, no second is added.
    struct {
        char const* what;
        std::string text;
        unsigned int flags, size;
        std::string lines;
    } const cases[] = {
        {"empty lines are lines", "ab\r\n\r\ncd", 0, 100, "ab||cd|"},
        {"skip empty lines", "\nab\r\n\r\ncd\n\n", LineStream::skipsEmptyLines, 100, "ab|cd|"},
        {"mixed line ends", "a\rb\nc\r\nd", 0, 100, "a|b|c|d|"},
        {"blanks at the end", "x  \t\n y \n", LineStream::trimsEnds, 100, "x| y|"},
        {"long lines in pieces", "abcdef\ngh\n", 0, 3, "abc|def||gh|"},
        {"Base64 behind a header", "Subject: x\nQUJD\nREVG\n", LineStream::holdsBackBase64, 100,
         "Subject: x||QUJD|REVG|"},
        {"no Base64 in the header", "Subject: x\n\nQUJD\n", LineStream::holdsBackBase64, 100, "Subject: x||QUJD|"},
        {"held back in the last line", "QUJD", LineStream::holdsBackBase64, 100, "|QUJD|"},
    };
    for (auto const& [what, text, flags, size, lines] : cases) {
        EXPECT_EQ(readLines(LineStream::create(ZuPtr<ZuStream>(new TestStream(text)), flags, 4096), size), lines)
            << what;
        // A neighbour that reads ahead may say that it has ended long before its last line comes out.
        ZuPtr<TestStream> const ahead = new TestStream(text);
        ahead->state |= ZuStreamState::atEnd;
        EXPECT_EQ(readLines(LineStream::create(ahead, flags, 1), size), lines) << what;
    }
}

TEST(LineStream, TellsWhereTheNextLineStarts)
{
    std::string text = "one\r\ntwo\r\n";
    ZuPtr<ZuStream> const lines = zuCreateLineStream(streamOver(text), 0);
    char line[10];
    lines->read(line, sizeof(line));
    EXPECT_STREQ(line, "one");
    // The position is that behind "one\r\n", even if the stream has read further ahead.
    EXPECT_EQ(lines->tell(), 5u);
    EXPECT_EQ(readLines(lines), "two|");
    // Seeking to the start has to forget the lines already read ahead and the end that was
    // reached.
    EXPECT_EQ(lines->seek(0, ZU_SEEK_BEGIN), 0u);
    EXPECT_EQ(readLines(lines), "one|two|");
}

} // namespace
