// ZIP's checksum and its traditional encryption, a cipher of three keys that is no real protection any more.

#pragma once

#include <Brimcore/export.h>

#include <cstdint>

extern "C" BRIMCORE_API std::uint32_t const CrcTable[256];

// Both take and answer the running value, which begins as 0xFFFFFFFF and whose complement is the checksum.
BRIMCORE_FUNCTION std::uint32_t zucrc32(std::uint8_t const* data, std::uint32_t size, std::uint32_t crc);
BRIMCORE_FUNCTION std::uint32_t zucrc32ch(std::uint8_t byte, std::uint32_t crc);

// The keys are three numbers of the caller's. Both directions move them on alike; in and out may be the same.
BRIMCORE_FUNCTION void zucrypt_reset(std::uint8_t const* password, std::uint32_t size, std::uint32_t* keys);
BRIMCORE_FUNCTION void zuencrypt(std::uint8_t const* in, std::uint8_t* out, std::uint32_t size, std::uint32_t* keys);
BRIMCORE_FUNCTION void zudecrypt(std::uint8_t const* in, std::uint8_t* out, std::uint32_t size, std::uint32_t* keys);

// Fills the 12 bytes that stand in front of an item's data. The last one is the caller's to set.
BRIMCORE_FUNCTION void zucrypt_init(std::uint8_t* header, std::uint32_t crc, std::uint32_t dosDateTime,
                                    std::uint32_t position);
BRIMCORE_FUNCTION void GenBytes(std::uint8_t* out, std::uint32_t crc, std::uint32_t dosDateTime,
                                std::uint32_t position);
BRIMCORE_FUNCTION void MkSdMat(std::uint32_t* out, std::uint32_t time, std::uint32_t crc, std::uint32_t dosDateTime,
                               std::uint32_t position);
BRIMCORE_FUNCTION std::uint32_t sysGetTickCount();

struct MD5_CTX_ZU {
    std::uint32_t state[4];
    std::uint32_t count[2];
    std::uint8_t buffer[64];
};

BRIMCORE_FUNCTION void MD5Init(MD5_CTX_ZU* context);
BRIMCORE_FUNCTION void MD5Update(MD5_CTX_ZU* context, std::uint8_t const* data, std::uint32_t size);
// Clears the context.
BRIMCORE_FUNCTION void MD5Final(std::uint8_t* digest, MD5_CTX_ZU* context);
