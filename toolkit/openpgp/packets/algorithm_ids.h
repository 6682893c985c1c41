// OpenPGP's numbers for ciphers, hashes and signatures, and those of the toolkit and of OpenSSL. What stands in no
// table is refused with 509.

#pragma once

unsigned short zuPGPCrypt2CALG(unsigned char cipher, unsigned int& keyLength);
unsigned char zuCALG2PGPCrypt(unsigned short algorithm);
unsigned int zuGetKeyLen(unsigned short algorithm);
// digestLength may be null.
unsigned short zuPGPHash2CALG(unsigned char hash, unsigned int* digestLength);
unsigned char zuCALG2PGPHash(unsigned short algorithm);
unsigned short zuPGPSign2CALG(unsigned char publicKeyAlgorithm);
int zuCALG2NID(unsigned short hashAlgorithm);

// RFC 4880, 9.1
namespace PgpKeyAlgorithm {

inline constexpr unsigned char rsa = 1;
inline constexpr unsigned char rsaEncrypt = 2;
inline constexpr unsigned char rsaSign = 3;
inline constexpr unsigned char elgamal = 16;
inline constexpr unsigned char dsa = 17;

constexpr bool isRsa(unsigned char algorithm)
{
    return algorithm >= rsa && algorithm <= rsaSign;
}

} // namespace PgpKeyAlgorithm
