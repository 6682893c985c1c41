/*
 * Exercises RSA signatures and the wrapping of session keys. Signing and unwrapping work with the
 * key pair held in the globals pubkey_b64 and prikey_der, while verifyText and encryptSessionKey
 * are handed a public key. A test therefore puts a pair into the globals with use(), or has
 * generateKeyPair do it, and the fixture empties them afterwards. Failures are compared by their
 * exact messages.
 */
#include "crypto/rsa_keys.h"

#include "crypto/password_cipher.h"
#include "daxel_exception.h"
#include "settings.h"
#include "text_coding.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <functional>
#include <memory>

namespace DaxelMeta {
namespace {

// The explicit length keeps the NUL and what follows, so code that stops at a NUL would fail.
std::string const text = std::string("n\0text", 6);

struct KeyPair {
    std::string publicKey, privateKey;

    void use() const
    {
        pubkey_b64 = publicKey;
        prikey_der = privateKey;
    }
};

KeyPair makeKeyPair(int bits)
{
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> const key(EVP_RSA_gen(bits), EVP_PKEY_free);
    KeyPair pair;
    extractKeys(key.get(), &pair.publicKey, pair.privateKey);
    // extractKeys delivers the bare Base64 text, but the functions that take a public key expect
    // the version tag before it.
    pair.publicKey = "V2-" + pair.publicKey;
    return pair;
}

// Gives "none" if the action goes through. Exceptions of other types are not caught and fail the
// test.
std::string failureOf(std::function<void()> const& action)
{
    try {
        action();
    } catch (DaxelException const& error) {
        return error.message;
    }
    return "none";
}

class RsaKeys : public testing::Test {
protected:
    // Runs after each test, so none inherits a key. SayWhatIsMissing relies on that.
    ~RsaKeys() override
    {
        forgetPrivateKey();
        pubkey_b64.clear();
    }

    static KeyPair const& ours()
    {
        static KeyPair const pair = makeKeyPair(2048);
        return pair;
    }

    // Longer than ours(), so that a fixed signature length of 256 bytes would be noticed: here it
    // is 384.
    static KeyPair const& others()
    {
        static KeyPair const pair = makeKeyPair(3072);
        return pair;
    }
};

TEST_F(RsaKeys, AreMadeForTheSession)
{
    std::string publicKey, encryptedPrivateKey;
    generateKeyPair("secret", publicKey, encryptedPrivateKey);
    // "V2-" and 360 Base64 characters, which hold 270 bytes: a 2048-bit key in PKCS#1 form.
    EXPECT_EQ(publicKey.size(), 363);
    EXPECT_EQ(publicKey, pubkey_b64);
    EXPECT_TRUE(verifyText(text, signText(text), publicKey));
    EXPECT_EQ(prikeyDecrypt(encryptedPrivateKey, "secret"), prikey_der);
    EXPECT_EQ(prikeyDecrypt(encryptedPrivateKey, "Secret"), "");
}

TEST_F(RsaKeys, SignExactlyTheText)
{
    for (KeyPair const& pair : {ours(), others()}) {
        pair.use();
        std::string const signature = signText(text);
        EXPECT_TRUE(verifyMyText(text, signature));
        EXPECT_NE(signText(text), signature) << "salted";
        EXPECT_FALSE(verifyMyText(text + "s", signature));

        std::string changed = base64_decode(signature.substr(3));
        // Flips one bit and keeps the length, so only the cryptographic check can find it.
        changed[100] ^= 1;
        for (std::string const& wrong :
             {"V2-" + base64_encode(changed), "V1" + signature.substr(2), signature.substr(3),
              "V2--" + signature.substr(3), signature + "-", "V2-" + base64_encode(changed + changed), std::string()})
            EXPECT_FALSE(verifyMyText(text, wrong)) << wrong;
    }
    // The loop has left the key of others() in use.
    EXPECT_FALSE(verifyText(text, signText(text), ours().publicKey)) << "signed by another";
}

TEST_F(RsaKeys, WrapForTheirHolderAlone)
{
    std::string const wrapped = encryptSessionKey(text, ours().publicKey);
    // "V2-" and 344 Base64 characters for the 256 bytes of a 2048-bit RSA block.
    EXPECT_EQ(wrapped.size(), 347);
    ours().use();
    EXPECT_EQ(decryptSessionKey(wrapped), text);
    EXPECT_EQ(decryptSessionKey(encryptSessionKey("", ours().publicKey)), "");
    others().use();
    EXPECT_EQ(failureOf([&] { decryptSessionKey(wrapped); }), "RSA_private_decrypt failed");
    EXPECT_EQ(decryptSessionKey(encryptSessionKey(text, others().publicKey)), text);

    // OAEP with SHA-1 takes 42 of the 256 bytes, which leaves 214 for the text.
    EXPECT_EQ(failureOf([] { RSAencrypt(std::string(214, 'x'), ours().publicKey); }), "none");
    EXPECT_EQ(failureOf([] { RSAencrypt(std::string(215, 'x'), ours().publicKey); }), "RSA_public_encrypt failed");
}

TEST_F(RsaKeys, SayWhatIsMissing)
{
    std::string const key = ours().publicKey;
    EXPECT_EQ(failureOf([] { signText(text); }), "Unable to sign text - private key not set - must login.");
    // The missing login is reported before the malformed text. RSAdecrypt, called directly, looks
    // at the form first and then at the key.
    EXPECT_EQ(failureOf([] { decryptSessionKey("x"); }), "Unable to decrypt session key - not logged in.");
    EXPECT_EQ(failureOf([] { RSAdecrypt("x"); }), "Invalid data encountered");
    EXPECT_EQ(failureOf([] { RSAdecrypt("V2-AAAA"); }), "Unable to read RSA Private key");
    EXPECT_EQ(failureOf([] { verifyMyText(text, "V2-AAAA"); }), "Invalid data encountered");
    EXPECT_EQ(failureOf([] { verifyText(text, "V2-AAAA", "V2-AAAA"); }), "Unable to read RSA Public key");
    // The tag of the key comes even before the form of the signature, which is wrong here too.
    EXPECT_EQ(failureOf([&] { verifyText(text, "x", "V3" + key.substr(2)); }),
              "Unsupported data format encountered - possible upgrade required");
    EXPECT_FALSE(verifyText(text, "x", "V2-AAAA")) << "the form of the signature is looked at before the key";
}

TEST_F(RsaKeys, DrawSessionKeysAndHashAsSha1Does)
{
    EXPECT_EQ(base64_decode(generateSessionKey()).size(), 32);
    EXPECT_NE(generateSessionKey(), generateSessionKey());
    // The 20 bytes of the digest in Base64, neither in hex nor with a version tag.
    EXPECT_EQ(hashText("abc"), "qZk+NkcGgWq6PiVxeFDCbJzQ2J0="); // FIPS 180
}

} // namespace
} // namespace DaxelMeta
