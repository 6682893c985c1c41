/*
 * Checks matching of file names against wildcard patterns in the Unix and the DOS dialect. A table
 * pins down where the two differ, and a random comparison then holds the Unix matcher against the
 * fnmatch function of the system.
 */
#include <Brimcore/foundation/file_names.h>

#include <gtest/gtest.h>

#include <fnmatch.h>
#include <random>

namespace {

constexpr struct {
    wchar_t const *name, *pattern;
    bool unixResult, dosResult;
} cases[] = {
    {L"ABC", L"abc", false, false},
    {L"ab", L"???", false, true},
    {L"", L"?", false, true},
    {L"", L"*", true, true},
    {L"", L"", true, true},
    {L"a", L"", false, false},
    {L"abc", L"*.*", false, true},
    {L"abc", L"abc.", false, true},
    {L"abc", L"abc.*", false, true},
    {L"abc.d", L"abc.d.", false, false},
    {L"a.b", L"a?.b", false, true},
    {L".hidden", L"?hidden", true, false},
    {L"a*b", L"a\\*b", true, false},
    {L"ab", L"a\\b", true, false},
    {L"a", L"[a]", false, false},
    {L"abab", L"*ab", true, true},
    {L"ababa", L"*ab", false, false},
    {L"a.tar.tar.gz", L"*.tar.gz", true, true},
    {L"abc.txt.bak", L"*.txt", false, false},
    {L"mississippi", L"m*iss*ppi", true, true},
    {L"mississippi", L"m*is?ip*i", true, true},
};

TEST(FileMatch, KnowsBothDialects)
{
    for (auto const& c : cases) {
        EXPECT_EQ(zuFileMatch(c.name, c.pattern, 0), c.unixResult) << c.name << ' ' << c.pattern;
        EXPECT_EQ(zuFileMatch(c.name, c.pattern, 1), c.dosResult) << c.name << ' ' << c.pattern;
    }
}

TEST(FileMatch, MatchesWhatTheShellMatches)
{
    std::mt19937 random(1);
    // Builds a text of 0 to max letters drawn from the given set; a letter listed twice, as the
    // star is below, comes up twice as often.
    auto const text = [&](std::string_view letters, int max) {
        std::string text;
        for (int i = random() % (max + 1); i > 0; --i)
            text += letters[random() % letters.size()];
        return text;
    };
    int matches = 0;
    for (int i = 0; i < 200'000; ++i) {
        std::string const name = text("ab.", 8), pattern = text("ab.?**", 7);
        // The letters contain no brackets, which fnmatch would read as a set, and no flag gives a
        // leading dot special treatment, so both matchers follow the same rules here.
        bool const expected = fnmatch(pattern.c_str(), name.c_str(), FNM_NOESCAPE) == 0;
        matches += expected;
        ASSERT_EQ(zuFileMatchUnix(std::wstring(name.begin(), name.end()).c_str(),
                                  std::wstring(pattern.begin(), pattern.end()).c_str()),
                  expected)
            << name << ' ' << pattern;
    }
    // If hardly any pair matched, a matcher that refuses everything would almost pass, so enough
    // of the pairs must be real matches.
    EXPECT_GT(matches, 1000);
}

} // namespace
