// Public keys, signatures, wrapped keys and password ciphertexts, as the service hands them on from other users.

#include "crypto/password_cipher.h"
#include "crypto/rsa_keys.h"
#include "settings.h"

#include <exception>

using namespace DaxelMeta;

namespace {

template <class Action>
void refusing(Action const& action)
{
    try {
        action();
    } catch (std::exception const&) {
    }
}

// A ciphertext names its own count of rounds, and the fuzzer would soon ask for billions.
bool isQuick(std::string const& ciphertext)
{
    std::size_t const salt = ciphertext.find('-');
    std::size_t const count = ciphertext.find('-', salt + 1);
    return count == ciphertext.npos || ciphertext.find('-', count + 1) - count < 5;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    static std::string const ownKey = [] {
        dmLogLevel = 0;
        std::string publicKey, privateKey;
        generateKeyPair("secret", publicKey, privateKey);
        return publicKey;
    }();

    std::string const input(reinterpret_cast<char const*>(data), size);
    std::string const key = input.substr(0, input.find('\n'));
    std::string const text = input.substr(std::min(key.size() + 1, input.size()));
    refusing([&] { verifyText("text", text, key); });
    refusing([&] { verifyText("text", text, ownKey); });
    refusing([&] { encryptSessionKey("key", key); });
    refusing([&] { decryptSessionKey(text); });
    if (isQuick(text)) {
        refusing([&] { sinfoDecrypt(text, "secret"); });
        refusing([&] { prikeyDecrypt(text, "secret"); });
    }
    return 0;
}
