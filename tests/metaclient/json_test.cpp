#include "json.h"

#include "settings.h"

#include <gtest/gtest.h>

namespace DaxelMeta {
namespace {

TEST(Json, IsWrittenAsSignaturesCoverIt)
{
    Json::Value value;
    value["name"] = "Gr\xC3\xBC\xC3\x9F"
                    "e \xF0\x9F\x94\x91 / \"\n\x01";
    value["id"] = 1;
    // What python3's json.dumps makes of it with sort_keys, separators=(",", ":") and ensure_ascii=False.
    EXPECT_EQ(signableText(value), "{\"id\":1,\"name\":\"Gr\xC3\xBC\xC3\x9F"
                                   "e \xF0\x9F\x94\x91 / \\\"\\n\\u0001\"}");
}

TEST(Json, ThatIsHostileIsNoJson)
{
    dmLogLevel = 0;
    Json::Value value;
    EXPECT_FALSE(parse(std::string(100'000, '['), value));
    EXPECT_FALSE(parse("{\"id\":1", value));
    EXPECT_TRUE(value.isNull());
}

TEST(Json, MembersAreAbsentFromAllButObjects)
{
    for (Json::Value const& value :
         {Json::Value(7), Json::Value("text"), Json::Value(Json::arrayValue), Json::Value()}) {
        EXPECT_TRUE(member(value, "name").isNull());
        EXPECT_EQ(textMember(value, "name"), "");
    }
    Json::Value number;
    number["id"] = 7;
    EXPECT_THROW(textMember(number, "id"), Json::Exception);
}

// Anybody may send such a name. Scripts could neither read the record nor store the session.
TEST(Json, TextsAreUtf8)
{
    Json::Value value;
    ASSERT_TRUE(parse("{\"name\":\"B\\udc00\\u00e9\xff\\ud83d\\udd11n\"}", value));
    EXPECT_EQ(textMember(value, "name"), "B\xC3\xA9\xF0\x9F\x94\x91n");
}

} // namespace
} // namespace DaxelMeta
