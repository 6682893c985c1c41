// A strong encryption that was set up for items, with what it was asked for: the next item like it uses it again.

#pragma once

#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/crypto/crypto_method.h>

class CryptoMethodCache : public ZuCounted<ZuObject> {
public:
    CryptoMethodCache(ZuCryptoMethod* method, ZuCertificateStore* recipients, unsigned int requestedFlags,
                      bool isAnswered)
        : method_(method), recipients_(recipients), requestedFlags_(requestedFlags), isAnswered_(isAnswered)
    {
    }

    // Answers for the method first, then for the store.
    void* getInterface(unsigned int id) override
    {
        void* const part = method_->getInterface(id);
        return part || !recipients_ ? part : recipients_->getInterface(id);
    }

    ZuCryptoMethod* getMethod() const { return method_; }
    ZuCertificateStore* getRecipients() const { return recipients_; }
    unsigned int getRequestedFlags() const { return requestedFlags_; }
    // Whether a listener gave the secret.
    bool isAnswered() const { return isAnswered_; }

private:
    ZuPtr<ZuCryptoMethod> method_;
    ZuPtr<ZuCertificateStore> recipients_;
    unsigned int requestedFlags_;
    bool isAnswered_;
};
