/*
 * Holds one certificate with its optional private key, and caches its name, its SHA-1 hashes and
 * the stores to search for issuers. The certificate and the key pointer never change after
 * construction, so only the caches need the mutex. Access to the certificate goes through
 * certificate(), which turns an empty object into an exception.
 */
#include "crypto/certificates/keychain_certificate.h"

#include "crypto/platform/key_folder.h"

#include <algorithm>

ZuPtr<X509CertApple> X509CertApple::create(X509* certificate)
{
    // Encoding and decoding again makes the copy independent of the caller's object.
    ZuBuffer const der = certificate ? encodeCertificate(certificate) : ZuBuffer();
    return makeObject<X509CertApple>(der.size() ? decodeCertificate(der.span()) : X509Ptr());
}

X509CertApple::X509CertApple(X509Ptr certificate, std::shared_ptr<PrivateKey> key)
    : certificate_(std::move(certificate)), key_(std::move(key))
{
    initAlgs();
}

void* X509CertApple::getInterface(unsigned int id)
{
    void* const part = partOf<X509CertApple>(this, id);
    return part ? part : BaseCertOpenSSL::getInterface(id);
}

X509& X509CertApple::certificate() const
{
    if (!certificate_)
        throw ZuException(ZuStatus::emptyObject);
    return *certificate_;
}

X509* X509CertApple::getX509()
{
    return &certificate();
}

unsigned int X509CertApple::sizeMax(unsigned int) const
{
    return encodeCertificate(&certificate()).size();
}

unsigned int X509CertApple::save(void* data, unsigned int size, unsigned int) const
{
    ZuBuffer const der = encodeCertificate(&certificate());
    // Nothing is written unless the whole encoding fits.
    if (!data || size == 0 || der.size() > size)
        throw ZuException(ZuStatus::invalidArgument);
    std::ranges::copy(der.span(), static_cast<unsigned char*>(data));
    return der.size();
}

wchar_t const* X509CertApple::getCachedSubjectCN(unsigned int)
{
    // The mutex is not recursive: getName runs under it and must not come back here, as getText
    // would. An empty name isn't remembered but looked up again.
    std::lock_guard const lock(mutex_);
    if (subjectName_.empty())
        getName(subjectName_, ZuCertificateInfo::subject | ZuCertificateInfo::shortName);
    return subjectName_;
}

bool X509CertApple::getCachedHash(ZuBuffer& value, unsigned int kind)
{
    bool const ofKey = kind == ZuCertificateInfo::publicKeySha1;
    // Only the two SHA-1 values are cached; calculateHash refuses a kind that it doesn't know.
    if (!ofKey && kind != ZuCertificateInfo::sha1) {
        calculateHash(value, kind);
        return true;
    }
    std::lock_guard const lock(mutex_);
    ZuBuffer& cached = ofKey ? publicKeySha1_ : sha1_;
    if (cached.size() == 0)
        calculateHash(cached, kind);
    // Read under the lock, since another thread may be filling the cache.
    value = cached;
    return true;
}

ZuPtr<ZuCertificateStore> X509CertApple::getValidationStore()
{
    std::lock_guard const lock(mutex_);
    while (!validationStores_.empty()) {
        // Resolving gives a strong reference, so the store can't vanish between the test and its
        // use by the caller.
        if (ZuPtr<ZuCertificateStore> const store = validationStores_.back().resolve())
            return store;
        validationStores_.pop_back();
    }
    return {};
}

void X509CertApple::setValidationStore(ZuCertificateStore* store)
{
    std::lock_guard const lock(mutex_);
    // Without this, a certificate that meets many short-lived stores would collect dead entries.
    std::erase_if(validationStores_, [](auto const& old) { return !old.resolve(); });
    validationStores_.emplace_back(store);
}

bool X509CertApple::addMeToKeychain(ZuSession* session)
{
    return KeyFolder::add(&certificate(), key_.get(), session);
}

void X509CertApple::removeMeFromKeychain(bool withKey)
{
    KeyFolder::remove(&certificate(), withKey);
}
