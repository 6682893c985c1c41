/*
 * Keeps certificates in memory, X.509 and OpenPGP ones in separate lists, and can link other
 * stores whose members then appear as its own. The type of the store decides whether add wants or
 * refuses a private key and narrows what getIterator gives. Iterators over the lists hold only a
 * position and come back to getNext for each element, so they see later additions. One mutex
 * guards the lists, the links and the type.
 */
#include "crypto/stores/memory_store.h"

#include "crypto/certificates/keychain_certificate.h"
#include "crypto/stores/chained_iterator.h"

#include <Brimcore/crypto/certificate_functions.h>

#include <algorithm>

namespace {

using namespace ZuStoreFilter;

constexpr unsigned int typeMask = 0xFFFF;
constexpr unsigned int x509Type = 1;
constexpr unsigned int openPgpType = 2;

// Stores that stand for others rather than holding copies.
bool isLinkable(unsigned int type)
{
    return type == ZuStoreType::ownKeys || type == ZuStoreType::addressBook || type == ZuStoreType::authorities;
}

bool isForOthers(unsigned int type)
{
    return type == ZuStoreType::addressBook || type == ZuStoreType::authorities;
}

BaseCert& baseOf(ZuCertificate* certificate)
{
    auto* const base = interfaceOf<BaseCert>(certificate);
    if (!base)
        throw ZuException(ZuStatus::invalidArgument);
    return *base;
}

} // namespace

ZuPtr<CertStoreCollection> CertStoreCollection::create(ZuSession* session, unsigned int flags)
{
    if (!session)
        throw ZuException(ZuStatus::missingObject);
    return makeObject<CertStoreCollection>(session, flags & typeMask);
}

void* CertStoreCollection::getInterface(unsigned int id)
{
    void* const part = partOf<CertStoreCollection, ZuCertificateStoreUpdate>(this, id);
    return part ? part : BaseCertStore::getInterface(id);
}

// The result points to a member of this object, so the caller must hold the mutex for as long as
// it uses the list. Other types than the two known ones give null.
std::vector<ZuPtr<BaseCert>>* CertStoreCollection::listFor(BaseCert& certificate)
{
    unsigned int const type = certificate.getType();
    return type == x509Type ? &certificates_ : type == openPgpType ? &keys_ : nullptr;
}

// The disposition is ignored: an equal certificate is neither looked for nor replaced, and both
// stay in the list.
ZuPtr<ZuCertificate> CertStoreCollection::add(ZuCertificate* certificate, unsigned int, unsigned int* added)
try {
    if (added)
        *added = 0;
    BaseCert& base = baseOf(certificate);
    std::lock_guard const lock(mutex_);
    bool const hasKey = base.hasPrivateKey();
    // A certificate that doesn't suit the type is refused with an empty result, whereas one of an
    // unknown type leads to an exception.
    if ((type_ == ZuStoreType::ownKeys && !hasKey) || (isForOthers(type_) && hasKey))
        return {};
    auto* const list = listFor(base);
    if (!list)
        throw ZuException(ZuStatus::invalidArgument);
    // The list refers to the caller's own object, so later changes to it show here, too.
    list->emplace_back(&base);
    if (added)
        *added = 1;
    return certificate;
} catch (std::bad_alloc const&) {
    throw ZuException(ZuStatus::outOfMemory);
}

unsigned int CertStoreCollection::add(STACK_OF(X509) * certificates)
{
    int const count = certificates ? sk_X509_num(certificates) : 0;
    for (int i = 0; i < count; ++i) {
        ZuPtr<X509CertApple> const certificate = X509CertApple::create(sk_X509_value(certificates, i));
        add(certificate, 6, nullptr);
        certificate->setValidationStore(this);
    }
    // This is the length of the stack, including certificates that the store refused.
    return count;
}

void CertStoreCollection::append(ZuCertificateStore* other)
{
    if (!other || other == this)
        throw ZuException(ZuStatus::invalidArgument);
    if (isLinkable(getType()) && isLinkable(other->getType() & typeMask)) {
        // Two threads could close a circle together, in which a search would go round for ever.
        static std::mutex linking;
        std::lock_guard const oneAtATime(linking);
        auto* const collection = interfaceOf<CertStoreCollection>(other);
        // If A already links B, then B.append(A) ends here, because A reaches B. The lock is held
        // from this check until the link is made, so no other link can come in between.
        if (collection && collection->reaches(this))
            throw ZuException(ZuStatus::invalidArgument);
        std::lock_guard const lock(mutex_);
        linkedStores_.emplace_back(other);
        return;
    }
    auto const certificates = other->getIterator(0);
    while (ZuPtr<ZuCertificate> const certificate = certificates->next()) {
        // A refused certificate keeps the validation store that it had.
        if (!add(certificate, 6, nullptr))
            continue;
        if (auto* const x509 = interfaceOf<BaseCertOpenSSL>(static_cast<ZuCertificate*>(certificate)))
            x509->setValidationStore(this);
    }
}

bool CertStoreCollection::reaches(ZuCertificateStore* other)
{
    if (other == this)
        return true;
    // Held while the search goes down the links. As append lets no circle arise, the search
    // doesn't come back to a mutex that it already holds.
    std::lock_guard const lock(mutex_);
    return std::ranges::any_of(linkedStores_, [&](ZuCertificateStore* store) {
        auto* const collection = interfaceOf<CertStoreCollection>(store);
        return collection && collection->reaches(other);
    });
}

