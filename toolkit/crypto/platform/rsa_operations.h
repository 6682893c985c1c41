// What certificates do with their keys. Numbers have their most significant byte first.

#pragma once

#include "crypto/platform/openssl_objects.h"

#include <Brimcore/foundation/buffer.h>

// The size of the numbers that the key works on, in bytes.
unsigned int keyBlockSize(EVP_PKEY* key);

// PKCS #1's paddings; signatures always have the older one.
enum class RsaPadding { v15, oaep };

// The digest algorithm is a ZU_HASH_ALG. Empty results mean that the key can't do it, or the data aren't meant for it.
ZuBuffer signDigest(EVP_PKEY* key, unsigned int algorithm, std::span<unsigned char const> digest);
bool verifyDigest(EVP_PKEY* key, unsigned int algorithm, std::span<unsigned char const> digest,
                  std::span<unsigned char const> signature);
ZuBuffer encryptForKey(EVP_PKEY* key, std::span<unsigned char const> secret, RsaPadding padding = RsaPadding::v15);
SimpleSecureBuffer decryptWithKey(EVP_PKEY* key, std::span<unsigned char const> encrypted,
                                  RsaPadding padding = RsaPadding::v15);
