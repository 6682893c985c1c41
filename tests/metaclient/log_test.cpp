/*
 * Checks that maskSecrets() hides secrets in text of many shapes and that logNetworkProblem() goes
 * quiet after repeated trouble. The second depends on netErrorCounter, which the calls share, so
 * the count starts anew once it is set to 0.
 */
#include "log.h"

#include "settings.h"

#include <gtest/gtest.h>

namespace DaxelMeta {
namespace {

TEST(Log, MasksSecretsAlsoInTextThatDoesNotParse)
{
    for (char const* const text : {
             R"({"access_token":"SECRET","id":1})",
             R"({"access_token" : "SEC\"RET)",
             R"({"access_token": SECRET})",
             R"([{"recovery_code":"SECRET"},{"recovery_code":"SECRET"}])",
             "HTTP GET https://localhost/mds/api/v1.0/tokenexpire/SECRET",
             "HTTP PUT https://localhost/sids/1/V2-SEC%2CRET/",
             R"({"id": "V2-SECRET", "record": {"prikey": "V2-SECRET", "shash": "V2-SECRET"}})",
             "sending auth header: Authorization: V2 SECRET",
         }) {
        std::string const masked = maskSecrets(text);
        EXPECT_EQ(masked.find("SEC"), masked.npos) << text;
        EXPECT_EQ(masked.find("RET"), masked.npos) << text;
        // A second pass has to leave masked text alone, so the mask itself must not look like a
        // value to be masked.
        EXPECT_EQ(maskSecrets(masked), masked) << text;
    }
    EXPECT_EQ(maskSecrets(R"({"access_token":"SECRET","id":1})"), R"({"access_token":***,"id":1})");
}

TEST(Log, FallsSilentWhileTheNetworkIsAway)
{
    dmLogLevel = 2;
    testing::internal::CaptureStdout();
    for (int i = 0; i < 7; ++i)
        logNetworkProblem("away");
    // Seven calls have left four lines and one notice. Without this reset the next warning would
    // be swallowed too.
    netErrorCounter = 0; // an answer came
    logNetworkProblem("away again");
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "away\naway\naway\naway\n"
              "Too many network problems - further warnings are suppressed until the network functions again.\n"
              "away again\n");
}

} // namespace
} // namespace DaxelMeta
