#pragma once

#include <json/value.h>

#include <string>

namespace DaxelMeta {

class DaxelException;

// One request to the metadata service, and what it takes to get its answer: a new access token, or the record that was
// in the way. All requests of the process share a connection.
class DCSR {
public:
    DCSR();
    static void doInit();

    // These return the answer's text, always JSON, or throw a DaxelException.
    std::string get(std::string const& path);
    std::string post(std::string const& path, std::string const& body);
    std::string put(std::string const& path, std::string const& body);
    std::string del(std::string const& path);
    std::string transact(std::string const& method, std::string const& path, std::string const* body);
    std::string performOp(std::string const& method, std::string const& url, std::string const* body);

    // The last answer as it was parsed already; long lists take a while.
    Json::Value takeAnswer() { return std::move(answer_); }

    // Signs the service's challenge for the account with that id, or with that e-mail address when the id is 0.
    // Returns the id.
    int getAccessToken(int id, std::string const& email);

    std::string prefix;
    std::string authHeader;
    int httpCode = 0;
    bool handleChallenges = true; // answer a 401 with a new access token

    static std::string defaultPrefix;
    static std::string globalAuthHeader;

private:
    struct Operation;

    std::string perform(Operation const& operation);
    std::string transfer(Operation const& operation, DaxelException& error);
    std::string reissueWithNewToken(Operation const& operation);

    Json::Value answer_;
};

// Rebuilds the header line of new requests from accessToken.
void setAuthHeader();

// 0: there is no token, 1: the service has ended it, 2: the request failed.
int expireToken();

// What the last exchange looked like.
std::string lastRequest();
std::string lastResponse();
int lastHTTPCode();
std::string lastAuthHeader();

} // namespace DaxelMeta
