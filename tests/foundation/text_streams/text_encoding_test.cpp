/*
 * Encodes bytes as text in forms such as Base64, UUencode, XXencode and quoted-printable, and
 * decodes them again. Two helpers wrap a memory stream in an encoder or a decoder and pump the
 * data through in pieces of a chosen size. The tests compare with known texts, send random data
 * both ways, read the output of other programs and let these read ours. Most cases run a second
 * time byte by byte, so that groups and escapes are cut between calls.
 */
#include "helpers/command.h"
#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"
#include "helpers/test_stream.h"

#include <Brimcore/foundation/text_encoding.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

// The result is complete only after close, which writes what an unfinished group still holds, the
// padding and the closing lines. The text is therefore taken from the memory stream after it.
std::string encoded(ZU_ENCODE_TYPE type, ZU_EOL eol, std::string const& data, std::size_t piece = 1'000'000)
{
    ZuPtr<TestStream> const text = new TestStream;
    ZuPtr<ZuStream> const encoder = zuCreateEncodeStream(text, type, eol, 0);
    for (std::size_t at = 0; at < data.size(); at += piece) {
        std::string const part = data.substr(at, piece);
        EXPECT_EQ(encoder->write(part.data(), part.size()), part.size());
    }
    encoder->close();
    return text->data;
}

std::string decoded(ZU_ENCODE_TYPE type, std::string const& text, unsigned int piece = 1'000'000)
{
    ZuPtr<TestStream> const encoded = new TestStream(text);
    // All of it may have been read before the first byte comes out.
    encoded->state |= ZuStreamState::atEnd;
    // The 200 is small on purpose: texts longer than that are decoded in several rounds.
    ZuPtr<ZuStream> const decoder = zuCreateDecodeStream(encoded, type, 200);
    std::string data, part(piece, 0);
    // The state decides, not a read of 0 bytes. The state of the source can't serve for this, as
    // it says from the start that it has ended.
    while (!(decoder->getStat(nullptr) & ZuStreamState::atEnd))
        data.append(part, 0, decoder->read(part.data(), piece));
    decoder->close();
    return data;
}

std::string randomBytes(std::size_t size)
{
    // The size is the seed, so a failing size gives the same bytes again.
    std::mt19937 random(size);
    std::string bytes(size, 0);
    std::ranges::generate(bytes, [&] { return static_cast<char>(random()); });
    return bytes;
}

TEST(TextEncoding, WritesTheKnownForms)
{
    // A full line holds 45 bytes, which become 60 characters; a zero is written as a backquote.
    std::string const zeros(45, 0), row(60, '`');
    // A UU line starts with its number of bytes plus 32: 45 gives M and 1 gives an exclamation
    // mark. The byte 1 splits into the groups 0, 16, 0, 0, hence `0``. A line for 0 bytes closes
    // the text. Quoted lines end in \r\n here although LF is asked for, and a long one breaks
    // after 75 characters and an equals sign, 76 in all.
    struct {
        char const* what;
        ZU_ENCODE_TYPE type;
        ZU_EOL eol;
        std::string data, text;
    } const cases[] = {
        {"no padding", ZU_ENCODE_BASE64, ZU_EOL_NONE, "abc", "YWJj"},
        {"one padding character", ZU_ENCODE_BASE64, ZU_EOL_LF, "ab", "YWI=\n"},
        {"two padding characters", ZU_ENCODE_BASE64, ZU_EOL_CRLF, "a", "YQ==\r\n"},
        {"one line of Base64", ZU_ENCODE_BASE64, ZU_EOL_NONE, std::string(60, 0), std::string(80, 'A')},
        {"a full line", ZU_ENCODE_UU, ZU_EOL_LF, zeros, "M" + row + "\n`\n"},
        {"a byte more", ZU_ENCODE_UU, ZU_EOL_LF, zeros + "\1", "M" + row + "\n!`0``\n`\n"},
        {"spaces", ZU_ENCODE_UU_SPACE, ZU_EOL_NONE, std::string(1, 0), "!    \r \r"},
        {"XXencode", ZU_ENCODE_XX, ZU_EOL_LF, "abc", "1MK7X\n+\n"},
        {"Base64 with counts", ZU_ENCODE_UU_BASE64, ZU_EOL_LF, "ab", "CYWI=\n"},
        {"checksum", ZU_ENCODE_RADIX64, ZU_EOL_LF, "hello", "aGVsbG8=\n=R/WK\n"},
        {"escapes", ZU_ENCODE_QUOTED, ZU_EOL_LF, "a=\xE9_?\n", "a=3D=E9_?\r\n"},
        {"blanks before a line end", ZU_ENCODE_QUOTED, ZU_EOL_LF, "a \nb\t\n", "a=20\r\nb=09\r\n"},
        {"a line that only stops", ZU_ENCODE_QUOTED, ZU_EOL_LF, "a", "a=\r\n"},
        {"a long line", ZU_ENCODE_QUOTED, ZU_EOL_LF, std::string(100, 'x') + "\n",
         std::string(75, 'x') + "=\r\n" + std::string(25, 'x') + "\r\n"},
        {"words of a header", ZU_ENCODE_QUOTED_WORD, ZU_EOL_LF, "a b_c?", "a=20b=5Fc=3F\r\n"},
        {"only wrapped", ZU_ENCODE_WRAPPED, ZU_EOL_LF, "a=\xE9\r\nb", "a=\xE9\nb\n"},
    };
    for (auto const& [what, type, eol, data, text] : cases) {
        EXPECT_EQ(encoded(type, eol, data), text) << what;
        // Single bytes leave groups of three, line ends and blanks before a line end unfinished
        // between calls, so the encoder has to carry them over.
        EXPECT_EQ(encoded(type, eol, data, 1), text) << what << ", byte by byte";
    }
}

