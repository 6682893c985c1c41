/*
 * Opens certificate stores and answers questions about certificates. Certificate files and memory
 * blocks both end in CreateCertificate, which imports the identities found in them and puts them
 * into a new memory store made by the session. Other functions look up a certificate, check it and
 * fetch its issuer, or adjust the fault bits of such a check. Those that make stores need a
 * session that is also a SessionStores.
 */
#include "crypto/certificates/certificate_id.h"
#include "crypto/certificates/keychain_certificate.h"
#include "crypto/certificates/session_stores.h"
#include "crypto/platform/certificate_import.h"
#include "crypto/stores/keychain_store.h"

#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/foundation/file_system.h>

namespace {

constexpr unsigned int memoryCollection = 0xF0000;

SessionStores& storesOf(ZuSession* session)
{
    // Null for a null session as well, so that throws too.
    auto* const stores = dynamic_cast<SessionStores*>(session);
    if (!stores)
        throw ZuException(ZuStatus::invalidArgument);
    return *stores;
}

// Wiped afterwards: the file may hold private keys.
SimpleSecureBuffer readWholeFile(wchar_t const* path)
{
    ZuPtr<ZuStream> const file = zuCreateFileStream(path, ZuFileAccess::read, 1, ZuFileDisposition::openExisting);
    // The end position is the size; without going back, the read would start there and find
    // nothing.
    unsigned long long const size = file->seek(0, ZU_SEEK_END);
    file->seek(0, ZU_SEEK_BEGIN);
    SimpleSecureBuffer content;
    // Taken over, since a copy would leave the first block as it is.
    static_cast<ZuBuffer&>(content) = readExactly(file, size, ZuStatus::fileError);
    return content;
}

CertificateID idOf(ZuCertificate& certificate)
{
    // Certificates that have no BaseCert to offer are refused before they are asked for an ID.
    if (!certificate.getInterface(zuInterfaceNumber<BaseCert>))
        throw ZuException(ZuStatus::missingObject);
    CertificateID id;
    certificate.getCertificateID(id);
    return id;
}

} // namespace

ZuPtr<ZuCertificateStore> zuCreateCertificateStore(ZuSession* session, unsigned int type, wchar_t const* name)
{
    SessionStores& stores = storesOf(session);
    // The upper bits of type don't count here, and name is the path of the file.
    if ((type & 0xFFFF) == ZuStoreType::file)
        return zuCreateCertificateFromFile(session, name, nullptr);
    return stores.createStore(type, name);
}

ZuPtr<ZuCertificateStore> zuCreateCertificateMemStore(ZuSession* session, ZuCertificateStore* store, unsigned int flags)
{
    return storesOf(session).createMemStore(store, flags);
}

ZuPtr<ZuCertificateStore> zuCreateCertificateFromFile(ZuSession* session, wchar_t const* certificateFile,
                                                      wchar_t const* keyFile)
{
    if (!session || !certificateFile)
        throw ZuException(ZuStatus::invalidArgument);
    SimpleSecureBuffer const certificate = readWholeFile(certificateFile);
    // Without a key file the key is an empty buffer. Its bytes() must be null then, since
    // CreateCertificate refuses a key pointer with size 0.
    SimpleSecureBuffer const key = keyFile ? readWholeFile(keyFile) : SimpleSecureBuffer();
    return CreateCertificate(session, certificate.bytes(), certificate.size(), key.bytes(), key.size(),
                             keyFile ? keyFile : certificateFile);
}

ZuPtr<ZuCertificateStore> zuCreateCertificate(ZuSession* session, unsigned char const* data, unsigned int size,
                                              unsigned char const* keyData, unsigned int keySize)
{
    return CreateCertificate(session, data, size, keyData, keySize, nullptr);
}

