/*
 * Tests the decoders for ZIP's old imploded and shrunk methods with data from small encoders.
 * Round trips are also packed into a ZIP file and given to unzip and 7z, so that an encoder and a
 * decoder that share a mistake don't pass unnoticed. Other tests write single codes by hand to
 * reach block edges, the distance limit and contradictory input, and look at the sizes of the
 * writes as well as the data.
 */
#include "codecs/classic_imploder.h"
#include "codecs/codec_callbacks.h"
#include "codecs/sample_data.h"
#include "codecs/shrink_encoder.h"
#include "codecs/zip_file.h"
#include "helpers/command.h"
#include "helpers/temporary_folder.h"

#include <gtest/gtest.h>

namespace {

// Archivers that know the method are to find the same in it as the toolkit.
void expectArchiversAgree(ZipFile const& zip)
{
    TemporaryFolder const folder;
    writeFile(folder / "test.zip", zip.whole());
    for (std::string const command : {"unzip -tqq ", "7z t "}) {
        auto const [status, output] = runCommand(command + (folder / "test.zip").native());
        EXPECT_EQ(status, 0) << output;
    }
}

std::string mixture()
{
    return words(30'000) + std::string(1'000, '\xFF') + randomBytes(12'000) + records(9'000) + words(5'000);
}

// The decoder takes the item's flags as an additional last argument, so the lambda adds them to
// those that decoded() passes.
Decoded exploded(std::string_view compressed, int flags, std::size_t piece = std::string::npos)
{
    return decoded(compressed, piece, zuGetExplBufferSize(),
                   [flags](auto... arguments) { return zuexpl(arguments..., flags); });
}

TEST(ClassicExplode, GivesWhatWasImploded)
{
    // In ZIP's flags, 2 stands for the 8 KiB dictionary and 4 for literals with a code of their
    // own, so these are the four possible kinds.
    for (int const flags : {0, 2, 4, 6}) {
        ZipFile zip(6, flags);
        for (std::string const& data : {std::string("a"), mixture()}) {
            ClassicImploder imploder(flags);
            imploder.put(data);
            std::string const compressed = imploder.imploded();
            zip.add(std::to_string(data.size()), data, compressed);
            // The other flags of an item have nothing to say here.
            EXPECT_TRUE(exploded(compressed, flags | 0x0808).data == data) << flags;
            EXPECT_TRUE(exploded(compressed, flags, 1).data == data) << flags << ", byte by byte";
        }
        expectArchiversAgree(zip);
    }
}

TEST(ClassicExplode, KeepsToItsBlocksAndLimits)
{
    struct {
        char const* what;
        int flags;
        unsigned length, distance;
        std::size_t block;
    } const cases[] = {
        {"small dictionary, plain literals", 0, 320, 4'096, 12'288},
        {"large dictionary, literals with a code", 6, 321, 8'192, 8'192},
    };
    for (auto const& [what, flags, length, distance, block] : cases) {
        ClassicImploder nothing(flags);
        EXPECT_EQ(exploded(nothing.imploded(), flags).writes, std::vector<std::size_t>{0}) << what;

        ClassicImploder imploder(flags);
        std::string expected;
        // The first repetition starts after one byte and reaches far before the data. The second
        // starts one byte before the end of a block, so it has to be split: one byte completes the
        // block and length - 1 follow in the next write.
        for (std::size_t const size : {std::size_t{1}, block - 1}) {
            // The loop adds to expected as often as it puts a literal, which keeps both at the
            // same position.
            for (; expected.size() < size; expected += 'a')
                imploder.putLiteral('a');
            imploder.putRepetition(length, distance);
            // What lies before the data reads as zeros.
            for (unsigned i = 0; i < length; ++i)
                expected += expected.size() < distance ? '\0' : expected[expected.size() - distance];
        }
        Decoded const result = exploded(imploder.imploded(), flags);
        EXPECT_TRUE(result.data == expected) << what;
        EXPECT_EQ(result.writes, (std::vector<std::size_t>{block, length - 1})) << what;
    }
}

TEST(ClassicExplode, RefusesUnreadableCodes)
{
    std::string const code = ClassicImploder(0).imploded();
    // The first byte is the number of runs less one, and each run has its symbols less one in the
    // upper half and their code length less one in the lower. Here 65 runs of one symbol face 64
    // symbols. In the cases below, 16 + 16 + 16 + 15 + 2 is also 65, while three runs of 16 give
    // only 48.
    std::string const tooMany = '\x40' + std::string(65, '\x05');
    struct {
        char const* what;
        std::string compressed;
    } const cases[] = {
        {"nothing", ""},
        {"end within a code", code.substr(0, code.size() - 1)},
        {"more runs than symbols", tooMany + code},
        {"more sizes than symbols", std::string("\4\xF5\xF5\xF5\xE5\x15", 6) + code},
        {"too few sizes", std::string("\2\xF5\xF5\xF5", 4) + code},
    };
    for (auto const& [what, compressed] : cases) {
        Decoded const result = exploded(compressed, 0);
        EXPECT_EQ(result.result, 5) << what;
        // The codes are read before any data, so nothing may have been written when they are
        // refused.
        EXPECT_TRUE(result.writes.empty()) << what;
    }
}

Decoded unshrunk(std::string_view compressed, std::size_t piece = std::string::npos)
{
    return decoded(compressed, piece, zuGetShrunkBufferSize(), zuunshrink);
}

TEST(Unshrink, GivesWhatWasShrunk)
{
    ZipFile zip(1);
    int clearings = 0;
    for (std::string const& data : {std::string("a"), std::string(100'000, 'a'), mixture() + mixture()}) {
        ShrinkEncoder encoder;
        std::string const compressed = encoder.shrink(data);
        clearings += encoder.clearings();
        zip.add(std::to_string(data.size()), data, compressed);
        EXPECT_TRUE(unshrunk(compressed).data == data) << data.size();
        EXPECT_TRUE(unshrunk(compressed, 1).data == data) << data.size() << ", byte by byte";
    }
    // Clearing the table is the hard part of this method; without this check, samples that don't
    // fill it could pass and prove little.
    EXPECT_GT(clearings, 3);
    expectArchiversAgree(zip);
}

TEST(Unshrink, TellsContradictionsFromTheEnd)
{
    Fields const letter = {{'a', 9}};
    auto const codes = [&](Fields const& more) {
        Fields all = letter;
        all.insert(all.end(), more.begin(), more.end());
        return bits(all);
    };
    // 256 announces an order, of which 1 makes the codes a bit longer, so the field behind it is
    // wider at once. Starting from 9 bits, the fifth such order would lead from 13 to 14, which
    // the table can't hold. Code 257 right after 'a' means "aa", the string that this very code
    // completes. Data from before a contradiction are still delivered.
    struct {
        char const* what;
        std::string compressed, data;
        int result;
    } const cases[] = {
        {"nothing", "", "", 0},
        {"the string that is just being added", codes({{257, 9}}), "aaa", 0},
        {"longer codes", codes({{256, 9}, {1, 9}, {'b', 10}}), "ab", 0},
        {"an unknown order", codes({{256, 9}, {3, 9}, {'b', 9}}), "a", -1},
        {"an order that is missing", codes({{256, 9}}), "a", -1},
        {"codes longer than the table is large",
         codes({{256, 9}, {1, 9}, {256, 10}, {1, 10}, {256, 11}, {1, 11}, {256, 12}, {1, 12}, {256, 13}, {1, 13}}), "a",
         -1},
    };
    for (auto const& [what, compressed, data, result] : cases) {
        EXPECT_EQ(unshrunk(compressed).result, result) << what;
        EXPECT_EQ(unshrunk(compressed).data, data) << what;
    }
    // From 257 to 8'191 there are 7'935 free codes, and 8'000 letters would add 7'999 strings
    // without an order to clear any.
    Fields const fullTable(8'000, {'a', 9});
    EXPECT_EQ(unshrunk(bits(fullTable)).result, -1);
    // One-byte strings show the size of the blocks, 239, and 478 letters fill two of them exactly
    // before the empty write at the end.
    EXPECT_EQ(unshrunk(bits(Fields(478, {'a', 9}))).writes, (std::vector<std::size_t>{239, 239, 0}));
}

} // namespace
