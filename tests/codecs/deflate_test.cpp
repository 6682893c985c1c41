/*
 * Checks the deflate and deflate64 encoders by handing their output to other decoders and by
 * comparing the bytes they produce. The encoder is driven in three ways: pull lets it fetch its
 * input through a callback, push hands it pieces, and step works on a zu_stream record with
 * limited input and output. The same samples go through these helpers at the levels 1 to 9.
 * Further tests look at the form chosen for a block, at refused records, at the Huffman code
 * lengths and at the detection of text.
 */
#include "codecs/codec_callbacks.h"
#include "codecs/deflate/huffman_codes.h"
#include "codecs/inflated.h"
#include "codecs/sample_data.h"
#include "codecs/zip_file.h"

#include <Brimcore/codecs/codec_library.h>

#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <vector>

namespace {

// The name appears in failure messages and becomes part of the item names in the deflate64
// archive.
struct Sample {
    char const* name;
    std::string data;
};

// Long enough for the window to slide where that matters.
std::vector<Sample> const& samples()
{
    // Random bytes hardly repeat by themselves, so the repeated samples offer matches at the
    // length of their block: 32,768 is the farthest distance that deflate can express. The last
    // sample is also taken by DependsOnTheDataOnly through back(), so a new one belongs before it.
    static std::vector<Sample> const samples = {
        {"empty", ""},
        {"one-byte", "x"},
        {"short", "abcabcabcabcabc"},
        {"words", words(250'000)},
        {"records", records(250'000)},
        {"random", randomBytes(120'000)},
        {"zeros", std::string(300'000, '\0')},
        {"at-deflate-farthest", repeated(randomBytes(32'768), 5)},
        {"at-deflate64-farthest", repeated(randomBytes(65'534), 4)},
        {"beyond-farthest", repeated(randomBytes(65'535), 3)},
        {"text-then-random", words(130'000) + randomBytes(90'000) + words(50'000)},
    };
    return samples;
}

// The default piece lets the callback hand over the whole input at once; a smaller one forces the
// encoder to ask again.
std::string pull(std::string const& input, int level, bool isDeflate, std::size_t piece = std::string::npos)
{
    std::vector<char> workArea(zuGetDeflateBufferSize());
    Source source{input, piece};
    EXPECT_EQ(zudeflate(readPiece, append, workArea.data(), &source, level, isDeflate), 0);
    return source.output;
}

// The order is reset, writes, flush; the end of the compressed data comes only with the flush. The
// piece must not be 0, or the loop would not advance. The last write is shorter: 3,000 bytes in
// pieces of 777 make three full writes and one of 669.
std::string push(std::string const& input, int level, bool isDeflate, std::size_t piece)
{
    // Archivers keep it for one file after the other.
    static std::vector<char> workArea(zuGetDeflateBufferSize());
    Source source{"", 0};
    zudeflate_reset(append, workArea.data(), &source, level, isDeflate);
    for (std::size_t at = 0; at < input.size(); at += piece)
        zudeflate_write(workArea.data(), input.data() + at, std::min(piece, input.size() - at));
    zudeflate_flush(workArea.data());
    return source.output;
}

// Both pieces must be greater than 0. Input is offered with flush 0 until it is used up, then
// flush 2 asks for the end. Empty input goes straight to the second part.
std::string step(std::string const& input, int level, bool isDeflate, std::size_t inputPiece, std::size_t outputPiece)
{
    zu_stream stream = recordWithAllocator();
    EXPECT_EQ(zuDeflateStreamInit(&stream, level, isDeflate), 0);
    std::string output;
    std::vector<std::uint8_t> room(outputPiece);
    auto const go = [&](int flush) {
        stream.next_out = room.data();
        stream.avail_out = room.size();
        int const result = zuDeflateStream(&stream, flush);
        // What is left in avail_out was not written, so the new output ends that far before the
        // end of the room.
        output.append(room.begin(), room.end() - stream.avail_out);
        return result;
    };
    stream.next_in = reinterpret_cast<std::uint8_t const*>(input.data());
    for (std::size_t given = 0; given < input.size();) {
        stream.avail_in = std::min(inputPiece, input.size() - given);
        given += stream.avail_in;
        // One call may fill the room before it has taken the input, so the same piece is offered
        // until nothing of it is left.
        while (stream.avail_in > 0)
            EXPECT_EQ(go(0), 0);
    }
    int result;
    // While finishing, 0 means that more output is waiting, which is acceptable only if the room
    // was full. The answer 1 ends the loop.
    while ((result = go(2)) == 0)
        EXPECT_EQ(stream.avail_out, 0u);
    EXPECT_EQ(result, 1);
    EXPECT_EQ(stream.total_in, input.size());
    EXPECT_EQ(stream.total_out, output.size());
    EXPECT_EQ(zuDeflateStreamEnd(&stream), 0);
    return output;
}

TEST(Deflate, IsReadByZlib)
{
    for (auto const& [name, data] : samples()) {
        for (int level = 1; level <= 9; ++level) {
            EXPECT_TRUE(inflated(pull(data, level, true)) == data) << name << ", level " << level;
            EXPECT_TRUE(inflated(step(data, level, true, 50'000, 20'000)) == data)
                << name << ", level " << level << ", in steps";
        }
    }
}

// Only archivers read deflate64, so the data go into an archive.
TEST(Deflate64, IsReadByArchivers)
{
    ZipFile zip(9);
    for (auto const& [name, data] : samples()) {
        for (int level = 1; level <= 9; ++level) {
            std::string const item = name + std::string("-") + std::to_string(level);
            zip.add(item, data, pull(data, level, false));
            zip.add(item + "-in-steps", data, step(data, level, false, 50'000, 20'000));
        }
    }
    // mkdtemp replaces the six X in place, so the string cannot be const.
    std::string folder = std::filesystem::temp_directory_path() / "deflate64.XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    std::ofstream(folder + "/test.zip", std::ios::binary) << zip.whole();
    // If 7z fails, its output is printed, and the exclamation mark turns the success of cat into a
    // failure. Otherwise the message would hide the fault and the command would return 0.
    EXPECT_EQ(
        std::system(("7z t " + folder + "/test.zip > " + folder + "/output || ! cat " + folder + "/output").c_str()),
        0);
    EXPECT_EQ(std::system(("unzip -tqq " + folder + "/test.zip").c_str()), 0);
    std::filesystem::remove_all(folder);
}

// However the input is cut, the compressed bytes must be the same, not just decodable. The short
// data are pushed through the work area that the long ones have just used, so anything that a
// reset leaves behind would show here.
TEST(Deflate, DependsOnTheDataOnly)
{
    std::string const data = samples().back().data;
    std::string const shortData = words(3'000);
    for (int const level : {1, 5}) {
        for (bool const isDeflate : {true, false}) {
            std::string const expected = pull(data, level, isDeflate);
            EXPECT_TRUE(pull(data, level, isDeflate, 1'000) == expected) << "short reads, level " << level;
            EXPECT_TRUE(push(data, level, isDeflate, 777) == expected) << "small writes, level " << level;
            EXPECT_TRUE(push(data, level, isDeflate, data.size()) == expected) << "one write, level " << level;
            EXPECT_TRUE(push(shortData, level, isDeflate, 777) == pull(shortData, level, isDeflate))
                << "short data behind long ones, level " << level;
        }
    }
    // Steps that end with a window's data go on without waiting for the next.
    EXPECT_TRUE(inflated(step(data, 5, true, 1, 1)) == data);
}

TEST(Deflate, ChoosesTheFormOfABlock)
{
    // These are the values of the two type bits in a block's header, which follow the bit for the
    // last block.
    enum { stored = 0, fixedCodes = 1, ownCodes = 2 };
    struct {
        char const* what;
        std::string data;
        int level, form;
    } const cases[] = {
        {"nothing", "", 9, fixedCodes},
        {"little", words(299), 9, fixedCodes},
        {"a bit more", words(300), 9, ownCodes},
        {"random data", randomBytes(5'000), 3, stored},
        {"random data in a hurry", randomBytes(5'000), 2, ownCodes},
        {"random letters",
         [] {
             std::string letters = randomBytes(5'000);
             for (char& letter : letters)
                 letter = 'a' + (letter & 15);
             return letters;
         }(),
         9, ownCodes},
    };
    for (auto const& [what, data, level, form] : cases) {
        int const firstByte = pull(data, level, true)[0];
        // The lowest bit marks the last block, so this also shows that the data fit into a single
        // one.
        EXPECT_EQ(firstByte & 1, 1) << what;
        EXPECT_EQ(firstByte >> 1 & 3, form) << what;
    }
    // The bits are 1 for the last block, 01 for the fixed codes and seven zeros for the end: ten
    // bits in two bytes. The length 2 is given because the string would otherwise stop at the
    // zero.
    EXPECT_EQ(pull("", 9, true), std::string("\3\0", 2));
    EXPECT_EQ(step("", 1, false, 1, 10), std::string("\3\0", 2));
}

TEST(Deflate, RefusesUnusableRecords)
{
    zu_stream stream = recordWithAllocator();
    EXPECT_EQ(zuDeflateStreamInit(nullptr, 5, 1), -1);
    // A record without a state may be ended; the inflate counterpart answers -1 here.
    EXPECT_EQ(zuDeflateStreamEnd(&stream), 0);
    std::uint8_t const input = 0;
    EXPECT_EQ(zuDeflateStream(&stream, 0), -1);
    // Setting next_in is all that turns the answer from -1 into -2.
    stream.next_in = &input;
    EXPECT_EQ(zuDeflateStream(&stream, 0), -2);
    // An allocator that yields nothing and a missing zfree both give -3.
    stream.zalloc = [](void*, std::uint32_t, std::uint32_t) -> void* { return nullptr; };
    EXPECT_EQ(zuDeflateStreamInit(&stream, 5, 1), -3);
    stream.zfree = nullptr;
    EXPECT_EQ(zuDeflateStreamInit(&stream, 5, 1), -3);
}

// The 24th number is 46,368 and still fits 16 bits; the 25th, 75,025, would not.
TEST(HuffmanCodes, StayWithinTheirLimit)
{
    // Fibonacci numbers make the deepest tree: 23 levels here.
    std::vector<std::uint16_t> frequencies = {1, 1};
    while (frequencies.size() < 24)
        frequencies.push_back(frequencies.back() + frequencies.end()[-2]);
    for (unsigned const longest : {7u, 15u}) {
        std::vector<HuffmanCode> codes(frequencies.size());
        buildHuffmanCodes(frequencies, longest, codes);
        unsigned taken = 0;
        for (std::size_t i = 0; i < codes.size(); ++i) {
            EXPECT_GE(codes[i].length, 1);
            EXPECT_LE(codes[i].length, longest);
            // The frequencies do not fall with the index, so the lengths must not rise.
            EXPECT_TRUE(i == 0 || codes[i].length <= codes[i - 1].length) << i;
            // A code of length n covers 2 to the power of (longest - n) sequences. With the limit
            // 7, a code of length 1 covers 64 of the 128 and one of length 7 a single one. The sum
            // must hit the total exactly: less leaves gaps, more makes codes collide.
            taken += 1u << (longest - codes[i].length);
        }
        EXPECT_EQ(taken, 1u << longest) << "the decoder wants every bit sequence to mean something";
    }
}

TEST(TextDetection, JudgesASample)
{
    // The word in the DOS character set is split because the letter e would otherwise count as a
    // digit of the hexadecimal escape. The other cases sit on both sides of a limit: 255 or 256
    // zeros before a short text, and 2,048 or 2,047 as the size of the text behind 10,240 zeros.
    struct {
        char const* what;
        std::string data;
        int isText;
    } const cases[] = {
        {"nothing", "", 1},
        {"letters of the DOS character set",
         repeated("gr\xE1\xE1"
                  "e\x8D ",
                  300),
         1},
        {"255 zeros", std::string(255, '\0') + words(1'000), 1},
        {"256 zeros", std::string(256, '\0') + words(1'000), 0},
        {"a header before text", std::string(10'240, '\0') + words(2'048), 1},
        {"the same, cut", std::string(10'240, '\0') + words(2'047), 0},
    };
    for (auto const& [what, data, isText] : cases)
        EXPECT_EQ(zuget_data_type(data.data(), data.size()), isText) << what;
}

} // namespace
