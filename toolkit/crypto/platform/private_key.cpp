/*
 * Unlocks private keys with passphrases from the session's listener. PrivateKey::unlock parses the
 * encrypted key once and gives openWithPassphrase a callback, which passes each candidate to
 * decryptKey. What was decrypted stays in key_, guarded by mutex_, so the user isn't asked again
 * until lock is called.
 */
#include "crypto/platform/private_key.h"

#include "crypto/certificates/session_stores.h"
#include "crypto/provider/openssl_binding.h"

#include <Brimcore/foundation/item_stat.h>

#include <openssl/pkcs12.h>

namespace {

constexpr int mostRequests = 3;

} // namespace

bool askPassphrase(ZuSession* session, wchar_t const* name, bool again, SimpleSecureBuffer& passphrase)
{
    // A null session and one of another class both end up without a listener, and thus with false.
    auto* const stores = dynamic_cast<SessionStores*>(session);
    ZuPtr<ZuPasswordListener> const listener = stores ? stores->getKeyPasswordListener() : ZuPtr<ZuPasswordListener>();
    if (!listener)
        return false;
    ZuStat item(nullptr, 0);
    item.setName(name);
    return listener->onNeedPassword(nullptr, item, again ? ZuPasswordListener::forKeyAgain : ZuPasswordListener::forKey,
                                    0, 0, passphrase, nullptr) == ZuPasswordListener::given;
}

bool openWithPassphrase(ZuSession* session, wchar_t const* name, std::function<Attempt(std::string_view)> const& open)
{
    Attempt last = open({});
    // Only a wrong passphrase leads to another question; hopeless ends the loop at once. With two
    // wrong answers and then the right one, open runs four times, counting the first try, and
    // again is false, true, true.
    for (int i = 0; i < mostRequests && last == Attempt::wrongPassphrase; ++i) {
        SimpleSecureBuffer passphrase;
        if (!askPassphrase(session, name, i > 0, passphrase))
            return false;
        last = open({reinterpret_cast<char const*>(passphrase.bytes()), passphrase.size()});
    }
    return last == Attempt::opened;
}

EvpKeyPtr decryptKey(X509_SIG const* pkcs8, std::string_view passphrase)
{
    OSSL_LIB_CTX* const context = _zuGetInitOpenSSL().context();
    OpenSslPtr<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> const information(
        PKCS8_decrypt_ex(pkcs8, passphrase.data() ? passphrase.data() : "", passphrase.size(), context, nullptr));
    return EvpKeyPtr(information ? EVP_PKCS82PKEY_ex(information.get(), context, nullptr) : nullptr);
}

EvpKeyPtr PrivateKey::unlock()
{
    // Held while the user is asked: a second thread waits for the answer rather than asking again.
    std::lock_guard const lock(mutex_);
    if (key_ || encrypted_.size() == 0)
        return shareKey(key_.get());
    ExpectedErrors const errors;
    unsigned char const* data = encrypted_.bytes();
    OpenSslPtr<X509_SIG, X509_SIG_free> const box(d2i_X509_SIG(nullptr, &data, encrypted_.size()));
    if (!box)
        return {};
    // The answer isn't needed, as key_ stays empty unless an attempt has opened it.
    openWithPassphrase(session_.resolve(), name_, [&](std::string_view passphrase) {
        key_ = decryptKey(box.get(), passphrase);
        return key_ ? Attempt::opened : Attempt::wrongPassphrase;
    });
    return shareKey(key_.get());
}

void PrivateKey::lock()
{
    std::lock_guard const lock(mutex_);
    // A plain key stays, since there is nothing to get it back from. Keys that unlock has handed
    // out hold their own references and remain usable.
    if (encrypted_.size())
        key_.reset();
}
