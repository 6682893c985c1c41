/*
 * Builds the session and guards the state that its callers share. Creation sets the flags first
 * and then the algorithms. Paths and flags are read and written under one mutex, the password
 * listener under another, so that a key can ask for the listener while the session is locked.
 */
#include "archive/session/session.h"

#include "crypto/stores/ldap_directory.h"
#include "crypto/strong_encryption/crypto_method.h"

#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/foundation/file_names.h>

ZuPtr<ZuSession> zuCreateSession(wchar_t const* locale)
{
    return Session::create(locale);
}

wchar_t const* zuGetBuildStringBrimcore()
{
    return L"Brimcore " BRIMCORE_VERSION;
}

ZuPtr<Session> Session::create(wchar_t const* locale)
{
    auto session = makeObject<Session>(locale);
    session->setFlags(1 | ZuSessionFlag::keyRings, 0);
    session->initAlgs();
    return session;
}

Session::~Session()
{
    clearWeakPointer();
}

void* Session::getInterface(unsigned int id)
{
    return partOf<ZuSession, Session, CryptoProvider>(this, id);
}

ZuPtr<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>> Session::getCryptoAlgIterator(unsigned int filter)
{
    std::lock_guard const lock(mutex_);
    initAlgs();
    return algorithmIterator(filter);
}

wchar_t const* Session::getPath(unsigned int index)
{
    if (index >= paths_.size())
        throw ZuException(ZuStatus::invalidArgument);
    std::lock_guard const lock(mutex_);
    return paths_[index];
}

void Session::setPath(wchar_t const* path, unsigned int index)
{
    if (index >= paths_.size())
        throw ZuException(ZuStatus::invalidArgument);
    ZuString wanted = path;
    if (index == folder && !wanted.empty()) {
        ZuString trimmed;
        // Only a non-empty folder path is normalised; an empty one is stored as it is. The work is
        // done before the lock is taken.
        zuFileNameTrimName(trimmed, wanted, ZU_OS_LOCAL, ZuTrim::relative | ZuTrim::dropFinalSlash);
        wanted = trimmed;
    }
    std::lock_guard const lock(mutex_);
    paths_[index] = std::move(wanted);
}

unsigned int Session::getFlags()
{
    std::lock_guard const lock(mutex_);
    return flags_;
}

void Session::setFlags(unsigned int value, unsigned int mask)
{
    std::lock_guard const lock(mutex_);
    setRealFlags(value, mask);
}

void Session::setRealFlags(unsigned int value, unsigned int mask)
{
    // These bits outlive any mask: once set, they stay for the session's life.
    constexpr unsigned int onceSet = 0x8300;
    constexpr unsigned int neverSet = 0x8000;
    constexpr unsigned int request = 0x0080;
    constexpr unsigned int requested = 0x0200;
    // With a mask of 0 the new bits are merely added: 1 with 0x2001 gives 0x2001. A value of
    // 0x0080 isn't kept as such but turns into 0x0200, which then stays. 0x8000 in the value is
    // ignored.
    flags_ = (flags_ & (onceSet | ~mask)) | (value & ~neverSet);
    if (flags_ & request)
        flags_ = (flags_ & ~request) | requested;
}

void Session::setKeyPasswordListener(ZuPasswordListener* listener)
{
    // Declared before the lock, so it is destroyed after it: the old listener, swapped in here, is
    // let go with the mutex already free.
    ZuPtr<ZuPasswordListener> held = listener;
    std::lock_guard const lock(listenerMutex_);
    std::swap(held, keyPasswordListener_);
}

ZuPtr<ZuPasswordListener> Session::getKeyPasswordListener()
{
    std::lock_guard const lock(listenerMutex_);
    return keyPasswordListener_;
}

ZuPtr<ZuObject> Session::createObject(unsigned int id, void*)
{
    if (id == zuInterfaceNumber<ZuCertificateStore>)
        return createMemStore(nullptr, ZuStoreType::memory);
    if (id == zuInterfaceNumber<ZuCertificateLdap>)
        return CertificateLdap::create(this);
    return {};
}

ZuPtr<ZuCryptoMethod> Session::createMethod()
{
    return makeObject<CryptoMethod>(this);
}
