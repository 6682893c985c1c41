// Every cipher and digest that archives may name, usable here or not.

#pragma once

#include <Brimcore/crypto/crypto_provider.h>

namespace AlgorithmFlag {

// The usages by which ciphers are listed.
inline constexpr unsigned int cipher = 0x01;
inline constexpr unsigned int recommended = 0x02;
inline constexpr unsigned int beforeAes = 0x04;
inline constexpr unsigned int aes = 0x08;

// There is one length only, so that the number alone names the row.
inline constexpr unsigned int singleLength = 0x10;
inline constexpr unsigned int approved = 0x40;
inline constexpr unsigned int hasCfb = 0x400;

} // namespace AlgorithmFlag

struct ZuAlg {
    wchar_t const* name;
    unsigned int id;
    unsigned int bits;
    unsigned int flags;
    unsigned int version;
    // OpenSSL's names.
    char const* object;
    char const* cfb = nullptr;

    constexpr bool isHash() const { return (id & 0xE000) == 0x8000; }
    constexpr bool fits(unsigned int wantedId, unsigned int wantedBits) const
    {
        return id == wantedId && ((flags & AlgorithmFlag::singleLength) || bits == wantedBits);
    }
};

// The first fitting row counts.
inline constexpr ZuAlg g_algs[] = {
    {L"SHA-1", 0x8004, 160, 0x54, 40, "SHA1"},
    {L"SHA-256", 0x800C, 256, 0xF0, 63, "SHA2-256"},
    {L"SHA-384", 0x800D, 384, 0xF0, 63, "SHA2-384"},
    {L"SHA-512", 0x800E, 512, 0xF0, 63, "SHA2-512"},
    {L"MD5", 0x8003, 128, 0x14, 40, "MD5"},
    {L"AES (256-bit)", 0x6610, 256, 0x45B, 51, "AES-256-CBC", "AES-256-CFB"},
    {L"AES (192-bit)", 0x660F, 192, 0x45B, 51, "AES-192-CBC", "AES-192-CFB"},
    {L"AES (128-bit)", 0x660E, 128, 0x45B, 51, "AES-128-CBC", "AES-128-CFB"},
    {L"3DES (168-bit)", 0x6603, 168, 0x457, 50, "DES-EDE3-CBC", "DES-EDE3-CFB"},
    {L"3DES (112-bit)", 0x6609, 112, 0x15, 50, "DES-EDE-CBC"},
    {L"DES", 0x6601, 56, 0x15, 50, "DES-CBC"},
    {L"RC2 (128-bit)", 0x6702, 128, 0x05, 51, "RC2-CBC"},
    {L"RC2 (64-bit)", 0x6702, 64, 0x05, 52, "RC2-64-CBC"},
    {L"RC2 (40-bit)", 0x6702, 40, 0x05, 51, "RC2-40-CBC"},
    {L"RC2 (128-bit)", 0x6602, 128, 0x05, 50, "RC2-CBC"},
    {L"RC2 (64-bit)", 0x6602, 64, 0x05, 50, "RC2-64-CBC"},
    {L"RC2 (40-bit)", 0x6602, 40, 0x05, 50, "RC2-40-CBC"},
    {L"RC4 (128-bit)", 0x6801, 128, 0x05, 50, "RC4"},
    {L"RC4 (64-bit)", 0x6801, 64, 0x05, 50, "RC4"},
    {L"RC4 (40-bit)", 0x6801, 40, 0x05, 50, "RC4"},
    {L"CAST 5 (128-bit)", 0x6706, 128, 0x411, 51, "CAST5-CBC", "CAST5-CFB"},
    {L"IDEA (128-bit)", 0x6705, 128, 0x411, 51, "IDEA-CBC", "IDEA-CFB"},
};

// The forms of zuIsAlgorithmValid for rows; the last one also hands out the row, or null.
bool zuIsAlgorithmValid(ZuAlg const& row);
bool zuIsAlgorithmValid(ZuAlg const& row, bool fips);
bool zuIsAlgorithmValid(unsigned int id, ZuAlg const** row = nullptr);
