// Key rings as certificate stores.

#include "crypto/stores/memory_store.h"
#include "openpgp/key_rings/key_ring_files.h"

#include <Brimcore/foundation/stream.h>

ZuPtr<CertStoreCollection> CertStoreCollection::create(ZuSession* session, ZuStream* keyRing, unsigned int flags)
{
    ZuPtr<CertStoreCollection> const store = create(session, flags);
    store->loadPGP(session, keyRing);
    return store;
}

// The answer is the size of the whole store, including keys that it held before this ring was
// read. The lock covers only the count: the loop runs without it, so keys that another thread has
// added meanwhile may be counted, too.
unsigned int CertStoreCollection::loadPGP(ZuSession* session, ZuStream* keyRing)
{
    constexpr unsigned int copies = 6;
    for (PGPCert* const key : readKeyRing(session, keyRing))
        add(key, copies, nullptr);
    std::lock_guard const lock(mutex_);
    return static_cast<unsigned int>(keys_.size());
}

unsigned int CertStoreCollection::loadPayload(void const* data, unsigned int size, unsigned int)
{
    // Memory streams can write, too; this one doesn't.
    ZuPtr<ZuStream> const stream = zuCreateMemoryStream(static_cast<unsigned char*>(const_cast<void*>(data)), size);
    loadPGP(session_.resolve(), stream);
    // The number of keys from loadPGP is dropped; the caller learns where reading has left the
    // stream.
    return static_cast<unsigned int>(stream->tell());
}
