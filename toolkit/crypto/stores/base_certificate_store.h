// How every store finds certificates: by walking over what its iterator gives.

#pragma once

#include <Brimcore/crypto/certificate_store.h>

#include <vector>

using CertificateIterator = ZuObjectIterator<ZuPtr<ZuCertificate>>;

class BaseCertStore : public ZuCounted<ZuCertificateStore> {
public:
    void* getInterface(unsigned int id) override { return partOf<ZuCertificateStore, BaseCertStore>(this, id); }

    // certificate_search.cpp
    ZuPtr<ZuCertificate> findByID(unsigned char const* issuer, unsigned int issuerSize, unsigned char const* serial,
                                  unsigned int serialSize) override;
    ZuPtr<ZuCertificate> findBySubject(wchar_t const* subject, unsigned int flags) override;
    ZuPtr<ZuCertificate> findByPublicKeyHash(unsigned char const* hash, unsigned int size,
                                             ZU_HASH_ALG algorithm) override;
    ZuPtr<ZuCertificate> getIssuer(ZuCertificate* certificate, unsigned int* status, unsigned int* info) override;

    // certificate_selection.cpp
    ZuPtr<CertificateIterator> select(unsigned int count, ZuSelect* criteria, unsigned int filter) override;
    static ZuPtr<CertificateIterator> select(CertificateIterator* source, unsigned int count, ZuSelect* criteria,
                                             bool any);
    static ZuPtr<ZuCertificate> selectBestCert(std::vector<ZuPtr<ZuCertificate>>& candidates, unsigned int flags);
    // Rates a certificate by its faults; the one with the lowest score is the best.
    static unsigned int calcTrustScore(unsigned int status, unsigned int flags);
    static bool shouldInclude(ZuCertificate* certificate, unsigned int count, ZuSelect* criteria, bool any);
    static bool shouldInclude(ZuCertificate* certificate, unsigned int filter);
    static bool compareData(ZuCertificate* certificate, ZuSelect const& criterion);
    static bool shouldCompareAsText(ZuSelect const& criterion);
};

// Which of several certificates is taken: the low byte of selectBestCert's flags, and what it looks at.
namespace BestCertificate {

inline constexpr unsigned int byTrust = 0;
inline constexpr unsigned int first = 1;
inline constexpr unsigned int firstValid = 2;
inline constexpr unsigned int last = 3;
inline constexpr unsigned int lastValid = 4;
inline constexpr unsigned int latestFitting = 5;
inline constexpr unsigned int latestValidFitting = 6;

inline constexpr unsigned int toEncrypt = 0x100;
inline constexpr unsigned int toSign = 0x200;
inline constexpr unsigned int fitsUsage = 0x10000;
// Faults that count for byTrust.
inline constexpr unsigned int validity = 0x20000;
inline constexpr unsigned int nesting = 0x40000;

} // namespace BestCertificate

// The start of 1970 for those that are older, too: certificates tell no date before that.
ZuDate validSince(ZuCertificate& certificate);

ZuPtr<ZuCertificate> zuSelectBestCert(std::vector<ZuPtr<ZuCertificate>>& candidates, unsigned int flags);
ZuPtr<CertificateIterator> zuSelectIter(CertificateIterator* source, unsigned int count,
                                        ZuCertificateStore::ZuSelect* criteria, bool any);
