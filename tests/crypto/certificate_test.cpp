/*
 * Tests single certificates and the folder that keeps them with their keys: the fields and names
 * they tell, whether they are trusted, signing, wrapping keys, and the conversion of DSA
 * signatures. Where it can, a test lets the openssl tool do the same work on files in a temporary
 * folder and compares the outcome. Certificates come from makeCertificate; object(true) also hands
 * over the private key, object() just the certificate. Some tests point environment variables to
 * their own folder before they touch the key folder or the trusted roots. Others end with a look
 * at OpenSSL's error queue, which has to be empty.
 */
#include "crypto/certificates/certificate_id.h"
#include "crypto/certificates/dsa_signature_form.h"
#include "crypto/platform/key_folder.h"
#include "crypto/provider/crypto_key.h"

#include "helpers/hex.h"
#include "helpers/open_file_limit.h"
#include "helpers/stream_helpers.h"

#include "test_certificates.h"
#include "test_session.h"

#include <gtest/gtest.h>

namespace {

using namespace ZuCertificateInfo;

// Gives "none" when there is no such field, so that this can't be confused with a field that is
// empty.
std::string blobOf(ZuCertificate* certificate, unsigned int flags)
{
    ZuBuffer blob;
    return certificate->getBlob(blob, flags) ? hexOf(blob.span()) : "none";
}

TEST(Certificate, TellsItsFields)
{
    TestCertificate const made = makeCertificate({
        .subject = {{NID_countryName, "DE"}, {NID_organizationName, "Org"}, {NID_commonName, "J\u00F6rg"}},
        .extensions = {{NID_key_usage, "keyEncipherment,digitalSignature,decipherOnly"}},
        .serial = 0x8001,
    });
    ZuPtr<X509CertApple> const certificate = made.object();
    // The low byte comes first. 0x8001 has its high bit set, so it needs a sign byte of 00, which
    // ends up last here and first in the reversed form.
    EXPECT_EQ(blobOf(certificate, serialNumber), "018000");
    EXPECT_EQ(blobOf(certificate, serialNumber | reversed), "008001");
    // Bits are counted from the top: digitalSignature is bit 0 and keyEncipherment bit 2, together
    // a0. decipherOnly is bit 8 and needs the second byte, 80.
    EXPECT_EQ(blobOf(certificate, keyUsage), "a080");
    EXPECT_EQ(blobOf(certificate, purposes), "01000000");
    // 20 characters and the zero at the end, which belongs to the blob.
    EXPECT_EQ(blobOf(certificate, keyAlgorithm), hexOf({(unsigned char const*)"1.2.840.113549.1.1.1", 21}));
    EXPECT_EQ(blobOf(certificate, keyId), "none");

    // Flags of 0 give the common name. A whole subject is listed from its last part to its first,
    // the reverse of the order in which it was made, and 0x80 puts "; " between the parts in place
    // of a line break.
    struct {
        unsigned int flags;
        wchar_t const* text;
    } const texts[] = {
        {0, L"J\u00F6rg"},
        {issuer | shortName, L"J\u00F6rg"},
        {subject, L"CN=J\u00F6rg\nO=Org\nC=DE"},
        {subject | 0x80, L"CN=J\u00F6rg; O=Org; C=DE"},
        {email, L""},
        {keyAlgorithm, L"RSA"},
        {serialNumber | 0x08, L"0180 00"},
    };
    for (auto const& c : texts) {
        ZuString text;
        EXPECT_TRUE(certificate->getText(text, c.flags));
        EXPECT_EQ(text.view(), c.text) << c.flags;
    }

    // A common name tells more than a unit, also when it stands among the alternative names.
    ZuString alternative;
    makeCertificate({.subject = {{NID_organizationalUnitName, "unit"}},
                     .extensions = {{NID_subject_alt_name, "DER:3012A410300E310C300A06035504030C03616C74"}}})
        .object()
        ->getText(alternative, 0);
    EXPECT_EQ(alternative.view(), L"alt");

    // openssl x509 -fingerprint sees the same certificate.
    TemporaryFolder const folder;
    std::string const file = writePem(folder / "c.pem", {made.certificate.get()});
    std::string const fingerprint = folder / "f";
    EXPECT_TRUE(
        succeeds("openssl x509 -in " + file + " -outform der | openssl dgst -sha1 -binary -out " + fingerprint));
    std::string const expected = readFile(folder / "f");
    EXPECT_EQ(blobOf(certificate, sha1), hexOf({(unsigned char const*)expected.data(), expected.size()}));
}

TEST(Certificate, BearsOnlyItsOwnNames)
{
    CertificatePlan const plan = {
        .subject = {{NID_commonName, "general"},
                    {NID_organizationName, "x\nCN=bob"},
                    {NID_pkcs9_emailAddress, "first@example.org"},
                    {NID_commonName, "Alice"}},
        .extensions = {{NID_subject_alt_name, "email:second@example.org,email:third@example.org,DNS:host.example.org"}},
    };
    ZuPtr<X509CertApple> const certificate = makeCertificate(plan).object();
    // They choose which kinds of names are searched. With none of them nothing matches, and the
    // extra bit 0x1000 in the last case does no harm.
    constexpr unsigned int asName = 1, asEmail = 2, asHost = 4;
    struct {
        wchar_t const* name;
        unsigned int flags;
        bool has;
    } const cases[] = {
        {L"ALICE", asName, true},
        {L"general", asName, false}, // only the most specific one
        {L"bob", asName, false},     // text inside another field
        {L"first@example.org", asEmail, true},
        {L"Third@example.org", asEmail, true},
        {L"third@example.org", asHost, false},
        {L"host.example.org", asHost, true},
        {L"Alice", 0, false},
        {L"Alice", asName | 0x1000, true},
    };
    for (auto const& c : cases)
        EXPECT_EQ(certificate->hasName(c.name, c.flags), c.has) << c.name << ' ' << c.flags;

    // The s keeps the zero and the text behind it in the name. A comparison that stopped at the
    // zero would take this certificate for the bank's.
    ZuPtr<X509CertApple> const cut = makeCertificate({.subject = {{NID_commonName, "bank\0.evil"s}}}).object();
    EXPECT_FALSE(cut->hasName(L"bank", asName));
    // The names are compared without regard to case, and Unicode's lower case of U+212A is an
    // ordinary k. That rule would make this name equal to "bank", so it must not be applied.
    ZuPtr<X509CertApple> const foreign = makeCertificate({.subject = {{NID_commonName, "ban\u212A"}}}).object();
    EXPECT_FALSE(foreign->hasName(L"bank", asName)) << "that was the Kelvin sign";

    ZuPtr<X509CertApple> const damaged =
        makeCertificate({.subject = {{NID_commonName, "x"}},
                         .extensions = {{NID_subject_alt_name, "DER:3012A4"}, {NID_netscape_cert_type, "DER:0303"}}})
            .object();
    EXPECT_FALSE(damaged->hasName(L"bank", asName));
    EXPECT_EQ(damaged->getFlags(), 3);
    // OpenSSL notes each failed parse in a queue that belongs to the thread. Whoever parses
    // something damaged has to clear it, because other code in the same thread looks there for its
    // own errors.
    EXPECT_EQ(ERR_peek_error(), 0) << "the host would take it for an error of its own";
}

TEST(Certificate, KnowsAuthorities)
{
    TestCertificate const root = makeCertificate(
        {.subject = {{NID_commonName, "root"}}, .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}}});
    // The flags are 1 for an authority and 2 for a certificate that says it is none. They stay 0
    // when the extensions don't settle it, and the old mark for authorities alone isn't enough for
    // a 1.
    struct {
        char const* what;
        std::vector<std::pair<int, char const*>> extensions;
        unsigned int flags;
    } const cases[] = {
        {"denied", {{NID_basic_constraints, "CA:FALSE"}}, 2},
        {"only a key usage", {{NID_key_usage, "digitalSignature"}}, 0},
        {"the old mark", {{NID_netscape_cert_type, "sslCA"}}, 0},
        {"the old mark for servers", {{NID_netscape_cert_type, "server"}}, 2},
    };
    EXPECT_EQ(root.object()->getFlags(), 1);
    for (auto const& c : cases) {
        TestCertificate const made =
            makeCertificate({.subject = {{NID_commonName, "leaf"}}, .extensions = c.extensions}, &root);
        EXPECT_EQ(made.object()->getFlags(), c.flags) << c.what;
    }
}