ZuPtr<CertificateIterator> CertStoreCollection::getIterator(unsigned int filter)
{
    auto const chain = makeObject<IteratorIterator<ZuPtr<ZuCertificate>>>();
    std::lock_guard const lock(mutex_);
    // The type adds its own demand to the caller's. If an ownKeys store is asked for certificates
    // without a private key, both bits are set and the chain stays empty.
    if (type_ == ZuStoreType::ownKeys)
        filter |= withPrivateKey;
    else if (isForOthers(type_))
        filter |= withoutPrivateKey;
    if ((filter & withPrivateKey) && (filter & withoutPrivateKey))
        return chain;
    for (ZuCertificateStore* const store : linkedStores_) {
        // Linked stores come before the own members, in the order in which they were linked.
        if (auto const members = store->getIterator(filter))
            chain->push_back(members);
    }
    chain->push_back(getInternalIterator(filter));
    return chain;
}

ZuPtr<CertificateIterator> CertStoreCollection::select(unsigned int count, ZuSelect* criteria, unsigned int filter)
{
    if (count && !criteria)
        throw ZuException(ZuStatus::missingObject);
    if (count == 0)
        return getIterator(filter);
    auto const chain = makeObject<IteratorIterator<ZuPtr<ZuCertificate>>>();
    if ((filter & withPrivateKey) && (filter & withoutPrivateKey))
        return chain;
    std::vector<ZuPtr<ZuCertificateStore>> stores;
    {
        std::lock_guard const lock(mutex_);
        // The links are copied so that the mutex is free during the selections: walking through
        // the own members takes it again in getNext.
        stores = linkedStores_;
    }
    for (ZuCertificateStore* const store : stores) {
        if (auto const members = store->select(count, criteria, filter))
            chain->push_back(members);
    }
    if (auto const own = select(getInternalIterator(filter), count, criteria, filter & anyCriterion))
        chain->push_back(own);
    return chain;
}

unsigned int CertStoreCollection::getType()
{
    std::lock_guard const lock(mutex_);
    return type_;
}

ZuPtr<CertificateIterator> CertStoreCollection::getInternalIterator(unsigned int filter)
{
    CertStoreCollectionPos start;
    // A criterion that makes sense for only one kind of certificate restricts the walk to the list
    // of that kind.
    start.filter = filter | (filter & x509 ? x509Only : 0) | (filter & openPgpSigning ? openPgpOnly : 0);
    // With openPgpOnly alone the walk starts at the second list, and with x509Only alone getNext
    // stops after the first. With both bits or neither it covers both lists.
    start.list = (start.filter & (x509Only | openPgpOnly)) == openPgpOnly ? 1 : 0;
    // Passed once as the source of the elements and once as the object that the iterator keeps
    // alive.
    return makeObject<LiveObjectIterator<ZuPtr<ZuCertificate>, CertStoreCollectionPos>>(start, this, this);
}

ZuPtr<ZuCertificate> CertStoreCollection::getNext(CertStoreCollectionPos& position)
{
    unsigned int const lists = (position.filter & (x509Only | openPgpOnly)) == x509Only ? 1 : 2;
    std::lock_guard const lock(mutex_);
    for (; position.list < lists; ++position.list, position.index = 0) {
        auto const& list = position.list == 0 ? certificates_ : keys_;
        while (position.index < list.size()) {
            // The index moves on before the test, so the next call starts behind this element
            // whether or not it is returned.
            ZuPtr<BaseCert> const& certificate = list[position.index++];
            if (shouldInclude(certificate, position.filter))
                return certificate;
        }
    }
    return {};
}

bool CertStoreCollection::remove(ZuCertificate* certificate, unsigned int)
{
    // Null counts as removed, while removeCertificate throws for it.
    if (!certificate)
        return true;
    std::lock_guard const lock(mutex_);
    auto* const list = listFor(baseOf(certificate));
    if (!list)
        return false;
    // Takes out every equal element and reports true even if there was none. removeCertificate
    // takes out one at most and tells whether it found it.
    std::erase_if(*list, [&](ZuPtr<BaseCert> const& element) { return certificate->isEqual(element); });
    return true;
}

bool CertStoreCollection::removeCertificate(ZuCertificate* certificate)
{
    BaseCert& base = baseOf(certificate);
    std::lock_guard const lock(mutex_);
    auto* const list = listFor(base);
    if (!list)
        throw ZuException(ZuStatus::invalidArgument);
    // Another one may bear the same number.
    auto found = std::find(list->begin(), list->end(), &base);
    // The very object that was passed goes first; only if it isn't in the list does the first
    // equal one go instead.
    if (found == list->end())
        found =
            std::ranges::find_if(*list, [&](ZuPtr<BaseCert> const& element) { return element->isEqual(certificate); });
    if (found == list->end())
        return false;
    list->erase(found);
    return true;
}

void CertStoreCollection::close()
{
    std::lock_guard const lock(mutex_);
    // Iterators may still be in use. getNext compares their index with the current size, so after
    // the lists are emptied they give the empty value instead of reading past the end.
    type_ = 0;
    certificates_.clear();
    keys_.clear();
}
