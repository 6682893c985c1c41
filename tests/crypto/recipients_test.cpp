/*
 * Encrypts for the holders of certificates, for a password or for both, and checks who can open
 * the result. Writing goes from init and setRecipientInfo through deriveKey, adjustKey and
 * createEncryptor to save; reading starts with load and takes the same middle steps with a
 * decryptor. Only the saved header passes from one side to the other, so all that a reader needs
 * besides its own key or password must be in it.
 */
#include "crypto/strong_encryption/crypto_method.h"

#include "helpers/stream_helpers.h"

#include "test_certificates.h"
#include "test_session.h"

#include <gtest/gtest.h>

namespace {

constexpr unsigned char iv[16] = {1, 2, 3};

class Recipients : public testing::Test {
protected:
    // withKeys decides whether the private keys come along: writers need only certificates,
    // readers need the keys.
    ZuPtr<CertStoreCollection> storeOf(std::vector<TestCertificate const*> const& certificates, bool withKeys)
    {
        ZuPtr<CertStoreCollection> const store = CertStoreCollection::create(session, 0);
        for (TestCertificate const* const certificate : certificates)
            store->add(certificate->object(withKeys), 6, nullptr);
        return store;
    }

    // Answers what deriveKey says, and the header of an entry.
    unsigned int write(unsigned int flags, ZuCertificateStore* recipients, ZuCertificateStore* report,
                       std::string const& password, std::string& header)
    {
        ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(session);
        method->init(flags, ZU_ENCRYPT_AES_256, 256);
        method->setRecipientInfo(1, recipients);
        method->setRecipientInfo(4, report);
        // A failure returns before header is touched, so the caller's string stays as it was.
        if (unsigned int const status = method->deriveKey(password.data(), password.size()))
            return status;
        ZuPtr<ZuCryptoMethod> const entry = method->adjustKey(iv, sizeof iv);
        entry->createEncryptor(iv, sizeof iv);
        header.resize(entry->sizeMax(3));
        // sizeMax must be exact here, or the header would carry bytes that save never wrote.
        EXPECT_EQ(entry->save(header.data(), header.size(), 3), header.size());
        return 0;
    }

    // 0 when the key is the right one.
    unsigned int open(std::string const& header, ZuCertificateStore* own, std::string const& password = {})
    {
        ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(session);
        method->load(header.data(), header.size(), 0);
        if (own)
            method->setRecipientInfo(0, own);
        // Without a password a failed derivation is final. With one the work goes on, and isValid
        // decides whether the key is right.
        unsigned int const status = method->deriveKey(password.data(), password.size());
        if (status && password.empty())
            return status;
        ZuPtr<ZuCryptoMethod> const entry = method->adjustKey(iv, sizeof iv);
        return entry->isValid(entry->createDecryptor(iv, sizeof iv), sizeof iv, iv) ? 0 : 1;
    }

    ZuPtr<TestSession> const session = makeObject<TestSession>();
    // Three keys go round, so each has its own.
    TestCertificate const alice = makeCertificate({.subject = {{NID_commonName, "alice"}}, .serial = 1});
    TestCertificate const bob = makeCertificate({.subject = {{NID_commonName, "bob"}}, .serial = 2});
    TestCertificate const eve = makeCertificate({.subject = {{NID_commonName, "eve"}}, .serial = 3});
};

TEST_F(Recipients, OpenTheDataEachWithTheirKey)
{
    auto const recipients = storeOf({&alice, &bob}, false);
    // In the second case a password opens the data, too; in the third the key is wrapped rather than derived.
    for (unsigned int const flags : {0x102U, 0x103U, 0x10102U, 0x4102U}) {
        SCOPED_TRACE(flags);
        std::string const password = flags & 1 ? "secret" : "";
        std::string header;
        ASSERT_EQ(write(flags, recipients, nullptr, password, header), 0);
        EXPECT_EQ(open(header, storeOf({&alice}, true)), 0);
        // eve's key comes first but fits no recipient; the search must go on to bob's.
        EXPECT_EQ(open(header, storeOf({&eve, &bob}, true)), 0);
        // Where a password would also open the data the answer is 6, otherwise 7.
        EXPECT_EQ(open(header, storeOf({&eve}, true)), flags & 1 ? 6 : 7);
        EXPECT_EQ(open(header, storeOf({&alice}, false)), flags & 1 ? 6 : 7) << "a certificate is no key";
        if (flags & 1) {
            EXPECT_EQ(open(header, nullptr, "secret"), 0);
        }
    }
}

// Using a private key takes much longer than decrypting a small entry.
TEST_F(Recipients, NeedTheirPrivateKeyOnceForAllEntriesOfAMethod)
{
    auto const recipients = storeOf({&alice}, false);
    auto const newMethod = [&] {
        ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(session);
        method->init(0x102, ZU_ENCRYPT_AES_256, 256);
        method->setRecipientInfo(1, recipients);
        method->deriveKey(nullptr, 0);
        return method;
    };
    // Saves an entry of the method and loads its header into a new one, which knows the recipients
    // but has no key yet.
    auto const loadEntryOf = [&](CryptoMethod& method) {
        ZuPtr<ZuCryptoMethod> const entry = method.adjustKey(iv, sizeof iv);
        entry->createEncryptor(iv, sizeof iv);
        std::string header(entry->sizeMax(3), '\0');
        entry->save(header.data(), header.size(), 3);
        ZuPtr<CryptoMethod> const loaded = makeObject<CryptoMethod>(session);
        loaded->load(header.data(), header.size(), 0);
        return loaded;
    };
    ZuPtr<CryptoMethod> const method = newMethod();
    ZuPtr<CryptoMethod> const first = loadEntryOf(*method), second = loadEntryOf(*method);
    EXPECT_FALSE(second->shareKey(*first)) << "it has none yet";
    first->setRecipientInfo(0, storeOf({&alice}, true));
    ASSERT_EQ(first->deriveKey(nullptr, 0), 0);
    // second has neither a store of its own nor a call to deriveKey: the key comes from first
    // alone. The decryptor below proves that it is the right one.
    ASSERT_TRUE(second->shareKey(*first));
    ZuPtr<ZuCryptoMethod> const entry = second->adjustKey(iv, sizeof iv);
    EXPECT_TRUE(entry->isValid(entry->createDecryptor(iv, sizeof iv), sizeof iv, iv));
    // Every method draws its own key, so equal recipients aren't enough for sharing.
    EXPECT_FALSE(loadEntryOf(*newMethod())->shareKey(*first)) << "the same recipients, but another key";
}

TEST_F(Recipients, AreReportedWhenTheyCannotBeServed)
{
    // Without the flag for simple padding no certificate here takes the key.
    auto const recipients = storeOf({&alice}, false);
    auto const report = storeOf({}, false);
    std::string header;
    // 0x002 lacks the 0x100 of the other tests. The certificate that could not be served ends up
    // in the report, which began empty.
    EXPECT_EQ(write(0x002, recipients, report, "", header), 7);
    EXPECT_TRUE(alice.object()->isEqual(report->getIterator(0)->next()));
    // Without a report to put it in, the same case raises an error instead of returning 7.
    EXPECT_EQ(statusOf([&] { write(0x002, recipients, nullptr, "", header); }), 505);
    // With a password the data are still written, for it alone.
    EXPECT_EQ(write(0x003, recipients, report, "secret", header), 0);
    EXPECT_EQ(header[6], 1);
    EXPECT_EQ(open(header, nullptr, "secret"), 0);
}

} // namespace
