#include "records/secret_identity.h"

#include "crypto/password_cipher.h"
#include "crypto/rsa_keys.h"
#include "session/session.h"
#include "text_coding.h"

namespace DaxelMeta {

bool SID::post()
{
    fileIn(fetchSproxy(myPID->email)->url);
    return true;
}

bool SID::put()
{
    return post();
}

bool SID::del()
{
    DCSR().del(getSuffix());
    return true;
}

void SID::fileIn(std::string const& folder)
{
    try {
        upload(folder);
    } catch (DaxelException const&) {
        // The answer may be lost. And a transport whose connection was reset repeats the request by itself, so that the
        // answer may be a refusal for the place that this very SID has taken. Under a key that stays the same lies the
        // one before, though.
        if (shash == id || !isFiled(shash, folder))
            throw;
        id = shash;
        remoteDirty = false;
    }
}

void SID::upload(std::string const& folder, bool mayRepeat)
{
    DCSR request;
    request.prefix.clear();
    Json::Value const sent = send(request, id.empty() ? "POST" : "PUT", makeSIDURL(folder, id));
    Json::Value const answer = request.takeAnswer();
    if (request.conflict) {
        // The one in this place is newer, though of the same password: there was another one in between.
        SID filed;
        if (!mayRepeat || !readAnswer([&] { return filed.fromJSONValue(answer); }) || filed.shash != id)
            throw *request.conflict;
        revision = std::max(revision, filed.revision);
        changed();
        return upload(folder, false);
    }
    takeSaved("SID", sent, answer);
    if (id != shash)
        throw oddAnswer("Server did not report updated SID ID correctly");
}

bool SID::decryptOK(std::string const& password)
{
    if (prikey.empty())
        return false;
    std::string der = prikeyDecrypt(prikey, password);
    if (der.empty())
        return false;
    forgetPrivateKey();
    prikey_der = std::move(der);
    return true;
}

std::string makeSIDURL(std::string const& base, std::string const& key)
{
    return base + "/" + urlencode(key) + "/";
}

boost::shared_ptr<SID> fetchSID(std::string const& url, std::string const& key)
{
    DCSR request;
    request.prefix.clear();
    request.get(makeSIDURL(url, key));
    Json::Value const answer = request.takeAnswer();
    auto const sid = boost::make_shared<SID>();
    if (!readAnswer([&] { return sid->fromJSONValue(answer); }) || !sid->isIn(answer, ""))
        throw DaxelException("Not Found Error", "SID is in invalid format");
    if (sid->version != "V1" && sid->version != "V2")
        throw DaxelException("Upgrade Error", "SID version is unexpected - upgrade required.");
    sid->remoteDirty = false;
    return sid;
}

bool isFiled(std::string const& key, std::string const& url)
{
    try {
        return fetchSID(url, key)->shash == key;
    } catch (DaxelException const& error) {
        if (error.category == "HTTP Error" && error.httpCode == 404)
            return false;
        throw;
    }
}

} // namespace DaxelMeta
