#include "records/identity_records.h"

#include "crypto/password_cipher.h"
#include "crypto/rsa_keys.h"
#include "crypto/tagged_text.h"
#include "settings.h"
#include "text_coding.h"

namespace DaxelMeta {

std::string urnOfKey(std::string const& publicKey)
{
    return urnsafe(hashText(publicKey));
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

boost::shared_ptr<Sproxy> fetchSproxy(std::string const& email)
{
    auto const sproxy = boost::make_shared<Sproxy>();
    try {
        sproxy->fetch("sproxy/" + urlencode(email) + "/", false);
    } catch (DaxelException const& error) {
        if (error.category == "HTTP Error" && error.httpCode == 404)
            throw DaxelException("Not Found Error", "Unknown email");
        throw;
    }
    return sproxy;
}

std::string makeSIDURL(std::string const& base, std::string const& key)
{
    return base + "/" + urlencode(key) + "/";
}

bool isFiled(SID const& sid, std::string const& url)
{
    DCSR request;
    request.prefix.clear();
    try {
        request.get(makeSIDURL(url, sid.shash));
    } catch (DaxelException const& error) {
        if (error.category == "HTTP Error" && error.httpCode == 404)
            return false;
        throw;
    }
    return true;
}

} // namespace DaxelMeta
