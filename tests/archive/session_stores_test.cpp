/*
 * Checks which certificate stores a session opens and shares, with the user's data folders moved
 * to a temporary one. Stores of the user are asked for by type or by name, filled through one
 * object and counted through another, first in the same session and then in a new one. Memory
 * stores and requests that cannot be met have a test of their own, where failures are compared as
 * status numbers.
 */
#include "crypto/stores/keychain_store.h"

#include "crypto/test_certificates.h"
#include "helpers/stream_helpers.h"

#include <Brimcore/crypto/certificate_directory.h>
#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/foundation/text_conversion.h>

#include <gtest/gtest.h>

namespace {

// Gives the same passphrase to everybody.
class Secret : public ZuCounted<ZuPasswordListener> {
public:
    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int,
                                ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        password.assign("secret", 6);
        return given;
    }
};

int countOf(ZuCertificateStore* store, unsigned int filter = 0)
{
    int count = 0;
    for (auto const members = store->getIterator(filter); members->next();)
        ++count;
    return count;
}

TEST(SessionStores, OpenTheUsersCertificates)
{
    TemporaryFolder const folder;
    // Set before the session exists, so that its stores are looked for in the temporary folder and
    // not among the user's own certificates.
    setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    // Key rings lie there.
    setenv("HOME", folder.path().c_str(), 1);
    ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    session->setKeyPasswordListener(makeObject<Secret>());
    TestCertificate const me = makeCertificate({.subject = {{NID_commonName, "me"}}});
    TestCertificate const other = makeCertificate({.subject = {{NID_commonName, "other"}}});

    constexpr unsigned int everythingOwn = 0xF0001;
    ZuPtr<ZuCertificateStore> const own = zuCreateCertificateStore(session, 0, L"my");
    ZuPtr<ZuCertificateStore> const all = zuCreateCertificateStore(session, everythingOwn, nullptr);
    // Type 0 with the name "my" and the type ownKeys lead to one object within a session.
    EXPECT_EQ(zuCreateCertificateStore(session, ZuStoreType::ownKeys, nullptr), own) << "opened once";
    EXPECT_EQ(zuCreateCertificateStore(session, everythingOwn, nullptr), all);
    EXPECT_TRUE(own->add(me.object(true), 6, nullptr));
    // The composed store was opened before the certificate was added, so it must not work on a
    // copy made at that time.
    EXPECT_EQ(countOf(all, ZuStoreFilter::withPrivateKey), 1) << "seen through the composed store";
    EXPECT_TRUE(zuCreateCertificateStore(session, 0, L"AddressBook")->add(other.object(), 6, nullptr));

    // This session has no password listener, so counting must do without the passphrase.
    ZuPtr<ZuSession> const later = zuCreateSession(nullptr);
    EXPECT_EQ(countOf(zuCreateCertificateStore(later, ZuStoreType::ownKeys, nullptr)), 1);
    // Both additions are counted here, though one of them went to the other store.
    EXPECT_EQ(countOf(zuCreateCertificateStore(later, ZuStoreType::addressBook, nullptr)), 2);

    std::string const file = writePem(folder / "c.pem", {me.certificate.get(), other.certificate.get()});
    EXPECT_EQ(countOf(zuCreateCertificateStore(session, ZuStoreType::file, wideFromNative(file).c_str())), 2);
    EXPECT_EQ(statusOf([&] { zuCreateCertificateStore(session, ZuStoreType::file, L"/missing"); }), 302);
}

TEST(SessionStores, AreMadeOnRequest)
{
    ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    ZuPtr<ZuCertificateStore> const first = zuCreateCertificateStore(session, ZuStoreType::memory, nullptr);
    // Unlike the user's stores, these are not shared: the second request gives an object of its
    // own.
    EXPECT_NE(first, zuCreateCertificateStore(session, 0, nullptr));
    EXPECT_EQ(countOf(first), 0);
    EXPECT_TRUE(interfaceOf<ZuCertificateStore>(session->createObject(8, nullptr).operator->()));
    EXPECT_TRUE(interfaceOf<ZuCertificateLdap>(session->createObject(50, nullptr).operator->()));
    for (unsigned int const type : {3, 6, 34})
        EXPECT_EQ(statusOf([&] { zuCreateCertificateStore(session, type, nullptr); }), 104) << type;
    EXPECT_EQ(statusOf([&] { zuCreateCertificateStore(session, 0, L"nobody's"); }), 104);
    EXPECT_EQ(statusOf([] { zuCreateCertificateStore(nullptr, 1, nullptr); }), 104);
}

} // namespace
