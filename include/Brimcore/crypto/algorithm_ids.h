// The numbers of hashes and ciphers, as ZIP's strong encryption stores them.

#pragma once

enum ZU_HASH_ALG : unsigned int {
    ZU_HASH_NONE = 0,
    ZU_HASH_CRC32 = 1,
    ZU_HASH_ZIP_AV = 2,
    ZU_HASH_CRC16 = 3,
    ZU_HASH_CRC24 = 4,
    ZU_HASH_ADLER32 = 5,
    ZU_HASH_MD5 = 0x8003,
    ZU_HASH_SHA1 = 0x8004,
    ZU_HASH_SHA256 = 0x800C,
    ZU_HASH_SHA384 = 0x800D,
    ZU_HASH_SHA512 = 0x800E,
};

enum ZU_ENCRYPT_METHOD : unsigned int {
    ZU_ENCRYPT_NONE = 0,
    ZU_ENCRYPT_TRADITIONAL = 1,
    ZU_ENCRYPT_DES = 0x6601,
    ZU_ENCRYPT_3DES_168 = 0x6603,
    ZU_ENCRYPT_3DES_112 = 0x6609,
    ZU_ENCRYPT_AES_128 = 0x660E,
    ZU_ENCRYPT_AES_192 = 0x660F,
    ZU_ENCRYPT_AES_256 = 0x6610,
    ZU_ENCRYPT_RC2 = 0x6702,
    ZU_ENCRYPT_IDEA = 0x6705,
    ZU_ENCRYPT_CAST5 = 0x6706,
    ZU_ENCRYPT_RC4 = 0x6801,
};
