/*
 * Exercises certificate stores from outside: collections in memory, stores that keep the user's
 * identities in a key folder, and the import of files that the openssl tool has written. The
 * fixture gives a test its own data folder and a session whose passphrases are queued beforehand
 * and whose asked list shows what was requested. Tests fill a store from makeNamed or
 * makeCertificate, search it or walk through it, and often compare the outcome as one string from
 * namesIn. The last ones feed huge or costly input and expect the import to give up in time.
 */
#include "crypto/certificates/certificate_id.h"
#include "crypto/platform/key_folder.h"
#include "crypto/stores/keychain_store.h"

#include "helpers/stream_helpers.h"
#include "helpers/wide_path.h"

#include "test_certificates.h"
#include "test_session.h"

#include <Brimcore/crypto/certificate_functions.h>

#include <gtest/gtest.h>

#include <sys/mman.h>
#include <thread>
#include <unistd.h>

namespace {

// Joins the names in the iterator's order, each with a space behind it and a star before that
// space if there is a private key, as in "me* other ". A null iterator gives an empty string.
// Names have to be ASCII, because each character is cut down to one char.
std::string namesIn(CertificateIterator* certificates)
{
    std::string names;
    while (ZuPtr<ZuCertificate> const certificate = certificates ? certificates->next() : ZuPtr<ZuCertificate>()) {
        ZuString name;
        certificate->getText(name, 0);
        for (wchar_t const c : name.view())
            names += static_cast<char>(c);
        names += certificate->hasPrivateKey() ? "* " : " ";
    }
    return names;
}

TestCertificate makeNamed(char const* name, int until = 10, char const* usage = "keyEncipherment")
{
    // Counts up, so that two certificates of the same name still differ in their number. The
    // counter has no lock: certificates have to be made before a test starts its threads.
    static long serial = 0;
    return makeCertificate({.subject = {{NID_commonName, name}},
                            .extensions = {{NID_key_usage, usage}},
                            .serial = ++serial,
                            .until = until});
}

class CertificateStores : public testing::Test {
protected:
    // Members are initialized before this body runs, so the folder exists by now. The session is
    // also made before the variable is set, and so can't have seen the new path in its
    // constructor.
    CertificateStores() { setenv("XDG_DATA_HOME", (folder / "data").native().c_str(), 1); }

