// Certificates of people and authorities: X.509 ones and OpenPGP keys.

#pragma once

#include <Brimcore/crypto/hash.h>
#include <Brimcore/foundation/date.h>

class CertificateID;

// What is asked of a certificate as bytes, text or date: one of these, with the flags below added.
namespace ZuCertificateInfo {

inline constexpr unsigned int subject = 0x10000;
inline constexpr unsigned int issuer = 0x20000;
inline constexpr unsigned int serialNumber = 0x30000;
inline constexpr unsigned int validFrom = 0x40000;
inline constexpr unsigned int validUntil = 0x50000;
inline constexpr unsigned int sha1 = 0x60000;
inline constexpr unsigned int md5 = 0x70000;
inline constexpr unsigned int publicKey = 0x80000;
inline constexpr unsigned int publicKeySha1 = 0x90000;
inline constexpr unsigned int publicKeyMd5 = 0xA0000;
inline constexpr unsigned int keyUsage = 0xB0000;
inline constexpr unsigned int email = 0xC0000;
// Bit 0: can encrypt; bit 1: can sign.
inline constexpr unsigned int purposes = 0xD0000;
inline constexpr unsigned int keyId = 0xF0000;
inline constexpr unsigned int keyAlgorithm = 0x100000;

// Asks for the part of a name that people know it by: its first common name, unit, organisation or address.
inline constexpr unsigned int shortName = 0x01;
// Asks for the bytes in the opposite order.
inline constexpr unsigned int reversed = 0x40;

} // namespace ZuCertificateInfo

// What a check found wrong; 0 is a good certificate.
namespace ZuCertificateFault {

inline constexpr unsigned int outsideValidity = 0x01;
// Somewhere in the chain a certificate is valid for longer than its issuer.
inline constexpr unsigned int validityNotNested = 0x02;
inline constexpr unsigned int notTrusted = 0x08 | 0x20;

} // namespace ZuCertificateFault

class BRIMCORE_API ZuCertificate : public ZuObject {
public:
    // Without data, size gets the length that is needed. False also when the certificate doesn't have it.
    virtual bool getBlob(unsigned char* data, unsigned int* size, unsigned int flags) = 0;
    virtual bool getBlob(ZuBuffer& blob, unsigned int flags) = 0;
    virtual bool getDate(ZuDate& date, unsigned int flags) = 0;
    // Flags 0 asks for the short name of the subject.
    virtual bool getText(ZuString& text, unsigned int flags) = 0;
    // Answers the faults; info gets 0x08 for a certificate signed by itself.
    virtual unsigned int check(unsigned int flags, unsigned int* info) = 0;
    virtual ZuPtr<ZuCertificate> getIssuer() = 0;
    virtual bool isEqual(ZuCertificate* other) = 0;
    virtual bool isEncryptionKey() = 0;
    virtual bool isSigningKey() = 0;
    virtual bool hasPrivateKey() = 0;
    // The saved form never holds the private key.
    virtual unsigned int sizeMax(unsigned int flags) const = 0;
    virtual unsigned int save(void* data, unsigned int size, unsigned int flags) const = 0;
    virtual unsigned int getFlags() = 0;
    // 1: X.509; 2: OpenPGP.
    virtual unsigned int getType() = 0;
    // As check, at another date than today.
    virtual unsigned int checkEx(unsigned int flags, ZuDate* date, unsigned int* info) = 0;
    // Flag 1: as common name; 2: as e-mail address; 4: as name of a host; 0x1000: of the issuer.
    virtual bool hasName(wchar_t const* name, unsigned int flags) = 0;
    virtual void getCertificateID(CertificateID& id) = 0;
    virtual ZuPtr<ZuHash> createHash(unsigned short algorithm) = 0;
    virtual bool signHash(ZuSession* session, ZuHash* hash, ZuBuffer& signature, unsigned int flags) = 0;
    virtual bool verifyHash(ZuSession* session, ZuHash* hash, unsigned char const* signature, unsigned int size,
                            unsigned int flags) = 0;
    // Encrypts a key for the holder of the certificate, who gets it back by importKey.
    virtual void exportKey(ZuSession* session, CryptoKey* key, ZuBuffer& blob, unsigned int flags) = 0;
    virtual ZuPtr<CryptoKey> importKey(ZuSession* session, unsigned char const* blob, unsigned int size,
                                       unsigned int flags) = 0;
    // Forgets an unlocked private key until it is needed again.
    virtual void clearPrivateKey() = 0;

protected:
    virtual ~ZuCertificate() = default;
};

BRIMCORE_FUNCTION void zuReverse(unsigned char* target, unsigned char const* source, unsigned int size);
BRIMCORE_FUNCTION void zuInPlaceReverse(unsigned char* data, unsigned int size);
// From OpenSSL's form of a DSA signature to the one that archives hold; false when it is malformed.
BRIMCORE_FUNCTION bool zuOpenSSL2CAPI_DSA(ZuBuffer const& der, ZuBuffer& signature);
