// A private key, at hand or still encrypted. An encrypted one is unlocked when it is first needed: the session's
// listener is asked for its passphrase.

#pragma once

#include "crypto/platform/openssl_objects.h"
#include "foundation/weak_source.h"

#include <Brimcore/archive/session.h>

#include <functional>
#include <mutex>
#include <string_view>

class PrivateKey {
public:
    explicit PrivateKey(EvpKeyPtr key) : key_(std::move(key)) {}
    // PKCS#8 in DER; the name tells the user which key it is.
    PrivateKey(ZuBuffer encrypted, wchar_t const* name, ZuSession* session)
        : encrypted_(std::move(encrypted)), name_(name), session_(session)
    {
    }

    // Whether it came unencrypted, so that it may be kept nowhere else.
    bool isPlain() const { return encrypted_.size() == 0; }
    // Empty when nobody knows the passphrase.
    EvpKeyPtr unlock();
    // Forgets an unlocked key, where it can be unlocked again.
    void lock();

private:
    std::mutex mutex_;
    EvpKeyPtr key_;
    ZuBuffer const encrypted_;
    ZuString const name_;
    ZuWeakPtr<ZuSession> const session_;
};

// Asks the session's listener; false when there is none or the user doesn't answer.
bool askPassphrase(ZuSession* session, wchar_t const* name, bool again, SimpleSecureBuffer& passphrase);

enum class Attempt { opened, wrongPassphrase, hopeless };

// Calls open without a passphrase first, then with up to three that the listener gives. True once it has opened.
bool openWithPassphrase(ZuSession* session, wchar_t const* name, std::function<Attempt(std::string_view)> const& open);

// Empty when the passphrase is wrong.
EvpKeyPtr decryptKey(X509_SIG const* pkcs8, std::string_view passphrase);