    // Stands before the session so that it is destroyed after it.
    TemporaryFolder const folder;
    ZuPtr<TestSession> const session = makeObject<TestSession>();
};

TEST_F(CertificateStores, FindTheBestCertificateOfAName)
{
    auto const store = CertStoreCollection::create(session, 0);
    // Devices without a clock make certificates that begin with Unix time.
    TestCertificate const certificates[] = {makeNamed("bob", -1),
                                            makeNamed("bob", 20),
                                            makeCertificate({.subject = {{NID_commonName, "bob"}},
                                                             .extensions = {{NID_key_usage, "keyEncipherment"}},
                                                             .serial = 1000,
                                                             .from = -25'000,
                                                             .until = 30}),
                                            makeNamed("bob", 40, "digitalSignature,nonRepudiation"),
                                            makeNamed("alice"),
                                            makeCertificate({.subject = {{NID_commonName, "carol"}},
                                                             .extensions = {{NID_key_usage, "keyEncipherment"}},
                                                             .serial = 1001,
                                                             .from = 5,
                                                             .until = 30}),
                                            makeNamed("carol"),
                                            makeNamed("dave", 10, "digitalSignature"),
                                            makeNamed("dave", -1)};
    for (TestCertificate const& certificate : certificates)
        store->add(certificate.object(), 6, nullptr);
    // Compares with isEqual instead of by address, and takes null as not found.
    auto const isFound = [](ZuCertificate* found, TestCertificate const& expected) {
        return found && expected.object()->isEqual(found);
    };
    // Of the four bobs, the first has expired and the fourth is for signatures only. Of the other
    // two, the one that lasts until 30 wins over the one that lasts until 20.
    EXPECT_TRUE(isFound(store->findBySubject(L"bob", 0), certificates[2]));
    EXPECT_TRUE(
        isFound(store->findBySubject(L"bob", ZuSubjectSearch::name | ZuSubjectSearch::toSign), certificates[3]));
    EXPECT_TRUE(isFound(store->findBySubject(L"carol", 0), certificates[6])) << "the other one isn't valid yet";
    // That one is made for signatures, yet it is found without asking for them: being valid counts
    // for more than the fitting usage.
    EXPECT_TRUE(isFound(store->findBySubject(L"dave", 0), certificates[7])) << "the other one has expired";
    // The whole name has to match, not just its beginning.
    EXPECT_FALSE(store->findBySubject(L"bo", 0));
    // A purpose without the name flag is refused, although flags of 0 do search by name.
    EXPECT_EQ(statusOf([&] { store->findBySubject(L"bob", ZuSubjectSearch::toEncrypt); }), 104);

    ZuBuffer hash;
    certificates[4].object()->getBlob(hash, ZuCertificateInfo::publicKeySha1);
    EXPECT_TRUE(store->findByPublicKeyHash(hash.bytes(), hash.size(), ZU_HASH_SHA1));
    // A shortened hash must not be taken for a prefix that matches.
    EXPECT_FALSE(store->findByPublicKeyHash(hash.bytes(), hash.size() - 1, ZU_HASH_SHA1));
    CertificateID id;
    certificates[4].object()->getCertificateID(id);
    EXPECT_TRUE(isFound(store->findByID(id.getIssuer(), id.getIssuerSize(), id.getSerial(), id.getSerialSize()),
                        certificates[4]));
    EXPECT_TRUE(zuFindCertificate(store, certificates[4].object(), 0));
}

TEST_F(CertificateStores, SelectByBytesAndByText)
{
    auto const store = CertStoreCollection::create(session, 0);
    for (char const* const name : {"a", "b", "c"})
        store->add(makeNamed(name).object(name[0] == 'b'), 6, nullptr);
    ZuBuffer der;
    store->findBySubject(L"a", 0)->getBlob(der, ZuCertificateInfo::subject);
    // The criteria hold bare pointers, so der has to stay alive and unchanged while they are used.
    // The size of the text counts bytes: 4 is one wchar_t on Linux, without the zero behind it.
    ZuCertificateStore::ZuSelect criteria[] = {
        {ZuCertificateInfo::subject, der.size(), der.bytes()},
        {ZuCertificateInfo::subject | ZuCertificateInfo::shortName, 4, L"c"},
    };
    // With anyCriterion one match is enough. Without it a certificate has to meet both, and none
    // is a and c at once. With no criteria, as further below, the filter alone decides.
    EXPECT_EQ(namesIn(store->select(2, criteria, ZuStoreFilter::anyCriterion)), "a c ");
    EXPECT_EQ(namesIn(store->select(2, criteria, 0)), "");
    EXPECT_EQ(namesIn(store->select(1, criteria, 0)), "a ");
    EXPECT_EQ(namesIn(store->select(0, nullptr, ZuStoreFilter::withPrivateKey)), "b* ");
    EXPECT_EQ(namesIn(store->getIterator(ZuStoreFilter::withoutPrivateKey)), "a c ");
    EXPECT_EQ(namesIn(store->getIterator(ZuStoreFilter::rsaOnly)), "a b* c ");
    EXPECT_EQ(namesIn(store->getIterator(ZuStoreFilter::openPgpSigning)), "");
}

TEST_F(CertificateStores, AreSavedForOthersToRead)
{
    auto const store = CertStoreCollection::create(session, 0);
    // A store that contained itself would be the smallest circle.
    EXPECT_EQ(statusOf([&] { store->append(store); }), 104);
    // The same store grows from round to round: it is saved empty, then with a, then with a and b.
    for (char const* const name : {"", "a", "b"}) {
        if (*name)
            store->add(makeNamed(name).object(true), 6, nullptr);
        std::vector<unsigned char> saved(store->sizeMax(0));
        EXPECT_EQ(store->save(saved.data(), saved.size(), 0), saved.size());
        auto const loaded = CertStoreCollection::create(session, ZuStoreType::ownKeys);
        EXPECT_EQ(loaded->load(saved.data(), saved.size(), 0), saved.size());
        // The certificates went in with their private keys, but no star comes back: the saved form
        // leaves the keys out.
        EXPECT_EQ(namesIn(loaded->getIterator(0)), *name == 'b' ? "a b " : *name ? "a " : "");
        EXPECT_TRUE(succeeds("openssl pkcs7 -inform der -print_certs -in " + writeBytes(folder / "s.p7b", saved) +
                             (*name ? " | grep -q 'CN = "s + name + "'" : "")));
        if (*name) {
            saved.pop_back();
            EXPECT_EQ(statusOf([&] { loaded->load(saved.data(), saved.size(), 0); }), 1600);
        }
    }
    // A store that stands for others has nothing of its own to save.
    auto const linking = CertStoreCollection::create(session, ZuStoreType::addressBook);
    linking->append(CertStoreCollection::create(session, ZuStoreType::addressBook));
    EXPECT_EQ(statusOf([&] { linking->sizeMax(0); }), 1601);
}

TEST_F(CertificateStores, ShowEachOtherInNoCircle)
{
    auto const create = [&] { return CertStoreCollection::create(session, ZuStoreType::addressBook); };
    auto const a = create(), b = create(), c = create();
    a->append(b);
    b->append(c);
    // Two ways from a to c are no circle and have to be allowed. Only the way back from c to a
    // would let a search run forever.
    a->append(c);
    EXPECT_EQ(statusOf([&] { c->append(a); }), 104);
    EXPECT_FALSE(a->findBySubject(L"nobody", 0));
}

// The store holds the certificate, and the certificate knows the store. If it also kept the store
// alive, neither would be freed; so the link back has to end by itself when the store goes.
TEST_F(CertificateStores, AreFreedThoughTheirCertificatesKnowThem)
{
    TestCertificate const made = makeNamed("a");
    ZuPtr<X509CertApple> const certificate = made.object();
    {
        auto const store = CertStoreCollection::create(session, 0);
        store->add(certificate, 6, nullptr);
        certificate->setValidationStore(store);
        {
            auto const newer = CertStoreCollection::create(session, 0);
            certificate->setValidationStore(newer);
            EXPECT_EQ(certificate->getValidationStore(), newer);
        }
        // Setting the newer store didn't make the certificate forget the older one, which takes
        // over again as soon as the newer one is gone.
        EXPECT_EQ(certificate->getValidationStore(), store);
    }
    EXPECT_FALSE(certificate->getValidationStore());
}

TEST_F(CertificateStores, ServeSeveralThreads)
{
    auto const store = CertStoreCollection::create(session, 0);
    TestCertificate const made[] = {makeNamed("a"), makeNamed("b"), makeNamed("c")};
    for (TestCertificate const& certificate : made) {
        auto const object = certificate.object();
        store->add(object, 6, nullptr);
        object->setValidationStore(store);
    }
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        // Takes i by value, since the loop goes on counting while the thread runs. Threads 0 and 3
        // both get made[0], so the same certificate is also added and changed from two sides at
        // once.
        threads.emplace_back([&, i] {
            for (int n = 0; n < 20; ++n) {
                auto const own = made[i % 3].object();
                store->add(own, 6, nullptr);
                own->setValidationStore(store);
                EXPECT_TRUE(store->findBySubject(L"b", 0));
                ZuBuffer hash;
                own->getBlob(hash, ZuCertificateInfo::publicKeySha1);
                EXPECT_TRUE(store->findByPublicKeyHash(hash.bytes(), hash.size(), ZU_HASH_SHA1)->getIssuer() ==
                            nullptr);
            }
        });
    }
    // The threads use the store and the certificates by reference, so they have to end before this
    // function does. A std::thread destroyed without a join would also end the whole process.
    for (std::thread& thread : threads)
        thread.join();
}

