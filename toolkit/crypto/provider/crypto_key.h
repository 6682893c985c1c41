// The secret key of a cipher: given, derived from a password's digest, random, or unwrapped with another key.

#pragma once

#include "crypto/provider/crypto_provider.h"

class CryptoKey : public ZuCounted<ZuObject> {
public:
    explicit CryptoKey(CryptoProvider* provider, ZuCryptoAlg* algorithm = nullptr)
        : provider_(provider), algorithm_(algorithm)
    {
    }

    void* getInterface(unsigned int id) override { return partOf<CryptoKey>(this, id); }

    void setKeyData(bool, unsigned int id, unsigned char const* data, unsigned int size, unsigned int bits, int);
    unsigned char const* getKeyData() const { return data_.bytes(); }
    std::span<unsigned char const> getKey() const { return data_.span(); }
    // Whether there are as many bytes as the cipher reads.
    bool fitsCipher() const { return algorithm_ && data_.size() == keySize(*algorithm_); }

    // The derivation that ZIP's strong encryption is defined by. Without a digest the key is random.
    void derive(unsigned int id, ZuHash* hash, unsigned int bits);

    ZuCryptoAlg* getAlgorithm() const { return algorithm_; }
    // Old archives name RC2 by either of its numbers; nothing else can be switched. Answers the algorithm before.
    ZuPtr<ZuCryptoAlg> switchAlgorithm(ZuCryptoAlg* algorithm);

    // A stream cipher has blocks of 1 byte. The IV is as long as a block.
    unsigned int getBlockSize() const;
    unsigned int getIVSize() const { return getBlockSize(); }
    // Empty for a stream cipher, and while none is set.
    void getIV(ZuBuffer& iv) const;
    void setIV(void const* iv, unsigned int size) { iv_ = fitIV(iv, size); }
    // The IV as the cipher takes it: cut, or filled up with zeros.
    ZuBuffer fitIV(void const* iv, unsigned int size) const;

    // Keys have no salt.
    void getSalt(ZuBuffer&) const {}
    void setSalt(void const*, unsigned int) {}

    // Encrypts this key with another one; both must be for AES.
    void wrap(ZuBuffer& out, unsigned char const* iv, unsigned int ivSize, CryptoKey* wrappingKey) const;
    void unwrap(ZuBuffer const& wrapped, unsigned char const* iv, unsigned int ivSize, ZuCryptoAlg* algorithm,
                CryptoKey* wrappingKey);

    // How many bytes the cipher reads.
    static unsigned int keySize(ZuCryptoAlg const& algorithm);

private:
    ZuPtr<CryptoProvider> provider_;
    ZuBuffer iv_;
    SimpleSecureBuffer data_;
    ZuPtr<ZuCryptoAlg> algorithm_;
};
