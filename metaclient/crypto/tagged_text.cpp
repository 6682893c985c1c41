/*
 * Takes format tags off texts, makes base64 fit for paths and wipes stored secrets.
 */
#include "crypto/tagged_text.h"

#include "daxel_exception.h"
#include "text_coding.h"

#include <openssl/crypto.h>

#include <algorithm>

namespace DaxelMeta {

// Only the first "-" separates, so "V2-a-b" gives "a-b". A text without any is invalid.
std::string checkPrefix(std::string const& text, std::string const& tag)
{
    std::size_t const end = text.find('-');
    if (end != text.npos) {
        // Compared as text: where "V2" is expected, "V3-x" asks for an upgrade and "V1-x" is
        // invalid.
        int const order = text.compare(0, end, tag);
        if (order == 0)
            return text.substr(end + 1);
        if (order > 0)
            throw DaxelException("Upgrade Error", "Unsupported data format encountered - possible upgrade required");
    }
    throw DaxelException("Internal Error", "Invalid data encountered");
}

std::string urnsafe(std::string const& text)
{
    std::string result = text;
    std::ranges::replace(result, '/', ',');
    return result;
}

MemPS::~MemPS()
{
    OPENSSL_cleanse(storage.data(), storage.size());
}

void MemPS::set(std::string const& text, bool base64)
{
    storage = base64 ? base64_decode(text) : text;
}

} // namespace DaxelMeta
