#include "crypto/rsa_keys.h"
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
    response["signature"] = signText(textMember(challenge, "challenge"));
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
    accessToken = textMember(answer, "access_token");
    setAuthHeader();
    return id != 0 ? id : member(answer, "id").asInt();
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
    } catch (...) {
        return 2;
    }
}

} // namespace DaxelMeta
