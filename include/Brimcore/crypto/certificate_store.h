// Collections of certificates, and how to find one in them.

#pragma once

#include <Brimcore/crypto/certificate.h>
#include <Brimcore/foundation/object_interfaces.h>

// Which certificates of a store are walked.
namespace ZuStoreFilter {

inline constexpr unsigned int x509Only = 0x01;
inline constexpr unsigned int openPgpOnly = 0x02;
inline constexpr unsigned int withPrivateKey = 0x10;
inline constexpr unsigned int withoutPrivateKey = 0x20;
inline constexpr unsigned int rsaOnly = 0x100;
inline constexpr unsigned int openPgpEncryption = 0x200;
inline constexpr unsigned int x509 = 0x400;
inline constexpr unsigned int openPgpSigning = 0x800;
// For select: one criterion is enough.
inline constexpr unsigned int anyCriterion = 0x80000000;

} // namespace ZuStoreFilter

// How findBySubject takes the name, and what the certificate is wanted for when several bear it. 0 is a subject's name,
// for encryption.
namespace ZuSubjectSearch {

inline constexpr unsigned int name = 0x10000;
inline constexpr unsigned int email = 0x20000;
inline constexpr unsigned int keyId = 0x40000;
inline constexpr unsigned int toEncrypt = 0x1000000;
inline constexpr unsigned int toSign = 0x2000000;

} // namespace ZuSubjectSearch

class BRIMCORE_API ZuCertificateStore : public ZuObject, public ZuPersistMemory {
public:
    // A value that the certificate must have: bytes, or wide characters where the type asks for text. An empty one fits
    // all.
    struct ZuSelect {
        unsigned int dataType;
        unsigned int dataSize;
        void const* data;
    };

    // Empty, and added 0, when the store doesn't take such certificates.
    virtual ZuPtr<ZuCertificate> add(ZuCertificate* certificate, unsigned int flags, unsigned int* added) = 0;
    virtual void append(ZuCertificateStore* other) = 0;
    virtual ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> getIterator(unsigned int filter) = 0;
    virtual ZuPtr<ZuCertificate> findByID(unsigned char const* issuer, unsigned int issuerSize,
                                          unsigned char const* serial, unsigned int serialSize) = 0;
    virtual ZuPtr<ZuCertificate> findBySubject(wchar_t const* subject, unsigned int flags) = 0;
    virtual ZuPtr<ZuCertificate> findByPublicKeyHash(unsigned char const* hash, unsigned int size,
                                                     ZU_HASH_ALG algorithm) = 0;
    // Also answers what a check of the certificate itself says.
    virtual ZuPtr<ZuCertificate> getIssuer(ZuCertificate* certificate, unsigned int* status, unsigned int* info) = 0;
    virtual unsigned int getType() = 0;
    // Empty when nothing fits.
    virtual ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> select(unsigned int count, ZuSelect* criteria,
                                                                 unsigned int filter) = 0;

protected:
    virtual ~ZuCertificateStore() = default;
};

// Offered by stores that can be changed in place.
class ZuCertificateStoreUpdate {
public:
    virtual bool setFriendlyName(ZuCertificate* certificate, wchar_t const* name) = 0;
    virtual bool remove(ZuCertificate* certificate, unsigned int flags) = 0;

protected:
    ~ZuCertificateStoreUpdate() = default;
};
