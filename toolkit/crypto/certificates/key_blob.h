// A key for a cipher, encrypted for the holder of an RSA key, as archives keep it: the kind of block and its version,
// the key's algorithm and RSA's, then the encrypted key with its least significant byte first.

#pragma once

#include "crypto/platform/rsa_operations.h"
#include "crypto/provider/crypto_key.h"

inline constexpr unsigned int keyBlobHeader = 12;
inline constexpr unsigned char keyBlobType = 1;

// 505 when the key can't encrypt it.
ZuBuffer makeKeyBlob(EVP_PKEY* publicKey, CryptoKey& key, RsaPadding padding);
// The blob must be as long as its header and the key's numbers. 506 when it is meant for another key.
ZuPtr<CryptoKey> openKeyBlob(EVP_PKEY* privateKey, std::span<unsigned char const> blob, RsaPadding padding,
                             CryptoProvider& provider);
