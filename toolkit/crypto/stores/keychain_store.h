// The user's certificates on this machine as a store: either the identities, which have their private key, or all
// certificates. The key folder is read once, when the store is made.

#pragma once

#include "crypto/stores/memory_store.h"

class X509CertApple;

// What add does when the store has a certificate of the same issuer and number.
namespace StoreDisposition {

inline constexpr unsigned int keepNothing = 1;
inline constexpr unsigned int keepOld = 2;
inline constexpr unsigned int replace = 3;
inline constexpr unsigned int addUnseen = 4;
inline constexpr unsigned int addBeside = 5;
inline constexpr unsigned int replaceOlder = 6;

} // namespace StoreDisposition

class CertStoreApple : public BaseCertStore, public ZuCertificateStoreUpdate {
public:
    // Types 1 to 5; type 0 goes by the name, "MY" or "ADDRESSBOOK".
    static ZuPtr<CertStoreApple> create(ZuSession* session, unsigned int type, wchar_t const* name);

    CertStoreApple(ZuSession* session, bool identities);

    void* getInterface(unsigned int id) override;

    ZuPtr<ZuCertificate> add(ZuCertificate* certificate, unsigned int disposition, unsigned int* added) override;
    void append(ZuCertificateStore* other) override;
    ZuPtr<CertificateIterator> getIterator(unsigned int filter) override { return memory_->getIterator(filter); }
    unsigned int getType() override;

    bool setFriendlyName(ZuCertificate*, wchar_t const*) override { return false; }
    // False for certificates that can't be in the key folder.
    bool remove(ZuCertificate* certificate, unsigned int flags) override;

    unsigned int sizeMax(unsigned int flags) const override { return memory_->sizeMax(flags); }
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override
    {
        return memory_->save(data, size, flags);
    }
    // The certificates go into the key folder, too.
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;

private:
    ZuPtr<ZuCertificate> findEqual(ZuCertificate& certificate);

    ZuWeakPtr<ZuSession> const session_;
    bool const identities_;
    ZuPtr<CertStoreCollection> const memory_;
};