TEST(Certificate, IsTrustedWhenOpensslSaysSo)
{
    TemporaryFolder const folder;
    setenv("XDG_DATA_HOME", (folder / "data").native().c_str(), 1);
    std::pair<int, char const*> const authority = {NID_basic_constraints, "critical,CA:TRUE"};
    std::pair<int, char const*> const person = {NID_basic_constraints, "CA:FALSE"};
    TestCertificate const root =
        makeCertificate({.subject = {{NID_commonName, "root"}}, .extensions = {authority}, .from = -100, .until = 100});
    TestCertificate const between = makeCertificate(
        {.subject = {{NID_commonName, "between"}}, .extensions = {authority}, .from = -50, .until = 50}, &root);
    TestCertificate const leaf = makeCertificate(
        {.subject = {{NID_commonName, "leaf"}}, .extensions = {person}, .from = -20, .until = 60}, &between);
    TestCertificate const foreign = makeCertificate({.subject = {{NID_commonName, "foreign"}}, .extensions = {person}});
    std::string const roots = writePem(folder / "root.pem", {root.certificate.get()});
    std::string const betweens = writePem(folder / "between.pem", {between.certificate.get()});
    // OpenSSL takes its default trusted roots from the file that this variable names, so the test
    // decides what the system trusts.
    setenv("SSL_CERT_FILE", roots.c_str(), 1);

    // Stored without a key. The library finds the link between leaf and root here, while the
    // openssl command gets it by -untrusted.
    ASSERT_TRUE(KeyFolder::add(between.certificate.get(), nullptr, nullptr));
    for (TestCertificate const* const tested : {&leaf, &between, &root, &foreign}) {
        std::string const file = writePem(folder / "tested.pem", {tested->certificate.get()});
        // The days fall between the limits of the chain. On -60 just the root is valid, on -30
        // also the one between, on 0 and 30 all three. On 55 the one between has expired before
        // the leaf, on 70 the leaf too, on 101 even the root.
        for (int const day : {-60, -30, 0, 30, 55, 70, 101}) {
            std::time_t const time = std::time(nullptr) + day * 86400L;
            ZuDate date = time;
            unsigned int const faults = tested->object()->checkEx(0, &date, nullptr);
            // Just this one fault is compared. checkEx may report others, such as
            // validityNotNested, for a chain that openssl accepts.
            EXPECT_EQ(!(faults & ZuCertificateFault::notTrusted),
                      succeeds("openssl verify -attime " + std::to_string(time) + " -CAfile " + roots + " -untrusted " +
                               betweens + " " + file))
                << "day " << day;
        }
    }
    unsigned int info = 0;
    EXPECT_EQ(root.object()->check(0, &info), 0);
    EXPECT_EQ(info, 8);
    // The leaf lasts until day 60 but its issuer until day 50. That is the one fault today, and it
    // doesn't make the chain untrusted.
    EXPECT_EQ(leaf.object()->check(0, nullptr), ZuCertificateFault::validityNotNested);
    ZuDate late = std::time(nullptr) + 70 * 86400L;
    EXPECT_TRUE(leaf.object()->checkEx(0, &late, nullptr) & ZuCertificateFault::outsideValidity);
    // Devices without a clock make certificates that begin with Unix time.
    TestCertificate const old = makeCertificate({.subject = {{NID_commonName, "old"}}, .from = -25'000});
    EXPECT_EQ(old.object()->check(0, nullptr) & ZuCertificateFault::outsideValidity, 0);

    ZuPtr<ZuCertificate> const issuer = leaf.object()->getIssuer();
    EXPECT_TRUE(between.object()->isEqual(issuer));
    EXPECT_FALSE(foreign.object()->getIssuer());
    // Rewrites the file that SSL_CERT_FILE names, so from now on the foreign certificate is a root
    // as well.
    writePem(folder / "root.pem", {root.certificate.get(), foreign.certificate.get()});
    std::filesystem::path const keys = folder / "data/brimcore/keys";
    std::filesystem::last_write_time(keys, std::filesystem::last_write_time(keys) - std::chrono::hours(1));
    {
        // While this limit stands, no file can be opened, neither the roots nor the key folder.
        // The check has to fail, but that failure must not be remembered: the same check has to
        // succeed right after the block.
        OpenFileLimit const none(0);
        EXPECT_NE(foreign.object()->check(0, nullptr), 0);
    }
    EXPECT_EQ(foreign.object()->check(0, nullptr), 0) << "the system trusts it since a moment ago";
    // The certificate in the folder is still known too; the failed attempt hasn't left an empty
    // list behind.
    EXPECT_EQ(KeyFolder::certificates().size(), 1);
    // Without the link between them, the leaf can't be led back to the root that is still trusted.
    KeyFolder::remove(between.certificate.get(), false);
    EXPECT_EQ(leaf.object()->check(0, nullptr) & ZuCertificateFault::notTrusted, ZuCertificateFault::notTrusted);
}

TEST(Certificate, SignsForOpensslAndChecksItsSignatures)
{
    TemporaryFolder const folder;
    TestCertificate const made = makeCertificate({.subject = {{NID_commonName, "signer"}}});
    std::string const certificate = writePem(folder / "c.pem", {made.certificate.get()});
    std::string const key = writePem(folder / "k.pem", made.key.get());
    ZuPtr<X509CertApple> const signer = made.object(true);
    // Each algorithm goes both ways: openssl checks a signature made here, and a signature by
    // openssl is checked here. Both sides sign the finished digest, not the data.
    for (auto const& [algorithm, name] : {std::pair(ZU_HASH_SHA1, "sha1"), std::pair(ZU_HASH_SHA256, "sha256"),
                                          std::pair(ZU_HASH_SHA512, "sha512"), std::pair(ZU_HASH_MD5, "md5")}) {
        SCOPED_TRACE(name);
        ZuPtr<ZuHash> const hash = signer->createHash(algorithm);
        hash->calculate("data", 4);
        ZuBuffer digest;
        hash->getHashValue(digest);
        std::string const options = " -in " + writeBytes(folder / "digest", digest.span()) + " -pkeyopt digest:" + name;

        ZuBuffer signature;
        ASSERT_TRUE(signer->signHash(nullptr, hash, signature, 0));
        // Checking needs just the public key, so the object without the private one is enough.
        EXPECT_TRUE(made.object()->verifyHash(nullptr, hash, signature.bytes(), signature.size(), 0));
        // Signatures have their low byte first here and their high byte first in openssl. Turned
        // round, this one has to fail here and hold there.
        zuInPlaceReverse(signature.bytes(), signature.size());
        EXPECT_FALSE(made.object()->verifyHash(nullptr, hash, signature.bytes(), signature.size(), 0));
        EXPECT_TRUE(succeeds("openssl pkeyutl -verify -certin -inkey " + certificate + options + " -sigfile " +
                             writeBytes(folder / "signature", signature.span())));

        ASSERT_TRUE(
            succeeds("openssl pkeyutl -sign -inkey " + key + options + " -out " + (folder / "theirs").native()));
        std::string theirs = readFile(folder / "theirs");
        // The same step in the other direction, before the signature from openssl can be checked
        // here.
        zuInPlaceReverse(reinterpret_cast<unsigned char*>(theirs.data()), theirs.size());
        EXPECT_TRUE(signer->verifyHash(nullptr, hash, (unsigned char const*)theirs.data(), theirs.size(), 0));
    }
    ZuBuffer untouched;
    // Without the private key signHash returns false instead of throwing, and leaves the buffer as
    // it was.
    EXPECT_FALSE(made.object()->signHash(nullptr, signer->createHash(ZU_HASH_SHA1), untouched, 0));
    EXPECT_EQ(untouched.size(), 0);
}

TEST(Certificate, HandsKeysToItsHolderOnly)
{
    TemporaryFolder const folder;
    ZuPtr<TestSession> const session = makeObject<TestSession>();
    TestCertificate const made = makeCertificate({.subject = {{NID_commonName, "recipient"}}});
    TestCertificate const other = makeCertificate({.subject = {{NID_commonName, "other"}}});
    ZuPtr<CryptoKey> const key = session->createKey(ZU_ENCRYPT_AES_256, nullptr, 256, false);
    ZuBuffer blob;
    made.object()->exportKey(session, key, blob, 0x10000);
    // A header of 12 bytes and the wrapped key of 256, the size of a 2048-bit RSA number.
    ASSERT_EQ(blob.size(), 268);
    EXPECT_EQ(hexOf(blob.span().first(12)), "010200001066000000a40000");
    EXPECT_EQ(hexOf(made.object(true)->importKey(session, blob.bytes(), blob.size(), 0)->getKey()),
              hexOf(key->getKey()));

    auto const import = [&](ZuPtr<X509CertApple> const& certificate, ZuBuffer const& data, unsigned int flags = 0) {
        return statusOf([&] { certificate->importKey(session, data.bytes(), data.size(), flags); });
    };
    // No private key, the wrong one, and a padding that isn't supported all give the same status,
    // so the caller can't tell them apart.
    EXPECT_EQ(import(made.object(), blob), 506);
    EXPECT_EQ(import(other.object(true), blob), 506);
    EXPECT_EQ(import(made.object(true), blob, 0x40), 506) << "the other padding is not offered";
    ZuBuffer changed = blob;
    // Byte 4 is the low byte of the number of the key's algorithm, 0x6610 in this blob. 0x660E
    // names AES-128, which takes 16 bytes, while 32 are wrapped here.
    changed.bytes()[4] = 0x0E;
    EXPECT_EQ(import(made.object(true), changed), 506) << "too long a key for AES-128";
    // Takes the unchanged bytes again but one fewer, so that the length alone is wrong.
    changed.assign(blob.bytes(), 267);
    EXPECT_EQ(import(made.object(true), changed), 506);
    // The blob is still one byte short, which gave 506 just now. The other status shows that the
    // first byte is judged before the length.
    changed.bytes()[0] = 2;
    EXPECT_EQ(import(made.object(true), changed), 104);

    std::vector<unsigned char> encrypted(256);
    // Skips the header and turns the rest round, since openssl wants the high byte first.
    zuReverse(encrypted.data(), blob.bytes() + 12, 256);
    EXPECT_TRUE(succeeds("openssl pkeyutl -decrypt -inkey " + writePem(folder / "k.pem", made.key.get()) + " -in " +
                         writeBytes(folder / "e", encrypted) + " -out " + (folder / "d").native()));
    // The wrapped content is the bare key, with nothing before or behind it.
    EXPECT_EQ(readFile(folder / "d"), std::string(key->getKey().begin(), key->getKey().end()));
}

TEST(Certificate, LeavesNoErrorsOfAKeyThatNobodyKnows)
{
    ZuBuffer const der = encodeCertificate(makeCertificate({.subject = {{NID_commonName, "x"}}}).certificate.get());
    std::string changed(reinterpret_cast<char const*>(der.bytes()), der.size());
    // The bytes that name RSA as the algorithm of the public key. The signature's algorithm has
    // another last byte, so the search doesn't stop there.
    std::string const rsa = bytesOfHex("2a864886f70d010101");
    // Changes one byte and no length: the certificate can still be decoded, but its key is of a
    // kind that OpenSSL doesn't know.
    changed[changed.find(rsa) + rsa.size() - 1] = 0x7F;
    auto const certificate = makeObject<X509CertApple>(
        decodeCertificate({reinterpret_cast<unsigned char const*>(changed.data()), changed.size()}));

    ZuPtr<TestSession> const session = makeObject<TestSession>();
    ZuPtr<CryptoKey> const key = session->createKey(ZU_ENCRYPT_AES_256, nullptr, 256, false);
    ZuBuffer blob;
    EXPECT_EQ(statusOf([&] { certificate->exportKey(session, key, blob, 0); }), ZuStatus::keyNotWrapped);
    ZuPtr<ZuHash> const hash = certificate->createHash(ZU_HASH_SHA256);
    // Any 256 bytes will do as a signature, since the key can't be used. verifyHash has to answer
    // false, whereas exportKey above has to throw.
    EXPECT_FALSE(certificate->verifyHash(session, hash, der.bytes(), 256, 0));
    EXPECT_EQ(ERR_peek_error(), 0) << "the host's connections would fail";
}

TEST(KeyFolder, KeepsIdentitiesUnderTheirPassphrase)
{
    TemporaryFolder const folder;
    setenv("XDG_DATA_HOME", (folder / "data").native().c_str(), 1);
    ZuPtr<TestSession> const session = makeObject<TestSession>();
    TestCertificate const made = makeCertificate({.subject = {{NID_commonName, "me"}}});
    PrivateKey key(shareKey(made.key.get()));
    EXPECT_FALSE(KeyFolder::add(made.certificate.get(), &key, session)) << "no key is written unencrypted";
    // The certificate isn't stored alone either when its key can't be.
    EXPECT_TRUE(KeyFolder::certificates().empty());
    session->passphrases = {"secret"};
    EXPECT_TRUE(KeyFolder::add(made.certificate.get(), &key, session));
    EXPECT_FALSE(KeyFolder::add(made.certificate.get(), &key, session)) << "the old one stays";
    // One question for each add so far, whether it was answered or not. Only the second one had an
    // answer.
    EXPECT_EQ(session->asked, std::vector<std::wstring>(3, L"me"));
    EXPECT_EQ(std::filesystem::status(folder / "data/brimcore/keys").permissions(), std::filesystem::perms::owner_all);

    session->asked.clear();
    std::vector<Identity> const found = KeyFolder::identities(session);
    ASSERT_EQ(found.size(), 1);
    EXPECT_TRUE(session->asked.empty()) << "the key is unlocked when it is needed";
    // After three wrong answers unlock() gives up; the last one differs from the right one just in
    // its capital letter.
    session->passphrases = {"wrong", "also wrong", "Secret"};
    EXPECT_FALSE(found[0].key->unlock());
    session->passphrases = {"wrong", "secret"};
    EXPECT_EQ(EVP_PKEY_eq(found[0].key->unlock().get(), made.key.get()), 1);
    found[0].key->lock();
    // No passphrase is left in the queue, so this would succeed only if the key had outlived
    // lock().
    EXPECT_FALSE(found[0].key->unlock());

    // As if the process had been killed before the certificate was written, or before its key was removed.
    for (auto const& file : std::filesystem::directory_iterator(folder / "data/brimcore/keys")) {
        // Leaves the encrypted key behind without its certificate. Adding the identity again has
        // to replace that key, or the new passphrase below wouldn't open it.
        if (file.path().extension() == ".crt")
            std::filesystem::remove(file);
    }
    session->passphrases = {"new"};
    EXPECT_TRUE(KeyFolder::add(made.certificate.get(), &key, session));
    session->passphrases = {"new"};
    EXPECT_TRUE(KeyFolder::identities(session).at(0).key->unlock());

    // A mistyped passphrase is mended by adding the identity again. The next one also tidies up after a killed process.
    writeFile(folder / "data/brimcore/keys/.daxel.abcdefghijkl.akf", "half a key");
    session->passphrases = {"mistypde"};
    EXPECT_TRUE(KeyFolder::add(made.certificate.get(), &key, session));
    session->passphrases = {"mistyped"};
    // With a passphrase at hand, the stored identity is replaced. The add that kept the old one
    // further above had none.
    EXPECT_TRUE(KeyFolder::add(made.certificate.get(), &key, session));
    session->passphrases = {"mistyped"};
    EXPECT_TRUE(KeyFolder::identities(session).at(0).key->unlock());

    EXPECT_TRUE(KeyFolder::remove(made.certificate.get(), true));
    // Nothing may remain, neither the half key written above nor a key from an earlier add.
    EXPECT_TRUE(std::filesystem::is_empty(folder / "data/brimcore/keys"));
}

// A signature is two numbers of equal length, each with its low byte first. 0180 is 0x8001, which
// DER writes as 0203008001 with a sign byte, because the high bit would make it negative. 0300 is
// 3, written as 020103 without the zero at its top, and 0 keeps one byte.
constexpr struct {
    char const *what, *signature, *der;
} dsaCases[] = {
    {"a high bit in the first number", "01800203", "3009020300800102020302"},
    {"a high bit beside a short number", "01800300", "30080203008001020103"},
    {"zeros at the top", "01000200",
     "3006020101"
     "020102"},
    {"the value 0", "00000100",
     "3006020100"
     "020101"},
};

TEST(DsaSignature, IsTurnedIntoDerAndBack)
{
    for (auto const& c : dsaCases) {
        std::string const signature = bytesOfHex(c.signature);
        ZuBuffer const der = derFromDsaSignature({(unsigned char const*)signature.data(), signature.size()});
        EXPECT_EQ(hexOf(der.span()), c.der) << c.what;
        ZuBuffer back;
        ASSERT_TRUE(zuOpenSSL2CAPI_DSA(der, back)) << c.what;
        // Compares the values by turning them into DER once more. The bytes of back may differ
        // from the signature, as its numbers may be filled up to another length.
        EXPECT_EQ(hexOf(derFromDsaSignature(back.span()).span()), c.der) << c.what;
    }
    // Among them are a wrong tag, lengths that are too long or don't fit, a missing second number,
    // and numbers without a byte.
    for (char const* const damaged : {"3106020101020102", "308206020101020102", "3006020101020202", "30060201010201",
                                      "3006020102020101ff", "3003020101", "300402000200"}) {
        std::string const bytes = bytesOfHex(damaged);
        ZuBuffer der, untouched;
        der.assign(bytes.data(), bytes.size());
        // A further byte behind a whole signature is accepted; the other inputs have to be
        // refused. The s makes this compare the text and not two addresses.
        EXPECT_EQ(zuOpenSSL2CAPI_DSA(der, untouched), damaged == "3006020102020101ff"s) << damaged;
    }
}

} // namespace
