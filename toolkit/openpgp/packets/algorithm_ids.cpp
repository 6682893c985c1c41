#include "openpgp/packets/algorithm_ids.h"

#include <Brimcore/crypto/algorithm_ids.h>
#include <Brimcore/foundation/exception.h>

#include <openssl/obj_mac.h>

#include <algorithm>
#include <iterator>

namespace {

constexpr struct Cipher {
    unsigned char pgp;
    unsigned short id;
    unsigned int keyLength;
} ciphers[] = {
    {1, ZU_ENCRYPT_IDEA, 16},    {2, ZU_ENCRYPT_3DES_168, 24}, {3, ZU_ENCRYPT_CAST5, 16},
    {7, ZU_ENCRYPT_AES_128, 16}, {8, ZU_ENCRYPT_AES_192, 24},  {9, ZU_ENCRYPT_AES_256, 32},
};

constexpr struct Hash {
    unsigned char pgp;
    unsigned short id;
    unsigned int digestLength;
    int nid;
} hashes[] = {
    {1, ZU_HASH_MD5, 16, NID_md5},       {2, ZU_HASH_SHA1, 20, NID_sha1},      {8, ZU_HASH_SHA256, 32, NID_sha256},
    {9, ZU_HASH_SHA384, 48, NID_sha384}, {10, ZU_HASH_SHA512, 64, NID_sha512},
};

template <class Row, std::size_t size, class Field, class Value>
Row const& rowWith(Row const (&table)[size], Field field, Value value)
{
    Row const* const row = std::ranges::find(table, value, field);
    if (row == std::end(table))
        throw ZuException(ZuStatus::unknownAlgorithm);
    return *row;
}

} // namespace

unsigned short zuPGPCrypt2CALG(unsigned char cipher, unsigned int& keyLength)
{
    Cipher const& row = rowWith(ciphers, &Cipher::pgp, cipher);
    keyLength = row.keyLength;
    return row.id;
}

unsigned char zuCALG2PGPCrypt(unsigned short algorithm)
{
    return rowWith(ciphers, &Cipher::id, algorithm).pgp;
}

unsigned int zuGetKeyLen(unsigned short algorithm)
{
    return rowWith(ciphers, &Cipher::id, algorithm).keyLength;
}

unsigned short zuPGPHash2CALG(unsigned char hash, unsigned int* digestLength)
{
    Hash const& row = rowWith(hashes, &Hash::pgp, hash);
    if (digestLength)
        *digestLength = row.digestLength;
    return row.id;
}

unsigned char zuCALG2PGPHash(unsigned short algorithm)
{
    return rowWith(hashes, &Hash::id, algorithm).pgp;
}

unsigned short zuPGPSign2CALG(unsigned char publicKeyAlgorithm)
{
    constexpr unsigned short rsaSignature = 0x2400;
    constexpr unsigned short dsaSignature = 0x2200;
    // Some writers leave the number of an RSA key out.
    if (publicKeyAlgorithm <= PgpKeyAlgorithm::rsaSign)
        return rsaSignature;
    if (publicKeyAlgorithm == PgpKeyAlgorithm::dsa)
        return dsaSignature;
    throw ZuException(ZuStatus::unknownAlgorithm);
}

int zuCALG2NID(unsigned short hashAlgorithm)
{
    return rowWith(hashes, &Hash::id, hashAlgorithm).nid;
}