TEST_F(CertificateStores, KeepTheUsersIdentities)
{
    // One passphrase is for the first add with a key, the other for the replacement by itself.
    // Both write the key anew.
    session->passphrases = {"secret", "secret"};
    TestCertificate const old = makeNamed("me");
    auto const store = CertStoreApple::create(session, 0, L"my");
    unsigned int added = 0;
    EXPECT_FALSE(store->add(old.object(), 6, &added)) << "not without the key";
    EXPECT_TRUE(store->add(old.object(true), 6, &added));
    EXPECT_EQ(added, 1);
    EXPECT_FALSE(store->add(old.object(true), StoreDisposition::keepNothing, &added));

    // Replacing it by itself must not lose the key.
    EXPECT_TRUE(store->add(old.object(true), StoreDisposition::replace, &added));
    EXPECT_EQ(namesIn(store->getIterator(0)), "me* ");
    EXPECT_EQ(namesIn(CertStoreApple::create(session, 1, nullptr)->getIterator(0)), "me* ");
    auto const addressBook = CertStoreApple::create(session, 2, nullptr);
    // The address book shows the same certificate, but without the star of its key.
    EXPECT_EQ(namesIn(addressBook->getIterator(0)), "me ");
    EXPECT_TRUE(addressBook->remove(old.object(), 0));
    EXPECT_EQ(KeyFolder::identities(session).size(), 1) << "who tidies up the address book keeps his own key";

    // Neither must a successor that can't be stored, because nobody gives a passphrase.
    TestCertificate successor = makeCertificate({.subject = {{NID_commonName, "me"}}, .serial = 77, .from = -5});
    CertificateID id;
    old.object()->getCertificateID(id);
    // Gives the successor the number of the old certificate, so that the store takes it for the
    // same one and has to replace it. One byte is enough while the numbers of makeNamed are small,
    // as the low byte comes first.
    ASN1_INTEGER_set(X509_get_serialNumber(successor.certificate.get()), id.getSerial()[0]);
    // The number is part of what is signed, so the signature has to be made again after the
    // change.
    X509_sign(successor.certificate.get(), successor.key.get(), EVP_sha256());
    session->passphrases.clear();
    // The new identity has to be written before the old one is removed. In the opposite order, a
    // refused passphrase would leave the user with neither.
    EXPECT_EQ(statusOf([&] { store->add(successor.object(true), StoreDisposition::replace, &added); }),
              ZuStatus::storeNotSaved);
    EXPECT_EQ(added, 0);
    EXPECT_EQ(namesIn(store->getIterator(0)), "me* ");
    EXPECT_EQ(KeyFolder::identities(session).size(), 1);
    session->passphrases = {"secret"};
    EXPECT_TRUE(store->add(successor.object(true), StoreDisposition::replace, &added));
    // Still one: this time the successor has taken the place of the old identity instead of
    // standing beside it.
    EXPECT_EQ(KeyFolder::identities(session).size(), 1);

    EXPECT_TRUE(store->remove(successor.object(), 0));
    // Removing from this kind of store takes the private key along, unlike the removal from the
    // address book above.
    EXPECT_TRUE(KeyFolder::identities(session).empty());

    // A later certificate may bear the old one's number. What was encrypted for the old key still needs that.
    session->passphrases = {"secret", "secret"};
    auto const emptyStore = CertStoreApple::create(session, 1, nullptr);
    auto const first = emptyStore->add(old.object(true), StoreDisposition::replaceOlder, nullptr);
    auto const second = emptyStore->add(successor.object(true), StoreDisposition::replaceOlder, nullptr);
    // Unlike replace, replaceOlder keeps both here, although they have the same number.
    EXPECT_EQ(KeyFolder::identities(session).size(), 2);
    emptyStore->remove(second, 0);
    // Removing the second must not touch the first, so the two have to be told apart by more than
    // their number.
    EXPECT_EQ(emptyStore->getIterator(0)->next(), first);
}

