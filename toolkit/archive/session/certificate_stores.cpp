#include "archive/session/session.h"
#include "crypto/stores/keychain_store.h"

#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/foundation/file_system.h>

#include <cstdlib>
#include <vector>

namespace {

// A request is the type of the store with these bits above it.
constexpr unsigned int typeMask = 0xFFFF;
constexpr unsigned int ignoredBits = 0x30000;
constexpr unsigned int composed = 0x40000;
constexpr unsigned int withKeyRings = 0x80000;
constexpr unsigned int withStore = 0x80000000;
constexpr unsigned int cacheKey = 0xFFFFF;

unsigned int typeNamed(wchar_t const* name)
{
    if (!name || !*name)
        return ZuStoreType::memory;
    constexpr struct {
        wchar_t const* name;
        unsigned int type;
    } types[] = {{L"MY", ZuStoreType::ownKeys},
                 {L"AddressBook", ZuStoreType::addressBook},
                 {L"CA", ZuStoreType::authorities},
                 {L"ROOT", ZuStoreType::roots}};
    for (auto const& known : types) {
        if (ZuString::compareIgnoreCase(name, known.name) == 0)
            return known.type;
    }
    throw ZuException(ZuStatus::invalidArgument);
}

} // namespace

ZuPtr<ZuCertificateStore> Session::createStore(unsigned int request, wchar_t const* name)
{
    std::lock_guard const lock(mutex_);
    request &= ~ignoredBits;
    if (!(flags_ & ZuSessionFlag::keyRings))
        request &= ~withKeyRings;
    if ((request & typeMask) == 0)
        request |= typeNamed(name);
    switch (request & typeMask) {
    case ZuStoreType::memory:
        return CertStoreCollection::create(this, request);
    case ZuStoreType::ownKeys:
    case ZuStoreType::addressBook:
        break;
    case ZuStoreType::authorities:
    case ZuStoreType::roots:
        // Key rings hold no authorities.
        if ((request & withKeyRings) && !(request & composed))
            throw ZuException(ZuStatus::invalidArgument);
        request &= ~withKeyRings;
        break;
    default:
        throw ZuException(ZuStatus::invalidArgument);
    }
    return request & (composed | withKeyRings) ? composeStore(request) : getStore(request);
}

// An address book also has the user's own certificates: people encrypt for themselves, too.
ZuPtr<ZuCertificateStore> Session::composeStore(unsigned int request)
{
    unsigned int const type = request & typeMask;
    std::vector<unsigned int> types = {type};
    if (type == ZuStoreType::addressBook)
        types.insert(types.begin(), ZuStoreType::ownKeys);
    std::vector<unsigned int> parts;
    if (request & composed)
        parts = types;
    if (request & withKeyRings) {
        for (unsigned int const part : types)
            parts.push_back(part | withKeyRings);
    }
    if (parts.size() == 1)
        return getStore(parts.front());

    ZuPtr<ZuCertificateStore>& store = stores_[request & cacheKey];
    if (store)
        return store;
    ZuPtr<CertStoreCollection> const collection = CertStoreCollection::create(this, type);
    for (unsigned int const part : parts) {
        // What can't be opened is left out.
        try {
            if (ZuPtr<ZuCertificateStore> const opened = getStore(part))
                collection->append(opened);
        } catch (ZuException const&) {
        }
    }
    return store = collection;
}

ZuPtr<ZuCertificateStore> Session::getStore(unsigned int request)
{
    ZuPtr<ZuCertificateStore>& store = stores_[request & (typeMask | withKeyRings)];
    if (store)
        return store;
    if (!(request & withKeyRings))
        store = CertStoreApple::create(this, request, nullptr);
    else if (ZuPtr<ZuStream> const keyRing = getKeyRingPGP(request & typeMask))
        store = CertStoreCollection::create(this, keyRing, request);
    return store;
}

// The file that the session or the environment names, or else one where OpenPGP programs have kept theirs.
ZuPtr<ZuStream> Session::getKeyRingPGP(unsigned int type)
{
    bool const isSecret = type == ZuStoreType::ownKeys;
    auto const open = [](wchar_t const* path) {
        constexpr unsigned int shared = 3;
        unsigned int status = 0;
        return zuCreateFileStream(path, ZuFileAccess::read, shared, ZuFileDisposition::openExisting, &status);
    };
    ZuString& path = paths_[isSecret ? secretKeyRing : publicKeyRing];
    if (path.empty())
        path = std::getenv(isSecret ? "ZU_OPENPGP_SECRET_RING" : "ZU_OPENPGP_PUBLIC_RING");
    if (!path.empty())
        return open(path);

    constexpr wchar_t const* secretFiles[] = {L"/.pgp/secring.skr", L"/.gnupg/secring.gpg"};
    constexpr wchar_t const* publicFiles[] = {L"/.pgp/pubring.pkr", L"/.gnupg/pubring.gpg"};
    ZuString home;
    if (!zuCreateFileSystem()->getUserDirectory(home, 0))
        return {};
    for (wchar_t const* const file : isSecret ? secretFiles : publicFiles) {
        ZuString const candidate = ZuString(home).append(file);
        if (ZuPtr<ZuStream> const keyRing = open(candidate)) {
            path = candidate;
            return keyRing;
        }
    }
    return {};
}

ZuPtr<ZuCertificateStore> Session::createMemStore(ZuCertificateStore*, unsigned int flags)
{
    ZuPtr<CertStoreCollection> const store = CertStoreCollection::create(this, flags);
    if (flags & withStore)
        store->append(createStore(flags & ~withStore, nullptr));
    return store;
}