TEST(TextEncoding, ComesBackWhole)
{
    // The types that are left out don't stand for a full round trip here: the encoder refuses
    // BinHex, for example.
    for (auto const type : {ZU_ENCODE_UU_SPACE, ZU_ENCODE_UU, ZU_ENCODE_UU_BASE64, ZU_ENCODE_XX, ZU_ENCODE_BASE64,
                            ZU_ENCODE_QUOTED, ZU_ENCODE_RADIX64})
        for (std::size_t size = 1; size < 400; size = size * 5 / 4 + 1) {
            std::string const data = randomBytes(size);
            // A quoted line end comes back as one of this system.
            std::string expected = data;
            if (type == ZU_ENCODE_QUOTED)
                std::ranges::replace(expected, '\r', '\n');
            std::string const text = encoded(type, ZU_EOL_CRLF, data);
            EXPECT_EQ(decoded(type, text), expected) << type << ", " << size;
            // Reading one byte at a time makes the decoder keep decoded bytes that the caller had
            // no room for.
            EXPECT_EQ(decoded(type, text, 1), expected) << type << ", " << size;
        }
}

TEST(TextEncoding, ReadsWhatOthersWrite)
{
    // A line that announces more than it holds is dropped: M promises 45 bytes but three follow,
    // so "abc" comes out once. In XXencode, e as a count means 42 bytes or 56 characters; the line
    // "endl7..." has them and is data, while a bare "end" closes the text. The 198 characters put
    // the equals sign at place 198 and the last digit at 200, just behind the first 200 bytes.
    struct {
        char const* what;
        ZU_ENCODE_TYPE type;
        std::string text, data;
    } const cases[] = {
        {"header and end", ZU_ENCODE_UU, "begin 644 x\n%:&5L;&\\`\n`\nend\nrest", "hello"},
        {"spaces for zeros", ZU_ENCODE_UU, "#    \n", std::string(3, 0)},
        {"last group not filled up", ZU_ENCODE_UU, "%:&5L;&\\\n", "hello"},
        {"foreign characters", ZU_ENCODE_UU, "%\x7F\x7F\x7F:&5L;&\\`\n", "hello"},
        {"more bytes announced than there are", ZU_ENCODE_UU, "#86)C\nM86)C\n", "abc"},
        {"a line of data like the end", ZU_ENCODE_XX, "endl7" + std::string(52, '+') + "\nend\n",
         "\xCE\x9CI" + std::string(39, 0)},
        {"Base64 without counts", ZU_ENCODE_UU_BASE64, "aGVsbG8=\n====\n", "hello"},
        {"blanks between characters", ZU_ENCODE_BASE64, " YW\r\nJ\tj\nZA== rest", "abcd"},
        {"padding left out", ZU_ENCODE_BASE64, "YWI", "ab"},
        {"BinHex characters", ZU_ENCODE_BINHEX, "!!!!r", std::string(3, 0)},
        {"a soft line break", ZU_ENCODE_QUOTED, "a=\r\nb\r\n\r\nc=3d=C3", "ab\n\nc=\xC3"},
        {"an escape at the end of the buffer", ZU_ENCODE_QUOTED, std::string(198, 'x') + "=41\n",
         std::string(198, 'x') + "A\n"},
        {"words of a header", ZU_ENCODE_QUOTED_WORD, "a_b=5F\r\n", "a b_"},
        {"only wrapped", ZU_ENCODE_WRAPPED, "a=3D\r\n\r\nb", "a=3D\r\n\r\nb"},
    };
    for (auto const& [what, type, text, data] : cases) {
        EXPECT_EQ(decoded(type, text), data) << what;
        EXPECT_EQ(decoded(type, text, 1), data) << what << ", byte by byte";
    }
}

