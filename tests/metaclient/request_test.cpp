/*
 * Checks what a request makes of the service's answers: the text it returns, the exception it
 * throws, the lines it logs, and how access tokens are fetched and ended. Where the service has to
 * misbehave, a test queues the answers first, then sends through DCSR and compares the outcome,
 * often together with the requests that arrived.
 */
#include "request.h"

#include "account/account_creation.h"
#include "daxel_exception.h"
#include "json.h"
#include "session_fixture.h"

namespace DaxelMeta {
namespace {

using Request = ServiceTest;

// Turns the exception into a value so that its members can be compared. A request that succeeds
// gives "none", which is none of the expected messages, so the comparison fails instead of passing
// silently.
DaxelException failureOf(DCSR& request)
{
    try {
        request.get("asset/");
    } catch (DaxelException const& error) {
        return error;
    }
    return {"none", ""};
}

TEST_F(Request, FailuresKeepWhatIsKnownOfThem)
{
    for (auto const& [status, body, message] : std::initializer_list<std::tuple<int, std::string, std::string>>{
             {204, "", "Server Protocol Violation: HTTP Response is completely blank"},
             {200, " []", "Server Protocol Violation: HTTP Response is malformed"},
             {500, "[1]", "HTTP Error: "},
             {500, R"({"Message":7})", "HTTP Error: "},
             {401, R"({"Message":"No token"})", "HTTP Error: No token"},
             {403, R"({"reason":"Quota","Message":"Too much"})", "HTTP Error: Too much"},
             {409, R"({"reason":"Exists","Message":"Taken"})", "HTTP Error: Taken"},
         }) {
        DCSR request;
        // Otherwise the 401 could be taken as a call to log in and not come out as a failure.
        request.handleChallenges = false;
        answer("asset/", status, body);
        DaxelException const error = failureOf(request);
        EXPECT_EQ(error.message, message);
        EXPECT_EQ(error.httpCode, status);
        EXPECT_EQ(error.request, "GET " + service_.prefix + "asset/\n");
    }
}

TEST_F(Request, AnswersARevisionConflictWithTheRecordInTheWayOnce)
{
    std::string const conflict = R"({"reason":"Revision","Message":"Newer"})";
    answer("asset/5/", 409, conflict);
    answer("asset/5/", 200, R"({"id":5})");
    DCSR request;
    // put() meets the conflict, fetches the same path and returns the record found there.
    EXPECT_EQ(request.put("asset/5/", "{}"), R"({"id":5})");
    EXPECT_EQ(request.takeAnswer()["id"].asInt(), 5);
    EXPECT_THAT(service_.requests(), testing::ElementsAre("PUT asset/5/", "GET asset/5/"));

    for (int i = 0; i < 3; ++i)
        answer("asset/", 409, conflict);
    // The conflict on the first GET leads to one more GET; when that conflicts too, the request
    // gives up. The third answer is there to show that nobody asks for it.
    EXPECT_EQ(failureOf(request).message, "HTTP Error: Newer");
    EXPECT_THAT(service_.requests(), testing::SizeIs(2));
}

TEST_F(Request, CutsOddAnswersInTheLog)
{
    DCSR request;
    answer("asset/", 200, std::string(50, 'x'));
    answer("asset/", 200, std::string(60, 'y'));
    setLogLevel(1);
    testing::internal::CaptureStdout();
    failureOf(request);
    failureOf(request);
    // 50 characters are logged whole; of 60, the first 50 and a sign that something was cut.
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "BAD HTTP Response text: " + std::string(50, 'x') +
                                                          "\nBAD HTTP Response text: " + std::string(50, 'y') +
                                                          "(...)\n");
}

TEST_F(Request, LogsInWithWhatTheHostSaysOfItself)
{
    createAccount("owner@example.org", "Owner", "secret", "");
    setAppVersion("7.1");
    setPlatform("Debian");
    myDevice->urn = "device-1";
    for (int const id : {0, 1}) {
        service_.requests();
        EXPECT_EQ(DCSR().getAccessToken(id, "owner@example.org"), 1);
        // Index 1 is the login, the second request since the list was emptied above.
        Json::Value const logIn = service_.control("requests")[1];
        Json::Value sent;
        ASSERT_TRUE(parse(logIn["body"].asString(), sent));
        EXPECT_EQ(sent["appVersion"], "7.1");
        EXPECT_EQ(sent["platform"], "Debian");
        EXPECT_EQ(sent["deviceId"], "device-1");
        // With id 0 the account is named by its address, with id 1 by the id instead.
        EXPECT_EQ(sent.isMember("email"), id == 0);
        EXPECT_EQ(sent.isMember("id"), id == 1);
    }
    setAppVersion("");
    setPlatform("");
}

TEST_F(Request, EndsTokensOnDemand)
{
    // The result is 0 without a token to end, 1 when the service has been told, and 2 when it
    // can't be reached.
    EXPECT_EQ(expireToken(), 0);
    accessToken = "token";
    EXPECT_EQ(expireToken(), 1);
    setPrefix("http://localhost:1/");
    EXPECT_EQ(expireToken(), 2);
    EXPECT_EQ(accessToken, "token") << "renewed when the service refuses it";
    accessToken.clear();
}

} // namespace
} // namespace DaxelMeta
