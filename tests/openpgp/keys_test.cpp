/*
 * Checks how OpenPGP keys are derived from passphrases, read from packets, unlocked, used and
 * saved. The first test compares derived cipher keys with known results; the others share a
 * fixture that loads a file of secret keys afresh and sends passphrase questions to a listener
 * with prepared answers. A key stays unlocked until its private part is cleared, so the number and
 * order of the answers belong to what a test checks. Tests of packet contents start from an empty
 * PGPCert instead and feed it hand-made packets through addPacket.
 */
#include "openpgp/keys/key_material.h"
#include "openpgp/keys/string_to_key.h"
#include "openpgp/packets/algorithm_ids.h"

#include "helpers/hex.h"
#include "openpgp/key_fixture.h"

#include <gtest/gtest.h>

namespace {

// Specifiers and keys of messages that gpg encrypted for a passphrase, with the cipher in front.
constexpr struct {
    char const* what;
    // Hex of exactly the bytes that the call has to consume; the test also relies on one byte less
    // being refused.
    char const* protection;
    char const* key;
} passphraseCases[] = {
    {"two hashes for one key", "04090302e3e7688adcee8e4560",
     "654db7e1a1c48cfa36b50e1c4f61eccf525d05e0284491a22a9a94907f5c80f0"},
    {"most repetitions", "0409030a9cd106a316934c18ff",
     "6b0512c0ae30d1d6f3dc52f1933e4b3d6b889bf4b4dd60ec757355bddadb699d"},
    {"part of a digest", "040703087c828024d47a9f26ff", "fa3235b483c3bedccfb89bc6452f9c33"},
    {"salted once", "0409010ab57587fa2a662ddf", "776f7a9c54fb6592df1c8c8ed6f822830db5cec9fcab76a67aaf8d3241a74340"},
    {"without salt", "04080009", "c24b92449c871f33bbbf1fc1989e5e1037cfa9a3dfdb1794"},
};

TEST(StringToKey, GivesTheKeysOfGpg)
{
    std::string passphrase = "correct horse battery staple";
    // One context serves all rows, so no row may depend on what an earlier one left in it.
    ZuPtr<ZuArchiveContext> const context = zuCreateArchiveContext(zuCreateSession(L""));
    for (auto const& [what, protection, key] : passphraseCases) {
        std::string const data = bytesOfHex(protection);
        auto const* const bytes = reinterpret_cast<unsigned char const*>(data.data());
        auto const size = static_cast<unsigned int>(data.size());
        unsigned int consumed = 0;
        // No length goes with the passphrase, so its end can only be told by the zero that follows
        // data().
        EXPECT_EQ(hexOf(zuGetPGPPassKey(context, bytes, size, passphrase.data(), consumed, false)->getKey()), key)
            << what;
        EXPECT_EQ(consumed, size) << what;
        // Without its last byte each specifier is incomplete, and it must fail rather than yield a
        // key from what is there.
        EXPECT_NE(statusOf([&] { zuGetPGPPassKey(context, bytes, size - 1, passphrase.data(), consumed, false); }), 0u)
            << what;
    }
}

// What secret_keys.gpg holds; gpg protected all of them with "secret".
enum SecretKey { rsa, rsaSubkey, dsa, elgamalSubkey };

// Each test gets its own instance, so keys unlocked in one test are locked again in the next.
class PgpKeys : public testing::Test {
protected:
    // The members are complete before this body runs, so the key file is read while the listener
    // isn't attached yet. Reading therefore can't use up an answer.
    PgpKeys() { session->setKeyPasswordListener(user); }

    // Makes a new hash object at each call but always over the same four bytes, so a signature
    // made with one result can be verified with another.
    ZuPtr<ZuHash> digestOfText()
    {
        ZuPtr<ZuHash> const hash = zuCreateHash(session, ZU_HASH_SHA256);
        hash->calculate("text", 4);
        return hash;
    }

