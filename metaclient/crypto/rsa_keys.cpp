/*
 * Makes, reads and uses RSA keys through OpenSSL's EVP calls. The session's pair lies in
 * prikey_der and pubkey_b64: generateKeyPair fills both, forgetPrivateKey wipes the first, and
 * signing and unwrapping read it through a reader that caches the parsed key. A second reader does
 * the same for public keys, which verify and wrap. Signatures, wrapped keys and published public
 * keys leave as the format tag, "-" and base64.
 */
#include "crypto/rsa_keys.h"

#include "crypto/password_cipher.h"
#include "crypto/random_bytes.h"
#include "crypto/tagged_text.h"
#include "daxel_exception.h"
#include "settings.h"
#include "text_coding.h"

#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/sha.h>

#include <memory>

namespace DaxelMeta {

namespace {

constexpr int keyBits = 2048;
// As long as a SHA-512 digest. Signing and verifying both set it through usePss, so a change here
// makes earlier signatures fail.
constexpr int pssSaltSize = 64;

[[noreturn]] void fail(char const* message)
{
    throw DaxelException("Internal Error", message);
}

unsigned char const* bytesOf(std::string const& text)
{
    return reinterpret_cast<unsigned char const*>(text.data());
}

unsigned char* bytesOf(std::string& text)
{
    return reinterpret_cast<unsigned char*>(text.data());
}

// Turns an OpenSSL release function into a deleter type, so that handles are freed also when
// fail() throws.
template <auto release>
using Released = decltype([](auto* object) { release(object); });
using Key = std::unique_ptr<EVP_PKEY, Released<EVP_PKEY_free>>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, Released<EVP_PKEY_CTX_free>>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, Released<EVP_MD_CTX_free>>;

// Reading a key takes longer than using it, and calls come in rows with the same one: the last is kept.
class KeyReader {
public:
    using Read = EVP_PKEY* (*)(int type, EVP_PKEY** key, unsigned char const** cursor, long length);

    KeyReader(Read read, char const* failure) : read_(read), failure_(failure) {}

    // The reader keeps ownership: the pointer holds until forget() or a read() of another DER.
    EVP_PKEY* read(std::string const& der)
    {
        if (!key_ || der != der_) {
            // The old key goes first and der_ is set only after success, so a failed read leaves
            // nothing cached and the next call tries again.
            forget();
            // d2i functions move the pointer they are given, so they get a variable of its own.
            unsigned char const* cursor = bytesOf(der);
            key_.reset(read_(EVP_PKEY_RSA, nullptr, &cursor, der.size()));
            if (!key_)
                fail(failure_);
            der_ = der;
        }
        return key_.get();
    }

    void forget()
    {
        // Wiped before clear(), which only sets the length and may leave the bytes in memory.
        OPENSSL_cleanse(der_.data(), der_.size());
        der_.clear();
        key_.reset();
    }

private:
    Read read_;
    char const* failure_;
    std::string der_;
    Key key_;
};

// Never destroyed: at the end of the process the crypto library may be gone before them.
KeyReader& privateKeys()
{
    static KeyReader& reader = *new KeyReader(d2i_PrivateKey, "Unable to read RSA Private key");
    return reader;
}

KeyReader& publicKeys()
{
    static KeyReader& reader = *new KeyReader(d2i_PublicKey, "Unable to read RSA Public key");
    return reader;
}

std::string tagged(std::string const& bytes)
{
    return formatTag + "-" + base64_encode(bytes);
}

void usePss(EVP_PKEY_CTX* context)
{
    if (EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PSS_PADDING) != 1 ||
        EVP_PKEY_CTX_set_rsa_pss_saltlen(context, pssSaltSize) != 1)
        fail("RSA_padding_add_PKCS12_PSS failed");
}

// The first i2d call only tells the length, the second writes and moves the cursor. The result is
// the bare key structure that d2i_PublicKey reads back.
std::string publicHalf(EVP_PKEY const* key)
{
    std::string der(i2d_PublicKey(key, nullptr), '\0');
    unsigned char* cursor = bytesOf(der);
    i2d_PublicKey(key, &cursor);
    return der;
}

} // namespace

void extractKeys(EVP_PKEY* key, std::string* publicKey, std::string& privateKey)
{
    *publicKey = base64_encode(publicHalf(key));
    privateKey.assign(i2d_PrivateKey(key, nullptr), '\0');
    unsigned char* cursor = bytesOf(privateKey);
    i2d_PrivateKey(key, &cursor);
}

void generateKeyPair(std::string const& password, std::string& publicKey, std::string& encryptedPrivateKey)
{
    Key const key(EVP_RSA_gen(keyBits));
    if (!key)
        fail("RSA_generate_key_ex() failed");
    // From here on signText and RSAdecrypt use the new key: the reader sees that the DER differs
    // and drops the cached one.
    extractKeys(key.get(), &pubkey_b64, prikey_der);
    // extractKeys leaves the tag off, but verifyMyText hands this text to verifyText, whose
    // checkPrefix demands it.
    pubkey_b64 = formatTag + "-" + pubkey_b64;
    publicKey = pubkey_b64;
    encryptedPrivateKey = prikeyEncrypt(prikey_der, password);
}