TEST_F(CertificateStores, ImportWhatOpensslWrites)
{
    TestCertificate const me = makeNamed("me"), other = makeNamed("other");
    std::string const certificate = writePem(folder / "me.pem", {me.certificate.get()});
    std::string const others = writePem(folder / "other.pem", {other.certificate.get()});
    std::string const key = writePem(folder / "key.pem", me.key.get());
    // The certificate that belongs to the key comes first in the result, and the one given by
    // -certfile follows without a star.
    std::string const pkcs12 = "openssl pkcs12 -export -in " + certificate + " -inkey " + key + " -certfile " + others;
    struct {
        char const* what;
        std::string command;
        // The answers in the order in which the session gives them. After a wrong one the import
        // asks again, but it stops after three: the case with "a", "b" and "c" doesn't get to
        // "secret". Cases with no answers have to do without one.
        std::vector<std::string> passphrases;
        // What namesIn gives, in the order of the file for PEM. There a key goes to the
        // certificate that it fits, not to the one before it: other, key, me gives "other me* ".
        std::string names;
    } const cases[] = {
        {"PKCS#12", pkcs12 + " -passout pass:secret", {"wrong", "secret"}, "me* other "},
        {"PKCS#12 with the old ciphers", pkcs12 + " -legacy -passout pass:secret", {"secret"}, "me* other "},
        {"PKCS#12 without a passphrase", pkcs12 + " -passout pass:", {}, "me* other "},
        {"PKCS#12 whose passphrase nobody knows", pkcs12 + " -passout pass:secret", {"a", "b", "c", "secret"}, ""},
        {"PKCS#7", "openssl crl2pkcs7 -nocrl -certfile " + certificate, {}, "me "},
        {"PKCS#7 in DER", "openssl crl2pkcs7 -nocrl -outform der -certfile " + certificate, {}, "me "},
        {"PEM", "cat " + others + " " + key + " " + certificate, {}, "other me* "},
        {"PEM with an encrypted key",
         "cat " + certificate + " && openssl pkcs8 -topk8 -passout pass:secret -in " + key,
         {"secret"},
         "me* "},
        {"PEM with a key of the old form",
         "cat " + certificate + " && openssl rsa -traditional -aes128 -passout pass:secret -in " + key,
         {"secret"},
         "me* "},
        {"PEM with a key of the old form, locked with a cipher that the host's OpenSSL lacks",
         "cat " + certificate +
             " && openssl rsa -provider legacy -provider default -traditional -des -passout pass:secret -in " + key,
         {"wrong", "secret"},
         "me* "},
        {"PEM with a key locked with that cipher",
         "cat " + certificate +
             " && openssl pkcs8 -provider legacy -provider default -topk8 -v1 PBE-MD5-DES -passout pass:secret -in " +
             key,
         {"secret"},
         "me* "},
        {"DER", "openssl x509 -outform der -in " + certificate, {}, "me "},
        {"something else", "cat /etc/passwd", {}, ""},
    };
    for (auto const& c : cases) {
        session->passphrases = c.passphrases;
        // The parentheses send the output of both commands of a case to the file. Without them the
        // pipe would belong to the command behind && alone.
        ASSERT_TRUE(succeeds("( " + c.command + " ) | tee " + (folder / "file").native())) << c.what;
        std::string const file = readFile(folder / "file");
        ZuPtr<ZuCertificateStore> const store =
            zuCreateCertificate(session, reinterpret_cast<unsigned char const*>(file.data()), file.size(), nullptr, 0);
        EXPECT_EQ(store ? namesIn(store->getIterator(0)) : "", c.names) << c.what;
    }
}

