/*
 * Compares the wide string class with std::wstring over a long run of random changes, then pins
 * down its edge cases: places behind the end, null texts, searches in a part and letter case in a
 * Turkish locale. The rest covers a byte buffer, bounded copies into char arrays and numbers
 * written in a radix. Pointers into the object's own memory are passed back to it on purpose, as a
 * change may move or overwrite what they point to.
 */
#include <Brimcore/foundation/exception.h>
#include <Brimcore/foundation/text_functions.h>
#include <Brimcore/foundation/wide_string.h>

#include "helpers/command.h"
#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cwctype>
#include <random>

namespace {

// The same random changes to a std::wstring, half of them with a part of the string itself.
TEST(WideString, ChangesAsItShould)
{
    // The fixed seed makes each run take the same steps, so the step number printed on a failure
    // leads back to the same state.
    std::mt19937 random(1);
    auto const upTo = [&](std::size_t max) { return std::uniform_int_distribution<std::size_t>(0, max)(random); };
    ZuString string;
    std::wstring expected;
    for (int step = 0; step < 50'000; ++step) {
        std::wstring other;
        for (std::size_t i = upTo(4); i > 0; --i)
            other += L"ab \x1F600"[upTo(3)];
        // An empty string has no memory and str() is null, so there is no part of its own to pass.
        bool const own = string.str() && upTo(1);
        std::size_t const start = upTo(expected.size());
        // With own set, the text lies inside the string that is about to change. The model gets a
        // separate copy in other, so a source overwritten or freed too early shows up as a
        // difference.
        wchar_t const* const text = own ? string.str() + start : other.c_str();
        if (own)
            other = expected.substr(start);
        // Three times in four the count means up to the end of the text; otherwise it is 0 to 6
        // and may be longer than the text, which substr cuts in the same way.
        std::size_t const count = upTo(3) ? ~0U : upTo(6);
        switch (upTo(8)) {
        case 0:
            string.append(text, count);
            expected += other.substr(0, count);
            break;
        case 1: {
            std::size_t const position = upTo(expected.size());
            string.insert(position, text, count);
            expected.insert(position, other.substr(0, count));
            break;
        }
        case 2:
            string = text;
            expected = other;
            break;
        case 3:
            string.truncate(count);
            expected = expected.substr(0, count);
            break;
        case 4: {
            string.trim();
            // With nothing but blanks, first becomes the size and the last search gives npos,
            // whose + 1 is 0. For two blanks the length is 0 - 2, which wraps to a huge number,
            // and substr(2, huge) is empty as wanted.
            std::size_t const first = std::min(expected.size(), expected.find_first_not_of(L' '));
            expected = expected.substr(first, expected.find_last_not_of(L' ') + 1 - first);
            break;
        }
        case 5: {
            std::wstring const replacement(upTo(3), L'x');
            string.findAndReplace(other.c_str(), replacement.c_str());
            // The search goes on behind the replacement, so replaced text isn't searched again,
            // and an empty text to find changes nothing.
            for (std::size_t at = 0; !other.empty() && (at = expected.find(other, at)) != expected.npos;)
                expected.replace(at, other.size(), replacement), at += replacement.size();
            break;
        }
        case 6: {
            // An empty string throws in mid even at place 0, unlike substr, so the step is left
            // out.
            if (expected.empty())
                break;
            // The dash shows that mid appends to its target and doesn't replace it.
            ZuString part = L"-";
            string.mid(part, start, count);
            ASSERT_EQ(part.view(), L"-" + expected.substr(start, count));
            break;
        }
        case 7: {
            // The new size may be smaller than the text. Neither the string nor a copy taken
            // before may lose characters by it.
            ZuString const copy = string;
            string.reallocate(upTo(20));
            ASSERT_EQ(copy.view(), string.view());
            break;
        }
        case 8:
            // Starting again above 30 characters keeps the texts short and brings the empty string
            // back now and then.
            if (expected.size() > 30) {
                string = ZuString();
                expected.clear();
            }
        }
        ASSERT_EQ(string.view(), expected) << step;
        // A string without memory starts and ends with nothing, not even with an empty text, where
        // std::wstring would say true.
        ASSERT_EQ(string.startsWith(other.c_str(), count),
                  string.str() && expected.starts_with(other.substr(0, count)));
        ASSERT_EQ(string.endsWith(other.c_str()), string.str() && expected.ends_with(other));
    }
}

TEST(WideString, RefusesPlacesBehindItsEnd)
{
    ZuString text = L"hello", out = L"x";
    EXPECT_EQ(statusOf([&] { text.mid(out, 6); }), ZuStatus::invalidArgument);
    EXPECT_EQ(statusOf([&] { ZuString().mid(out, 0); }), ZuStatus::emptyObject);
    EXPECT_EQ(statusOf([&] { text.insert(6, L"x"); }), ZuStatus::invalidArgument);
    // A refused call must leave both the target and the source as they were.
    EXPECT_EQ(out, L"x");
    EXPECT_EQ(text, L"hello");
    text = static_cast<wchar_t const*>(nullptr);
    EXPECT_TRUE(text.empty());
    EXPECT_EQ(ZuString(L"").str(), nullptr);
}

TEST(WideString, FindsFromBothEnds)
{
    EXPECT_EQ(ZuString::lastIndexOf(L"a/b/c", L'/'), 3);
    // The last two numbers are the first place and the end of the part searched: 0 to 3 covers
    // "a/b", so the slash at 1 is the last one.
    EXPECT_EQ(ZuString::lastIndexOf(L"a/b/c", L'/', 0, 3), 1);
    EXPECT_EQ(ZuString::lastIndexOf(L"a/b/c", L'/', 2, 1), -1);
    EXPECT_EQ(ZuString::indexOf(L"a/b/c", L'/', 2), 3);
    EXPECT_EQ(ZuString::indexOf(L"a/b/c", L'/', 9), -1);
    // An empty text is found at the place where the search starts, even right at the end.
    EXPECT_EQ(ZuString::indexOf(L"a/b/c", L"", 5), 5);
    EXPECT_EQ(ZuString::indexOf(nullptr, L"a"), -1);
    EXPECT_EQ(ZuString::tokenIndex(L"a.b/c", L"/."), 1);
    EXPECT_EQ(ZuString::lastTokenIndex(L"a.b/c", L"/."), 3);
    // The part from 2 to 2 is empty. Were the last number a count, the slash at 3 would be found.
    EXPECT_EQ(ZuString::lastTokenIndex(L"a.b/c", L"/.", 2, 2), -1);
}

TEST(WideString, ComparesMissingTextsToo)
{
    EXPECT_EQ(ZuString::compare(nullptr, nullptr), 0);
    // A missing text comes before an empty one; the two aren't equal.
    EXPECT_EQ(ZuString::compare(nullptr, L""), -1);
    EXPECT_EQ(ZuString::compare(L"", nullptr), 1);
    EXPECT_EQ(ZuString::compare(L"abc", L"abd", 2), 0);
    EXPECT_EQ(ZuString::compare(L"abc", L"abd"), -1);
    EXPECT_EQ(ZuString::compareIgnoreCase(L"ABC", L"abd"), -1);
    EXPECT_EQ(ZuString::compareIgnoreCase(L"ABC", L"abd", 2), 0);
}

// A process of its own changes the locale, and answers whether all was right.
[[noreturn]] void changeCaseInTurkish(std::string const& localeFolder)
{
    ::setenv("LOCPATH", localeFolder.c_str(), 1);
    bool const isTurkish = std::setlocale(LC_CTYPE, "tr_TR.utf8") && std::towlower(L'I') != L'i';
    ZuString name(L"FILE \u00D6.zip");
    bool const isRight = ZuString::compareIgnoreCase(name, L"file \u00F6.ZIP") == 0 &&
                         name.toLower() == L"file \u00F6.zip" && name.toUpper() == L"FILE \u00D6.ZIP";
    std::_Exit(isTurkish && isRight ? 0 : 1);
}

TEST(WideString, KnowsATypeInCapitalsInTurkish)
{
    TemporaryFolder const locales;
    if (runCommand("localedef --no-archive -i tr_TR -f UTF-8 " + (locales / "tr_TR.utf8").native()).status != 0)
        GTEST_SKIP() << "No sources of locales";
    // The death test runs the call in a child process, so the changed locale and LOCPATH don't
    // reach the other tests.
    EXPECT_EXIT(changeCaseInTurkish(locales.path()), testing::ExitedWithCode(0), "");
}

TEST(Buffer, CopiesFromItself)
{
    ZuBuffer buffer;
    // The size includes the closing 0, hence 3. The next append overwrites that 0 and adds one of
    // its own: 2 + 2 + 1 = 5.
    EXPECT_EQ(buffer.append("ab", -1), 3);
    EXPECT_EQ(buffer.append(reinterpret_cast<char*>(buffer.bytes()), -1), 5);
    EXPECT_STREQ(reinterpret_cast<char*>(buffer.bytes()), "abab");
    // Source and target overlap here: the two bytes from place 1 of "abab" move to the front.
    buffer.assign(buffer.bytes() + 1, 2);
    buffer = *&buffer;
    EXPECT_EQ(std::string(buffer.bytes(), buffer.bytes() + buffer.size()), "ba");
    EXPECT_EQ(statusOf([&] { buffer.assign("x", 0); }), ZuStatus::invalidArgument);
    // A null source empties the buffer whatever the size says, while a size of 0 with a real
    // source is refused.
    buffer.assign(nullptr, 10);
    EXPECT_EQ(buffer.size(), 0);
    EXPECT_EQ(statusOf([&] { buffer.allocate(0); }), ZuStatus::invalidArgument);
}

TEST(SafeStrings, NeverWriteBehindTheirEnd)
{
    // A count of -1 cuts the text to what fits, three characters and the 0. A plain count has to
    // fit whole: 4 characters need 5 bytes, so a size of 4 gives ERANGE and an empty target.
    struct {
        unsigned int size, count;
        int result;
        std::string target;
    } const copies[] = {
        {4, -1U, 0, "012"}, {4, 4, ERANGE, ""}, {4, 3, 0, "012"}, {0, 4, EINVAL, "......."}, {4, 0, 0, ""},
    };
    for (auto const& c : copies) {
        char target[] = ".......";
        EXPECT_EQ(zustrncpy_s(target, c.size, "0123456789", c.count), c.result);
        EXPECT_EQ(target, c.target);
        EXPECT_EQ(target[5], '.');
    }
    // Five characters are there already, so two more and the 0 fill the 8 bytes exactly. A third
    // one fails and empties the target; -1 cuts to two.
    struct {
        unsigned int count;
        int result;
        std::string target;
    } const appended[] = {{2, 0, "01234ab"}, {3, ERANGE, ""}, {-1U, 0, "01234ab"}};
    for (auto const& c : appended) {
        char target[9] = "01234\0.";
        // This byte lies just behind the 8 the function is told of and must stay as it is.
        target[8] = '.';
        EXPECT_EQ(zustrncat_s(target, 8, "abcdef", c.count), c.result);
        EXPECT_EQ(target, c.target);
        EXPECT_EQ(target[8], '.');
    }
    char untouched = 'x';
    EXPECT_EQ(zustrncpy_s(&untouched, 0, nullptr, 1), EINVAL);
    EXPECT_EQ(untouched, 'x');
}

TEST(NumberText, KnowsEveryRadix)
{
    char text[66];
    EXPECT_STREQ(zu_ui32toa(255, text, 16), "ff");
    EXPECT_STREQ(zu_i32toa(-42, text, 10), "-42");
    // The value is widened to 64 bits with its sign before it is written, so a 32-bit -1 gives
    // sixteen digits, not eight. A minus sign appears in radix 10.
    EXPECT_STREQ(zu_i32toa(-1, text, 16), "ffffffffffffffff");
    EXPECT_STREQ(zu_i64toa(INT64_MIN, text, 10), "-9223372036854775808");
    EXPECT_STREQ(zu_ui64toa(0, text, 2), "0");
    // This is the longest result here: 64 digits and the 0 take 65 of the 66 characters.
    EXPECT_EQ(std::string(zu_ui64toa(UINT64_MAX, text, 2)), std::string(64, '1'));
    EXPECT_STREQ(zu_ui64toa(35, text, 36), "z");
}

} // namespace
