#include "container/crypto_helper.h"

#include "container/secret_string.h"
#include "support/log.h"

#include <log4cplus/loggingmacros.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <new>
#include <stdexcept>
#include <string_view>

#define TRACE(...) LOG4CPLUS_DEBUG(logger(), Log::Format(__VA_ARGS__))

namespace Daxel {

namespace {

constexpr int keySize = 32;
constexpr int vectorSize = 16;
constexpr int blockSize = 16;

constexpr std::string_view hexDigits = "0123456789abcdefABCDEF";
constexpr std::string_view base64Alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

log4cplus::Logger const& logger()
{
    static log4cplus::Logger const& logger = *new log4cplus::Logger(Log::logger("CRYPTOHELPER"));
    return logger;
}

unsigned char* allocate(int size)
{
    if (void* const memory = std::calloc(std::max(size, 1), 1))
        return static_cast<unsigned char*>(memory);
    throw std::bad_alloc();
}

class Key {
public:
    explicit Key(std::string& text)
    {
        unsigned char* bytes = nullptr;
        CryptoHelper::setKey(&bytes, text);
        bytes_.reset(bytes);
    }
    ~Key() { explicit_bzero(bytes_.get(), keySize); }
    Key(Key const&) = delete;
    Key& operator=(Key const&) = delete;

    unsigned char const* bytes() const { return bytes_.get(); }

private:
    AllocatedBytes bytes_;
};

struct CipherContext : std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> {
    CipherContext() : unique_ptr(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free) {}
};

int digitValue(char digit)
{
    std::size_t const at = hexDigits.find(digit);
    return static_cast<int>(at < 16 ? at : at - 6);
}

} // namespace

int CryptoHelper::genRandomBuffer(unsigned char** out, int size)
{
    AllocatedBytes buffer(allocate(size));
    bool const isRandom = RAND_bytes(buffer.get(), size) == 1;
    *out = isRandom ? buffer.release() : nullptr;
    return isRandom;
}

unsigned char* CryptoHelper::encryptBufferAES(unsigned char* in, int* length, std::string& key)
{
    TRACE("encryptBufferAES() c_len = %d retlen = %d", *length + blockSize, *length + 2 * blockSize);
    unsigned char* random = nullptr;
    int const isRandom = genRandomBuffer(&random, vectorSize);
    AllocatedBytes const vector(random);
    TRACE("encryptBufferAES() generated randomness? %d", isRandom);
    if (!isRandom)
        return nullptr;

    Key const secret(key);
    CipherContext const context;
    AllocatedBytes out(allocate(vectorSize + *length + blockSize));
    std::copy_n(vector.get(), vectorSize, out.get());
    unsigned char* const encrypted = out.get() + vectorSize;
    int updated = 0, finished = 0;
    int const isReady = EVP_EncryptInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, secret.bytes(), vector.get());
    TRACE("encryptBufferAES() EVP init ok ? %d", isReady);
    int const isUpdated = isReady && EVP_EncryptUpdate(context.get(), encrypted, &updated, in, *length);
    TRACE("encryptBufferAES() EVP update ok ? %d", isUpdated);
    int const isFinished = isUpdated && EVP_EncryptFinal_ex(context.get(), encrypted + updated, &finished);
    TRACE("encryptBufferAES() EVP final ok ? %d", isFinished);
    if (!isFinished)
        return nullptr;
    *length = vectorSize + updated + finished;
    return out.release();
}

unsigned char* CryptoHelper::decryptBufferAES(unsigned char* in, std::string& key, int* length)
{
    int const encryptedSize = *length - vectorSize;
    if (encryptedSize < 0)
        return nullptr;
    Key const secret(key);
    CipherContext const context;
    AllocatedBytes out(allocate(*length));
    int updated = 0, finished = 0;
    int const isReady = EVP_DecryptInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, secret.bytes(), in);
    TRACE("decryptBufferAES() EVP init ok ? %d", isReady);
    int const isUpdated =
        isReady && EVP_DecryptUpdate(context.get(), out.get(), &updated, in + vectorSize, encryptedSize);
    TRACE("decryptBufferAES() EVP update ok ? %d", isUpdated);
    int const isFinished = isUpdated && EVP_DecryptFinal_ex(context.get(), out.get() + updated, &finished);
    TRACE("decryptBufferAES() EVP final ok ? %d", isFinished);
    *length = updated + (isFinished ? finished : 0);
    return out.release();
}

