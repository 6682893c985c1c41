// Encryption for Elgamal keys, which OpenSSL doesn't have. Blocks are padded as RSA's (PKCS #1 v1.5).

#pragma once

#include "openpgp/keys/key_material.h"

struct ElgamalKey {
    BigNumber prime;
    BigNumber generator;
    BigNumber publicNumber;
};

struct ElgamalBlock {
    BigNumber a;
    BigNumber b;
};

// Throws 505 when the key is too short for the block, or is none at all.
ElgamalBlock encryptForElgamal(ElgamalKey const& key, std::span<unsigned char const> block);
// Throws 506 when the block wasn't meant for the key.
SimpleSecureBuffer decryptWithElgamal(BIGNUM const* prime, BIGNUM const* exponent, ElgamalBlock const& encrypted);
