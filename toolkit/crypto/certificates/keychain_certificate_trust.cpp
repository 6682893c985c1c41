/*
 * Builds a certificate's chain from the key folder and the newest living validation store, then
 * reports faults or the issuer from it. Both questions go through trustAt, so they search the same
 * places.
 */
#include "crypto/certificates/keychain_certificate.h"
#include "crypto/platform/key_folder.h"

namespace {

// Every certificate is valid only while its issuer is, too.
bool isNested(std::vector<X509Ptr> const& chain)
{
    // The chain runs from the certificate upwards. An issuer that expires in 2024 fails a subject
    // valid until 2025; a chain of one has nothing to compare.
    for (std::size_t i = 1; i < chain.size(); ++i) {
        X509* const subject = chain[i - 1].get();
        X509* const issuer = chain[i].get();
        if (ASN1_TIME_compare(X509_get0_notAfter(issuer), X509_get0_notAfter(subject)) < 0 ||
            ASN1_TIME_compare(X509_get0_notBefore(issuer), X509_get0_notBefore(subject)) > 0)
            return false;
    }
    return true;
}

} // namespace

CertificateTrust X509CertApple::trustAt(std::time_t time)
{
    // Nothing else here finds an issuer that no message brought along.
    std::vector<X509Ptr> further = KeyFolder::certificates();
    if (ZuPtr<ZuCertificateStore> const store = getValidationStore()) {
        auto const members = store->getIterator(0);
        while (ZuPtr<ZuCertificate> const member = members ? members->next() : ZuPtr<ZuCertificate>()) {
            auto* const other = interfaceOf<X509CertApple>(static_cast<ZuCertificate*>(member));
            // An empty member is passed over before getX509 could throw for it, and so is this
            // certificate itself, recognized by issuer and serial number.
            if (other && other->certificate_ && !isEqual(other))
                further.push_back(shareCertificate(other->getX509()));
        }
    }
    return evaluateTrust(&certificate(), further, time);
}

unsigned int X509CertApple::checkEx(unsigned int, ZuDate* date, unsigned int* info)
{
    // One moment serves both the chain and the validity test, even when the clock supplies it.
    ZuDate const time = date ? *date : ZuDate::currentTime();
    CertificateTrust const trust = trustAt(time.getStdTime64());
    if (info)
        *info = isSelfSigned() ? 0x08 : 0;

    using namespace ZuCertificateFault;
    unsigned int faults = 0;
    if (!isValidAt(time))
        faults |= outsideValidity;
    // The faults are independent bits and may add up. A missing chain counts as not nested,
    // because isNested alone would accept it.
    if (trust.chain.empty() || !isNested(trust.chain))
        faults |= validityNotNested;
    if (!trust.trusted)
        faults |= notTrusted;
    return faults;
}

ZuPtr<ZuCertificate> X509CertApple::getIssuer()
{
    CertificateTrust const trust = trustAt(ZuDate::currentTime().getStdTime64());
    // The first element is the certificate itself, so a chain of one has no issuer to offer.
    // Whether the chain is trusted doesn't matter here.
    if (trust.chain.size() < 2)
        return {};
    return makeObject<X509CertApple>(shareCertificate(trust.chain[1].get()));
}
