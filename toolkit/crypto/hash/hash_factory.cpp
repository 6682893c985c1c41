/*
 * Makes a digest object from an algorithm number, and looks up the encoded object identifier for
 * such a number. Checksums are built here directly; other numbers go to the session's crypto
 * provider.
 */
#include "crypto/hash/checksums.h"
#include "crypto/provider/crypto_provider.h"

#include <Brimcore/archive/session.h>

ZuPtr<ZuHash> zuCreateHash(ZuSession* session, unsigned int algorithm)
{
    switch (algorithm) {
    case ZU_HASH_CRC32:
        return Crc32Hash::create();
    case ZU_HASH_ZIP_AV:
        return ZipAVHash::create();
    case ZU_HASH_CRC16:
        return Crc16Hash::create(3);
    case ZU_HASH_CRC24:
        return Crc24Hash::create();
    case ZU_HASH_ADLER32:
        return Adler32Hash::create();
    }
    // Only now is the session needed, so the checksums above can be had without one. A session
    // that offers no CryptoProvider gives an empty pointer instead of an exception.
    if (!session)
        throw ZuException(ZuStatus::missingObject);
    auto* const provider = interfaceOf<CryptoProvider>(session);
    return provider ? provider->createHash(algorithm) : ZuPtr<ZuHash>();
}

unsigned char const* zuGet_HMAC_DER_OID(unsigned int algorithm, unsigned int& size)
{
    struct Identifier {
        unsigned int algorithm;
        unsigned int size;
        // Room for the longest identifier; the 8-byte ones leave a zero at the end, which size
        // excludes.
        unsigned char bytes[9];
    };
    static constexpr Identifier identifiers[] = {
        {ZU_HASH_SHA1, 8, {0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x02, 0x07}},
        {ZU_HASH_SHA256, 8, {0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x02, 0x09}},
        {ZU_HASH_SHA384, 8, {0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x02, 0x0A}},
        {ZU_HASH_SHA512, 8, {0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x02, 0x0B}},
        {ZU_ENCRYPT_AES_128, 9, {0x60, 0x86, 0x48, 0x01, 0x65, 0x03, 0x04, 0x01, 0x02}},
        {ZU_ENCRYPT_AES_192, 9, {0x60, 0x86, 0x48, 0x01, 0x65, 0x03, 0x04, 0x01, 0x16}},
        {ZU_ENCRYPT_AES_256, 9, {0x60, 0x86, 0x48, 0x01, 0x65, 0x03, 0x04, 0x01, 0x2A}},
    };
    // A keyed digest has the number of the digest with 0x200 added.
    unsigned int const wanted = (algorithm & 0xE000) == 0x8000 ? algorithm & ~0x200U : algorithm;
    // With 0x8204 the search is for 0x8004; numbers outside the 0x8000 range are compared
    // unchanged.
    for (Identifier const& identifier : identifiers) {
        if (identifier.algorithm == wanted) {
            size = identifier.size;
            return identifier.bytes;
        }
    }
    size = 0;
    return nullptr;
}
