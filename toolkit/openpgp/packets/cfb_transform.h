// The cipher mode of all OpenPGP data: each byte is encrypted as it comes, so the output is as long as the input.

#pragma once

#include "crypto/platform/cipher_state.h"
#include "crypto/provider/crypto_key.h"

#include <Brimcore/crypto/data_transform.h>

class PgpCfbTransform : public ZuCounted<ZuDataTransform> {
public:
    // Without an IV it is all zeros. A cipher that OpenSSL doesn't have here gives 509.
    static ZuPtr<PgpCfbTransform> create(bool encrypt, CryptoKey* key, std::span<unsigned char const> iv = {});

    explicit PgpCfbTransform(CipherState state) : state_(std::move(state)) {}

    void* getInterface(unsigned int id) override { return partOf<ZuDataTransform>(this, id); }
    unsigned int capabilities() const override { return 1; }
    unsigned int inputBlockSize() const override { return 1; }
    unsigned int outputBlockSize() const override { return 1; }
    unsigned int transform(void const* in, unsigned int inSize, void* out, unsigned int outSize, bool final) override;

private:
    CipherState state_;
};
