// Makes hashes, keys and transforms for the algorithms that are enabled in it. Sessions and certificates are providers.

#pragma once

#include <Brimcore/crypto/crypto_provider.h>
#include <Brimcore/crypto/data_transform.h>
#include <Brimcore/crypto/hash.h>

#include <atomic>

struct ZuAlg;

class CryptoProvider : public ZuCryptoProvider {
public:
    using ZuAlg = ::ZuAlg;

    CryptoProvider();

    void* getInterface(unsigned int id) override;

    ZuPtr<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>> algorithmIterator(unsigned int filter) override;
    ZuPtr<ZuCryptoAlg> createAlgorithm(unsigned int id, unsigned int bits) override;
    void getRandom(void* buffer, unsigned int size) override;

    // Enables algorithms; until it is called there are none. The first word of the mask has a bit for each row of the
    // table.
    void initAlgs(unsigned int const* mask = nullptr, unsigned int words = 0);
    bool isEnabled(ZuAlg const& row) const;

    ZuPtr<ZuHash> createHash(unsigned int id);
    // A key that is derived from the value of a digest, or a random one without it.
    ZuPtr<CryptoKey> createKey(unsigned int id, ZuHash* hash, unsigned int bits, bool flag);
    ZuPtr<CryptoKey> createKey(unsigned int id, unsigned char const* data, unsigned int size, unsigned int bits,
                               int flag);
    // No cipher here uses a salt. Without an IV, that of the key counts.
    ZuPtr<ZuDataTransform> createTransform(bool encrypt, CryptoKey* key, void const* iv, unsigned int ivSize,
                                           void const* salt, unsigned int saltSize);

private:
    // A session enables all again whenever it lists them, while others use it.
    std::atomic<unsigned int> enabled_ = 0;
};
