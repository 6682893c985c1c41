/*
 * Shows the certificates of the key folder as a store and carries changes back into it. The
 * constructor fills a collection in memory, which answers iteration and saving, while add and
 * remove change both the collection and the key folder. append and load put their certificates
 * through add, so its rules hold for them too. Whether the store is for identities or for
 * certificates without a private key is fixed when it is made and decides what add accepts.
 */
#include "crypto/stores/keychain_store.h"

#include "crypto/certificates/keychain_certificate.h"
#include "crypto/platform/key_folder.h"

#include <Brimcore/crypto/certificate_functions.h>

#include <algorithm>

namespace {

constexpr unsigned int highestType = 5;

// A renewed certificate may have a new key under the old number.
bool hasSameKey(ZuCertificate& a, ZuCertificate& b)
{
    ZuBuffer own, others;
    // If either hash can't be had, the keys count as different, and a renewal then leaves the old
    // identity in place.
    return a.getBlob(own, ZuCertificateInfo::publicKeySha1) && b.getBlob(others, ZuCertificateInfo::publicKeySha1) &&
           std::ranges::equal(own.span(), others.span());
}

bool isSameCertificate(X509CertApple* a, X509CertApple* b)
{
    return a && b && X509_cmp(a->getX509(), b->getX509()) == 0;
}

} // namespace

ZuPtr<CertStoreApple> CertStoreApple::create(ZuSession* session, unsigned int type, wchar_t const* name)
{
    // Only the low 16 bits count: 0x10002 is type 2, while 0x10000 is type 0 and goes by the name.
    type &= 0xFFFF;
    if (type == 0 && name) {
        if (ZuString::compareIgnoreCase(name, L"MY") == 0)
            type = ZuStoreType::ownKeys;
        else if (ZuString::compareIgnoreCase(name, L"ADDRESSBOOK") == 0)
            type = ZuStoreType::addressBook;
    }
    if (type == 0 || type > highestType)
        throw ZuException(ZuStatus::invalidArgument);
    // Every type but ownKeys gives the store without private keys, which then reports addressBook
    // as its type.
    return makeObject<CertStoreApple>(session, type == ZuStoreType::ownKeys);
}

CertStoreApple::CertStoreApple(ZuSession* session, bool identities)
    : session_(session), identities_(identities),
      memory_(CertStoreCollection::create(session, identities ? ZuStoreType::ownKeys : ZuStoreType::addressBook))
{
    auto const take = [&](X509Ptr certificate, std::shared_ptr<PrivateKey> key) {
        auto const member = makeObject<X509CertApple>(std::move(certificate), std::move(key));
        member->setValidationStore(memory_);
        memory_->add(member, StoreDisposition::addUnseen, nullptr);
    };
    if (identities) {
        for (Identity& identity : KeyFolder::identities(session))
            take(std::move(identity.certificate), std::move(identity.key));
    } else {
        for (X509Ptr& certificate : KeyFolder::certificates())
            take(std::move(certificate), nullptr);
    }
}

void* CertStoreApple::getInterface(unsigned int id)
{
    void* const part = partOf<CertStoreApple>(this, id);
    return part ? part : BaseCertStore::getInterface(id);
}

unsigned int CertStoreApple::getType()
{
    return identities_ ? ZuStoreType::ownKeys : ZuStoreType::addressBook;
}

ZuPtr<ZuCertificate> CertStoreApple::findEqual(ZuCertificate& certificate)
{
    ZuBuffer issuer, serial;
    // A certificate that can't give both parts has no equal here, so add replaces nothing for it.
    if (!certificate.getBlob(issuer, ZuCertificateInfo::issuer) ||
        !certificate.getBlob(serial, ZuCertificateInfo::serialNumber))
        return {};
    return findByID(issuer.bytes(), issuer.size(), serial.bytes(), serial.size());
}

ZuPtr<ZuCertificate> CertStoreApple::add(ZuCertificate* certificate, unsigned int disposition, unsigned int* added)
{
    using namespace StoreDisposition;
    // Cleared before anything can fail, so that a refusal or an exception leaves 0 behind.
    if (added)
        *added = 0;
    if (!certificate)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<X509CertApple> kept = interfaceOf<X509CertApple>(certificate);
    // An object of another class is rebuilt from its encoding below, and that carries no private
    // key. An identity must therefore already be an X509CertApple.
    if (certificate->hasPrivateKey() != identities_ || (identities_ && !kept))
        return {};

    // addUnseen skips the search, so nothing counts as old and nothing is replaced.
    ZuPtr<ZuCertificate> const old = disposition == addUnseen ? ZuPtr<ZuCertificate>() : findEqual(*certificate);
    if (old && disposition == keepNothing)
        return {};
    if (old && disposition == keepOld)
        return old;
    if (!kept) {
        ZuBuffer der;
        unsigned int const size = certificate->sizeMax(0);
        certificate->save(der.allocate(size), size, 0);
        kept = makeObject<X509CertApple>(decodeCertificate(der.span()));
    }

    // Whoever believes that his private key is stored may delete the file that it came from.
    if (!kept->addMeToKeychain(session_.resolve()))
        throw ZuException(ZuStatus::storeNotSaved);
    // The old one goes last: a private key that isn't stored elsewhere yet would be lost. Without being asked, no other
    // private key goes at all: something may still be encrypted for it.
    bool const isRenewed = old && disposition == replaceOlder && validSince(*certificate) > validSince(*old) &&
                           (!identities_ || hasSameKey(*certificate, *old));
    // With replaceOlder, a certificate valid since March takes the place of one valid since
    // January. In the opposite case the January one is added beside the other, and both stay.
    if (old && (disposition == replace || isRenewed)) {
        auto* const oldKept = interfaceOf<X509CertApple>(static_cast<ZuCertificate*>(old));
        memory_->removeCertificate(old);
        // If both are the same certificate, removing the old one would take away what has just
        // been stored.
        if (oldKept && !isSameCertificate(oldKept, kept))
            oldKept->removeMeFromKeychain(identities_);
    }
    // Reached only after the key folder has accepted the certificate, so the collection doesn't
    // show one that wasn't stored.
    memory_->add(kept, addUnseen, added);
    return kept;
}

void CertStoreApple::append(ZuCertificateStore* other)
{
    if (!other || other == this)
        throw ZuException(ZuStatus::invalidArgument);
    // An exception from add ends the loop, and the certificates that were added before it stay.
    auto const certificates = other->getIterator(0);
    while (ZuPtr<ZuCertificate> const certificate = certificates->next())
        add(certificate, StoreDisposition::replaceOlder, nullptr);
}

bool CertStoreApple::remove(ZuCertificate* certificate, unsigned int)
{
    // This throws for an object that the collection can't handle, before the key folder is
    // touched.
    memory_->removeCertificate(certificate);
    auto* const kept = interfaceOf<X509CertApple>(certificate);
    if (kept)
        kept->removeMeFromKeychain(identities_);
    return kept;
}

unsigned int CertStoreApple::load(void const* data, unsigned int size, unsigned int)
{
    // The data becomes a store of its own first, from which append takes the members one by one.
    ZuPtr<ZuCertificateStore> const certificates =
        zuCreateCertificate(session_.resolve(), static_cast<unsigned char const*>(data), size, nullptr, 0);
    append(certificates);
    return size;
}