// Worked out from prikey_der, not taken from pubkey_b64. Throws without a private key, as an empty
// DER can't be read.
std::string ownPublicKey()
{
    return tagged(publicHalf(privateKeys().read(prikey_der)));
}

void forgetPrivateKey()
{
    OPENSSL_cleanse(prikey_der.data(), prikey_der.size());
    prikey_der.clear();
    // The reader has its own copy of the DER and the parsed key, which would otherwise outlive the
    // logout.
    privateKeys().forget();
}

std::string signText(std::string const& text)
{
    init();
    if (prikey_der.empty())
        fail("Unable to sign text - private key not set - must login.");
    EVP_PKEY* const key = privateKeys().read(prikey_der);

    DigestContext const context(EVP_MD_CTX_new());
    // Belongs to the digest context, so it is not freed here.
    EVP_PKEY_CTX* keyContext = nullptr;
    if (!context || EVP_DigestSignInit(context.get(), &keyContext, EVP_sha512(), nullptr, key) != 1)
        fail("SHA512_Init failed");
    usePss(keyContext);
    // An RSA signature is as long as the modulus, 256 bytes for 2048 bits, so nothing has to be
    // cut off afterwards.
    std::string signature(EVP_PKEY_get_size(key), '\0');
    std::size_t size = signature.size();
    if (EVP_DigestSign(context.get(), bytesOf(signature), &size, bytesOf(text), text.size()) != 1)
        fail("RSA_private_encrypt failed");
    return tagged(signature);
}

bool verifyText(std::string const& text, std::string const& signature, std::string const& publicKey)
{
    init();
    std::string const der = base64_decode(checkPrefix(publicKey, formatTag));
    std::string const tag = formatTag + "-";
    // A malformed signature is just a wrong one and gives false, where checkPrefix would throw, as
    // it does for the public key. Base64 has no "-", so "V2-AAAA-BB" is refused too.
    if (!signature.starts_with(tag) || signature.find('-', tag.size()) != signature.npos)
        return false;
    std::string const bytes = base64_decode(signature.substr(tag.size()));

    DigestContext const context(EVP_MD_CTX_new());
    EVP_PKEY_CTX* keyContext = nullptr;
    if (!context ||
        EVP_DigestVerifyInit(context.get(), &keyContext, EVP_sha512(), nullptr, publicKeys().read(der)) != 1)
        fail("SHA512_Init failed");
    usePss(keyContext);
    // A mismatch gives 0 and other errors may give negative numbers: all of them count as not
    // verified.
    return EVP_DigestVerify(context.get(), bytesOf(bytes), bytes.size(), bytesOf(text), text.size()) == 1;
}

bool verifyMyText(std::string const& text, std::string const& signature)
{
    return verifyText(text, signature, pubkey_b64);
}

std::string RSAencrypt(std::string const& text, std::string const& publicKey)
{
    EVP_PKEY* const key = publicKeys().read(base64_decode(checkPrefix(publicKey, formatTag)));
    KeyContext const context(EVP_PKEY_CTX_new(key, nullptr));
    std::string wrapped(EVP_PKEY_get_size(key), '\0');
    std::size_t size = wrapped.size();
    if (!context || EVP_PKEY_encrypt_init(context.get()) != 1 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING) != 1 ||
        EVP_PKEY_encrypt(context.get(), bytesOf(wrapped), &size, bytesOf(text), text.size()) != 1)
        fail("RSA_public_encrypt failed");
    return tagged(wrapped);
}

std::string RSAdecrypt(std::string const& wrapped)
{
    std::string const bytes = base64_decode(checkPrefix(wrapped, formatTag));
    EVP_PKEY* const key = privateKeys().read(prikey_der);
    KeyContext const context(EVP_PKEY_CTX_new(key, nullptr));
    std::string text(EVP_PKEY_get_size(key), '\0');
    std::size_t size = text.size();
    if (!context || EVP_PKEY_decrypt_init(context.get()) != 1 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING) != 1 ||
        EVP_PKEY_decrypt(context.get(), bytesOf(text), &size, bytesOf(bytes), bytes.size()) != 1)
        fail("RSA_private_decrypt failed");
    // The buffer had room for a whole modulus. Of its 256 bytes a session key's text fills 44.
    text.resize(size);
    return text;
}

std::string generateSessionKey()
{
    return base64_encode(randomBytes(32));
}

std::string encryptSessionKey(std::string const& key, std::string const& publicKey)
{
    return RSAencrypt(key, publicKey);
}

std::string decryptSessionKey(std::string const& wrapped)
{
    // Without this check RSAdecrypt would fail too, but with a message about an unreadable key.
    if (prikey_der.empty())
        fail("Unable to decrypt session key - not logged in.");
    return RSAdecrypt(wrapped);
}

// The base64 of a 20-byte SHA-1 digest, without a tag, so checkPrefix would not accept it.
std::string hashText(std::string const& text)
{
    init();
    std::string digest(SHA_DIGEST_LENGTH, '\0');
    if (!SHA1(bytesOf(text), text.size(), bytesOf(digest)))
        fail("SHA1_Final failed");
    return base64_encode(digest);
}

} // namespace DaxelMeta
