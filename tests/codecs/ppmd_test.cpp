/*
 * Compares the PPMd coder with 7z, runs its model directly in little memory, and tests the stream
 * around it. Compressed data start with two bytes that hold the order, the memory and the way the
 * model is restored, so the extracting stream is created without settings. The main sample is
 * large enough to use up a megabyte, which brings the restoring methods into play. Further tests
 * cover limits of the parameters, slow and failing neighbours, and cut or impossible data.
 */
#include "codecs/compressed.h"
#include "helpers/command.h"
#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"

#include <Brimcore/codecs/codec_library.h>

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace {

// Uses up a megabyte several times: text whose words change as it goes on, and noise.
std::string const varied = [] {
    // A fixed seed and plain remainders give the same text with any standard library, which the
    // distribution classes wouldn't promise.
    std::mt19937 random(5);
    std::string text;
    std::string words[300];
    while (text.size() < 700'000) {
        std::string& word = words[random() % 300];
        if (word.empty() || random() % 16 == 0) {
            word.clear();
            for (unsigned length = 2 + random() % 9; length > 0; --length)
                word += static_cast<char>('a' + random() % (length + 15));
        }
        text += word + ' ';
        if (random() % 1'000 == 0)
            for (int i = 0; i < 300; ++i)
                text += static_cast<char>(random());
    }
    return text;
}();

std::string compress(std::string const& plain, unsigned short order, unsigned short megabytes)
{
    ZuPtr<TestStream> const source = new TestStream(plain), target = new TestStream;
    ZuPtr<ZuCompressStream> const stream =
        zuCreateCompressStreamEx(anySession, target, true, ZU_METHOD_PPMD, order, megabytes, 0);
    // Both start with a wrong value, so that with empty input a call that doesn't set them would
    // be noticed.
    unsigned long long read = 1, written = 1;
    interfaceOf<ZuCompressStreamCopyFrom>(static_cast<ZuCompressStream*>(stream))
        ->copyFrom(source, zuCopyAll, &read, &written);
    EXPECT_EQ(read, plain.size());
    EXPECT_EQ(written, target->data.size());
    EXPECT_EQ(stream->getNormalBytes(), read);
    EXPECT_EQ(stream->getCompressBytes(), written);
    return target->data;
}

std::string extract(ZuStream* inner)
{
    ZuPtr<TestStream> const target = new TestStream;
    ZuPtr<ZuCompressStream> const stream = zuCreateCompressStreamEx(anySession, inner, false, ZU_METHOD_PPMD, 0, 0, 0);
    stream->copyTo(target, zuCopyAll, nullptr, nullptr);
    EXPECT_EQ(stream->getNormalBytes(), target->data.size());
    return target->data;
}

std::string extract(std::string const& compressed)
{
    return extract(ZuPtr<TestStream>(new TestStream(compressed)));
}

// The data of the only entry in a ZIP archive.
std::string entryData(std::string const& archive)
{
    // ZIP numbers are little-endian, and copying them into the low bytes of a zeroed value reads
    // them right on a little-endian machine.
    auto const number = [&](std::size_t at, std::size_t size) {
        unsigned int value = 0;
        std::memcpy(&value, archive.data() + at, size);
        return value;
    };
    // The local header has 30 bytes, then the name and the extra field, whose lengths are at 26
    // and 28. The compressed size at 18 has to be filled in there and not only after the data.
    return archive.substr(30 + number(26, 2) + number(28, 2), number(18, 4));
}

// Reading and writing positions are separate, so what an encoder has put can be read from its
// start without rewinding. The unsigned cast in get() keeps a byte of 0xFF from looking like the
// -1 at the end.
class Bytes final : public PPMDStream {
public:
    explicit Bytes(std::string content = {}) : data(std::move(content)) {}

    std::int32_t get() override { return next_ < data.size() ? static_cast<unsigned char>(data[next_++]) : -1; }
    void put(std::int32_t byte) override { data += static_cast<char>(byte); }
    std::int32_t read(void*, std::int32_t) override { return 0; }

    std::string data;

private:
    std::size_t next_ = 0;
};

TEST(Ppmd, PacksAndUnpacksAs7z)
{
    struct {
        char const* what;
        int order, megabytes, effort;
        char restoration;
    } const cases[] = {
        {"lowest order", 2, 1, 5, 0},      {"usual settings", 8, 16, 5, 0},           {"restarted model", 16, 1, 5, 0},
        {"cut-off model", 16, 1, 9, 0x10}, {"cut-off at a low order", 4, 1, 9, 0x10}, {"most memory", 12, 256, 9, 0x10},
    };
    TemporaryFolder const folder;
    writeFile(folder / "data", varied);
    for (auto const& [what, order, megabytes, effort, restoration] : cases) {
        std::string const settings =
            "-mo=" + std::to_string(order) + " -mmem=" + std::to_string(megabytes) + "m -mx=" + std::to_string(effort);
        // The old archive is removed first, because 7z would otherwise update the one from the
        // round before.
        CommandResult const packing =
            runCommand("cd " + folder.path().native() + " && rm -f a.zip && 7z a -mm=PPMd " + settings + " a.zip data");
        ASSERT_EQ(packing.status, 0) << packing.output;
        std::string const theirs = entryData(readFile(folder / "a.zip"));
        // The upper half of the second byte names the restoring method.
        EXPECT_EQ(theirs[1] & 0xF0, restoration) << what;
        EXPECT_TRUE(extract(theirs) == varied) << what;
        // compress() writes method 0, so its bytes can be compared only where 7z chose that one
        // too; the other archives are still extracted.
        if (restoration == 0) {
            EXPECT_TRUE(compress(varied, order, megabytes) == theirs) << what;
        }
    }
}

TEST(Ppmd, GivesDataBackWhateverItDoesWithoutMemory)
{
    for (MR_METHOD const restoration : {MR_RESTART, MR_CUT_OFF, MR_FREEZE})
        for (int const order : {2, 5, 16}) {
            Bytes plain(varied), encoded, decoded;
            // One megabyte is too little for the sample, so each method has to act during the run.
            // Encoder and decoder use the same memory one after the other, and the order and
            // method have to be the same for both.
            MEM_CTX* const memory = StartSubAllocator(1);
            EncodeFile(memory, &encoded, &plain, order, restoration);
            EXPECT_GT(GetUsedMemory(memory), 0u);
            // A run leaves nothing behind that the next one would see.
            DecodeFile(memory, &decoded, &encoded, order, restoration);
            StopSubAllocator(memory);
            EXPECT_TRUE(decoded.data == varied) << "method " << restoration << ", order " << order;
        }
}

TEST(Ppmd, TakesNoMoreMemoryThanItsLinksReach)
{
    // 4'096 MiB are 2^32 bytes, so a size cut to 32 bits would be 0, and for 4'097 it would look
    // like an acceptable 1 MiB.
    for (std::uint32_t const megabytes : {4'096, 4'097})
        EXPECT_EQ(statusOf([&] { StopSubAllocator(StartSubAllocator(megabytes)); }), ZuStatus::outOfMemory);
}

TEST(PpmdStream, WritesItsParametersFirst)
{
    // The two bytes are little-endian: order - 1 in the lowest 4 bits, megabytes - 1 in the next
    // 8. Order 6 with 16 MB is 5 + 15 * 16 = 0xF5. Orders are held between 2 and 16 and the memory
    // at 256 or less, while 0 megabytes become 16.
    struct {
        unsigned short level, options;
        std::string expected;
    } const cases[] = {
        {6, 16, {"\xF5\0", 2}}, {16, 256, {"\xFF\x0F", 2}},  {0, 1, {"\1\0", 2}},
        {40, 0, {"\xFF\0", 2}}, {2, 1'000, {"\xF1\x0F", 2}},
    };
    for (auto const& [level, options, expected] : cases) {
        std::string const empty = compress("", level, options);
        EXPECT_EQ(empty, expected + std::string("\xFF\0\xFF\0\0", 5)) << level << " " << options;
        EXPECT_EQ(extract(empty), "");
        EXPECT_EQ(extract(compress("some data", level, options)), "some data");
    }
}

TEST(PpmdStream, TakesSingleBytesFromItsNeighbour)
{
    ZuPtr<TestStream> const dripping = new TestStream(compress("one after the other", 6, 1));
    // The source now hands over one byte per read, so the stream mustn't take a short read for the
    // end.
    dripping->atOnce = 1;
    EXPECT_EQ(extract(dripping), "one after the other");
}

TEST(PpmdStream, RefusesWhatItCannotDo)
{
    ZuPtr<TestStream> const source = new TestStream(varied), target = new TestStream;
    char byte = 0;
    ZuPtr<ZuCompressStream> stream = zuCreateCompressStreamEx(anySession, target, true, ZU_METHOD_PPMD, 6, 1, 0);
    auto* const pulling = interfaceOf<ZuCompressStreamCopyFrom>(static_cast<ZuCompressStream*>(stream));
    // The compressing stream fetches its data itself through copyFrom, so a write from outside is
    // refused.
    EXPECT_EQ(statusOf([&] { stream->write(&byte, 1); }), ZuStatus::cannotWrite);
    EXPECT_EQ(statusOf([&] { pulling->copyFrom(nullptr, 0, nullptr, nullptr); }), ZuStatus::invalidArgument);
    target->room = 100'000;
    EXPECT_EQ(statusOf([&] { pulling->copyFrom(source, zuCopyAll, nullptr, nullptr); }), ZuStatus::shortWrite);
    source->failure = ZuStatus::writingFailed;
    // After the failed run a reset makes the stream ready again, and this time the failure of the
    // source has to come through unchanged.
    stream->reset(target, 6, 1);
    EXPECT_EQ(statusOf([&] { pulling->copyFrom(source, zuCopyAll, nullptr, nullptr); }), ZuStatus::writingFailed);

    stream = zuCreateCompressStreamEx(anySession, source, false, ZU_METHOD_PPMD, 0, 0, 0);
    EXPECT_EQ(statusOf([&] { stream->read(&byte, 1); }), ZuStatus::cannotRead);
    EXPECT_EQ(statusOf([&] { stream->copyTo(target, zuCopyAll, nullptr, nullptr); }), ZuStatus::writingFailed);
    stream->close();
    // Closing lets go of the source, and a copy after that is answered as a wrong argument.
    EXPECT_EQ(statusOf([&] { stream->copyTo(target, zuCopyAll, nullptr, nullptr); }), ZuStatus::invalidArgument);
}

TEST(PpmdStream, EndsWithDamagedData)
{
    std::string const whole = compress(varied.substr(0, 50'000), 6, 1);
    // Data that stop early aren't reported as an error: what can be decoded is returned, and that
    // may be nothing at all.
    EXPECT_EQ(extract(whole.substr(0, 1)), "");
    std::string const start = extract(whole.substr(0, whole.size() / 2));
    EXPECT_GT(start.size(), 10'000u);
    EXPECT_LT(start.size(), 50'000u);
    // Only the first 10'000 bytes are compared, well before the place where the input was cut.
    EXPECT_EQ(start.substr(0, 10'000), varied.substr(0, 10'000));
    EXPECT_EQ(statusOf([] { extract(std::string("\xF0\0data", 6)); }), ZuStatus::damagedData) << "order 1";
    // The upper half of 0x30 asks for method 3. The literal is split because the 'd' and 'a' of
    // "data" would otherwise be read as further hex digits.
    EXPECT_EQ(statusOf([] {
                  extract("\xF5\x30"
                          "data");
              }),
              ZuStatus::damagedData)
        << "unknown method";
}

} // namespace
