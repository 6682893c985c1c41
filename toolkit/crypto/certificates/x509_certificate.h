// What can be read from an X.509 certificate. The derived class supplies the certificate itself.

#pragma once

#include "crypto/platform/openssl_objects.h"

#include <Brimcore/crypto/base_certificate.h>

class BaseCertOpenSSL : public BaseCert {
public:
    void* getInterface(unsigned int id) override;

    using BaseCert::getBlob;
    bool getBlob(ZuBuffer& blob, unsigned int flags) override;
    bool getDate(ZuDate& date, unsigned int flags) override;
    bool getText(ZuString& text, unsigned int flags) override;
    unsigned int check(unsigned int flags, unsigned int* info) override { return checkEx(flags, nullptr, info); }
    bool isEqual(ZuCertificate* other) override;
    bool isEncryptionKey() override;
    bool isSigningKey() override;
    // 1: signed by itself; 2: not an authority.
    unsigned int getFlags() override;
    unsigned int getType() override { return 1; }
    bool hasName(wchar_t const* name, unsigned int flags) override;
    void getCertificateID(CertificateID& id) override;

    // Between OpenSSL's form of a signature and the one that archives hold.
    virtual void formatSignatureData(ZuBuffer& out, ZuBuffer& in, int keyType);
    virtual void unformatSignatureData(ZuBuffer& out, unsigned char const* data, unsigned int size, int keyType);

    virtual wchar_t const* getCachedSubjectCN(unsigned int flags) = 0;
    virtual bool getCachedHash(ZuBuffer& value, unsigned int kind) = 0;
    // Further certificates that may lead to a trusted issuer.
    virtual ZuPtr<ZuCertificateStore> getValidationStore() = 0;
    virtual X509* getX509() = 0;
    virtual void setValidationStore(ZuCertificateStore* store) = 0;

    unsigned int getName(ZuString& text, unsigned int flags);
    void calculateHash(ZuBuffer& value, unsigned int kind);

    // 2: the signature is the signer's; 4: so is the issuer's name; 1: both; 8: and the signer is this certificate.
    unsigned int verifySigner(BaseCertOpenSSL* signer);
    bool isValidAt(ZuDate date);
    bool isSelfSigned() { return verifySigner(this) & 8; }
    unsigned int mightBeSelfSigned() { return verifySigner(this); }

private:
    bool hasKeyUsage(unsigned int usage);
    bool isAuthority();
};
