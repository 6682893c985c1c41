/*
 * Derives an urn from a public key, and looks up by e-mail address what log-in needs.
 */
#include "records/identity_records.h"

#include "crypto/rsa_keys.h"
#include "crypto/tagged_text.h"
#include "text_coding.h"

namespace DaxelMeta {

std::string urnOfKey(std::string const& publicKey)
{
    return urnsafe(hashText(publicKey));
}

boost::shared_ptr<Sproxy> fetchSproxy(std::string const& email)
{
    auto const sproxy = boost::make_shared<Sproxy>();
    try {
        sproxy->fetch("sproxy/" + urlencode(email) + "/", false);
    } catch (DaxelException const& error) {
        // Only a 404 means that the address is unknown. Other failures reach the caller as they
        // were.
        if (error.category == "HTTP Error" && error.httpCode == 404)
            throw DaxelException("Not Found Error", "Unknown email");
        throw;
    }
    return sproxy;
}

} // namespace DaxelMeta
