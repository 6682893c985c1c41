#include "archive/session/session.h"
#include "crypto/stores/keychain_store.h"

#include <Brimcore/crypto/certificate_functions.h>

#include <vector>

namespace {

// What a request adds to the type of the store.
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
        // Key rings have none of these.
        if ((request & withKeyRings) && !(request & composed))
            throw ZuException(ZuStatus::invalidArgument);
        request &= ~withKeyRings;
        break;
    default:
        throw ZuException(ZuStatus::invalidArgument);
    }
    return request & composed ? composeStore(request) : getStore(request);
}

// One's own certificates are also people to write to.
ZuPtr<ZuCertificateStore> Session::composeStore(unsigned int request)
{
    unsigned int const type = request & typeMask;
    std::vector<unsigned int> parts = {type};
    if (type == ZuStoreType::addressBook)
        parts.insert(parts.begin(), ZuStoreType::ownKeys);
    if (request & withKeyRings) {
        for (std::size_t i = 0, count = parts.size(); i < count; ++i)
            parts.push_back(parts[i] | withKeyRings);
    }
    if (parts.size() == 1)
        return getStore(request);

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
    // Key rings are files of OpenPGP, and none is open.
    if (request & withKeyRings)
        return {};
    ZuPtr<ZuCertificateStore>& store = stores_[request & typeMask];
    if (!store)
        store = CertStoreApple::create(this, request, nullptr);
    return store;
}

ZuPtr<ZuCertificateStore> Session::createMemStore(ZuCertificateStore*, unsigned int flags)
{
    ZuPtr<CertStoreCollection> const store = CertStoreCollection::create(this, flags);
    if (flags & withStore)
        store->append(createStore(flags & ~withStore, nullptr));
    return store;
}
