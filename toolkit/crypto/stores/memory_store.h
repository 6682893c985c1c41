// Certificates in memory, and other stores seen through this one. Its type decides what it takes: own keys with their
// private half only, an address book only without.

#pragma once

#include "crypto/stores/base_certificate_store.h"
#include "crypto/stores/live_iterator.h"
#include "foundation/weak_source.h"

#include <Brimcore/archive/session.h>
#include <Brimcore/crypto/base_certificate.h>

#include <openssl/x509.h>

#include <mutex>

// The certificates' saved forms, one behind the other; answers their size. out is empty when there is nothing to save,
// and else may have zeros at its end.
unsigned int saveCertificates(std::vector<ZuPtr<BaseCert>> const& certificates, ZuBuffer& out, unsigned int flags);

// Where a live iterator stands.
struct CertStoreCollectionPos {
    unsigned int filter = 0;
    // 0 for X.509 certificates, 1 for OpenPGP keys.
    unsigned int list = 0;
    std::size_t index = 0;
};

class CertStoreCollection : public BaseCertStore,
                            public ZuCertificateStoreUpdate,
                            public WeakSource<ZuCertificateStore>,
                            public LiveObjectIteratorHelper<ZuPtr<ZuCertificate>, CertStoreCollectionPos> {
public:
    // Only the low half of the flags counts, which is the type.
    static ZuPtr<CertStoreCollection> create(ZuSession* session, unsigned int flags);
    // With the OpenPGP keys of a key ring.
    static ZuPtr<CertStoreCollection> create(ZuSession* session, ZuStream* keyRing, unsigned int flags);

    CertStoreCollection(ZuSession* session, unsigned int type) : session_(session), type_(type) {}

    void* getInterface(unsigned int id) override;
    bool addRefIfAlive() override { return doAddRefIfAlive(); }

    ZuPtr<ZuCertificate> add(ZuCertificate* certificate, unsigned int flags, unsigned int* added) override;
    unsigned int add(STACK_OF(X509) * certificates);
    void append(ZuCertificateStore* other) override;
    ZuPtr<CertificateIterator> getIterator(unsigned int filter) override;
    using BaseCertStore::select;
    ZuPtr<CertificateIterator> select(unsigned int count, ZuSelect* criteria, unsigned int filter) override;
    unsigned int getType() override;

    // Walks over the store's own certificates, without those of linked stores.
    ZuPtr<CertificateIterator> getInternalIterator(unsigned int filter);
    bool setFriendlyName(ZuCertificate*, wchar_t const*) override { return false; }
    // Removes all certificates that are equal to this one; linked stores keep theirs.
    bool remove(ZuCertificate* certificate, unsigned int flags) override;
    // Removes the first certificate that is equal to this one; false when there is none.
    bool removeCertificate(ZuCertificate* certificate);
    // Empties the store, which then takes everything.
    void close();

    // PKCS#7 without a signature.
    unsigned int sizeMax(unsigned int flags) const override { return save(nullptr, 0, flags); }
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;

    // Adds the keys of a key ring, and answers how many the store then has. These are defined by openpgp, which builds
    // on the stores.
    unsigned int loadPGP(ZuSession* session, ZuStream* keyRing);
    // The same from what save wrote of them; answers the bytes that were read.
    unsigned int loadPayload(void const* data, unsigned int size, unsigned int flags);

protected:
    ~CertStoreCollection() override { clearWeakPointer(); }

    ZuCertificateStore* weakTarget() override { return this; }

private:
    // Whether this store is the other one, or shows it.
    bool reaches(ZuCertificateStore* other);
    ZuPtr<ZuCertificate> getNext(CertStoreCollectionPos& position) override;
    std::vector<ZuPtr<BaseCert>>* listFor(BaseCert& certificate);

    ZuWeakPtr<ZuSession> const session_;
    // Guards all that follows.
    mutable std::mutex mutex_;
    unsigned int type_;
    std::vector<ZuPtr<BaseCert>> certificates_;
    std::vector<ZuPtr<BaseCert>> keys_;
    std::vector<ZuPtr<ZuCertificateStore>> linkedStores_;
};
