/*
 * Runs checkPrefix over a table of tagged texts, always expecting the tag "V2". It either returns
 * what follows the tag and its separator or throws, and the category of the exception tells
 * whether this program or the sender of the text is outdated.
 */
#include "crypto/tagged_text.h"

#include "daxel_exception.h"

#include <gtest/gtest.h>

namespace DaxelMeta {
namespace {

constexpr struct {
    char const* what;
    char const* text;
    // Either the returned rest or the category of the exception; both end up in the same string
    // below.
    char const* rest;
} prefixCases[] = {
    {"the rest may hold separators", "V2-a-b-", "a-b-"},
    {"nothing behind the separator", "V2-", ""},
    {"later version", "V3-abc", "Upgrade Error"},
    {"longer tag that begins alike", "V2x-abc", "Upgrade Error"},
    {"earlier version", "V1-abc", "Internal Error"},
    {"compared by bytes, not as a number", "V10-abc", "Internal Error"},
    {"later version without separator", "V3", "Internal Error"},
    {"the bare tag", "V2", "Internal Error"},
    {"nothing", "", "Internal Error"},
};

TEST(TaggedText, IsStrippedOrTellsWhoIsOutdated)
{
    for (auto const& [what, text, expected] : prefixCases) {
        std::string rest;
        try {
            rest = checkPrefix(text, "V2");
        } catch (DaxelException const& error) {
            rest = error.category;
        }
        EXPECT_EQ(rest, expected) << what;
    }
}

} // namespace
} // namespace DaxelMeta
