/*
 * Checks the streams for stored data, which pass bytes through unchanged, and what the codec
 * factory refuses to make. The streams show the rules of a codec stream without any compression:
 * each works in one direction, starts at the current place of the file below and can go back to
 * that place alone. Expected failures are turned into statuses by statusOf and compared.
 */
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"

#include <Brimcore/codecs/compress_stream.h>

#include <gtest/gtest.h>

namespace {

// The factory only asks that there is a session.
char anything;
// Must never be used as a session. It is a pointer that isn't null, and nothing more.
auto* const session = reinterpret_cast<ZuSession*>(&anything);

ZuPtr<ZuCompressStream> createStored(ZuStream* inner, bool compress)
{
    return zuCreateCompressStream(session, inner, compress, ZuCompressMethod(ZU_METHOD_STORE), 0);
}

TEST(StoredData, PassThroughInOneDirection)
{
    ZuPtr<TestStream> const file = new TestStream("head ");
    // The writer starts at the current place, so without this step it would overwrite the head.
    file->seek(0, ZU_SEEK_END, 0);
    ZuPtr<ZuCompressStream> const writer = createStored(file, true);
    EXPECT_EQ(writer->write("some data", 9), 9u);
    EXPECT_EQ(writer->tell(), 9u);
    EXPECT_EQ(statusOf([&] { writer->read(nullptr, 1); }), ZuStatus::cannotRead);
    writer->close();
    EXPECT_EQ(writer->getNormalBytes(), 9u);
    EXPECT_EQ(statusOf([&] { writer->write("x", 1); }), ZuStatus::notOpen);
    EXPECT_EQ(file->data, "head some data");

    file->seek(5, ZU_SEEK_BEGIN, 0);
    ZuPtr<ZuCompressStream> const reader = createStored(file, false);
    // Four bytes are read at most, so the fifth stays zero and ends the text.
    char text[5] = {};
    EXPECT_EQ(reader->read(text, 4), 4u);
    EXPECT_STREQ(text, "some");
    EXPECT_EQ(statusOf([&] { reader->write("x", 1); }), ZuStatus::cannotWrite);
    // The state is compared as a whole, so canSeek must be missing: the reader can go back to its
    // start, but to no other place.
    EXPECT_EQ(reader->getStat(nullptr), ZuStreamState::readable | ZuStreamState::canRewind | ZuStreamState::readAccess);
}

TEST(StoredData, GoBackToWhereTheyStarted)
{
    ZuPtr<TestStream> const file = new TestStream("head data");
    file->seek(5, ZU_SEEK_BEGIN, 0);
    ZuPtr<ZuCompressStream> const reader = createStored(file, false);
    char text[5] = {};
    reader->read(text, 4);
    // Position 1 is refused, and so is 0 with a third argument other than 0.
    EXPECT_EQ(statusOf([&] { reader->seek(1, ZU_SEEK_BEGIN); }), ZuStatus::cannotSeek);
    EXPECT_EQ(statusOf([&] { reader->seek(0, ZU_SEEK_BEGIN, 1); }), ZuStatus::cannotSeek);
    EXPECT_EQ(reader->seek(0, ZU_SEEK_BEGIN), 0u);
    EXPECT_EQ(reader->getNormalBytes(), 0u);
    reader->read(text, 4);
    EXPECT_STREQ(text, "data");

    // The reader can go back only as long as the file below can.
    file->state &= ~ZuStreamState::canRewind;
    EXPECT_EQ(statusOf([&] { reader->seek(0, ZU_SEEK_BEGIN); }), ZuStatus::cannotSeek);
}

TEST(StoredData, ThatDoNotFitAreAnError)
{
    ZuPtr<TestStream> const file = new TestStream;
    file->room = 5;
    ZuPtr<ZuCompressStream> const writer = createStored(file, true);
    EXPECT_EQ(statusOf([&] { writer->write("123456", 6); }), ZuStatus::shortWrite);
}

TEST(CodecFactory, RefusesWhatItCannotMake)
{
    ZuPtr<TestStream> const file = new TestStream;
    auto const create = [&](ZuSession* session, ZuStream* inner, bool compress, int method) {
        return statusOf([&] {
            zuCreateCompressStreamEx(session, inner, compress, static_cast<ZU_COMPRESS_METHOD>(method), 0, 0, 0);
        });
    };
    EXPECT_EQ(create(nullptr, file, true, ZU_METHOD_STORE), ZuStatus::invalidArgument);
    EXPECT_EQ(create(session, nullptr, true, ZU_METHOD_STORE), ZuStatus::invalidArgument);
    EXPECT_EQ(create(session, file, true, ZU_METHOD_STORE), 0u);
    // These methods are refused in both directions, the ones further below when compressing.
    for (int const method : {-1, 7, 16, 97, 255}) {
        EXPECT_EQ(create(session, file, true, method), ZuStatus::invalidArgument) << method;
        EXPECT_EQ(create(session, file, false, method), ZuStatus::invalidArgument) << method;
    }
    for (int const extractingOnly : {1, 6, 0x10000})
        EXPECT_EQ(create(session, file, true, extractingOnly), ZuStatus::invalidArgument) << extractingOnly;
}

} // namespace