void CryptoHelper::setKey(unsigned char** key, std::string& text)
{
    AllocatedBytes bytes(allocate(keySize));
    if (text.size() == 2 * keySize && isHex(text)) {
        TRACE("setKey() is hex");
        for (int i = 0; i < keySize; ++i)
            bytes.get()[i] = static_cast<unsigned char>(digitValue(text[2 * i]) << 4 | digitValue(text[2 * i + 1]));
    } else if ((text.size() == 43 || text.size() == 44) && isBase64(text)) {
        TRACE("setKey() is Base64");
        std::string decoded = base64_decode(text);
        // Texts of 44 characters stand for 31 to 33 bytes.
        std::copy_n(decoded.begin(), std::min<std::size_t>(decoded.size(), keySize), bytes.get());
        wipe(decoded);
    } else {
        unsigned char* digest = bytes.get();
        sha256(text.c_str(), &digest);
    }
    *key = bytes.release();
}

void CryptoHelper::charToHex(unsigned char const* data, int size, std::string& out)
{
    out.clear();
    out.reserve(size > 0 ? 2 * static_cast<std::size_t>(size) : 0);
    for (int i = 0; i < size; ++i) {
        out += hexDigits[data[i] >> 4];
        out += hexDigits[data[i] & 15];
    }
}

unsigned char* CryptoHelper::hexToChar(std::string const& hex, int* size)
{
    *size = 0;
    if (hex.size() % 2 != 0 || !isHex(hex))
        return nullptr;
    unsigned char* const bytes = allocate(static_cast<int>(hex.size() / 2));
    for (std::size_t i = 0; i < hex.size(); i += 2)
        bytes[(*size)++] = static_cast<unsigned char>(digitValue(hex[i]) << 4 | digitValue(hex[i + 1]));
    return bytes;
}

void CryptoHelper::sha256(char const* text, unsigned char** out)
{
    if (EVP_Digest(text, std::char_traits<char>::length(text), *out, nullptr, EVP_sha256(), nullptr) != 1)
        throw std::runtime_error("No SHA-256");
}

bool CryptoHelper::isHex(std::string const& text)
{
    return text.find_first_not_of(hexDigits) == text.npos;
}

bool CryptoHelper::isBase64(std::string const& text)
{
    return std::ranges::all_of(text, [](char c) { return c == '=' || base64Alphabet.find(c) != base64Alphabet.npos; });
}

std::string CryptoHelper::base64Encode(std::string const& bytes)
{
    return base64_encode(bytes);
}

std::string CryptoHelper::base64Decode(std::string const& text)
{
    return base64_decode(text);
}

std::string base64_encode(unsigned char const* bytes, unsigned int size)
{
    std::string text((size + 2) / 3 * 4, '=');
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), bytes, static_cast<int>(size));
    return text;
}

std::string base64_encode(std::string const& bytes)
{
    return base64_encode(reinterpret_cast<unsigned char const*>(bytes.data()), static_cast<unsigned int>(bytes.size()));
}

std::string base64_decode(std::string const& text)
{
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3 + 2);
    unsigned int bits = 0, count = 0;
    for (char const c : text) {
        std::size_t const value = base64Alphabet.find(c);
        if (value == base64Alphabet.npos)
            break;
        bits = bits << 6 | static_cast<unsigned int>(value);
        if (count += 6; count >= 8) {
            count -= 8;
            bytes += static_cast<char>(bits >> count & 255);
        }
    }
    return bytes;
}

} // namespace Daxel
