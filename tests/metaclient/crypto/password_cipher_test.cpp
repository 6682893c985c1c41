/*
 * Checks that password-based encryption stays compatible with ciphertexts made elsewhere, and how
 * it reacts to bad input. A ciphertext is one string of version, salt, round count and Base64
 * data, joined by hyphens. Known samples are decrypted first, then fresh ones make the round trip,
 * and a table of malformed strings must be refused. The key derivation beneath is compared with
 * published vectors, and its two forms with each other.
 */
#include "crypto/password_cipher.h"

#include "daxel_exception.h"
#include "helpers/hex.h"

#include <gtest/gtest.h>

#include <typeinfo>

namespace DaxelMeta {
namespace {

std::string const password = "pässword";
// Takes 15 bytes in UTF-8, so padding fills exactly one block of 16, the length of the data in
// encryptedText.
std::string const text = "Grüße, мир";
// Exactly 32 bytes, two whole blocks, some of them no valid UTF-8: it has to be handled as raw
// bytes.
std::string const sinfo = "defghijklmnopqrstuvwxyz{|}~\x7f\x80\x81\x82\x83";

// Made by Python's hashlib and Cryptodome.
std::string const encryptedText = "V2-AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8=-1000-cgFB6k8VTjLCcEyz5XPEYA==";
std::string const sproxy =
    "V2-AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8=-50000-YrLMcmltJBrArjp96sruanYgwCbOREG3PezfwOMl3Ig=";
// Same salt, rounds and sinfo as in sproxy, but 48 bytes of data instead of 32: a block of padding
// follows. sinfoDecrypt must return the same 32 bytes for both.
std::string const paddedSproxy = "V2-AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8=-50000-"
                                 "YrLMcmltJBrArjp96sruanYgwCbOREG3PezfwOMl3IjEJmUdcaIQ457OV8jVV/my";
std::string const sidKey = "V2-KU8JV6Ife54J+jnA6MhOBkQV8wa44+9pkxyG4nPObEI=";

TEST(PasswordCipher, ReadsWhatOthersWrote)
{
    EXPECT_EQ(passwordDecrypt(encryptedText, password), text);
    EXPECT_EQ(sinfoDecrypt(sproxy, password), sinfo);
    EXPECT_EQ(sinfoDecrypt(paddedSproxy, password), sinfo);
    EXPECT_EQ(sproxyToHash(sproxy, password), sidKey);
}

TEST(PasswordCipher, SaltsEachTextAnew)
{
    std::string const first = passwordEncrypt(text, password);
    std::string const second = passwordEncrypt(text, password);
    EXPECT_NE(first, second);
    EXPECT_EQ(passwordDecrypt(first, password), text);
    EXPECT_EQ(passwordDecrypt(second, password), text);
    EXPECT_EQ(passwordDecrypt(passwordEncrypt("", password), password), "");
    // Holds only while sinfoEncrypt adds no padding: 32 bytes make 44 Base64 characters, 48 would
    // make 64.
    EXPECT_EQ(sinfoEncrypt(sinfo, password).size(), sproxy.size());
}

TEST(PasswordCipher, LeavesAWrongPasswordToTheCaller)
{
    // A wrong password must not throw here, it merely yields something else. Callers have to judge
    // the result themselves.
    EXPECT_NE(passwordDecrypt(encryptedText, "another"), text);
    EXPECT_NE(sproxyToHash(sproxy, "another"), sidKey);
    EXPECT_EQ(prikeyDecrypt(encryptedText, password), "") << "opens, but to no private key";
}

// Other clients know nothing of it, and have to find the same key.
TEST(PasswordCipher, LeadsToTheSameKeysByARewrittenSproxy)
{
    for (std::string const& original : {sproxy, paddedSproxy}) {
        std::string rewritten = original;
        for (int i = 0; i < 3; ++i) {
            std::string const before = rewritten;
            // rewriteSproxy gets no password, so it has to work on the ciphertext alone. Each pass
            // starts from the last result, since a rewritten sproxy must stay rewritable.
            rewritten = rewriteSproxy(before);
            EXPECT_NE(rewritten, before);
        }
        EXPECT_TRUE(isSameSproxy(rewritten, original));
        EXPECT_EQ(sproxyToHash(rewritten, password), sidKey);
        // Even a wrong password must lead to the same wrong key as before the rewriting.
        EXPECT_EQ(sproxyToHash(rewritten, "another"), sproxyToHash(original, "another"));
    }
    EXPECT_FALSE(isSameSproxy(sproxy, paddedSproxy));
}

std::string const salt = "AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8=";

struct {
    char const* what;
    std::string ciphertext;
    // The message of the DaxelException, or "no number" where a std::bad_cast is expected instead.
    char const* failure;
} const refusals[] = {
    {"nothing", "", "Unsupported ciphertext."},
    {"no separator", "abc", "Unsupported ciphertext."},
    {"a field short", "V2-" + salt + "-1000", "Unsupported ciphertext."},
    {"a field too many", "V2-" + salt + "-1000-AAAA-", "Unsupported ciphertext."},
    {"another version", "V3-" + salt + "-1000-AAAA", "Upgrade required."},
    {"too little salt for the IV", "V2-AAECAwQFBgcICQoLDA0O-1000-AAAA", "Unsupported ciphertext."},
    {"no rounds", "V2-" + salt + "-0-AAAA", "Unsupported ciphertext."},
    {"negative rounds", "V2-" + salt + "--1-AAAA", "Unsupported ciphertext."},
    {"rounds with a blank", "V2-" + salt + "- 1000-AAAA", "no number"},
    {"rounds beyond 32 bits", "V2-" + salt + "-99999999999-AAAA", "no number"},
};

TEST(PasswordCipher, RefusesOtherForms)
{
    for (auto const& [what, ciphertext, failure] : refusals) {
        // Stays if nothing is thrown, so that an accepted ciphertext shows up as a mismatch.
        std::string found = "accepted";
        try {
            passwordDecrypt(ciphertext, password);
        } catch (DaxelException const& error) {
            found = error.message;
        } catch (std::bad_cast const&) {
            found = "no number";
        }
        EXPECT_EQ(found, failure) << what;
    }
    // 14 bytes are no multiple of 16, and sinfoEncrypt does not pad.
    EXPECT_THROW(sinfoEncrypt("no whole block", password), DaxelException);
}

TEST(PasswordCipher, DerivesThePublishedBytes)
{
    using namespace std::string_literals;
    // RFC 6070
    EXPECT_EQ(PBKDF2_HMAC_SHA1("password", "salt", 4096, 20), bytesOfHex("4b26e5f19ecd8cad1b1bff6b7839d8b12183b633"));
    // The s suffix keeps the bytes behind the NUL; as C strings both would end there.
    EXPECT_EQ(PBKDF2_HMAC_SHA1("pass\0word"s, "sa\0lt"s, 4096, 16), bytesOfHex("56fa6aa75548099dcc37d7f03425e0c3"));
    // RFC 7914
    EXPECT_EQ(PBKDF2_HMAC_SHA256("passwd", "salt", 1, 64),
              bytesOfHex("55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc"
                         "49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783"));
    EXPECT_EQ(PBKDF2_HMAC_SHA256("passwd", "salt", 1, 0), "");

    // HMAC-SHA256 pads keys of up to 64 bytes and hashes longer ones first, so 64 and 65 lie on
    // either side of that border.
    for (std::string const& key : {std::string(), std::string("passwd"), std::string(64, 'x'), std::string(65, 'x')}) {
        DerivedKey const derived = deriveKey(key, text, 3);
        EXPECT_EQ(std::string(derived.begin(), derived.end()), PBKDF2_HMAC_SHA256(key, text, 3, 32)) << key.size();
    }
}

} // namespace
} // namespace DaxelMeta
