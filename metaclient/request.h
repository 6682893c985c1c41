#pragma once

#include "daxel_exception.h"

#include <json/value.h>

#include <optional>
#include <string>
#include <utility>

namespace DaxelMeta {

// Requests to the metadata service, with what it may take to get an answer: a new access token, or the record that was
// in the way. All requests of the process share one connection.
class DCSR {
public:
    DCSR();
    static void doInit();

    // These return the answer's text, which is always JSON, or throw a DaxelException.
    std::string get(std::string const& path);
    std::string post(std::string const& path, std::string const& body);
    std::string put(std::string const& path, std::string const& body);
    std::string del(std::string const& path);
    std::string transact(std::string const& method, std::string const& path, std::string const* body);
    std::string performOp(std::string const& method, std::string const& url, std::string const* body);

    // The last answer as it was parsed already: a long list takes its time.
    Json::Value takeAnswer() { return std::exchange(answer_, {}); }

    // Signs the service's challenge for the account with this id or, if that is 0, with this e-mail address. Returns
    // the id.
    int getAccessToken(int id, std::string const& email);

    std::string prefix; // empty for paths that are whole URLs
    std::string authHeader;
    int httpCode = 0;
    bool handleChallenges = true; // answer a 401 with a new access token

    // Set when the last answer is not to the request itself, which the service refused for a newer record.
    std::optional<DaxelException> conflict;

    static std::string defaultPrefix;
    static std::string globalAuthHeader;

private:
    std::string transfer(std::string const& method, std::string const& url, std::string const* body,
                         DaxelException& error);
    std::string reissue(std::string const& method, std::string const& url, std::string const* body);

    Json::Value answer_;
    bool mayReread_ = true;
};

// Rebuilds the header line of new requests from accessToken.
void setAuthHeader();

// 0: there was no token, 1: the service has ended it, 2: the request failed.
int expireToken();

// What the host does while the service is asked, which may take as long as it likes.
class TransferObserver {
public:
    virtual void begin() = 0;
    virtual void end() = 0;           // nothing of the client was touched since begin
    virtual bool isInterrupted() = 0; // asked during the transfer, often

protected:
    ~TransferObserver() = default;
};
extern TransferObserver* transferObserver;

// Ends what the client is doing because the host wants it. No failure to be made good: hence no std::exception.
class Interruption {};

// For an answer that is no failure, but not what was asked for either.
DaxelException oddAnswer(std::string const& message);

// What it is in place of the JSON library's complaint when a member has another type than it should.
template <class Reader>
auto readAnswer(Reader const& reader)
{
    try {
        return reader();
    } catch (Json::Exception const&) {
        throw oddAnswer("HTTP Response is malformed");
    }
}

// What the last exchange looked like.
std::string lastRequest();
std::string lastResponse();
int lastHTTPCode();
std::string lastAuthHeader();

} // namespace DaxelMeta
