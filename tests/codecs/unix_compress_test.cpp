/*
 * Tests zextract, which expands the format of the Unix compress tool. Real output of compress has
 * to come back unchanged, and damaged files have to be judged exactly as uncompress judges them.
 * Hand-made codes then cover the header and the corner cases of the string table. All comparisons
 * use Extracted, which pairs the output with the verdict, so the data written before a failure
 * count as well.
 */
#include "codecs/bit_fields.h"
#include "codecs/codec_callbacks.h"
#include "codecs/sample_data.h"
#include "helpers/command.h"
#include "helpers/temporary_folder.h"

#include <gtest/gtest.h>

#include <random>

namespace {

struct Extracted {
    std::string data;
    bool isGood;

    bool operator==(Extracted const&) const = default;
};

Extracted extracted(std::string_view compressed, std::size_t piece = std::string::npos)
{
    Source source{compressed, piece};
    bool const isGood = zextract(readPiece, append, &source, 0) == 0;
    // Output has to come in full blocks of 4,096 bytes, with only the last one shorter and none
    // empty: 10,000 bytes arrive as 4,096, 4,096 and 1,808.
    for (std::size_t i = 0; i < source.writes.size(); ++i)
        EXPECT_TRUE(i + 1 < source.writes.size() ? source.writes[i] == 4'096
                                                 : source.writes[i] > 0 && source.writes[i] <= 4'096);
    return {source.output, isGood};
}

class Tools {
public:
    std::string compress(std::string const& data, std::string const& options) const
    {
        writeFile(folder_ / "data", data);
        // It answers 2 when the data have grown.
        runCommand("cd " + folder_.path().native() + " && compress -f -c " + options + " data > data.Z");
        return readFile(folder_ / "data.Z");
    }

    Extracted uncompress(std::string const& compressed) const
    {
        // Both methods reuse the same file names in one folder, so each call overwrites what the
        // last one left.
        writeFile(folder_ / "data.Z", compressed);
        int const status =
            runCommand("cd " + folder_.path().native() + " && uncompress -c data.Z > data 2> complaint").status;
        // Like extracted(), returns what was written before a failure. Complaints go to a file of
        // their own and don't mix with the data.
        return {readFile(folder_ / "data"), status == 0};
    }

private:
    TemporaryFolder folder_;
};

TEST(UnixCompress, GivesWhatWasCompressed)
{
    Tools const tools;
    // What doesn't compress well makes the encoder clear its table.
    std::string const mixed = words(200'000) + randomBytes(200'000) + records(200'000);
    for (std::string const& data : {std::string("a"), std::string(200'000, 'a'), mixed})
        for (std::string const options : {"", "-b 10", "-b 12"}) {
            std::string const compressed = tools.compress(data, options);
            EXPECT_TRUE((extracted(compressed) == Extracted{data, true})) << data.size() << ' ' << options;
            // Codes have 9 bits or more, so with single bytes each code is spread over several
            // reads.
            EXPECT_TRUE((extracted(compressed, 1) == Extracted{data, true})) << data.size() << ' ' << options;
        }
}

TEST(UnixCompress, JudgesDamageAsTheOtherToolDoes)
{
    Tools const tools;
    std::string const whole = tools.compress(words(20'000) + randomBytes(3'000), "");
    std::mt19937 random(1);
    int refused = 0;
    for (int i = 0; i < 60; ++i) {
        // Spares the three bytes of the header and keeps two bytes within the file: with 100
        // bytes, the place lies between 3 and 97.
        std::size_t const place = 3 + random() % (whole.size() - 5);
        std::string damaged = whole;
        // By turns the file is cut off, gets one bit flipped, or gets 16 set bits in a row.
        if (i % 3 == 0)
            damaged.resize(place);
        else if (i % 3 == 1)
            damaged[place] ^= 1 << random() % 8;
        else
            damaged.replace(place, 2, "\xFF\xFF");
        Extracted const expected = tools.uncompress(damaged);
        EXPECT_TRUE(extracted(damaged) == expected) << i;
        refused += !expected.isGood;
    }
    // The comparison means little if nearly all files are refused or nearly all accepted. Of the
    // 60, between 11 and 49 have to be refused.
    EXPECT_GT(refused, 10);
    EXPECT_LT(refused, 50);
}

// The third byte holds the largest code size in its low bits, and 0x80 says that code 256 clears
// the table. So 0x90 allows 16 bits with clearing and starts strings at 257; 0x10 allows 16 bits
// without it and starts them at 256.
TEST(UnixCompress, FollowsItsHeader)
{
    // The first code adds no string and each later one adds one, so after 256 codes the numbers
    // 257 to 511 are used up. With a limit of 9 bits the next code is refused, after 256 letters.
    Fields full(260, {'a', 9});
    struct {
        char const* what;
        // Codes come in groups of eight, and a clearing skips the rest of its group. After 'a' and
        // 256, six codes of 9 bits are left, filled as 27 + 27 zeros; after a lone 256 it is
        // seven, filled as 31 + 32.
        std::string compressed;
        // After 'a', code 257 is the string being added: the last string and its own first letter,
        // "aa", which makes "aaa" in all. Code 258 can't exist yet, so that case ends with "a".
        Extracted extracted;
    } const cases[] = {
        {"only a header", "\x1F\x9D\x90", {"", true}},
        {"two bytes", "\x1F\x9D", {"", false}},
        {"another signature", "\x1F\x9E\x90", {"", false}},
        {"codes of up to 17 bits", "\x1F\x9D\x91", {"", false}},
        {"codes of up to 8 bits", "\x1F\x9D\x88", {"", false}},
        {"a string at the start", "\x1F\x9D\x90" + bits({{256, 9}}), {"", false}},
        {"a string that comes too early", "\x1F\x9D\x90" + bits({{'a', 9}, {258, 9}}), {"a", false}},
        {"the string that is just being added", "\x1F\x9D\x90" + bits({{'a', 9}, {257, 9}}), {"aaa", true}},
        {"the same without a code that clears", "\x1F\x9D\x10" + bits({{'a', 9}, {256, 9}}), {"aaa", true}},
        {"cleared twice",
         "\x1F\x9D\x90" + bits({{'a', 9}, {256, 9}, {0, 27}, {0, 27}, {256, 9}, {0, 31}, {0, 32}, {'b', 9}, {257, 9}}),
         {"abbb", true}},
        {"codes that should stay at 9 bits", "\x1F\x9D\x89" + bits(full), {std::string(256, 'a'), false}},
    };
    for (auto const& [what, compressed, expected] : cases) {
        Extracted const result = extracted(compressed);
        EXPECT_EQ(result.isGood, expected.isGood) << what;
        EXPECT_EQ(result.data, expected.data) << what;
    }
}

} // namespace
