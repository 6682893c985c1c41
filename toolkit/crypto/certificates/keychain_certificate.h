// An X.509 certificate, with its private key where the user has that. The user's own ones live in the key folder.

#pragma once

#include "crypto/certificates/x509_certificate.h"
#include "crypto/platform/certificate_trust.h"
#include "crypto/platform/private_key.h"

#include <Brimcore/crypto/certificate_store.h>

#include <mutex>
#include <vector>

class X509CertApple : public BaseCertOpenSSL {
public:
    // Takes a copy. What OpenSSL can't encode leaves an object that answers 103.
    static ZuPtr<X509CertApple> create(X509* certificate);

    explicit X509CertApple(X509Ptr certificate, std::shared_ptr<PrivateKey> key = {});

    void* getInterface(unsigned int id) override;

    bool hasPrivateKey() override { return key_ != nullptr; }
    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

    wchar_t const* getCachedSubjectCN(unsigned int flags) override;
    bool getCachedHash(ZuBuffer& value, unsigned int kind) override;
    X509* getX509() override;
    // Held weakly, since stores hold their certificates. Of several the newest counts that is still there.
    ZuPtr<ZuCertificateStore> getValidationStore() override;
    void setValidationStore(ZuCertificateStore* store) override;

    // Into the key folder and out of it. A private key only gets there with a passphrase, which the session's listener
    // gives; without one nothing is written, and the answer is false.
    bool addMeToKeychain(ZuSession* session);
    void removeMeFromKeychain(bool withKey);

    // keychain_certificate_trust.cpp
    unsigned int checkEx(unsigned int flags, ZuDate* date, unsigned int* info) override;
    ZuPtr<ZuCertificate> getIssuer() override;

    // keychain_certificate_keys.cpp
    bool signHash(ZuSession* session, ZuHash* hash, ZuBuffer& signature, unsigned int flags) override;
    bool verifyHash(ZuSession* session, ZuHash* hash, unsigned char const* signature, unsigned int size,
                    unsigned int flags) override;
    void exportKey(ZuSession* session, CryptoKey* key, ZuBuffer& blob, unsigned int flags) override;
    ZuPtr<CryptoKey> importKey(ZuSession* session, unsigned char const* blob, unsigned int size,
                               unsigned int flags) override;
    void clearPrivateKey() override;

private:
    X509& certificate() const;
    CertificateTrust trustAt(std::time_t time);

    X509Ptr const certificate_;
    std::shared_ptr<PrivateKey> const key_;

    // Guards what follows. One certificate serves all threads of a session.
    std::mutex mutex_;
    ZuString subjectName_;
    ZuBuffer sha1_;
    ZuBuffer publicKeySha1_;
    std::vector<ZuWeakPtr<ZuCertificateStore>> validationStores_;
};
