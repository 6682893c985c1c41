/*
 * Checks the deflate and deflate64 decoders against streams from zlib, 7z and the toolkit's own
 * encoder, and against blocks put together bit by bit. The decoder is run in three ways, atOnce
 * with callbacks, byReads with reads of a chosen size and inSteps with a zu_stream record, and
 * each returns a Result, so that one comparison covers data, failure and leftover input.
 * expectEverywhere sends valid streams through the three with small and large pieces. The other
 * tests feed contradictions, cut streams and flipped bits, the last judged by zlib's verdict.
 */
#include "codecs/bit_fields.h"
#include "codecs/codec_callbacks.h"

#include <Brimcore/codecs/codec_library.h>

#include <gtest/gtest.h>
#include <zlib.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <set>
#include <vector>

namespace {

// Equality covers the three members. A member that a helper does not fill keeps its 0 and takes
// part in the comparison with it.
struct Result {
    std::string data;
    int failure = 0;
    std::size_t unused = 0; // bytes behind the compressed data

    bool operator==(Result const&) const = default;
};

// Leaves unused at 0 even if there is a trailer, so its results are compared with a Result that
// holds just the data.
Result atOnce(std::string_view compressed, bool isDeflate, std::size_t inputPiece = 10'000'000)
{
    std::vector<char> workArea(zuGetInflateBufferSize());
    Source source{compressed, inputPiece};
    int const failure = zuinflate(readPiece, append, workArea.data(), &source, isDeflate);
    return {source.output, failure};
}

// Reads until a piece comes back short. If the size of the data is a multiple of outputPiece, one
// more read that returns nothing ends the loop.
Result byReads(std::string_view compressed, bool isDeflate, std::size_t inputPiece, std::size_t outputPiece)
{
    std::vector<char> workArea(zuGetInflateBufferSize());
    Source source{compressed, inputPiece};
    EXPECT_EQ(zuinflate_reset(readPiece, workArea.data(), &source, isDeflate), 0u);
    Result result;
    std::string piece(outputPiece, 0);
    // Before the first read there is no unused input, and the address of the pointer may be null.
    EXPECT_EQ(zuinflate_unused(workArea.data(), nullptr), 0);
    do {
        piece.resize(zuinflate_read(workArea.data(), piece.data(), piece.size()));
        result.data += piece;
    } while (piece.size() == outputPiece);
    // A read behind the end, or behind a fault, must give nothing. The error is fetched after it,
    // so it also has to outlast this read.
    EXPECT_EQ(zuinflate_read(workArea.data(), piece.data(), 1), 0u);
    result.failure = zuinflate_error(workArea.data());
    std::uint8_t const* first;
    std::size_t const unused = zuinflate_unused(workArea.data(), &first);
    EXPECT_EQ(first == nullptr, unused == 0);
    if (first) {
        // The unused bytes are the tail of what the decoder has fetched, and source.rest has not
        // been fetched at all. With 100 compressed bytes and a trailer of 13, fetched in one
        // piece, unused is 13, the rest is empty and the first unused byte is number 100.
        EXPECT_EQ(*first, static_cast<std::uint8_t>(compressed[compressed.size() - unused - source.rest.size()]));
    }
    // After a failure the leftover count is set to 0, since it would depend on how the input was
    // cut.
    result.unused = result.failure ? 0 : unused + source.rest.size();
    return result;
}

// Runs until the answer is no longer 0: 1 means the end and a negative number a fault. New input
// is supplied when the last piece is used up; until then next_in and avail_in stay as the decoder
// left them.
Result inSteps(std::string_view compressed, bool isDeflate, std::size_t inputPiece, std::size_t outputPiece)
{
    zu_stream stream = recordWithAllocator();
    EXPECT_EQ(zuInflateStreamInit(&stream, isDeflate), 0);
    Result result;
    std::vector<std::uint8_t> room(outputPiece);
    std::string piece; // a copy of its own, so that a read behind it is noticed
    std::size_t given = 0;
    int answer;
    do {
        if (stream.avail_in == 0) {
            piece = compressed.substr(given, inputPiece);
            given += piece.size();
            stream.next_in = reinterpret_cast<std::uint8_t const*>(piece.data());
            stream.avail_in = piece.size();
        }
        stream.next_out = room.data();
        stream.avail_out = room.size();
        // The value 2 tells the decoder that no input will follow, which lets it report a missing
        // end instead of asking for more.
        answer = zuInflateStream(&stream, given == compressed.size() ? 2 : 0);
        result.data.append(room.begin(), room.end() - stream.avail_out);
        // If the decoder took more than it was given, avail_in would wrap around to a huge number.
        EXPECT_LE(stream.avail_in, piece.size());
    } while (answer == 0);
    EXPECT_EQ(stream.total_out, result.data.size());
    if (answer == 1) {
        EXPECT_EQ(stream.total_in, given - stream.avail_in);
        result.unused = compressed.size() - stream.total_in;
    } else {
        // Brings the answers to the numbers that the other two interfaces use: -29 becomes 5, -30
        // becomes 6 and -31 becomes 7.
        result.failure = -24 - answer;
    }
    EXPECT_EQ(zuInflateStream(&stream, 2), 1) << "nothing more comes after the end or a fault";
    EXPECT_EQ(zuInflateStreamEnd(&stream), 0);
    return result;
}

// The negative window size makes zlib write bare deflate data without its header and checksum. A
// small memory level shrinks zlib's buffer for symbols, so it starts new blocks more often.
std::string compressedByZlib(std::string const& data, int level, int strategy = Z_DEFAULT_STRATEGY, int memory = 8)
{
    z_stream stream = {};
    deflateInit2(&stream, level, Z_DEFLATED, -MAX_WBITS, memory, strategy);
    // With room for the worst case, a single call with Z_FINISH reaches the end.
    std::string compressed(deflateBound(&stream, data.size()), 0);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
    stream.avail_in = data.size();
    stream.next_out = reinterpret_cast<Bytef*>(compressed.data());
    stream.avail_out = compressed.size();
    EXPECT_EQ(deflate(&stream, Z_FINISH), Z_STREAM_END);
    compressed.resize(stream.total_out);
    deflateEnd(&stream);
    return compressed;
}

// Runs of every short period, repetitions from near and as far as 65,536 bytes, and noise between them.
std::string mixture(std::size_t size)
{
    // The size is the seed, so a failing case can be repeated with the same data.
    std::mt19937 random(size);
    std::string data;
    while (data.size() < size) {
        // One stretch in eight may be up to 600 bytes long, the others end at 20. Likewise three
        // distances in four stay within 40 bytes.
        std::size_t const length = 1 + random() % (random() % 8 ? 20 : 600);
        std::size_t const farthest = random() % 4 ? 40 : 65'536;
        std::size_t const distance = 1 + random() % farthest;
        // A distance that reaches before the start of the data is not usable, so noise takes its
        // place.
        bool const isCopy = random() % 3 && distance <= data.size();
        // Bytes are appended one by one because the source may overlap the target: distance 3 and
        // length 8 behind "abc" append "abcabcab". Distance 1 repeats the last byte.
        for (std::size_t i = 0; i < length; ++i)
            data += isCopy ? data[data.size() - distance] : static_cast<char>('a' + random() % 30);
    }
    // The last stretch may have gone beyond the size.
    data.resize(size);
    return data;
}

// Far from the end of the input the decoder goes another way.
std::string const manyBytes(100, 0);

// The input must be a complete stream. Pieces of one byte interrupt the decoder at as many places
// as possible, and those of 10,000,000 hold the whole input or output at once.
void expectEverywhere(std::string const& compressed, bool isDeflate, std::string const& expected, char const* what)
{
    std::string const withTrailer = compressed + "the next item";
    EXPECT_TRUE(atOnce(withTrailer, isDeflate) == Result{expected}) << what;
    for (std::size_t const inputPiece : {1, 100, 10'000'000})
        for (std::size_t const outputPiece : {1, 777, 10'000'000}) {
            // 13 is the length of the trailer, which must be left untouched.
            Result const whole{expected, 0, 13};
            EXPECT_TRUE(byReads(withTrailer, isDeflate, inputPiece, outputPiece) == whole)
                << what << ", reads of " << outputPiece << " from pieces of " << inputPiece;
            EXPECT_TRUE(inSteps(withTrailer, isDeflate, inputPiece, outputPiece) == whole)
                << what << ", steps of " << outputPiece << " from pieces of " << inputPiece;
        }
}

TEST(Inflate, GivesWhatZlibCompressed)
{
    std::string const data = mixture(300'000);
    // Level 0 makes stored blocks, Z_FIXED keeps to the fixed codes, Z_HUFFMAN_ONLY writes no
    // repetitions and Z_RLE just those with distance 1. The case of 65,536 bytes ends exactly
    // where the window is full.
    struct {
        char const* what;
        std::string compressed, data;
    } const cases[] = {
        {"nothing", compressedByZlib("", 6), ""},
        {"a letter", compressedByZlib("a", 6), "a"},
        {"exactly one window", compressedByZlib(data.substr(0, 65'536), 6), data.substr(0, 65'536)},
        {"level 1", compressedByZlib(data, 1), data},
        {"level 9", compressedByZlib(data, 9), data},
        {"stored", compressedByZlib(data, 0), data},
        {"fixed codes", compressedByZlib(data, 6, Z_FIXED), data},
        {"literals only", compressedByZlib(data, 6, Z_HUFFMAN_ONLY), data},
        {"runs only", compressedByZlib(data, 6, Z_RLE), data},
        {"many blocks", compressedByZlib(data, 6, Z_DEFAULT_STRATEGY, 1), data},
    };
    for (auto const& [what, compressed, expected] : cases)
        expectEverywhere(compressed, true, expected, what);
}

// The compressed data of a ZIP file's first item.
std::string firstItem(std::string const& zip)
{
    // Reads a little-endian number from its highest byte down: the bytes 09 00 give 0 and then 0
    // << 8 | 9 = 9. A position outside the archive throws because of at().
    auto const number = [&](std::size_t at, int size) {
        std::size_t value = 0;
        while (size-- > 0)
            value = value << 8 | static_cast<std::uint8_t>(zip.at(at + size));
        return value;
    };
    EXPECT_EQ(number(8, 2), 9u) << "method";
    // The local header has 30 bytes, followed by the name and the extra field, whose lengths stand
    // at 26 and 28. For the name "data" and no extra field the compressed data start at 34. Their
    // size is taken from offset 18, so it must have been written into this header.
    return zip.substr(30 + number(26, 2) + number(28, 2), number(18, 4));
}

TEST(Inflate64, GivesWhatArchiversCompressed)
{
    // The 200,000 equal letters invite the longest repetitions, and the short mixture behind them
    // shows that decoding goes on correctly afterwards.
    std::string const data = mixture(400'000) + std::string(200'000, 'x') + mixture(1'000);
    std::string folder = std::filesystem::temp_directory_path() / "inflate64.XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    std::ofstream(folder + "/data", std::ios::binary) << data;
    ASSERT_EQ(std::system(("cd " + folder + " && 7z a -mm=Deflate64 -mx9 test.zip data > output").c_str()), 0);
    std::ifstream zip(folder + "/test.zip", std::ios::binary);
    expectEverywhere(firstItem({std::istreambuf_iterator<char>(zip), {}}), false, data, "7z");
    std::filesystem::remove_all(folder);

    // 7z makes no repetitions longer than 257 bytes; the toolkit goes up to 65,534.
    std::vector<char> workArea(zuGetDeflateBufferSize());
    Source output{"", 0};
    // The last argument 0 selects deflate64. The input comes through zudeflate_write, so the
    // source has none of its own.
    zudeflate_reset(append, workArea.data(), &output, 9, 0);
    zudeflate_write(workArea.data(), data.data(), data.size());
    zudeflate_flush(workArea.data());
    expectEverywhere(output.output, false, data, "our own encoder");
}

// The three bits are 1 for the last block and 01 for the fixed codes. The caller supplies the end
// symbol.
std::string fixedBlock(Fields symbols)
{
    symbols.insert(symbols.begin(), {0b011, 3});
    return bits(symbols);
}

// The first byte is a header of three zero bits and five bits of filling, so this is not the last
// block and another one must follow. The size is limited to 16 bits and is followed by its
// complement: 50,000 is 0xC350, then comes 0x3CAF. The result ends on a byte boundary, so a
// further block can simply be appended.
std::string storedBlock(std::string const& data)
{
    unsigned const size = data.size();
    return bits({{0, 8}, {size, 16}, {~size & 0xFFFF, 16}}) + data;
}

// A block with codes for the literals up to 257 and for one distance. The sizes are packed with the codes 0 for zeros,
// 10 for the size 0, 110 for 1 and 111 for 2.
std::string dynamicBlock(Fields sizes, Fields const& symbols)
{
    // The header says last block, own codes, 1 + 257 = 258 literal and length codes, 0 + 1
    // distance code and 14 + 4 = 18 sizes for the code that packs the sizes. Those 18 come in
    // deflate's fixed order 16, 17, 18, 0, 8 and so on, hence the zeros between them. The argument
    // sizes must describe 258 + 1 = 259 codes, unless a contradiction is wanted.
    Fields fields = {{0b101, 3}, {1, 5},  {0, 5}, {14, 4}, {0, 6}, {1, 3},
                     {2, 3},     {0, 30}, {0, 3}, {3, 3},  {0, 3}, {3, 3}};
    fields.insert(fields.end(), sizes.begin(), sizes.end());
    fields.insert(fields.end(), symbols.begin(), symbols.end());
    return bits(fields);
}

// Symbol 18, whose code is 0 here, stands for 11 to 138 zeros and has seven more bits for the
// count: 97 is written as 86. A count outside this range cannot be expressed and must be split,
// such as 158 into 138 and 20.
Fields zeros(unsigned count)
{
    return {{0, -1}, {count - 11, 7}};
}

Fields operator+(Fields a, Fields const& b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Huffman codes have negative widths here and plain numbers positive ones, because deflate packs
// codes from their highest bit and numbers from their lowest. In the fixed codes the literals up
// to 143 start at 0x30, and 0xC5 is symbol 285.
constexpr std::pair<unsigned, int> letterA = {0x30 + 'a', -8}, longestLength = {0xC5, -8}, distanceOne = {0, -5},
                                   end = {0, -7};
Fields const sizeZero = {{0b10, -2}}, sizeOne = {{0b110, -3}}, sizeTwo = {{0b111, -3}};
// Codes 0 for "a", 10 for the end of the block, 11 for length 3.
Fields const literalSizes = zeros(97) + sizeOne + zeros(138) + zeros(20) + sizeTwo + sizeTwo;

TEST(Inflate, ReadsWhatEncodersSeldomWrite)
{
    std::string const far = mixture(50'000);
    // Symbol 285 means 258 bytes in deflate, but 3 plus a 16-bit number in deflate64: 255 gives
    // 258 and 0xFFFF gives 65,538, plus the letter before it. Distance code 30 starts at 32,769
    // and has 14 more bits, so 1,000 leads back 33,769 bytes. In the block with a single distance,
    // the letter, length 3 at distance 1 and the end make "aaaa"; without a distance code,
    // literals alone must still decode.
    struct {
        char const* what;
        std::string compressed;
        bool isDeflate;
        std::string data;
    } const cases[] = {
        {"an empty stored block", bits({{1, 8}, {0, 16}, {0xFFFF, 16}}), true, ""},
        {"the longest length of deflate", fixedBlock({letterA, longestLength, distanceOne, end}), true,
         std::string(259, 'a')},
        {"the same in deflate64", fixedBlock({letterA, longestLength, {255, 16}, distanceOne, end}), false,
         std::string(259, 'a')},
        {"the longest length of deflate64", fixedBlock({letterA, longestLength, {0xFFFF, 16}, distanceOne, end}), false,
         std::string(65'539, 'a')},
        {"a distance of deflate64 in deflate", storedBlock(far) + fixedBlock({{1, -7}, {30, -5}, {1'000, 14}, end}),
         true, far + far.substr(50'000 - 33'769, 3)},
        {"a single distance", dynamicBlock(literalSizes + sizeOne, {{0, -1}, {3, -2}, {0, -1}, {2, -2}}), true, "aaaa"},
        {"no distance", dynamicBlock(literalSizes + sizeZero, {{0, -1}, {2, -2}}), true, "a"},
    };
    for (auto const& [what, compressed, isDeflate, data] : cases)
        expectEverywhere(compressed, isDeflate, data, what);
}

TEST(Inflate, StartsItsWindowAnewAtTheMark)
{
    // Length 3 with the longest code of deflate64. What was decoded before is then out of reach, but for what the
    // window holds behind it.
    std::string const data = "abcdef" + std::string(3, '\0') + "g";
    Fields symbols = {{0b011, 3}};
    for (char const letter : data.substr(0, 6))
        symbols.push_back({0x30u + letter, -8});
    // The header, six letters, the length code and its 16 bits make 3 + 48 + 8 + 16 = 75 bits.
    // Five bits fill up the byte, and the distance is read from the next one. Code 3 means
    // distance 4, which would give "cde" in the old window but gives three zeros in the new one.
    std::string const compressed =
        bits(symbols + Fields{longestLength, {0, 16}, {0, 5}, {3, -5}, {0x30u + 'g', -8}, end});
    expectEverywhere(compressed, false, data, "mark");
    std::vector<char> workArea(zuGetInflateBufferSize());
    Source source{compressed, 100};
    EXPECT_EQ(zuinflate(readPiece, append, workArea.data(), &source, false), 0);
    // The six letters are written out at the mark, the three zeros and the "g" at the end.
    EXPECT_EQ(source.writes, (std::vector<std::size_t>{6, 4}));

    // Distance code 9 with three zero bits means 25. Unlike the distance 4 above, this one must
    // fail.
    Fields const shortest = {{1, -7}}, distance25 = {{9, -5}, {0, 3}};
    std::string const tooFar = bits(symbols + Fields{longestLength, {0, 16}, {0, 5}, {3, -5}} + shortest + distance25);
    EXPECT_EQ(atOnce(tooFar + manyBytes, false).failure, 7);
}

TEST(Inflate, RefusesContradictions)
{
    // The numbers depend on the stage: 5 for a block's sizes or code tables, 6 for its type, 7 for
    // its symbols. Two codes of length 1 already use up the code space, so two more of length 2
    // are too many. One of length 1 and one of length 2 leave a quarter of it without meaning. The
    // repetitions at the end go back 2 and 16,385 bytes when a single letter has been decoded.
    struct {
        char const* what;
        std::string compressed;
        int failure;
    } const cases[] = {
        {"stored size and its complement differ", bits({{1, 8}, {0, 16}, {0xFFFE, 16}}), 5},
        {"third block type", bits({{0b111, 3}}), 6},
        {"repeated size without one before",
         bits({{0b101, 3}, {0, 5}, {0, 5}, {0, 4}, {1, 3}, {0, 3}, {1, 3}, {0, 3}, {0, -1}}), 5},
        {"more sizes than codes", dynamicBlock(zeros(138) + zeros(138), {}), 5},
        {"too many short codes",
         dynamicBlock(zeros(97) + sizeOne + sizeOne + zeros(138) + zeros(19) + sizeTwo + sizeTwo + sizeOne, {}), 5},
        {"bits that no code uses",
         dynamicBlock(zeros(97) + sizeOne + zeros(138) + zeros(20) + sizeTwo + sizeZero + sizeOne, {}), 5},
        {"a distance that has no code", dynamicBlock(literalSizes + sizeOne, {{0, -1}, {3, -2}, {1, -1}, {2, -2}}), 7},
        {"a distance where there are none", dynamicBlock(literalSizes + sizeZero, {{0, -1}, {3, -2}, {0, -1}, {2, -2}}),
         7},
        {"a repetition from before the data", fixedBlock({letterA, longestLength, {1, -5}, end}), 7},
        {"the same from far before", fixedBlock({letterA, longestLength, {28, -5}, {0, 13}, end}), 7},
    };
    for (auto const& [what, compressed, failure] : cases) {
        EXPECT_EQ(atOnce(compressed, true).failure, failure) << what;
        // The faults must be found on both of the decoder's ways, and with the same number.
        EXPECT_EQ(atOnce(compressed + manyBytes, true).failure, failure) << what << ", not at the end of the input";
        EXPECT_EQ(byReads(compressed, true, 1, 10).failure, failure) << what;
        EXPECT_EQ(inSteps(compressed, true, 1, 10).failure, failure) << what;
    }
}

TEST(Inflate, NoticesThatTheEndIsMissing)
{
    std::string const data = mixture(1'000);
    // Level 0 cuts inside stored data and their sizes, level 6 inside codes and tables.
    for (int const level : {0, 6}) {
        std::string const compressed = compressedByZlib(data, level, Z_DEFAULT_STRATEGY, 1);
        for (std::size_t size = 1; size < compressed.size(); ++size) {
            std::string_view const cut = std::string_view(compressed).substr(0, size);
            // ASSERT rather than EXPECT, since a fault here would probably repeat for hundreds of
            // sizes.
            ASSERT_EQ(atOnce(cut, true).failure, 7) << size;
            ASSERT_EQ(byReads(cut, true, 100, 100).failure, 7) << size;
            ASSERT_EQ(inSteps(cut, true, 100, 100).failure, 7) << size;
        }
    }
    // Nothing at all stands for empty data.
    EXPECT_TRUE(atOnce("", true) == Result{});
    EXPECT_TRUE(byReads("", true, 1, 10) == Result{});
    EXPECT_TRUE(inSteps("", true, 1, 10) == Result{});
}

TEST(Inflate, AgreesWithZlibAboutDamage)
{
    // Codes that zlib refuses, but that deflate64 or an odd encoder could mean.
    std::set<std::string> const tolerated = {"too many length or distance symbols", "invalid literal/lengths set",
                                             "invalid distances set", "invalid literal/length code",
                                             "invalid distance code"};
    std::string const data = mixture(3'000);
    // A fixed seed keeps the damage the same from run to run.
    std::mt19937 random(1);
    int good = 0, refused = 0;
    // Much larger than the 3,000 bytes of the original, because a flipped bit can turn into longer
    // repetitions.
    std::vector<Bytef> output(3'000'000);
    for (int const strategy : {Z_DEFAULT_STRATEGY, Z_FIXED, Z_HUFFMAN_ONLY}) {
        std::string const compressed = compressedByZlib(data, 6, strategy, 1);
        for (int i = 0; i < 500; ++i) {
            std::string damaged = compressed;
            // Flips a single bit of a single byte.
            damaged[random() % damaged.size()] ^= 1 << random() % 8;
            z_stream stream = {};
            inflateInit2(&stream, -MAX_WBITS);
            stream.next_in = reinterpret_cast<Bytef*>(damaged.data());
            stream.avail_in = damaged.size();
            stream.next_out = output.data();
            stream.avail_out = output.size();
            // Damage that still leads to a proper end counts as good, even if the data differ or
            // input is left over. The decoder then has to produce the same wrong data as zlib.
            bool const isGood = inflate(&stream, Z_FINISH) == Z_STREAM_END;
            // zlib may stop without a message, for example when the input runs out. The empty
            // complaint is not among the tolerated ones, so the decoder has to fail as well.
            std::string const complaint = stream.msg ? stream.msg : "";
            inflateEnd(&stream);

            Result const result = atOnce(damaged, true);
            if (isGood) {
                ++good;
                EXPECT_TRUE(result.data == std::string(output.begin(), output.begin() + stream.total_out)) << i;
                EXPECT_EQ(result.failure, 0) << i;
            } else if (!tolerated.contains(complaint)) {
                ++refused;
                EXPECT_NE(result.failure, 0) << i << ", " << complaint;
            }
        }
    }
    // Of the 1,500 attempts enough must fall on either side, or the comparison would prove little.
    EXPECT_GT(good, 100);
    EXPECT_GT(refused, 100);
}

TEST(Inflate, RefusesUnusableRecords)
{
    zu_stream stream = recordWithAllocator();
    EXPECT_EQ(zuInflateStreamInit(nullptr, 1), -1);
    // Unlike its deflate counterpart, ending a record without a state is refused.
    EXPECT_EQ(zuInflateStreamEnd(&stream), -1);
    EXPECT_EQ(zuInflateStream(&stream, 2), -1);
    std::uint8_t const input = 0;
    // With next_in set, the answer changes from -1 to -2.
    stream.next_in = &input;
    EXPECT_EQ(zuInflateStream(&stream, 2), -2);
    stream.zalloc = [](void*, std::uint32_t, std::uint32_t) -> void* { return nullptr; };
    // A failed allocation gives -10, while a record without zfree gives -3; deflate answers -3 to
    // both.
    EXPECT_EQ(zuInflateStreamInit(&stream, 1), -10);
    stream.zfree = nullptr;
    EXPECT_EQ(zuInflateStreamInit(&stream, 1), -3);
}

} // namespace
