// Digests, computed by OpenSSL.

#pragma once

#include "crypto/platform/openssl_objects.h"
#include "crypto/provider/crypto_provider.h"

#include <array>

class CryptoHash : public ZuCounted<ZuHash> {
public:
    static ZuPtr<CryptoHash> create(CryptoProvider* provider, ZuCryptoAlg* algorithm);

    CryptoHash(CryptoProvider* provider, ZuCryptoAlg* algorithm);

    void* getInterface(unsigned int id) override { return partOf<ZuHash, CryptoHash>(this, id); }

    // Answers the low 16 bits alone, so 0x1800C would become 0x800C.
    unsigned int getAlgorithmID() const override { return algorithm_->id() & 0xFFFF; }
    void calculate(void const* data, unsigned int size) override;
    void getHashValue(ZuBuffer& value) override;
    void setHashValue(void const* value, unsigned int size) override;
    void reset() override;

    CryptoProvider* getProvider() const { return provider_; }
    ZuCryptoAlg* getAlgorithm() const { return algorithm_; }

protected:
    ~CryptoHash() override;

private:
    void start();
    void finish();

    ZuPtr<CryptoProvider> provider_;
    ZuPtr<ZuCryptoAlg> algorithm_;
    OpenSslPtr<EVP_MD_CTX, EVP_MD_CTX_free> context_;
    // Set by any data that isn't empty. Together with length_ it tells reset whether the context
    // has moved on since start.
    bool used_ = false;
    // Has room for the longest digest OpenSSL knows; only the first length_ bytes mean anything,
    // and none before finish has run.
    std::array<unsigned char, EVP_MAX_MD_SIZE> value_;
    // 0 until the value is taken.
    unsigned int length_ = 0;
};
