/*
 * Checks Base64 in both directions, form encoding and the splitting of comma-separated scopes
 * against fixed texts.
 */
#include "text_coding.h"

#include <gmock/gmock.h>

namespace DaxelMeta {
namespace {

TEST(TextCoding, Base64EndsWhereItsAlphabetEnds)
{
    EXPECT_EQ(base64_encode("foobar"), "Zm9vYmFy");
    EXPECT_EQ(base64_encode("fooba"), "Zm9vYmE=");
    EXPECT_EQ(base64_encode("\xFF\xEF"), "/+8=");
    // Decoding stops at the first character outside the alphabet and drops bits that fill no byte:
    // "Zm9vY" has 30 bits, so three bytes and six bits left over.
    for (auto const& [text, bytes] : std::initializer_list<std::pair<char const*, char const*>>{
             {"Zm9vYmE=", "fooba"},
             {"Zm9vYg", "foob"},
             {"Zm9vY", "foo"},
             {"Zm9vYmFy\nZm9v", "foobar"},
             {"Zm9v\xC3\xA9Zm9v", "foo"},
             {"-Zm9v", ""},
         })
        EXPECT_EQ(base64_decode(text), bytes) << text;
}

TEST(TextCoding, UrlsGetFormEncoding)
{
    EXPECT_EQ(urlencode("a b/\xC3\xA9~+"), "a+b%2F%C3%A9~%2B");
}

TEST(TextCoding, ScopesAreTrimmedAndLowerCase)
{
    std::vector<std::string> scopes = {"old"};
    splitScopes(" Mac , ,WIN ", scopes);
    EXPECT_THAT(scopes, testing::ElementsAre("mac", "", "win"));
    // Old contents are replaced, even by an empty text.
    splitScopes("", scopes);
    EXPECT_THAT(scopes, testing::ElementsAre(""));
}

} // namespace
} // namespace DaxelMeta
