// Secrets protected by the user's password: texts, the sinfo that leads to the account, its private key.
//
// No cipher here notices a wrong password. It yields other bytes, which callers have to recognise.

#pragma once

#include "crypto/key_derivation.h"
#include "crypto/tagged_text.h"

#include <string>

namespace DaxelMeta {

// AES-256-CBC under a key derived from the password. The text form carries salt and count: "V2-SALT-COUNT-CIPHERTEXT".
class SimpleAES {
public:
    SimpleAES(std::string const& password, int iterations);
    ~SimpleAES();

    std::string encrypt(std::string const& text, bool padding);

    // Goes by the count in the text, whatever the constructor was given.
    std::string decrypt(std::string const& ciphertext, bool padding);

private:
    std::string run(bool encrypt, std::string const& text, std::string const& salt, bool padding) const;

    MemPS password_;
    int iterations_;
    DerivedKey key_ = {};
};

std::string PBKDF2_HMAC_SHA1(std::string const& password, std::string const& salt, int iterations, int length);
std::string PBKDF2_HMAC_SHA256(std::string const& password, std::string const& salt, int iterations, int length);

std::string passwordEncrypt(std::string const& text, std::string const& password);
std::string passwordDecrypt(std::string const& ciphertext, std::string const& password);

// The encrypted sinfo is the account's sproxy, its hash with the password the key under which the SID is filed.
std::string sinfoEncrypt(std::string const& sinfo, std::string const& password);
std::string sinfoDecrypt(std::string const& ciphertext, std::string const& password);
std::string sinfoHash(std::string const& sinfo, std::string const& password);
std::string sproxyToHash(std::string const& sproxy, std::string const& password);

std::string makeSproxy(std::string const& password);

// The same sproxy as another text: every password still leads to the same key.
std::string rewriteSproxy(std::string const& sproxy);
bool isSameSproxy(std::string const& one, std::string const& other);

std::string prikeyEncrypt(std::string const& der, std::string const& password);

// Empty when the password does not open it.
std::string prikeyDecrypt(std::string const& ciphertext, std::string const& password);

} // namespace DaxelMeta