TEST(TextEncoding, IsUnderstoodByOtherTools)
{
    TemporaryFolder const folder;
    std::string const path = folder.path();
    // The quoted form gets text instead of random bytes: with a blank before a line end,
    // characters beyond ASCII, an equals sign and a last line that is too long and has no end.
    std::string const data = randomBytes(10'000),
                      text = "First line \nm\xC3\xBChsam = nichts\n\n" + std::string(200, 'x');
    writeFile(folder / "data", data);
    writeFile(folder / "text", text);
    // The header and trailer are the frame that the other program expects and the encoder doesn't
    // write. With the current folder as its home, gpg keeps its files in the temporary one, and
    // sed removes the lines up to the first empty one.
    struct {
        ZU_ENCODE_TYPE type;
        std::string const &data, header, trailer, decode, encode;
    } const cases[] = {
        {ZU_ENCODE_UU, data, "begin 644 x\n", "end\n", "uudecode -o result encoded", "uuencode x < data"},
        {ZU_ENCODE_BASE64, data, "", "", "base64 -d encoded > result", "base64 data"},
        {ZU_ENCODE_QUOTED, text, "", "", "qprint -d encoded result", "qprint -e text"},
        {ZU_ENCODE_RADIX64, data, "-----BEGIN PGP ARMORED FILE-----\n\n", "-----END PGP ARMORED FILE-----\n",
         "gpg --homedir . --dearmor < encoded > result", "gpg --homedir . --enarmor < data 2>/dev/null | sed 1,/^$/d"},
    };
    for (auto const& [type, plain, header, trailer, decode, encode] : cases) {
        writeFile(folder / "encoded", header + encoded(type, ZU_EOL_LF, plain) + trailer);
        CommandResult const theirs = runCommand("cd " + path + " && " + decode);
        EXPECT_EQ(theirs.status, 0) << decode << ": " << theirs.output;
        // Comparing inside EXPECT_TRUE keeps a failure from printing ten thousand random bytes.
        EXPECT_TRUE(readFile(folder / "result") == plain) << decode;
        EXPECT_TRUE(decoded(type, runCommand("cd " + path + " && " + encode).output) == plain) << encode;
    }
}

TEST(TextEncoding, NoticesWhatIsMissing)
{
    ZuPtr<TestStream> const fullDisk = new TestStream;
    // The 90 bytes become 120 characters, more than fit. The write still passes because the text
    // is held back, so the error comes from close.
    fullDisk->room = 100;
    ZuPtr<ZuStream> const encoder = zuCreateEncodeStream(fullDisk, ZU_ENCODE_BASE64, ZU_EOL_LF, 4096);
    encoder->write(std::string(90, 'x').data(), 90);
    EXPECT_EQ(statusOf([&] { encoder->close(); }), ZuStatus::shortWrite);
    // A failed close still closes the stream, and later writes are refused.
    EXPECT_FALSE(encoder->isOpen());
    EXPECT_EQ(statusOf([&] { encoder->write("x", 1); }), ZuStatus::missingObject);

    // The last character of the checksum is wrong here; the right one ends in K. A checksum that
    // is left out counts as the same error.
    EXPECT_EQ(statusOf([&] { decoded(ZU_ENCODE_RADIX64, "aGVsbG8=\n=R/WL\n"); }), ZuStatus::wrongCheckValue);
    EXPECT_EQ(statusOf([&] { decoded(ZU_ENCODE_RADIX64, "aGVsbG8=\n"); }), ZuStatus::wrongCheckValue);
    EXPECT_EQ(statusOf([&] { zuCreateEncodeStream(fullDisk, ZU_ENCODE_BINHEX, ZU_EOL_LF, 0); }),
              ZuStatus::invalidArgument);
}

TEST(Base64, FitsIntoABuffer)
{
    ZuBuffer buffer;
    // The size is that of the 8 characters and two 0 bytes behind them.
    EXPECT_EQ(zuBase64Encode(buffer, "hello", 5), 10u);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(buffer.bytes()), buffer.size()), std::string("aGVsbG8=\0\0", 10));
    // This length stands for a text that ends at its 0. The result is plain data and has no 0
    // added.
    EXPECT_EQ(zuBase64Decode(buffer, "aGVsbG8=", 0xFFFFFFFF), 5u);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(buffer.bytes()), buffer.size()), "hello");
    // With nothing to encode the buffer isn't touched, so it still holds the 5 bytes from before.
    // Callers must go by the returned size.
    EXPECT_EQ(zuBase64Encode(buffer, "", 0), 0u);
    EXPECT_EQ(buffer.size(), 5u);
}

} // namespace
