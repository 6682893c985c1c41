// The provider's algorithms, and a provider that nothing else stands behind.

#pragma once

#include "crypto/provider/algorithm_table.h"

#include <Brimcore/crypto/base_provider.h>

// Presents one row of the table as an algorithm object. It keeps a reference, and data() finds the
// OpenSSL object by the row's address, so the row has to be an element of g_algs and not a copy of
// one.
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

    // Without a mask the whole table is turned on.
    DefCryptoProvider() { initAlgs(); }
};