// OpenSSL counts in int, and takes what it can't count for a text that ends by itself.
TEST_F(CertificateStores, DontReadBehindALargeFile)
{
    // 33 pieces of 64 MiB are 2,214,592,512 bytes, more than the 2,147,483,647 that an int can
    // hold. As an int this size would be negative.
    constexpr std::size_t pieceSize = 64 << 20, size = pieceSize * 33;
    // One piece of memory is mapped 33 times in a row, so the large file costs just 64 MiB.
    int const piece = memfd_create("piece", MFD_CLOEXEC);
    std::string const letters(pieceSize, 'A');
    ASSERT_EQ(write(piece, letters.data(), pieceSize), pieceSize);
    // Reserves one piece more than the file has and leaves that last one unreadable. Whoever reads
    // on behind the file, looking for a zero that isn't there, crashes at once instead of passing
    // by luck.
    auto* const data = static_cast<unsigned char*>(
        mmap(nullptr, size + pieceSize, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0));
    for (std::size_t at = 0; at < size; at += pieceSize)
        ASSERT_NE(mmap(data + at, pieceSize, PROT_READ, MAP_SHARED | MAP_FIXED, piece, 0), MAP_FAILED);
    EXPECT_FALSE(zuCreateCertificate(session, data, size, nullptr, 0));
    EXPECT_EQ(statusOf([&] { CertStoreCollection::create(session, 0)->load(data, size, 0); }), 1600);
    // One call frees the pieces and the unreadable rest, since they lie in one range.
    munmap(data, size + pieceSize);
    close(piece);
}

