#include "crypto/rsa_keys.h"
#include "daxel_exception.h"
#include "json.h"
#include "request.h"
#include "session/session.h"
#include "settings.h"

namespace DaxelMeta {

int DCSR::getAccessToken(int id, std::string const& email)
{
    accessToken.clear();
    setAuthHeader();
    handleChallenges = false; // or a refusal would start the next attempt

    get("challenge");
    Json::Value const challenge = takeAnswer();
    Json::Value response = challenge.isObject() ? challenge : Json::Value(Json::objectValue);
    std::string const text = readAnswer([&] { return textMember(challenge, "challenge"); });
    // The same key signs records, which begin like this. Here the service could have one signed that the user never
    // made.
    if (text.starts_with('{'))
        throw DaxelException("Server Protocol Violation", "The challenge is a record");
    response["signature"] = signText(text);
    if (id != 0)
        response["id"] = id;
    else
        response["email"] = email;
    if (!appVersion.empty())
        response["appVersion"] = appVersion;
    if (!myDevice->urn.empty())
        response["deviceId"] = myDevice->urn;
    if (!platform.empty())
        response["platform"] = platform;

    post("challenge", compactText(response));
    Json::Value const answer = takeAnswer();
    std::string const token = readAnswer([&] { return textMember(answer, "access_token"); });
    int const account = id != 0 ? id : readAnswer([&] { return member(answer, "id").asInt(); });
    if (token.empty() || account == 0)
        throw oddAnswer("HTTP Response is malformed");
    accessToken = token;
    setAuthHeader();
    return account;
}

void setAuthHeader()
{
    DCSR::globalAuthHeader = accessToken.empty() ? "" : "Authorization: V2 " + accessToken;
}

int expireToken()
{
    if (accessToken.empty())
        return 0;
    try {
        DCSR().get("tokenexpire/" + accessToken);
        return 1;
    } catch (std::exception const&) {
        return 2;
    }
}

} // namespace DaxelMeta
