// Keyed digests (HMAC), which authenticate encrypted entries.

#pragma once

#include "crypto/platform/openssl_objects.h"
#include "crypto/provider/crypto_provider.h"

#include <array>

class CryptoHMAC : public ZuCounted<ZuHash> {
public:
    // The key must be as long as the digest, or longer.
    static ZuPtr<CryptoHMAC> create(ZuCryptoAlg* algorithm, void const* key, unsigned int keySize);

    explicit CryptoHMAC(CryptoAlgorithm* algorithm);

    // Starts anew with another key.
    void init(void const* key, unsigned int keySize);

    void* getInterface(unsigned int id) override { return partOf<ZuHash>(this, id); }

    unsigned int getAlgorithmID() const override { return (algorithm_->id() | 0x200) & 0xFFFF; }
    void calculate(void const* data, unsigned int size) override;
    void getHashValue(ZuBuffer& value) override;
    void setHashValue(void const* value, unsigned int size) override;
    void reset() override;

private:
    void finish();

    ZuPtr<CryptoAlgorithm> algorithm_;
    OpenSslPtr<EVP_MAC_CTX, EVP_MAC_CTX_free> context_;
    std::array<unsigned char, EVP_MAX_MD_SIZE> value_;
    // 0 until the value is taken.
    std::size_t length_ = 0;
};
