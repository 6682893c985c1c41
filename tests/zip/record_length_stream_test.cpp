/*
 * Feeds one string of records, each a four-byte little-endian length and its bytes, through a
 * ZipRecordLenStream and compares what reaches the target. The lengths must vanish and, depending
 * on the mode, line ends must stand between the records, whatever pieces the writes come in.
 */
#include "zip/reader/record_length_stream.h"

#include "helpers/hex.h"
#include "helpers/test_stream.h"

#include <gtest/gtest.h>

TEST(ZipRecordLenStream, MakesLinesOfRecords)
{
    // "abc", an empty record, and "de" without an end.
    std::string const records = bytesOfHex("0300000061626300000000020000006465");
    // The literal of mode 7 is split because \x25de would be read as one escape.
    constexpr struct {
        int mode;
        std::string_view text;
    } cases[] = {{1, "abc\r\n\r\nde"},
                 {2, "abc\r\rde"},
                 {4, "abc\r\rde"},
                 {3, "abc\n\nde"},
                 {7, "abc\r\x25\r\x25"
                     "de"},
                 {0, "abcde"},
                 {15, "abcde"}};
    for (auto const& [mode, text] : cases) {
        // Pieces of 3 cut the first length after three of its four bytes; 100 takes all 17 bytes
        // at once.
        for (std::size_t const piece : {1, 3, 100}) {
            ZuPtr<TestStream> const target = makeObject<TestStream>();
            ZuPtr<ZipRecordLenStream> const stream = makeObject<ZipRecordLenStream>(target, static_cast<ZU_EOL>(mode));
            for (std::size_t at = 0; at < records.size(); at += piece) {
                std::string const part = records.substr(at, piece);
                EXPECT_EQ(stream->write(part.data(), part.size()), part.size());
            }
            EXPECT_EQ(target->data, text) << mode << " in pieces of " << piece;
        }
    }
}
