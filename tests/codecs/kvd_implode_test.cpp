/*
 * Checks implode and explode by round trips, fixed bytes and refusals. The same data go in three
 * ways, pulled through a callback, pushed in writes or stepped through a zu_stream, and have to
 * come out as the same bytes. Expected streams are put together from bit fields, which pins down
 * the encoder's choice of repetitions and not just that they can be read back. The helpers check
 * return codes on the way, and the tests compare the collected output.
 */
#include "codecs/bit_fields.h"
#include "codecs/codec_callbacks.h"
#include "codecs/sample_data.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

namespace {

std::string imploded(std::string const& data, unsigned literalMode, unsigned dictionarySize,
                     std::size_t piece = std::string::npos)
{
    std::vector<char> workArea(zuGetImplodeBufferSize());
    Source source{data, piece};
    EXPECT_EQ(zuimplode(readPiece, append, workArea.data(), &source, literalMode, dictionarySize), 0);
    return source.output;
}

// The push interface needs its calls in this order: reset takes the callback and the parameters,
// the writes bring the data, and flush brings out what is still held back together with the end
// mark.
std::string implodedByWrites(std::string_view data, unsigned literalMode, unsigned dictionarySize, std::size_t piece)
{
    std::vector<char> workArea(zuGetImplodeBufferSize());
    Source source{"", 0};
    EXPECT_EQ(zuimplode_reset(append, workArea.data(), &source, literalMode, dictionarySize), 0);
    // The last piece may be shorter, and remove_prefix must not be asked for more than is left.
    for (; !data.empty(); data.remove_prefix(std::min(piece, data.size())))
        EXPECT_EQ(zuimplode_write(workArea.data(), data.data(), std::min(piece, data.size())), 0);
    EXPECT_EQ(zuimplode_flush(workArea.data()), 0);
    return source.output;
}

// What a stepped run gave: the collected output and the answer that ended it, compared as one
// value.
struct Steps {
    std::string output;
    int answer;