    // Must stay declared before keys, whose initializer uses it.
    ZuPtr<ZuSession> const session = zuCreateSession(L"");
    ZuPtr<KeyPassphrases> const user = makeObject<KeyPassphrases>();
    // Indexed by SecretKey, so the enumerators have to follow the order of the keys in the file.
    std::vector<ZuPtr<PGPCert>> const keys = keysOf(session, openPgpFile("secret_keys.gpg"));
};

TEST_F(PgpKeys, AskForTheirPassphraseOnceWhileUnlocked)
{
    ZuPtr<PGPCert> const key = keys[rsa];
    ZuBuffer signature;
    auto const sign = [&] { return key->signHash(session, digestOfText(), signature, 0); };
    EXPECT_TRUE(key->hasPrivateKey());

    // The wrong answer fails the first signature, the second unlocks the key, and the third has to
    // remain unused until the private key is cleared.
    user->answers = {"wrong", "secret", "secret"};
    EXPECT_EQ(statusOf(sign), ZuStatus::cipherFailed);
    EXPECT_TRUE(sign());
    EXPECT_TRUE(sign());
    // Three attempts but two questions: the third signature found the key still unlocked.
    EXPECT_EQ(user->asked, (std::vector<std::wstring>(2, L"Rivest <rsa@example.org>")));

    key->clearPrivateKey();
    // Verifying needs the public numbers only, so it works after clearing and leaves the last
    // answer for the signature below.
    EXPECT_TRUE(key->verifyHash(session, digestOfText(), signature.bytes(), signature.size(), 0));
    EXPECT_TRUE(sign());
    key->clearPrivateKey();
    EXPECT_EQ(statusOf(sign), ZuStatus::cipherFailed);
    // Two questions from before, one after the first clearing and one after the second, which
    // finds no answer left.
    EXPECT_EQ(user->asked.size(), 4u);
}

TEST_F(PgpKeys, AskForNothingWhereTheSecretPartWasLeftOut)
{
    auto const exported = keysOf(session, openPgpFile("offline_primary_key.gpg"));
    ZuBuffer signature;
    // Index 0 is the primary key, the one without its secret part. The empty list below shows that
    // signing fails before a passphrase is requested, as there is nothing to unlock.
    EXPECT_NE(statusOf([&] { exported[0]->signHash(session, digestOfText(), signature, 0); }), 0u);
    EXPECT_TRUE(user->asked.empty());
}

// The numbers of old keys are encrypted one by one, with a key that is the passphrase's MD5.
TEST_F(PgpKeys, UnlockWhatOldProgramsProtected)
{
    ZuPtr<PGPCert> const old = keysOf(session, openPgpFile("version_3_key.gpg")).front();
    ZuString id;
    old->getText(id, ZuCertificateInfo::keyId);
    // The text has 16 digits; skipping 8 leaves the short form of the id.
    EXPECT_EQ(id.view().substr(8), L"660C58B7");
    // The first answer differs only in the case of one letter and must be refused like any other
    // wrong passphrase.
    user->answers = {"Secret", "secret"};
    ZuBuffer signature;
    auto const sign = [&] { return old->signHash(session, digestOfText(), signature, 0); };
    EXPECT_EQ(statusOf(sign), ZuStatus::cipherFailed);
    EXPECT_TRUE(sign());
    EXPECT_TRUE(old->verifyHash(session, digestOfText(), signature.bytes(), signature.size(), 0));
}

TEST_F(PgpKeys, SignWithNumbersOfAnyLength)
{
    // One answer for each of the two keys, since both stay unlocked through all rounds of their
    // loop.
    user->answers = {"secret", "secret"};
    for (auto const& [key, longest] : {std::pair(keys[rsa], 130u), std::pair(keys[dsa], 44u)}) {
        // One signature in 256 begins with a zero, which isn't written.
        ZuBuffer signature;
        // Runs until a signature comes out shorter than the longest form. The counter is what gets
        // hashed, so each round signs another digest; with a fixed one, RSA would repeat the same
        // signature forever.
        for (unsigned int i = 0; signature.size() == 0 || signature.size() == longest; ++i) {
            ZuPtr<ZuHash> const hash = zuCreateHash(session, ZU_HASH_SHA1);
            hash->calculate(&i, sizeof i);
            // Has to be an ASSERT: a failure that left the signature empty would otherwise keep
            // the loop going.
            ASSERT_TRUE(key->signHash(session, hash, signature, 0));
            ASSERT_TRUE(key->verifyHash(session, hash, signature.bytes(), signature.size(), 0)) << i;
        }
        EXPECT_FALSE(key->verifyHash(session, digestOfText(), signature.bytes(), signature.size(), 0));
        signature.bytes()[0] ^= 1;
        // Altered data may be turned down in two ways, by a result of false or by cipherFailed.
        // The inner check covers the first, the status the second.
        unsigned int const status = statusOf(
            [&] { EXPECT_FALSE(key->verifyHash(session, digestOfText(), signature.bytes(), signature.size(), 0)); });
        EXPECT_TRUE(status == 0 || status == ZuStatus::cipherFailed);
    }
}

// Messages of gpg begin with the session key for their recipient.
constexpr struct {
    char const* message;
    // The subkey that can open the message; the primary RSA key serves as the wrong recipient for
    // every row.
    SecretKey recipient;
    char const* sessionKey;
} recipientCases[] = {
    {"message_for_rsa.gpg", rsaSubkey, "541ffae2e7757f16d55dcd03224eaf4bb413a0456add240e8dc4df7b1894b3a6"},
    {"message_for_elgamal.gpg", elgamalSubkey, "835eb27f13dbed0dc1486e08cf7761676f273e9181bdc0bcfcd582b073937119"},
};

TEST_F(PgpKeys, CarrySessionKeysFromAndToOthers)
{
    constexpr unsigned int openPgpForm = PGPCert::Key::openPgpForm;
    for (auto const& [message, recipient, expected] : recipientCases) {
        // A single answer per message: the recipient imports three times but may ask only once.
        user->answers = {"secret"};
        std::string data = openPgpFile(message);
        ZuPtr<ZuStream> const stream = streamOver(data);
        unsigned int length = 0;
        bool definite = false;
        // Reading the header sets length and leaves the stream at the body, which is the part that
        // importKey expects.
        ASSERT_EQ(zuGetPGPPacketType(stream, false, length, definite), PgpTag::publicKeySessionKey);
        ZuBuffer const body = readExactly(stream, length, ZuStatus::invalidArgument);
        ZuPtr<PGPCert> const key = keys[recipient];
        // A key that isn't the recipient returns null instead of failing, so a caller can try one
        // key after the other.
        EXPECT_FALSE(keys[rsa]->importKey(session, body.bytes(), body.size(), openPgpForm)) << message;
        ZuPtr<CryptoKey> const sessionKey = key->importKey(session, body.bytes(), body.size(), openPgpForm);
        ASSERT_TRUE(sessionKey) << message;
        EXPECT_EQ(hexOf(sessionKey->getKey()), expected) << message;

        ZuBuffer packet;
        key->exportKey(session, sessionKey, packet, openPgpForm);
        // exportKey writes a whole packet, importKey takes only the body, so the three header
        // bytes are skipped.
        ZuPtr<CryptoKey> const back = key->importKey(session, packet.bytes() + 3, packet.size() - 3, openPgpForm);
        ASSERT_TRUE(back) << message;
        EXPECT_EQ(hexOf(back->getKey()), expected) << message;
        // One flipped bit at the end must produce an error, not a different session key.
        packet.bytes()[packet.size() - 1] ^= 1;
        EXPECT_NE(statusOf([&] { key->importKey(session, packet.bytes() + 3, packet.size() - 3, openPgpForm); }), 0u);
    }
    EXPECT_EQ(user->asked.size(), std::size(recipientCases));
}

TEST_F(PgpKeys, CarrySessionKeysAsOtherCertificatesDo)
{
    user->answers = {"secret"};
    unsigned char const secret[16] = {1, 2, 3};
    ZuPtr<CryptoKey> const sessionKey =
        interfaceOf<CryptoProvider>(+session)->createKey(ZU_ENCRYPT_AES_128, secret, sizeof secret, 0, 0);
    ZuPtr<PGPCert> const key = keys[rsaSubkey];
    // The listener has one answer for both rounds, because the subkey remains unlocked after the
    // first import.
    for (unsigned int const padding : {0u, PGPCert::Key::oaepPadding}) {
        ZuBuffer blob;
        key->exportKey(session, sessionKey, blob, padding);
        EXPECT_EQ(hexOf(key->importKey(session, blob.bytes(), blob.size(), padding)->getKey()), hexOf(secret));
        // The XOR selects the other padding: 0 becomes oaepPadding, and oaepPadding becomes 0.
        // Unwrapping with the wrong one has to be reported.
        EXPECT_EQ(
            statusOf([&] { key->importKey(session, blob.bytes(), blob.size(), padding ^ PGPCert::Key::oaepPadding); }),
            ZuStatus::keyNotUnwrapped);
    }
    ZuBuffer blob;
    // DSA can sign but not encrypt, so it can't wrap a key.
    EXPECT_EQ(statusOf([&] { keys[dsa]->exportKey(session, sessionKey, blob, 0); }), ZuStatus::keyNotWrapped);
}

// A modulus of 64 bits, and the exponent 65537.
std::string const smallRsaKey = bytesOfHex("01") + bytesOfHex("0040f123456789abcdef0011010001");

constexpr struct {
    char const* what;
    // Numbers begin with their length in bits. In the row with the number that is too long, 0040
    // announces 64 bits, or eight bytes, but only three follow.
    char const* body;
    unsigned int status;
} damagedKeys[] = {
    {"unknown version", "055e0c8a40010040f123456789abcdef0011010001", ZuStatus::invalidArgument},
    {"elliptic curves", "045e0c8a40160040f123456789abcdef0011010001", ZuStatus::invalidArgument},
    {"number longer than the packet", "045e0c8a400100400040f1", ZuStatus::invalidArgument},
    {"modulus of 63 bits", "045e0c8a4001003f7123456789abcdef0011010001", ZuStatus::keyNotUnwrapped},
    {"old key that isn't RSA", "035e0c8a400000100008ff0008ff0008ff", ZuStatus::invalidArgument},
    {"cut off", "045e0c8a4001", ZuStatus::invalidArgument},
};

TEST_F(PgpKeys, RefuseWhatTheyCantUse)
{
    for (auto const& [what, body, status] : damagedKeys) {
        // A new object for each row, so that a refused packet can't influence the next one.
        ZuPtr<PGPCert> const key = PGPCert::create();
        EXPECT_EQ(statusOf([&] {
                      key->addPacket(session, packetObject({PgpTag::publicKey, bytesOfHex(body)}), true);
                  }),
                  status)
            << what;
    }
}

TEST_F(PgpKeys, EndWhenTheirPacketOrSignatureSays)
{
    // The same four bytes, 5e0c8a40, follow the version in the packets below; change them
    // together.
    unsigned int const created = 0x5E0C8A40;
    auto const endOf = [&](PGPCert& key) {
        ZuDate date;
        key.getDate(date, ZuCertificateInfo::validUntil);
        return date.getStdTime64();
    };
    auto const isValidAt = [](PGPCert& key, unsigned long long time) {
        ZuDate date = time;
        return !(key.checkEx(0, &date, nullptr) & ZuCertificateFault::outsideValidity);
    };
    // Versions 2 and 3 say it in days.
    ZuPtr<PGPCert> const old = PGPCert::create();
    old->addPacket(session, packetObject({PgpTag::publicKey, bytesOfHex("035e0c8a40000a") + smallRsaKey}), true);
    // 000a is 10 days, and 10 * 86,400 seconds are 864,000.
    EXPECT_EQ(endOf(*old), created + 864'000);
    ZuPtr<PGPCert> const endless = PGPCert::create();
    endless->addPacket(session, packetObject({PgpTag::publicKey, bytesOfHex("035e0c8a40ffff") + smallRsaKey}), true);
    // ffff is 65,535 days, which puts the end at 7,240,104,128, beyond 32 bits. A sum cut to 32
    // bits would be 2,945,136,832, and the key would seem expired at this time.
    EXPECT_TRUE(isValidAt(*endless, 0x100000000));

    ZuPtr<PGPCert> const key = PGPCert::create();
    key->addPacket(session, packetObject({PgpTag::publicKey, bytesOfHex("045e0c8a40") + smallRsaKey}), true);
    // Without an expiry the end is given as 0x7FFFFFFF, but that is no real limit: the key is
    // still valid one second later.
    EXPECT_EQ(endOf(*key), 0x7FFFFFFF);
    EXPECT_TRUE(isValidAt(*key, 0x80000000));
    EXPECT_TRUE(key->isSigningKey() && key->isEncryptionKey());
    // 100 seconds, and only for encryption.
    key->addPacket(session,
                   packetObject({PgpTag::signature, bytesOfHex("04130108000905090000006402"
                                                               "1b0c")}),
                   true);
    // 0x64 is 100, counted from the creation of the key.
    EXPECT_EQ(endOf(*key), created + 100);
    EXPECT_TRUE(isValidAt(*key, created) && isValidAt(*key, created + 100));
    // Both ends belong to the period, so the first invalid times are one second outside of it.
    EXPECT_FALSE(isValidAt(*key, created - 1) || isValidAt(*key, created + 101));
    EXPECT_TRUE(!key->isSigningKey() && key->isEncryptionKey());
    // Only to certify other keys.
    key->addPacket(session,
                   packetObject({PgpTag::signature, bytesOfHex("0413010800"
                                                               "03"
                                                               "021b01")}),
                   true);
    EXPECT_FALSE(key->isSigningKey() || key->isEncryptionKey());
    // The second signature brings new usage but no expiry, so the earlier end stays in force.
    EXPECT_EQ(endOf(*key), created + 100);
}

constexpr struct {
    // Blanks around both parts are dropped, the closing bracket may be missing, and an address
    // without a name gets a substitute name. The byte FC isn't valid UTF-8 and is kept as 0xDC00 +
    // 0xFC = 0xDCFC.
    std::string_view userId;
    wchar_t const* name;
    wchar_t const* email;
} nameCases[] = {
    {"Some One <some@example.org>", L"Some One", L"some@example.org"},
    {"  <a@b>  ", L"PGP Key", L"a@b"},
    {"Some One (at work)", L"Some One (at work)", L""},
    {"Some One < some@example.org ", L"Some One", L"some@example.org"},
    {"J\xFCrgen <j@example.org>", L"J\xDCFCrgen", L"j@example.org"},
};

TEST_F(PgpKeys, AreFoundByNameAndAddress)
{
    for (auto const& [userId, name, email] : nameCases) {
        ZuPtr<PGPCert> const key = PGPCert::create();
        ZuString text;
        EXPECT_EQ(statusOf([&] { key->getText(text, 0); }), ZuStatus::emptyObject);
        key->addPacket(session, packetObject({PgpTag::userId, std::string(userId)}), true);
        EXPECT_TRUE(key->getText(text, 0));
        EXPECT_EQ(text, name);
        // Returns false without an address, and must also clear the name that text still holds
        // from above.
        EXPECT_EQ(key->getText(text, ZuCertificateInfo::email), *email != 0);
        EXPECT_EQ(text.view(), email);
        EXPECT_TRUE(key->hasName(name, 1));
        if (*email) {
            ZuString const upper = ZuString(email).toUpper();
            EXPECT_TRUE(key->hasName(upper, 2));
            // The value 1 doesn't find the address that 2 finds regardless of case.
            EXPECT_FALSE(key->hasName(upper, 1));
        }
    }
}

TEST_F(PgpKeys, AreSavedWithoutTheirSecretsAndOnlyWhileGood)
{
    ZuPtr<PGPCert> const key = keys[rsa];
    ZuBuffer saved;
    unsigned int const size = key->sizeMax(0);
    saved.allocate(size);
    EXPECT_EQ(key->save(saved, size, 0), size);
    // A buffer that is one byte short is an error, whereas a key that mustn't be saved gives 0
    // further down.
    EXPECT_EQ(statusOf([&] { key->save(saved, size - 1, 0); }), ZuStatus::invalidArgument);
    auto const back = keysOf(session, {reinterpret_cast<char const*>(saved.bytes()), size});
    // Only the key itself is written; its subkey, a PGPCert of its own in the list, isn't.
    ASSERT_EQ(back.size(), 1u);
    EXPECT_TRUE(back[0]->isEqual(key));
    EXPECT_FALSE(back[0]->hasPrivateKey());

    for (unsigned int const mark : {PgpTrustFlag::revoked, PgpTrustFlag::badSignature, PgpTrustFlag::unbound}) {
        // Marks a copy, so the flags of one round don't carry over to the next.
        ZuPtr<PGPCert> const marked = key->clone(session, PGPCert::keyPackets | PGPCert::userIds);
        marked->setTrustFlags(mark, 0);
        EXPECT_EQ(marked->sizeMax(0), 0u);
        EXPECT_EQ(marked->save(saved, size, 0), 0u);
    }
}

} // namespace
