// A session with nothing but what certificates ask of it: a crypto provider, and somebody who knows the passphrases.

#pragma once

#include "crypto/certificates/session_stores.h"
#include "crypto/provider/crypto_provider.h"
#include "crypto/stores/memory_store.h"
#include "foundation/weak_source.h"

#include <Brimcore/foundation/item_stat.h>

#include <string>
#include <vector>

// Most of the interface answers with an empty value. What does work is the crypto provider, the
// stores in memory and the listener for passphrases, which takes its answers from this object and
// notes the questions in it.
class TestSession : public ZuCounted<ZuSession, CryptoProvider, WeakSource<ZuSession>, SessionStores> {
public:
    // What the user answers, one after the other; then nothing.
    std::vector<std::string> passphrases;
    // The names of the items that a passphrase was wanted for, in order, including those that got
    // no answer.
    std::vector<std::wstring> asked;

    TestSession() { initAlgs(); }
    // Weak references are cut here, while the session's own members still exist.
    ~TestSession() override { clearWeakPointer(); }

    void* getInterface(unsigned int id) override { return partOf<ZuSession, CryptoProvider>(this, id); }
    bool addRefIfAlive() override { return doAddRefIfAlive(); }

    wchar_t const* getLocale() override { return L""; }
    ZuPtr<ZuObjectIterator<ZuCompressMethod const*>> getCompressMethodIterator(unsigned int) override { return {}; }
    ZuPtr<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>> getCryptoAlgIterator(unsigned int) override { return {}; }
    wchar_t const* getPath(unsigned int) override { return L""; }
    void setPath(wchar_t const*, unsigned int) override {}
    unsigned int getFlags() override { return 0; }
    void setFlags(unsigned int, unsigned int) override {}
    void setKeyPasswordListener(ZuPasswordListener*) override {}
    ZuPtr<ZuObject> createObject(unsigned int, void*) override { return {}; }

    ZuPtr<ZuCertificateStore> createStore(unsigned int, wchar_t const*) override { return {}; }
    ZuPtr<ZuCertificateStore> createMemStore(ZuCertificateStore*, unsigned int flags) override
    {
        // The store passed in is ignored; the collection belongs to this session and gets only the
        // flags.
        return CertStoreCollection::create(this, flags);
    }
    // Each call makes a new listener, but all of them share the session's list, so an answer given
    // to one is gone for the others. They hold a plain reference, so the session has to outlive
    // them.
    ZuPtr<ZuPasswordListener> getKeyPasswordListener() override { return makeObject<Listener>(*this); }

protected:
    ZuSession* weakTarget() override { return this; }

private:
    class Listener : public ZuCounted<ZuPasswordListener> {
    public:
        explicit Listener(TestSession& session) : session_(session) {}
        void* getInterface(unsigned int) override { return nullptr; }
        unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const& item, unsigned int, unsigned int, unsigned int,
                                    ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
        {
            session_.asked.emplace_back(item.getName().view());
            if (session_.passphrases.empty())
                return none;
            // The copy has to come before erase, which destroys or overwrites the first string.
            // With two passphrases, the third question finds the list empty and is answered with
            // none.
            std::string const answer = session_.passphrases.front();
            session_.passphrases.erase(session_.passphrases.begin());
            password.assign(answer.data(), answer.size());
            return given;
        }

    private:
        TestSession& session_;
    };
};