TEST_F(CertificateStores, DontSpendYearsOnAKey)
{
    TestCertificate const me = makeNamed("me");
    OpenSslPtr<X509_SIG, X509_SIG_free> const locked(X509_SIG_new());
    X509_ALGOR* algorithm = nullptr;
    ASN1_OCTET_STRING* content = nullptr;
    // Both pointers lead into locked, which goes on owning what they point to. They must not be
    // freed, and they are good for as long as locked lives.
    X509_SIG_getm(locked.get(), &algorithm, &content);
    ASN1_OCTET_STRING_set(content, reinterpret_cast<unsigned char const*>("0123456789abcdef"), 16);
    // The content is no real key, so neither round can unlock it. What differs is the number of
    // rounds the passphrase has to go through: 2048 is usual, INT32_MAX is not worth starting.
    for (bool const hopeless : {false, true}) {
        OpenSslPtr<X509_ALGOR, X509_ALGOR_free> const scheme(
            PKCS5_pbe2_set_iv(EVP_aes_256_cbc(), hopeless ? INT32_MAX : 2048, nullptr, 0, nullptr, -1));
        X509_ALGOR_copy(algorithm, scheme.get());
        std::string const file = writePem(folder / "me.pem", {me.certificate.get()});
        FILE* const out = fopen(file.c_str(), "a");
        PEM_write_PKCS8(out, locked.get());
        // Closing writes out what is still buffered; read before that, the file could lack the
        // key.
        fclose(out);
        std::string const data = readFile(folder / "me.pem");
        session->asked.clear();
        EXPECT_EQ(namesIn(zuCreateCertificate(session, reinterpret_cast<unsigned char const*>(data.data()), data.size(),
                                              nullptr, 0)
                              ->getIterator(0)),
                  "me ");
        // The hopeless key is given up before the user is asked, the other one only after asking.
        // The certificate is imported without its key in both cases.
        EXPECT_EQ(session->asked.empty(), hopeless);
    }
}

// All attempts at all keys of a file count together.
TEST_F(CertificateStores, DontSpendYearsOnManyKeys)
{
    OpenSslPtr<X509_SIG, X509_SIG_free> const locked(X509_SIG_new());
    X509_ALGOR* algorithm = nullptr;
    ASN1_OCTET_STRING* content = nullptr;
    X509_SIG_getm(locked.get(), &algorithm, &content);
    ASN1_OCTET_STRING_set(content, reinterpret_cast<unsigned char const*>("0123456789abcdef"), 16);
    OpenSslPtr<X509_ALGOR, X509_ALGOR_free> const scheme(
        PKCS5_pbe2_set_scrypt(EVP_aes_256_cbc(), nullptr, 0, nullptr, 1 << 16, 2, 1));
    X509_ALGOR_copy(algorithm, scheme.get());
    unsigned char* encoded = nullptr;
    int const size = i2d_X509_SIG(locked.get(), &encoded);
    // OpenSSL allocated the buffer because encoded was null, so the bytes are copied here and the
    // buffer is given back to OpenSSL.
    std::string der(reinterpret_cast<char const*>(encoded), size);
    OPENSSL_free(encoded);
    // 2^22 rounds, for which OpenSSL lacks the memory: this takes no time.
    std::size_t const rounds = der.find("\x02\x03\x01\0\0"s);
    ASSERT_NE(rounds, der.npos);
    // 01 00 00 is 2^16 and 40 00 00 is 2^22. Both take three bytes, so the lengths around them
    // stay right. The number is changed afterwards because OpenSSL refuses to set up a scheme that
    // needs more memory than its own limit.
    der[rounds + 2] = 0x40;

    std::string const path = writePem(folder / "me.pem", {makeNamed("me").certificate.get()});
    FILE* const out = fopen(path.c_str(), "a");
    for (int i = 0; i < 3; ++i)
        PEM_write(out, PEM_STRING_PKCS8, "", reinterpret_cast<unsigned char const*>(der.data()), der.size());
    fclose(out);
    // Enough for three tries at each of the three keys. If the limit held for each key by itself,
    // the session could be asked nine times instead of twice.
    session->passphrases.assign(9, "wrong");
    EXPECT_TRUE(zuCreateCertificateFromFile(session, WidePath(path), nullptr));
    EXPECT_EQ(session->asked.size(), 2);
}

// Which key belongs to which certificate shows only when they are compared.
TEST_F(CertificateStores, DontSpendHoursOnMatchingKeys)
{
    TestCertificate const me = makeNamed("me");
    std::string const certificate = readFile(writePem(folder / "me.pem", {me.certificate.get()}));
    std::string const key = readFile(writePem(folder / "key.pem", me.key.get()));
    std::string file;
    // 1001 keys and 1001 certificates could need about a million comparisons. Such a file is
    // refused as a whole, even though each pair in it is in order.
    for (int i = 0; i < 1001; ++i)
        file += key + certificate;
    EXPECT_FALSE(
        zuCreateCertificate(session, reinterpret_cast<unsigned char const*>(file.data()), file.size(), nullptr, 0));
}

} // namespace