    bool operator==(Steps const&) const = default;
};

// Goes on until the answer isn't 0 any more, or nothing moves.
Steps inSteps(std::string_view input, std::int32_t (*step)(zu_stream*, std::int32_t), zu_stream& stream,
              std::size_t inputPiece, std::size_t outputPiece, int lastFlush)
{
    // The stream's next_in points into piece, so piece lives outside the loop and is refilled only
    // once avail_in is 0. An earlier refill would pull unread bytes away from under the stream.
    std::string output, piece;
    std::vector<std::uint8_t> room(outputPiece);
    for (int answer = 0;;) {
        if (stream.avail_in == 0) {
            piece = input.substr(0, inputPiece);
            input.remove_prefix(piece.size());
            stream.next_in = reinterpret_cast<std::uint8_t const*>(piece.data());
            stream.avail_in = piece.size();
        }
        stream.next_out = room.data();
        stream.avail_out = room.size();
        bool const hadInput = stream.avail_in > 0;
        // lastFlush is passed as soon as the last piece has been handed over, even though the
        // stream may still have to read it. Until then the flush is 0, which says that more may
        // come.
        answer = step(&stream, input.empty() ? lastFlush : 0);
        output.append(room.begin(), room.end() - stream.avail_out);
        // An answer of 0 with no input before the call and room left after it means that another
        // call would do the same again. Without this check, cut data with a flush of 0 would loop
        // forever.
        if (answer != 0 || (!hadInput && stream.avail_out > 0))
            return {output, answer};
    }
}

std::string implodedInSteps(std::string_view data, unsigned literalMode, unsigned dictionarySize,
                            std::size_t inputPiece, std::size_t outputPiece)
{
    zu_stream stream = recordWithAllocator();
    EXPECT_EQ(zuImplodeStreamInit(&stream, literalMode, dictionarySize), 0);
    auto const [output, answer] = inSteps(data, zuImplodeStream, stream, inputPiece, outputPiece, 2);
    // 1 is the answer for a finished stream; by then the totals have to match what went in and
    // came out, however small the pieces were.
    EXPECT_EQ(answer, 1);
    EXPECT_EQ(stream.total_in, data.size());
    EXPECT_EQ(stream.total_out, output.size());
    EXPECT_EQ(zuImplodeStreamEnd(&stream), 0);
    return output;
}

Decoded exploded(std::string_view compressed, std::size_t piece = std::string::npos)
{
    return decoded(compressed, piece, zuGetExplodeBufferSize(), zuexplode);
}

// The answer goes back unchecked, because callers also use this for cut and refused data, where it
// is the thing to test.
Steps explodedInSteps(std::string_view compressed, std::size_t inputPiece, std::size_t outputPiece, int lastFlush = 2)
{
    zu_stream stream = recordWithAllocator();
    EXPECT_EQ(zuExplodeStreamInit(&stream), 0);
    Steps const steps = inSteps(compressed, zuExplodeStream, stream, inputPiece, outputPiece, lastFlush);
    EXPECT_EQ(stream.total_out, steps.output.size());
    EXPECT_EQ(zuExplodeStreamEnd(&stream), 0);
    return steps;
}

TEST(KvdImplode, GivesItsInputBack)
{
    std::string const text = words(30'000);
    std::string const mixed =
        text + std::string(3'000, 'x') + randomBytes(9'000) + repeated(randomBytes(700), 9) + text;
    // Sizes at and just below multiples of 4'096 are here for the edges of the blocks, and the
    // mixed data bring text, a run, noise and repeated noise together.
    for (std::string const& data :
         {std::string("a"), std::string(4'095, 'y'), text.substr(0, 4'096), text.substr(0, 8'192), mixed})
        for (unsigned const literalMode : {0, 1})
            for (unsigned const dictionarySize : {1'024, 2'048, 4'096}) {
                std::string const what = std::to_string(data.size()) + " bytes, mode " + std::to_string(literalMode) +
                                         ", dictionary " + std::to_string(dictionarySize);
                std::string const compressed = imploded(data, literalMode, dictionarySize);
                // How the input is cut up must not show in the result, so each way in is compared
                // with the bytes of the one-piece run.
                EXPECT_TRUE(imploded(data, literalMode, dictionarySize, 999) == compressed) << what;
                EXPECT_TRUE(implodedByWrites(data, literalMode, dictionarySize, 4'096) == compressed) << what;
                EXPECT_TRUE(implodedInSteps(data, literalMode, dictionarySize, 4'096, 1) == compressed) << what;
                EXPECT_TRUE(implodedInSteps(data, literalMode, dictionarySize, 7, 5'000) == compressed) << what;

                EXPECT_TRUE(exploded(compressed).data == data) << what;
                Decoded const fromBytes = exploded(compressed, 1);
                EXPECT_TRUE(fromBytes.data == data) << what;
                EXPECT_EQ(fromBytes.result, 0) << what;
                // Room for 4'097 bytes is one more than the blocks of 4'096 that explode hands
                // out, and room for one byte is the other extreme. With a flush of 0 the answer is
                // still 1, since the end mark is enough to finish.
                EXPECT_TRUE((explodedInSteps(compressed, 1, 4'097) == Steps{data, 1})) << what;
                EXPECT_TRUE((explodedInSteps(compressed, 10'000, 1, 0) == Steps{data, 1})) << what;
            }
}

Fields operator+(Fields a, Fields const& b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// A literal is a 0 bit followed by the byte, lowest bit first. 'A' is 0x41 and becomes 0x82 in 9
// bits. The cast keeps bytes from 0x80 up from being sign-extended into the bits above.
Fields literals(std::string const& text)
{
    Fields fields;
    for (char const letter : text)
        fields.push_back({static_cast<std::uint8_t>(letter) << 1, 9});
    return fields;
}

// The header is the literal mode and then the number of low distance bits, 6 for 4'096 bytes. The
// end mark is built like a repetition: a 1 bit, seven 0 bits and 255 in the 8 bits behind them.
// Those would mean a length of 519, as 252 means 516, so 518 is the longest that can be used.
Fields const binary4K = {{0, 8}, {6, 8}}, endMark = {{1, 8}, {0xFF, 8}};

// Builds a repetition as a 1 bit, the length, the code for the upper part of the distance and its
// low bits. Distance 518 is stored as 517, which is 8 * 64 + 5: the code for 8, then 5 in 6 bits.
// Length 2 has only 2 low bits, so distance 42 is stored as 41, the code for 10 and then 1.
// Lengths and upper parts that aren't in the maps make at() throw.
Fields repetition(unsigned length, unsigned distance)
{
    // The codes that are needed here, with the bits behind them.
    static std::map<unsigned, Fields> const lengths = {{2, {{5, 3}}},
                                                       {3, {{3, 2}}},
                                                       {4, {{1, 3}}},
                                                       {6, {{0x0A, 4}}},
                                                       {82, {{0x20, 6}, {10, 6}}},
                                                       {516, {{0, 7}, {252, 8}}}};
    static std::map<unsigned, Fields> const distances = {
        {0, {{3, 2}}}, {1, {{0x0D, 4}}}, {8, {{0x1E, 6}}}, {10, {{0x0E, 6}}}};
    int const lowBits = length == 2 ? 2 : 6;
    unsigned const rest = (distance - 1) & ((1u << lowBits) - 1);
    return Fields{{1, 1}} + lengths.at(length) + distances.at((distance - 1) >> lowBits) + Fields{{rest, lowBits}};
}

TEST(KvdImplode, WritesTheSameBytesAsEver)
{
    // Without a pair of bytes that comes twice.
    std::string longText;
    // 101 is prime, so each step visits all 101 values once, and a pair is told apart by its first
    // byte and its step. The seams fit in as well: 100 followed by 0 is the one pair that step 1
    // had left out. The values stay between 0x80 and 0xE4, away from the letters around them.
    for (int const step : {1, 3, 5})
        for (int i = 0; i < 101; ++i)
            longText += static_cast<char>(0x80 + i * step % 101);
    std::string const shortText = longText.substr(0, 40);
    // The lengths add up to the data: 600 is 2 + 516 + 82, and 1'040 is 2 + 516 + 516 + 6, where
    // the second 516 start 518 bytes back, at the very first byte. With shortText the final "abc"
    // is 47 bytes back and is taken at once. With longText it is 310 back, so 'a' goes out as a
    // literal and "bcde" comes from 5 back. Data that contain a zero byte need their length
    // spelled out.
    struct {
        char const* what;
        std::string data;
        unsigned literalMode, dictionarySize;
        std::string compressed;
    } const cases[] = {
        {"nothing", "", 0, 4'096, std::string("\x00\x06\x01\xFF", 4)},
        {"no text", "", 1, 1'024, "\x01\x04\x01\xFF"},
        {"two letters", "AB", 0, 1'024, std::string("\x00\x04\x82\x08\x05\xFC\x03", 7)},
        {"text", " e", 1, 4'096, "\x01\x06\xDE\x0E\xF8\x07"},
        {"a run starts two bytes back, as near as possible", std::string(600, 'a'), 0, 4'096,
         bits(binary4K + literals("aa") + repetition(516, 2) + repetition(82, 2) + endMark)},
        {"only the longest repetitions come from as far as possible", std::string(1'040, 'a'), 0, 4'096,
         bits(binary4K + literals("aa") + repetition(516, 2) + repetition(516, 518) + repetition(6, 2) + endMark)},
        {"a byte more doesn't pay for a literal when the distance is short", "abc" + shortText + "bcdeabcde", 0, 4'096,
         bits(binary4K + literals("abc" + shortText) + repetition(2, 42) + literals("de") + repetition(3, 47) +
              repetition(2, 5) + endMark)},
        {"it does when the distance is long, and pairs don't come from so far", "abc" + longText + "bcdeabcde", 0,
         4'096, bits(binary4K + literals("abc" + longText + "bcdea") + repetition(4, 5) + endMark)},
    };
    for (auto const& [what, data, literalMode, dictionarySize, compressed] : cases) {
        EXPECT_EQ(imploded(data, literalMode, dictionarySize), compressed) << what;
        EXPECT_EQ(implodedInSteps(data, literalMode, dictionarySize, 100, 100), compressed) << what;
        EXPECT_EQ(explodedInSteps(compressed, 1, 10'000).output, data) << what;
    }
}

TEST(KvdExplode, ReadsWhatOtherEncodersWrite)
{
    // The longest repetition, of the byte before; and one from before the data.
    std::string const run = bits(binary4K + literals("a") + Fields{{1, 1}, {0, 7}, {254, 8}, {3, 2}, {0, 6}} + endMark);
    EXPECT_EQ(exploded(run).data, std::string(519, 'a'));
    // After one byte, a distance of 3 starts two bytes before the data. Those read as zeros, and
    // the copy then repeats what it has written itself: 0, 0, a, 0, 0, a.
    std::string const beforeData = bits(binary4K + literals("a") + repetition(6, 3) + endMark);
    std::string const expected("a\0\0a\0\0a", 7);
    EXPECT_EQ(exploded(beforeData).data, expected);
    EXPECT_EQ(explodedInSteps(beforeData, 100, 100).output, expected);
}

TEST(KvdExplode, HandsItsOutputOutInBlocks)
{
    std::string const data = randomBytes(8'192);
    // Data that fill their last block exactly are still followed by an empty write.
    EXPECT_EQ(exploded(imploded(data, 0, 4'096)).writes, (std::vector<std::size_t>{4'096, 4'096, 0}));
}

TEST(KvdExplode, TellsWhatIsWrong)
{
    std::string const text = words(5'000);
    std::string const whole = imploded(text, 1, 2'048);
    Decoded const cut = exploded(std::string_view(whole).substr(0, 1'000));
    EXPECT_EQ(cut.result, 4);
    // Cut data are an error only to the callback interface, and what could be read is delivered
    // all the same. The stepped one gives the same bytes and answers 1 or 0, depending on whether
    // the flush said that the input was over.
    EXPECT_GT(cut.data.size(), 1'000u);
    EXPECT_TRUE(text.starts_with(cut.data));
    EXPECT_TRUE((explodedInSteps(whole.substr(0, 1'000), 300, 300, 2) == Steps{cut.data, 1})) << "no more input";
    EXPECT_TRUE((explodedInSteps(whole.substr(0, 1'000), 300, 300, 0) == Steps{cut.data, 0})) << "there may be more";

    // result is the answer of the callback interface and step that of the stream. Where both
    // header bytes are wrong, the dictionary is complained about first.
    struct {
        char const* what;
        std::string compressed;
        int result, step;
    } const cases[] = {
        {"nothing at all", "", 3, 1},
        {"empty data have less than the fewest bytes", std::string("\x00\x06\x01\xFF", 4), 3, 1},
        {"a dictionary of 8 KiB", std::string("\x00\x07\x01\xFF\x00", 5), 1, -27},
        {"that and a third literal mode", std::string("\x02\x03\x01\xFF\x00", 5), 1, -27},
        {"a third literal mode", std::string("\x02\x04\x01\xFF\x00", 5), 2, -28},
    };
    for (auto const& [what, compressed, result, step] : cases) {
        EXPECT_EQ(exploded(compressed, 2).result, result) << what;
        EXPECT_TRUE((explodedInSteps(compressed, 10, 10) == Steps{"", step})) << what;
    }
}

TEST(KvdImplode, RefusesWhatItCannotDo)
{
    std::vector<char> workArea(zuGetImplodeBufferSize());
    // Both parameters are wrong here, and the answer is the one for the dictionary.
    EXPECT_EQ(zuimplode_reset(append, workArea.data(), nullptr, 2, 8'192), 1);
    EXPECT_EQ(zuimplode(readPiece, append, workArea.data(), nullptr, 2, 1'024), 2);

    zu_stream stream = recordWithAllocator();
    std::uint8_t const input = 0;
    // Without next_in the answer is -1; with it, but before any Init, it is -2.
    EXPECT_EQ(zuImplodeStream(&stream, 0), -1);
    EXPECT_EQ(zuExplodeStream(&stream, 0), -1);
    stream.next_in = &input;
    EXPECT_EQ(zuImplodeStream(&stream, 0), -2);
    EXPECT_EQ(zuExplodeStream(&stream, 0), -2);
    // Init takes a wrong literal mode without complaint, and the first step then reports it with
    // the same 2 as zuimplode.
    EXPECT_EQ(zuImplodeStreamInit(&stream, 2, 1'024), 0);
    EXPECT_EQ(zuImplodeStream(&stream, 2), 2);

    std::uint8_t room[100];
    stream.next_out = room;
    stream.avail_out = sizeof(room);
    // An impossible dictionary size isn't refused by the stream but replaced: the header's second
    // byte is 4, as for 1'024.
    EXPECT_EQ(zuImplodeStreamInit(&stream, 0, 8'192), 0) << "again, without an end before";
    EXPECT_EQ(zuImplodeStream(&stream, 0), 0) << "more input may come";
    EXPECT_EQ(zuImplodeStream(&stream, 2), 1);
    EXPECT_EQ(room[1], 4) << "the smallest dictionary";
    EXPECT_EQ(zuImplodeStreamEnd(&stream), 0);
    // A second End has nothing left to free and still answers 0.
    EXPECT_EQ(zuImplodeStreamEnd(&stream), 0);

    // With an allocator that gives nothing, both Init functions have to answer -3 instead of going
    // on.
    stream.zalloc = [](void*, std::uint32_t, std::uint32_t) -> void* { return nullptr; };
    EXPECT_EQ(zuImplodeStreamInit(&stream, 0, 1'024), -3);
    EXPECT_EQ(zuExplodeStreamInit(&stream), -3);
}

} // namespace
