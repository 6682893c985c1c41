/*
 * Tests WavPackExtractStream, which turns WavPack data back into the sound file they were made
 * from. The tests build WAVE files in memory, have the wavpack tool pack them, and compare the
 * stream's output byte for byte, including the chunks around the samples. Further tests interrupt
 * and restart the copying and check which status each kind of failure gives.
 */
#include "codecs/wavpack/wavpack_extract_stream.h"
#include "helpers/command.h"
#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"
#include "helpers/test_stream.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

namespace {

// Takes the low bytes of the value as they lie in memory, which is the order WAVE files need on a
// little-endian machine: 44,100 in two bytes is 44 AC. The size can be 4 at most.
std::string number(std::uint32_t value, std::size_t size)
{
    return {reinterpret_cast<char const*>(&value), size};
}

// A sound with a chunk of its own in front of the samples and one behind them.
std::string waveFile(unsigned int format, unsigned int channels, unsigned int sampleSize, unsigned int frames = 20'000)
{
    std::string samples;
    for (unsigned int i = 0; i < frames * channels; ++i) {
        double const height = std::sin(i * 0.01) * 0.7;
        float const asFloat = static_cast<float>(height);
        // Scales to 32 bits and shifts down to the sample size. The peak is about 22,937 in 16
        // bits and 89 in 8 bits.
        std::int32_t value = static_cast<std::int32_t>(height * 0x7FFFFFFF) >> (32 - 8 * sampleSize);
        // WAVE files store samples of 8 bits unsigned, with silence at 128.
        if (sampleSize == 1)
            value += 128;
        // Format 3 is floating point: the bits of the float replace the integer. This needs a
        // sample size of 4, or number() would cut them.
        if (format == 3)
            std::memcpy(&value, &asFloat, sizeof(value));
        samples += number(value, sampleSize);
    }
    // Each chunk is a name, a length and the data. An odd number of sample bytes is followed by a
    // zero that the length doesn't count: 20,001 bytes take up 20,002.
    std::string const body = "WAVEfmt " + number(16, 4) + number(format, 2) + number(channels, 2) + number(44'100, 4) +
                             number(44'100 * channels * sampleSize, 4) + number(channels * sampleSize, 2) +
                             number(8 * sampleSize, 2) + "note" + number(6, 4) + "before" + "data" +
                             number(samples.size(), 4) + samples + std::string(samples.size() % 2, 0) + "LIST" +
                             number(300'000, 4) + numberedText(300'000);
    return "RIFF" + number(body.size(), 4) + body;
}

std::string endingWithItsSamples(unsigned int size)
{
    std::string const sound = waveFile(1, 1, 1, size);
    // The 8 bytes are the name "data" and its length. With an odd size the filling byte is cut off
    // too, while the length behind "RIFF" still counts all that was removed.
    return sound.substr(0, sound.find("data") + 8 + size);
}

std::string packed(std::string const& sound)
{
    // The folder is needed only until the packed file has been read into the returned string.
    TemporaryFolder const folder;
    writeFile(folder / "a.wav", sound);
    CommandResult const packing = runCommand("wavpack -q '" + (folder / "a.wav").native() + "'");
    EXPECT_EQ(packing.status, 0) << packing.output;
    return readFile(folder / "a.wv");
}

TEST(WavPack, GivesSoundFilesBackBitForBit)
{
    struct {
        char const* what;
        std::string sound;
    } const cases[] = {
        {"8 bits", waveFile(1, 1, 1)},
        {"16 bits", waveFile(1, 2, 2)},
        {"24 bits", waveFile(1, 2, 3)},
        {"32 bits", waveFile(1, 1, 4)},
        {"floating point", waveFile(3, 2, 4)},
        {"surround", waveFile(1, 6, 2)},
        {"a byte to fill up the samples", waveFile(1, 1, 1, 20'001)},
        {"the same with large samples", waveFile(1, 1, 3, 20'001)},
        {"no such byte at the end of the file", endingWithItsSamples(20'001)},
    };
    for (auto const& [what, sound] : cases) {
        ZuPtr<TestStream> const target = new TestStream, inner = new TestStream(packed(sound));
        ZuPtr<WavPackExtractStream> const stream = WavPackExtractStream::create(inner, sound.size());
        unsigned long long read = 0, written = 0;
        stream->copyTo(target, zuCopyAll, &read, &written);
        EXPECT_TRUE(target->data == sound) << what;
        EXPECT_EQ(written, sound.size()) << what;
        // The packed data have to be used up to their last byte, even after the whole sound is
        // out.
        EXPECT_EQ(read, inner->data.size()) << what;
    }
}

TEST(WavPack, GoesOnWhereItStopped)
{
    std::string const sound = waveFile(1, 2, 2);
    ZuPtr<TestStream> const target = new TestStream, dripping = new TestStream(packed(sound));
    // The packed data trickle in byte by byte, so the decoder can't count on getting a whole block
    // from one read.
    dripping->atOnce = 1;
    ZuPtr<WavPackExtractStream> const stream = WavPackExtractStream::create(dripping, sound.size());
    stream->copyTo(target, 100, nullptr, nullptr);
    // Going back to the start in the middle of the sound has to begin the decoding afresh.
    stream->seek(0, ZU_SEEK_BEGIN, 0);
    EXPECT_EQ(target->data, sound.substr(0, 100));
    target->data.clear();
    target->position = 0;
    // Starts at 1 to enter the loop, which ends with the first copy that writes nothing. A frame
    // has 4 bytes and 7,777 is no multiple of that, so copies stop inside a frame and the next has
    // to deliver the rest.
    for (unsigned long long written = 1; written > 0;)
        stream->copyTo(target, 7'777, nullptr, &written);
    EXPECT_TRUE(target->data == sound);
    char byte;
    // The sound comes out through copyTo; read is refused.
    EXPECT_EQ(statusOf([&] { stream->read(&byte, 1); }), ZuStatus::cannotRead);
}

TEST(WavPack, EndsWithAFailure)
{
    ZuPtr<TestStream> const target = new TestStream, inner = new TestStream("no sound at all");
    // 15 is the length of the text that is no sound.
    ZuPtr<WavPackExtractStream> const stream = WavPackExtractStream::create(inner, 15);
    EXPECT_EQ(statusOf([&] { stream->copyTo(target, zuCopyAll, nullptr, nullptr); }), ZuStatus::damagedData);

    inner->data = packed(waveFile(1, 2, 2));
    // The inner stream stays where the last attempt left it, so it is rewound before each reset.
    inner->position = 0;
    stream->reset(inner, 0, 0);
    // The target takes 1,000 bytes, far less than the sound, and the copy has to report this
    // instead of ending early without a word.
    target->room = 1'000;
    EXPECT_EQ(statusOf([&] { stream->copyTo(target, zuCopyAll, nullptr, nullptr); }), ZuStatus::shortWrite);
    inner->position = 0;
    stream->reset(inner, 0, 0);
    // The inner stream's own status has to come through unchanged, not turned into damagedData.
    inner->failure = ZuStatus::writingFailed;
    EXPECT_EQ(statusOf([&] { stream->copyTo(nullptr, zuCopyAll, nullptr, nullptr); }), ZuStatus::writingFailed);

    inner->failure = 0;
    inner->position = 0;
    stream->reset(inner, 0, 0);
    // Without a target the sound is decoded and dropped. This stops in the middle, so the last
    // check shows that close() ends the stream although data are left.
    stream->copyTo(nullptr, 100, nullptr, nullptr);
    stream->close();
    EXPECT_EQ(statusOf([&] { stream->copyTo(nullptr, zuCopyAll, nullptr, nullptr); }), ZuStatus::notOpen);
}

} // namespace