ZuPtr<ZuCertificateStore> CreateCertificate(ZuSession* session, unsigned char const* data, unsigned int size,
                                            unsigned char const* keyData, unsigned int keySize, wchar_t const* name)
{
    if (!data || size == 0 || (keyData && keySize == 0))
        throw ZuException(ZuStatus::invalidArgument);
    SessionStores& stores = storesOf(session);
    std::vector<Identity> found = importCertificates({data, size}, name, session);
    // Finding nothing is no error: the caller gets an empty pointer, and no store is made.
    if (found.empty())
        return {};
    ZuPtr<ZuCertificateStore> const store = stores.createMemStore(nullptr, memoryCollection);
    for (Identity& identity : found) {
        // Asked before the next line moves the key away, after which it would be gone from
        // identity.
        bool const hasKey = identity.key != nullptr;
        auto const certificate = makeObject<X509CertApple>(std::move(identity.certificate), std::move(identity.key));
        // Picks how the store takes the certificate in: one with a key or with flag 2 goes in as
        // addUnseen, the others as replaceOlder.
        bool const isAuthority = !hasKey && !(certificate->getFlags() & 2);
        store->add(certificate, isAuthority ? StoreDisposition::replaceOlder : StoreDisposition::addUnseen, nullptr);
        certificate->setValidationStore(store);
    }
    return store;
}

// Issuer and serial number together identify a certificate, so a member is found even when it is
// another object than the one passed in. The returned pointer holds no reference, so the store has
// to keep the certificate alive. Null means that there is none.
ZuCertificate* zuFindCertificate(ZuCertificateStore* store, ZuCertificate* certificate, unsigned int flags)
{
    if (!store || !certificate || flags != 0)
        throw ZuException(ZuStatus::invalidArgument);
    CertificateID const wanted = idOf(*certificate);
    auto const members = store->getIterator(0);
    while (ZuPtr<ZuCertificate> const member = members->next()) {
        if (member == certificate)
            return certificate;
        CertificateID const id = idOf(*member);
        if (wanted.isEqual(id.getIssuer(), id.getIssuerSize(), id.getSerial(), id.getSerialSize()))
            return member;
    }
    return nullptr;
}

ZuPtr<ZuCertificate> zuCertificateGetIssuer(ZuCertificate* certificate, unsigned int flags, ZuDate* date,
                                            unsigned int* status, unsigned int* info)
{
    if (!certificate || !certificate->getInterface(zuInterfaceNumber<BaseCert>))
        throw ZuException(ZuStatus::invalidArgument);
    // The issuer is returned whatever faults are found here, so callers have to look at status.
    unsigned int const faults = certificate->checkEx(flags, date, info);
    if (status)
        *status = faults;
    return certificate->getIssuer();
}

// Narrows the fault bits of an earlier check to those that flags asks for. The bits for validity
// and nesting are kept or cleared but not set here, so status must come from a check that looked
// for them.
unsigned int zuCertificateStrictCheck(ZuSession* session, ZuCertificate* certificate, unsigned int status,
                                      unsigned int usage, unsigned int flags)
{
    constexpr unsigned int usageCounts = 1, validityCounts = 2, nestingCounts = 4;
    constexpr unsigned int wrongUsage = 0x10;
    if (!session || !certificate)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned char allowed[2];
    unsigned int size = sizeof allowed;
    // A certificate that gives no key usage counts as fit for any, so the bit is cleared just as
    // when usage isn't asked for.
    if (!(flags & usageCounts) || !certificate->getBlob(allowed, &size, ZuCertificateInfo::keyUsage))
        status &= ~wrongUsage;
    else if (usage & ~(allowed[0] | allowed[1] << 8))
        status |= wrongUsage;
    if (!(flags & validityCounts))
        status &= ~ZuCertificateFault::outsideValidity;
    if (!(flags & nestingCounts))
        status &= ~ZuCertificateFault::validityNotNested;
    return status;
}

unsigned int zuExportCertificatePKCS12(ZuSession*, ZuCertificate*, wchar_t const*, wchar_t const*, unsigned int)
{
    return ZuStatus::invalidArgument;
}

unsigned int zuExportCertificatePKCS12Stream(ZuSession*, ZuCertificate*, ZuStream*, wchar_t const*, unsigned int)
{
    return ZuStatus::invalidArgument;
}
