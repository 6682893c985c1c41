// PKCS5_PBKDF2_HMAC takes twice as long: it allocates and copies contexts in every round. The plain structures of the
// deprecated interface are copied on the stack.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "crypto/key_derivation.h"

#include <openssl/crypto.h>
#include <openssl/sha.h>

namespace DaxelMeta {

namespace {

class HmacSha256 {
public:
    explicit HmacSha256(std::string const& key)
    {
        std::array<unsigned char, SHA256_CBLOCK> block = {};
        if (key.size() > block.size())
            SHA256(reinterpret_cast<unsigned char const*>(key.data()), key.size(), block.data());
        else
            std::copy(key.begin(), key.end(), block.begin());
        start(inner_, block, 0x36);
        start(outer_, block, 0x5c);
        OPENSSL_cleanse(block.data(), block.size());
    }

    ~HmacSha256()
    {
        OPENSSL_cleanse(&inner_, sizeof inner_);
        OPENSSL_cleanse(&outer_, sizeof outer_);
    }

    DerivedKey operator()(void const* data, std::size_t size) const
    {
        DerivedKey digest;
        SHA256_CTX context = inner_;
        SHA256_Update(&context, data, size);
        SHA256_Final(digest.data(), &context);
        context = outer_;
        SHA256_Update(&context, digest.data(), digest.size());
        SHA256_Final(digest.data(), &context);
        return digest;
    }

private:
    static void start(SHA256_CTX& context, std::array<unsigned char, SHA256_CBLOCK> block, unsigned char mask)
    {
        for (unsigned char& byte : block)
            byte ^= mask;
        SHA256_Init(&context);
        SHA256_Update(&context, block.data(), block.size());
    }

    SHA256_CTX inner_;
    SHA256_CTX outer_;
};

} // namespace

DerivedKey deriveKey(std::string const& password, std::string const& salt, int iterations)
{
    HmacSha256 const hmac(password);
    // The key is as long as one digest, so there is only the block with the number 1.
    std::string const firstText = salt + std::string("\0\0\0\1", 4);
    DerivedKey link = hmac(firstText.data(), firstText.size());
    DerivedKey key = link;
    for (int i = 1; i < iterations; ++i) {
        link = hmac(link.data(), link.size());
        for (std::size_t j = 0; j < key.size(); ++j)
            key[j] ^= link[j];
    }
    return key;
}

} // namespace DaxelMeta
