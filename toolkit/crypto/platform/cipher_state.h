// One cipher at work: CBC mode with PKCS#7 padding, or a stream cipher. Keys are also wrapped for other keys here.

#pragma once

#include "crypto/platform/openssl_objects.h"

#include <optional>
#include <span>

class CipherState {
public:
    // Empty when the cipher doesn't take such a key. Without an IV it is all zeros.
    static std::optional<CipherState> make(bool encrypt, EVP_CIPHER const* cipher, std::span<unsigned char const> key,
                                           std::span<unsigned char const> iv);

    // How many bytes update will give for an input of this size.
    std::size_t due(std::size_t size) const;

    // Both write to out, which must have the room, and answer how much; nothing when the cipher fails. For finish that
    // is how damaged data or a wrong key show.
    std::optional<std::size_t> update(std::span<unsigned char const> in, unsigned char* out);
    std::optional<std::size_t> finish(unsigned char* out);

private:
    explicit CipherState(bool encrypt) : encrypt_(encrypt), context_(EVP_CIPHER_CTX_new()) {}

    bool encrypt_;
    OpenSslPtr<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> context_;
    std::size_t blockSize_ = 1;
    // Taken, but not given yet.
    std::size_t held_ = 0;
};

// RFC 3394. The wrapped key is 8 bytes longer. Only the first 8 bytes of the IV count.
bool wrapKey(std::span<unsigned char const> wrappingKey, unsigned char const* iv, std::span<unsigned char const> key,
             unsigned char* wrapped);
bool unwrapKey(std::span<unsigned char const> wrappingKey, unsigned char const* iv,
               std::span<unsigned char const> wrapped, unsigned char* key);
