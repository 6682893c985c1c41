// Encrypts or decrypts one run of data with a key. Each transform has its own cipher state, so one key serves several.

#pragma once

#include "crypto/platform/cipher_state.h"
#include "crypto/provider/crypto_key.h"

#include <Brimcore/crypto/data_transform.h>

class CryptoCrypt : public ZuCounted<ZuDataTransform> {
public:
    void* getInterface(unsigned int id) override { return partOf<ZuDataTransform>(this, id); }

    unsigned int capabilities() const override { return 1; }
    unsigned int inputBlockSize() const override { return key_->getBlockSize(); }
    unsigned int outputBlockSize() const override { return key_->getBlockSize(); }
    unsigned int transform(void const* in, unsigned int inSize, void* out, unsigned int outSize, bool final) override;

protected:
    // Without an IV that of the key counts, as it is at the first call.
    CryptoCrypt(bool encrypt, CryptoKey* key, void const* iv, unsigned int ivSize);

private:
    void start();

    bool encrypt_;
    ZuPtr<CryptoKey> key_;
    ZuBuffer iv_;
    std::optional<CipherState> state_;
};

class CryptoEncrypt : public CryptoCrypt {
public:
    CryptoEncrypt(CryptoKey* key, void const* iv, unsigned int ivSize) : CryptoCrypt(true, key, iv, ivSize) {}
};

class CryptoDecrypt : public CryptoCrypt {
public:
    CryptoDecrypt(CryptoKey* key, void const* iv, unsigned int ivSize)
        : CryptoCrypt(false, key, iv, ivSize), capabilities_(inputBlockSize() == 1 ? 1 : 1 | holdsBlock)
    {
    }

    unsigned int capabilities() const override { return capabilities_; }

private:
    unsigned int capabilities_;
};
