/*
 * Finds certificates in a store by issuer and serial number, by subject or by the hash of the
 * public key, and gets the issuer of a certificate. The searches walk over the store's iterator
 * with findFirst and a test of their own. Two of them stop at the first hit, while the one by
 * subject collects all hits and lets selectBestCert choose. Unusable arguments throw, and finding
 * nothing gives an empty pointer.
 */
#include "crypto/certificates/certificate_id.h"
#include "crypto/certificates/distinguished_name.h"
#include "crypto/stores/base_certificate_store.h"

#include <algorithm>
#include <string_view>

namespace {

using namespace std::string_view_literals;

// The first certificate of the toolkit's own kind that is right.
template <class Test>
ZuPtr<ZuCertificate> findFirst(CertificateIterator* certificates, Test isRight)
{
    // A store may give no iterator at all, which counts as an empty one.
    while (ZuPtr<ZuCertificate> const certificate = certificates ? certificates->next() : ZuPtr<ZuCertificate>()) {
        if (certificate->getInterface(zuInterfaceNumber<BaseCert>) && isRight(*certificate))
            return certificate;
    }
    return {};
}

// A key's full number has 16 digits; people also write the last 8.
bool hasKeyId(ZuCertificate& certificate, std::wstring_view id)
{
    constexpr std::size_t shortLength = 8;
    constexpr auto anyKey = L"0000000000000000"sv;
    // This comes before the certificate is asked for its number, so the wildcard also fits a
    // certificate that has none.
    if (id == anyKey || id == anyKey.substr(shortLength))
        return true;
    ZuString text;
    if (!certificate.getText(text, ZuCertificateInfo::keyId) || text.empty())
        return false;
    std::wstring_view const own = text.view();
    // The short form is compared with the end of a full number only: 89ABCDEF fits
    // 0123456789ABCDEF, but 01234567 doesn't.
    return isSameName(own, id) ||
           (id.size() == shortLength && own.size() == 2 * shortLength && isSameName(own.substr(shortLength), id));
}

bool hasSubject(ZuCertificate& certificate, wchar_t const* subject, unsigned int flags)
{
    using namespace ZuCertificateInfo;
    // Only one kind of search is made: name goes before email, and the key ID is what remains.
    // With name and email both set, the email addresses aren't looked at.
    if (flags & ZuSubjectSearch::name) {
        ZuString text;
        return (certificate.getText(text, ZuCertificateInfo::subject | shortName) && text == subject) ||
               certificate.hasName(subject, 1);
    }
    return flags & ZuSubjectSearch::email ? certificate.hasName(subject, 2) : hasKeyId(certificate, subject);
}

} // namespace

ZuPtr<ZuCertificate> BaseCertStore::findByID(unsigned char const* issuer, unsigned int issuerSize,
                                             unsigned char const* serial, unsigned int serialSize)
{
    if (!issuer || issuerSize == 0 || !serial || serialSize == 0)
        throw ZuException(ZuStatus::invalidArgument);
    return findFirst(getIterator(0), [&](ZuCertificate& certificate) {
        CertificateID id;
        certificate.getCertificateID(id);
        return id.isEqual(issuer, issuerSize, serial, serialSize);
    });
}

ZuPtr<ZuCertificate> BaseCertStore::findBySubject(wchar_t const* subject, unsigned int flags)
{
    using namespace ZuSubjectSearch;
    // No flags at all means a search by name for encryption. Flags that hold a usage but no kind
    // of search are refused below.
    if (flags == 0)
        flags = name | toEncrypt;
    if (!subject || !(flags & (name | email | keyId)))
        throw ZuException(ZuStatus::invalidArgument);
    std::vector<ZuPtr<ZuCertificate>> found;
    // The test answers false for each certificate, so the walk goes on to the end and found gets
    // all the hits; the result of findFirst isn't needed.
    findFirst(getIterator(0), [&](ZuCertificate& certificate) {
        if (hasSubject(certificate, subject, flags))
            found.emplace_back(&certificate);
        return false;
    });
    // A single hit is returned whether or not it is valid or fits the usage. Only among several do
    // these count.
    if (found.size() < 2)
        return found.empty() ? ZuPtr<ZuCertificate>() : found.front();
    unsigned int wanted = BestCertificate::latestValidFitting;
    // The search flags and those of selectBestCert are separate sets, so the usage is translated.
    // Without a usage fitsUsage stays off, and then each hit counts as fitting.
    if (flags & toEncrypt)
        wanted |= BestCertificate::fitsUsage | BestCertificate::toEncrypt;
    if (flags & toSign)
        wanted |= BestCertificate::fitsUsage | BestCertificate::toSign;
    return selectBestCert(found, wanted);
}

ZuPtr<ZuCertificate> BaseCertStore::findByPublicKeyHash(unsigned char const* hash, unsigned int size,
                                                        ZU_HASH_ALG algorithm)
{
    if (!hash || size == 0 || (algorithm != ZU_HASH_SHA1 && algorithm != ZU_HASH_MD5))
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int const kind =
        algorithm == ZU_HASH_SHA1 ? ZuCertificateInfo::publicKeySha1 : ZuCertificateInfo::publicKeyMd5;
    std::span const wanted(hash, size);
    return findFirst(getIterator(0x40), [&](ZuCertificate& certificate) {
        ZuBuffer own;
        // The given hash may be longer than the certificate's: of 32 bytes, the first 20 are
        // compared with a SHA-1 digest. The test of the size comes first because first() must not
        // reach beyond the span.
        return certificate.getBlob(own, kind) && own.size() <= size &&
               std::ranges::equal(own.span(), wanted.first(own.size()));
    });
}

ZuPtr<ZuCertificate> BaseCertStore::getIssuer(ZuCertificate* certificate, unsigned int* status, unsigned int* info)
{
    if (!certificate)
        throw ZuException(ZuStatus::missingObject);
    // The check runs even when status is null, since info is passed to it as well. Faults don't
    // keep the issuer from being returned, so a caller who cares must look at status.
    unsigned int const faults = certificate->checkEx(0, nullptr, info);
    if (status)
        *status = faults;
    return certificate->getIssuer();
}
