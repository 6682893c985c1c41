/*
 * Converts text between wide strings and bytes in the system's own encoding, DOS page 850 and
 * UTF-8, and compares the results with fixed values. Native names must survive the trip from bytes
 * to wide characters and back, even when they are no valid text. The code page functions are
 * stricter: broken input raises a status, and a character the target lacks becomes a question
 * mark.
 */
#include <Brimcore/foundation/exception.h>
#include <Brimcore/foundation/text_conversion.h>
#include <Brimcore/foundation/wide_string.h>

#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

TEST(NativeNames, AnyBytesComeBack)
{
    std::mt19937 random(1);
    for (int i = 0; i < 100'000; ++i) {
        // Mostly bytes that begin or continue a character
        std::string bytes(random() % 6, 0);
        for (char& byte : bytes)
            byte = static_cast<char>(random() % 4 ? 0x80 | random() : random());
        ASSERT_EQ(nativeFromWide(wideFromNative(bytes)), bytes);
    }
    // The lone byte 0xE9 is no character, so it is kept as 0xDC00 + 0xE9 = 0xDCE9, from which the
    // way back can restore it.
    EXPECT_EQ(wideFromNative("\u00E9\U0001F600\xE9"), L"\u00E9\U0001F600\xDCE9");
}

TEST(NativeNames, NothingElseTurnsIntoASlash)
{
    std::wstring wide;
    for (wchar_t character = 0xD800; character < 0xE000; ++character)
        wide += character;
    wide += static_cast<wchar_t>(0x110000);
    wide += static_cast<wchar_t>(-1);
    std::string const native = nativeFromWide(wide);
    // Of the 0x800 surrogates, the 128 that stand for the bytes 0x80 to 0xFF turn back into these.
    // The other 1920 and the two values beyond Unicode give 1922 question marks.
    EXPECT_EQ(std::ranges::count(native, '?'), 0x800 - 128 + 2);
    EXPECT_EQ(std::ranges::count_if(native, [](char byte) { return byte >= 0 && byte != '?'; }), 0);
}

TEST(CodePages, DosTextIsThatOfPage850)
{
    constexpr wchar_t upperHalf[] = L"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤"
                                    L"ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0";
    std::string bytes;
    for (int byte = 128; byte < 256; ++byte)
        bytes += static_cast<char>(byte);
    ZuBuffer narrow;
    unsigned int length = 0;
    EXPECT_EQ(zuUnicode2Code(narrow, upperHalf, -1, &length, zuCodePageDos), bytes);
    EXPECT_EQ(length, 128);
    EXPECT_EQ(ZuString(bytes.data(), bytes.size(), zuCodePageDos), upperHalf);
}

// A DOS name that is valid UTF-8 is read as such: C3 A9 gives one character, not two of page 850.
// The byte 82 alone isn't valid UTF-8 and falls back to the page.
constexpr struct {
    char const* what;
    std::string_view text;
    unsigned int codePage;
    std::wstring_view result;
    unsigned int status;
} readCases[] = {
    {"UTF-8 in place of DOS text", "\xC3\xA9", zuCodePageDos, L"\u00E9", 0},
    {"DOS text", "\x82", zuCodePageDos, L"\u00E9", 0},
    {"UTF-8", "\xC3\xA9", zuCodePageUtf8, L"\u00E9", 0},
    {"broken UTF-8", "\xC3", zuCodePageUtf8, L"", ZuStatus::textConversion},
    {"a name ends at its 0", {"a\0b", 3}, zuCodePageNative, L"a", 0},
    {"nothing", "", zuCodePageUtf8, L"", 0},
    {"no such page", "a", 2, L"", ZuStatus::invalidArgument},
};

TEST(CodePages, AreReadStrictlyOrNotAtAll)
{
    for (auto const& c : readCases) {
        ZuString text;
        EXPECT_EQ(statusOf([&] { text.append(c.text.data(), c.text.size(), c.codePage); }), c.status) << c.what;
        EXPECT_EQ(text.view(), c.result) << c.what;
    }
}

TEST(CodePages, WriteAQuestionMarkForWhatTheyLack)
{
    ZuBuffer narrow;
    EXPECT_STREQ(zuUnicode2Code(narrow, L"a\u4E2D", -1, nullptr, zuCodePageDos), "a?");
    EXPECT_STREQ(zuUnicode2Code(narrow, L"a\xDC80", -1, nullptr, zuCodePageUtf8), "a?");
    // An empty text gives a null pointer, not an empty string, so callers must check before they
    // read the result.
    EXPECT_EQ(zuUnicode2Code(narrow, L"", -1, nullptr, zuCodePageUtf8), nullptr);
}

} // namespace
