#include "crypto/password_cipher.h"

#include "crypto/random_bytes.h"
#include "daxel_exception.h"
#include "text_coding.h"

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>
#include <boost/lexical_cast.hpp>
#include <openssl/evp.h>

#include <memory>
#include <new>
#include <vector>

namespace DaxelMeta {

namespace {

// Ciphertexts carry their count, but the key of a SID does not: with another count here nobody would find theirs.
constexpr int rounds = 50'000;
// Some seconds of work: more is only asked for to keep the client busy.
constexpr int mostRounds = 10'000'000;
constexpr int saltSize = 32;
constexpr std::size_t blockSize = 16;

// A sproxy has 98 characters without padding and 118 with it; both are in use.
constexpr std::size_t longestUnpaddedSproxy = 100;

std::string pbkdf2(EVP_MD const* digest, std::string const& password, std::string const& salt, int iterations,
                   int length)
{
    if (length < 0)
        throw std::bad_alloc();
    std::string bytes(length, '\0');
    if (length > 0 &&
        PKCS5_PBKDF2_HMAC(password.data(), password.size(), reinterpret_cast<unsigned char const*>(salt.data()),
                          salt.size(), iterations, digest, length, reinterpret_cast<unsigned char*>(bytes.data())) != 1)
        throw DaxelException("Internal Error", "PKCS5_PBKDF2_HMAC() failed");
    return bytes;
}

// Base64 ends at the first "=", and so do all who read it. What comes behind the ciphertext is free.
std::string withoutMark(std::string const& sproxy)
{
    return sproxy.substr(0, sproxy.find('=', sproxy.rfind('-') + 1));
}

} // namespace

SimpleAES::SimpleAES(std::string const& password, int iterations) : iterations_(iterations)
{
    password_.set(password, false);
}

SimpleAES::~SimpleAES()
{
    OPENSSL_cleanse(key_.data(), key_.size());
}

std::string SimpleAES::encrypt(std::string const& text, bool padding)
{
    if (!padding && text.size() % blockSize != 0)
        throw DaxelException("Internal Error", "Unsupported ciphertext.");
    std::string const salt = randomBytes(saltSize);
    key_ = deriveKey(password_.storage, salt, iterations_);
    std::string const ciphertext = run(true, text, salt, padding);
    return "V2-" + base64_encode(salt) + "-" + std::to_string(iterations_) + "-" + base64_encode(ciphertext);
}

std::string SimpleAES::decrypt(std::string const& ciphertext, bool padding)
{
    std::vector<std::string> fields;
    boost::split(fields, ciphertext, boost::is_any_of("-"));
    if (fields[0] != "V2" && fields.size() > 1)
        throw DaxelException("Upgrade Error", "Upgrade required.");
    if (fields[0] != "V2" || fields.size() != 4)
        throw DaxelException("Internal Error", "Unsupported ciphertext.");

    std::string const salt = base64_decode(fields[1]);
    iterations_ = boost::lexical_cast<int>(fields[2]);
    if (salt.size() < blockSize || iterations_ < 1 || iterations_ > mostRounds)
        throw DaxelException("Internal Error", "Unsupported ciphertext.");
    key_ = deriveKey(password_.storage, salt, iterations_);
    return run(false, base64_decode(fields[3]), salt, padding);
}

// The start of the salt is the IV.
std::string SimpleAES::run(bool encrypt, std::string const& text, std::string const& salt, bool padding) const
{
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> const context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    std::string result(text.size() + blockSize, '\0');
    auto* const output = reinterpret_cast<unsigned char*>(result.data());
    int size = 0;
    if (!context ||
        EVP_CipherInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, key_.data(),
                          reinterpret_cast<unsigned char const*>(salt.data()), encrypt) != 1 ||
        EVP_CIPHER_CTX_set_padding(context.get(), padding) != 1 ||
        EVP_CipherUpdate(context.get(), output, &size, reinterpret_cast<unsigned char const*>(text.data()),
                         text.size()) != 1)
        throw DaxelException("Internal Error", "AES-256-CBC failed");

    // A wrong password mostly shows as wrong padding. That is no failure here: the blocks before it are the result.
    int rest = 0;
    if (EVP_CipherFinal_ex(context.get(), output + size, &rest) == 1)
        size += rest;
    result.resize(size);
    return result;
}

std::string PBKDF2_HMAC_SHA1(std::string const& password, std::string const& salt, int iterations, int length)
{
    return pbkdf2(EVP_sha1(), password, salt, iterations, length);
}

std::string PBKDF2_HMAC_SHA256(std::string const& password, std::string const& salt, int iterations, int length)
{
    return pbkdf2(EVP_sha256(), password, salt, iterations, length);
}

std::string passwordEncrypt(std::string const& text, std::string const& password)
{
    return SimpleAES(password, rounds).encrypt(text, true);
}

std::string passwordDecrypt(std::string const& ciphertext, std::string const& password)
{
    return SimpleAES(password, rounds).decrypt(ciphertext, true);
}

std::string sinfoEncrypt(std::string const& sinfo, std::string const& password)
{
    return SimpleAES(password, rounds).encrypt(sinfo, false);
}

std::string sinfoDecrypt(std::string const& ciphertext, std::string const& password)
{
    return SimpleAES(password, rounds).decrypt(ciphertext, ciphertext.size() > longestUnpaddedSproxy);
}

std::string sinfoHash(std::string const& sinfo, std::string const& password)
{
    DerivedKey const key = deriveKey(password, sinfo, rounds);
    return "V2-" + urnsafe(base64_encode(key.data(), key.size()));
}

std::string sproxyToHash(std::string const& sproxy, std::string const& password)
{
    MemPS sinfo;
    sinfo.storage = sinfoDecrypt(sproxy, password);
    return sinfoHash(sinfo.storage, password);
}

std::string makeSproxy(std::string const& password)
{
    MemPS sinfo;
    sinfo.storage = randomBytes(32);
    std::string const sproxy = sinfoEncrypt(sinfo.storage, password);
    if (sinfoDecrypt(sproxy, password) != sinfo.storage)
        throw DaxelException("Internal Error", "Test decryption of sinfo failed");
    return sproxy;
}

std::string rewriteSproxy(std::string const& sproxy)
{
    std::string rewritten;
    do
        rewritten = withoutMark(sproxy) + "=" + base64_encode(randomBytes(2)).substr(0, 2);
    while (rewritten == sproxy);
    // Its length says whether it is padded. One without room for the mark stays as it is.
    bool const isPadded = sproxy.size() > longestUnpaddedSproxy;
    return (rewritten.size() > longestUnpaddedSproxy) == isPadded ? rewritten : sproxy;
}

bool isSameSproxy(std::string const& one, std::string const& other)
{
    return withoutMark(one) == withoutMark(other);
}

std::string prikeyEncrypt(std::string const& der, std::string const& password)
{
    return SimpleAES(password, rounds).encrypt(der, true);
}

std::string prikeyDecrypt(std::string const& ciphertext, std::string const& password)
{
    std::string der = SimpleAES(password, rounds).decrypt(ciphertext, true);
    auto const* cursor = reinterpret_cast<unsigned char const*>(der.data());
    EVP_PKEY* const key = d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &cursor, der.size());
    if (!key)
        der.clear();
    EVP_PKEY_free(key);
    return der;
}

} // namespace DaxelMeta
