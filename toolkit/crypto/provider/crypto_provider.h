// Makes hashes, keys and transforms for the algorithms that are enabled in it. Sessions and certificates are providers.

#pragma once

#include "crypto/provider/algorithm_table.h"

#include <Brimcore/crypto/data_transform.h>
#include <Brimcore/crypto/hash.h>

#include <atomic>

class CryptoProvider : public ZuCryptoProvider {
public:
    using ZuAlg = ::ZuAlg;

    CryptoProvider();

    void* getInterface(unsigned int id) override;

    ZuPtr<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>> algorithmIterator(unsigned int filter) override;
    ZuPtr<ZuCryptoAlg> createAlgorithm(unsigned int id, unsigned int bits) override;
    void getRandom(void* buffer, unsigned int size) override;

    // Nothing is enabled before. The first word of the mask has a bit for each row of the table.
    void initAlgs(unsigned int const* mask = nullptr, unsigned int words = 0);
    bool isEnabled(ZuAlg const& row) const { return enabled_ >> (&row - g_algs) & 1; }

    ZuPtr<ZuHash> createHash(unsigned int id);
    // Derived from the value of a digest, or without one random.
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

class CryptoAlgorithm : public ZuCounted<ZuCryptoAlg> {
public:
    explicit CryptoAlgorithm(ZuAlg const& row) : row_(row), name_(row.name) {}

    void* getInterface(unsigned int id) override { return partOf<ZuCryptoAlg>(this, id); }

    unsigned int id() const override { return row_.id; }
    ZuString const& name() const override { return name_; }
    unsigned int length() const override { return row_.bits; }
    void const* data() const override;
    unsigned int flags() const override { return row_.flags; }
    unsigned int version() const override { return row_.version; }

    ZuAlg const& row() const { return row_; }

private:
    ZuAlg const& row_;
    ZuString name_;
};

class DefCryptoProvider : public ZuCounted<CryptoProvider> {
public:
    static ZuPtr<DefCryptoProvider> create() { return makeObject<DefCryptoProvider>(); }

    DefCryptoProvider() { initAlgs(); }
};
