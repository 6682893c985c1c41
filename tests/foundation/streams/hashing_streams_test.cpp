/*
 * Checks streams that compute check sums while data pass through them. HashStream can keep several
 * hashes at once and also judges whether the data look like text. StreamWithHash writes a check
 * value when it is closed and, when reading, compares it with the data, taking it either from the
 * end of the same stream or from a second one. Reads of a few bytes at a time make sure that this
 * does not depend on how the data are cut.
 */
#include "foundation/streams/hash_stream.h"
#include "foundation/streams/stream_with_hash.h"

#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

namespace {

using namespace std::string_literals;

TEST(HashStream, HashesWhatPassesThrough)
{
    std::string target(9, 0);
    ZuPtr<HashStream> const stream = HashStream::create(nullptr, streamOver(target), ZU_HASH_CRC32);
    // Asking for a kind of hash that exists already gives the existing one and does not start a
    // second.
    EXPECT_EQ(stream->createHash(ZU_HASH_CRC32), stream->getHash(ZU_HASH_CRC32));
    stream->createHash(ZU_HASH_CRC16);
    EXPECT_EQ(stream->write("123456789", 9), 9);
    EXPECT_EQ(target, "123456789");
    // These are the well-known check values of CRC-32 and CRC-16 for the digits 1 to 9. Adler-32
    // was never requested here, so its sum is 0.
    EXPECT_EQ(stream->getCheckSum(ZU_HASH_CRC32), 0xCBF43926);
    EXPECT_EQ(stream->getCheckSum(ZU_HASH_CRC16), 0xBB3D);
    EXPECT_EQ(stream->getCheckSum(ZU_HASH_ADLER32), 0);
    EXPECT_EQ(statusOf([&] { stream->write("x", 1); }), 202);

    // Without the reset the hash would go on from the bytes written before, and reading the same
    // nine digits could not give the same sum again.
    stream->reset();
    stream->seek(0, ZU_SEEK_BEGIN, zuCurrentSegment);
    EXPECT_EQ(readText(stream, 100), "123456789");
    EXPECT_EQ(stream->getCheckSum(ZU_HASH_CRC32), 0xCBF43926);
}

TEST(HashStream, TellsTextFromBinaryData)
{
    // The first 8192 bytes decide. A zero behind 8191 letters is byte 8192 and still makes the
    // data binary; one byte later it is no longer looked at. The suffix s keeps the zero in the
    // short string.
    struct {
        char const* what;
        std::string data;
        ZU_CONTENT_TYPE type;
    } const cases[] = {
        {"short text", "text\r\n\x1A", ZU_CONTENT_TEXT},
        {"UTF-8", "Gr\u00FC\u00DFe", ZU_CONTENT_TEXT},
        {"a zero at the end", "text\0"s, ZU_CONTENT_BINARY},
        {"a zero behind enough text", std::string(8192, 'x') + '\0', ZU_CONTENT_TEXT},
        {"a zero just before", std::string(8191, 'x') + '\0', ZU_CONTENT_BINARY},
    };
    for (auto const& c : cases) {
        ZuPtr<HashStream> const stream = HashStream::create(nullptr, nullptr, 0);
        // Until detection is switched on, the answer is binary.
        EXPECT_EQ(stream->getContentType(), ZU_CONTENT_BINARY);
        stream->setContentType(ZU_CONTENT_DETECT);
        // Pieces of 1000 bytes make the limit of 8192 fall inside the ninth write, so the count
        // has to carry over between calls.
        for (std::size_t at = 0; at < c.data.size(); at += 1000)
            stream->write(c.data.data() + at, std::min<std::size_t>(1000, c.data.size() - at));
        EXPECT_EQ(stream->getContentType(), c.type) << c.what;
    }
}

// Gives a few bytes at a time, as pipes and decoders do.
class DribblingStream : public FilteredStream {
public:
    using FilteredStream::FilteredStream;
    // At most three bytes come per call, fewer than the four of an Adler-32 value, so the value
    // never arrives in one read.
    unsigned int read(void* buffer, unsigned int size) override { return parent_->read(buffer, std::min(size, 3U)); }
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }
};

TEST(StreamWithHash, LeavesTheValueBehindTheDataUnhashed)
{
    std::string file(104, 'd');
    {
        ZuPtr<ZuStream> const target = streamOver(file);
        // Data and value share one stream: 100 bytes pass through and closing adds the four of the
        // check value, which fills the 104 bytes of the file.
        ZuPtr<StreamWithHash> const writer = StreamWithHash::create(target, target, ZU_HASH_ADLER32, nullptr, true);
        writer->write(std::string(100, 'd').data(), 100);
        writer->close();
    }
    // The sizes lie around the four bytes of the value, then at the whole file and beyond it. The
    // reader hands out the value along with the data, but must keep it out of the hash wherever
    // the pieces end.
    for (unsigned int const piece : {1, 3, 4, 5, 104, 200}) {
        ZuPtr<ZuStream> const source = makeObject<DribblingStream>(streamOver(file));
        ZuPtr<StreamWithHash> const reader = StreamWithHash::create(source, source, ZU_HASH_ADLER32, nullptr, false);
        std::string data, part;
        while (!(part = readText(reader, piece)).empty())
            data += part;
        EXPECT_EQ(data, file);
        EXPECT_TRUE(reader->checkHash()) << piece;
    }
    file[50] = 'x';
    ZuPtr<ZuStream> const source = streamOver(file);
    ZuPtr<StreamWithHash> const reader = StreamWithHash::create(source, source, ZU_HASH_ADLER32, nullptr, false);
    // All 104 bytes must be read before the check, since the value stands at the end; the changed
    // byte at 50 then makes it fail.
    readText(reader, 104);
    EXPECT_FALSE(reader->checkHash());
}

TEST(StreamWithHash, ComparesAValueFromASecondStream)
{
    // 09 1E 01 DE is the Adler-32 value of the digits 1 to 9, highest byte first. The value stream
    // may stand before these four bytes or, at position 6, already behind them. A value of only
    // three bytes counts as damage.
    struct {
        char const* what;
        std::string values;
        unsigned int position, status;
    } const cases[] = {
        {"where the value begins", "..\x09\x1E\x01\xDE", 2, 0},
        {"at the end already", "..\x09\x1E\x01\xDE", 6, 0},
        {"another value", "..\x09\x1E\x01\xDF", 2, 1002},
        {"cut", "\x09\x1E\x01", 0, 1002},
    };
    for (auto const& c : cases) {
        std::string data = "123456789", values = c.values;
        ZuPtr<ZuStream> const valueStream = streamOver(values);
        valueStream->seek(c.position, ZU_SEEK_BEGIN);
        ZuPtr<StreamWithHash> const reader = StreamWithHash::create(makeObject<DribblingStream>(streamOver(data)),
                                                                    valueStream, ZU_HASH_ADLER32, nullptr, false);
        // Reading exactly the nine bytes succeeds even when the value is wrong; the comparison
        // comes with the next read, which meets the end.
        EXPECT_EQ(readText(reader, 9), data) << c.what;
        // Asked again, damaged data are still damaged.
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(statusOf([&] { readText(reader, 1); }), c.status) << c.what;
    }
}

} // namespace
