// The session, which is also the crypto provider of all that is done in it.

#pragma once

#include "crypto/certificates/session_stores.h"
#include "crypto/provider/crypto_provider.h"
#include "foundation/weak_source.h"

#include <Brimcore/archive/session.h>
#include <Brimcore/foundation/stream.h>

#include <array>
#include <map>

namespace ZuSessionFlag {

inline constexpr unsigned int keyRings = 0x2000; // certificate stores may take in OpenPGP key rings

} // namespace ZuSessionFlag

class Session : public ZuCounted<ZuSession, CryptoProvider, WeakSource<ZuSession>, SessionStores> {
public:
    static ZuPtr<Session> create(wchar_t const* locale);
    explicit Session(wchar_t const* locale) : locale_(locale) {}
    ~Session() override;

    void* getInterface(unsigned int id) override;

    wchar_t const* getLocale() override { return locale_; }
    ZuPtr<ZuObjectIterator<ZuCompressMethod const*>> getCompressMethodIterator(unsigned int capabilities) override;
    ZuPtr<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>> getCryptoAlgIterator(unsigned int filter) override;
    wchar_t const* getPath(unsigned int index) override;
    void setPath(wchar_t const* path, unsigned int index) override;
    unsigned int getFlags() override;
    void setFlags(unsigned int value, unsigned int mask) override;
    void setKeyPasswordListener(ZuPasswordListener* listener) override;
    ZuPtr<ZuObject> createObject(unsigned int id, void* parameter) override;

    // For those that hold the session's lock.
    unsigned int getRealFlags() const { return flags_; }
    void setRealFlags(unsigned int value, unsigned int mask);

    ZuPtr<ZuPasswordListener> getKeyPasswordListener() override;
    bool isFIPS140Capable() const { return false; }
    unsigned int checkFIPS140Mode() const { return 0; }
    static unsigned short setFIPS140Mode(unsigned short mode) { return mode == 1 ? 3 : 0; }
    ZuPtr<ZuCryptoMethod> createMethod();

    // certificate_stores.cpp
    ZuPtr<ZuCertificateStore> createStore(unsigned int request, wchar_t const* name) override;
    ZuPtr<ZuCertificateStore> createMemStore(ZuCertificateStore*, unsigned int flags) override;

    bool addRefIfAlive() override { return doAddRefIfAlive(); }

protected:
    ZuSession* weakTarget() override { return this; }

private:
    ZuPtr<ZuCertificateStore> composeStore(unsigned int request);
    ZuPtr<ZuCertificateStore> getStore(unsigned int request);
    ZuPtr<ZuStream> getKeyRingPGP(unsigned int type);

    std::mutex mutex_;
    unsigned int flags_ = 1;
    ZuString const locale_;
    std::array<ZuString, 3> paths_;
    // Keys ask for it while they are locked, and the session reads keys while it is.
    std::mutex listenerMutex_;
    ZuPtr<ZuPasswordListener> keyPasswordListener_;
    // By the request that opened them.
    std::map<unsigned int, ZuPtr<ZuCertificateStore>> stores_;
};
