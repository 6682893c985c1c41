/*
 * Decrypts with AES in counter mode and checks an HMAC-SHA1 over the encrypted bytes. create()
 * reads the salt, derives the keys from the password and settles where the data end, either from
 * the entry's size or by holding back the last bytes. Each read() hashes what it got, then
 * decrypts it in place. When the last byte is reached, verify() compares the code behind the data,
 * once, and the result stays in the authentication status rather than being thrown.
 */
#include "zip/crypto/winzip_decrypt_stream.h"

#include "foundation/values/byte_order.h"
#include "zip/crypto/trailing_code_stream.h"
#include "zip/item/zip_archive_item.h"

#include <openssl/core_names.h>
#include <openssl/crypto.h>

#include <algorithm>

namespace {

constexpr unsigned int block = 16;
constexpr unsigned int verifierSize = 2;
// The scheme stores only the first 10 of the 20 bytes of an HMAC-SHA1.
constexpr unsigned int codeSize = 10;
constexpr int iterations = 1000;

// 1 to 3, as the scheme counts the key lengths.
unsigned int strengthOf(unsigned int algorithm)
{
    switch (algorithm) {
    case ZU_ENCRYPT_AES_128:
        return 1;
    case ZU_ENCRYPT_AES_192:
        return 2;
    case ZU_ENCRYPT_AES_256:
        return 3;
    default:
        throw ZuException(ZuStatus::unknownAlgorithm);
    }
}

EVP_CIPHER const* cipherOf(unsigned int strength)
{
    // ECB, because the cipher only encrypts counter blocks. The data are XORed with the result, so
    // decrypting needs no other direction.
    return strength == 1 ? EVP_aes_128_ecb() : strength == 2 ? EVP_aes_192_ecb() : EVP_aes_256_ecb();
}

EVP_MAC_CTX* newHmac(std::span<unsigned char const> key)
{
    EVP_MAC* const hmac = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
    EVP_MAC_CTX* const context = EVP_MAC_CTX_new(hmac);
    // The context keeps its own reference to the algorithm. The context itself belongs to the
    // caller.
    EVP_MAC_free(hmac);
    char digest[] = "SHA1";
    OSSL_PARAM const parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0),
                                     OSSL_PARAM_construct_end()};
    if (!context || EVP_MAC_init(context, key.data(), key.size(), parameters) != 1) {
        EVP_MAC_CTX_free(context);
        throw ZuException(ZuStatus::cipherNotStarted);
    }
    return context;
}

} // namespace

ZuPtr<WinZipDecryptStream> WinZipDecryptStream::create(ZuStream* stream, void const* password, unsigned int length,
                                                       ZuArchiveItem* item, ZuBuffer& salt, unsigned int bufferSize)
{
    auto* const zip = interfaceOf<ZipArchiveItem>(item);
    if (!stream || !password || length == 0 || !zip)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int const strength = strengthOf(zip->getEncryptMethod(nullptr, nullptr));
    if (salt.size() == 0) {
        // The salt has 8, 12 or 16 bytes, and the verifier follows it: 18 bytes in all for
        // AES-256. Both stay in salt, so that another try finds them although the stream has moved
        // past them.
        unsigned int const size = 4 * strength + 4 + verifierSize;
        salt = readExactly(stream, size, ZuStatus::wrongPassword);
    }
    ZuPtr<WinZipDecryptStream> decrypting = makeObject<WinZipDecryptStream>(stream, bufferSize);
    if (!decrypting->init(salt.span(), password, length, strength))
        return {};
    // Read front to back, the size comes behind the data.
    if (zip->hasDescriptor() && zip->getCompressSize() == 0)
        decrypting->findEnd();
    else
        decrypting->setEnd(zip->getCompressSize(), salt.size());
    return decrypting;
}

WinZipDecryptStream::WinZipDecryptStream(ZuStream* stream, unsigned int bufferSize) : FilteredStream(stream)
{
    // Whole blocks, and at least 1024 bytes: 5000 becomes 4992, and 10 becomes 1024.
    unsigned int const size = std::max(bufferSize - bufferSize % block, 64 * block);
    keyStream_.allocate(size);
    counters_.allocate(size, true);
    // Marks the key stream as used up, so that the first decrypt() makes one.
    used_ = size;
}

WinZipDecryptStream::~WinZipDecryptStream() = default;

void* WinZipDecryptStream::getInterface(unsigned int id)
{
    void* const part = partOf<WinZipDecryptStream>(this, id);
    return part ? part : FilteredStream::getInterface(id);
}

bool WinZipDecryptStream::init(std::span<unsigned char const> saltAndVerifier, void const* password,
                               unsigned int length, unsigned int strength)
{
    // For AES-256 the key has 32 bytes and 66 are derived: the cipher's key, the HMAC's key of the
    // same size, and two for the verifier.
    unsigned int const keySize = 8 * strength + 8;
    unsigned int const saltSize = saltAndVerifier.size() - verifierSize;
    SimpleSecureBuffer derived;
    derived.allocate(2 * keySize + verifierSize);
    if (PKCS5_PBKDF2_HMAC_SHA1(static_cast<char const*>(password), length, saltAndVerifier.data(), saltSize, iterations,
                               derived.size(), derived.bytes()) != 1)
        return false;
    std::span<unsigned char const> const keys = derived.span();
    // Two bytes let about one wrong password in 65536 pass. Only the code behind the data settles
    // it.
    if (!std::ranges::equal(keys.last(verifierSize), saltAndVerifier.last(verifierSize)))
        return false;
    cipher_.reset(EVP_CIPHER_CTX_new());
    if (!cipher_ || EVP_EncryptInit_ex(cipher_.get(), cipherOf(strength), nullptr, keys.data(), nullptr) != 1)
        throw ZuException(ZuStatus::cipherNotStarted);
    EVP_CIPHER_CTX_set_padding(cipher_.get(), 0);
    mac_.reset(newHmac(keys.subspan(keySize, keySize)));
    return true;
}

// saltSize includes the verifier. An AES-256 entry of 1028 bytes has 18 + 10 around its data,
// which leaves 1000.
void WinZipDecryptStream::setEnd(unsigned long long compressSize, unsigned int saltSize)
{
    unsigned int const overhead = saltSize + codeSize;
    // Too little to hold even the code: there are no data, and nothing that could prove them.
    if (compressSize < overhead) {
        // Keeps verify() from running, so the status stays notAuthentic, and with dataSize_ at 0
        // reads return nothing.
        verified_ = true;
        return;
    }
    dataSize_ = compressSize - overhead;
    // Without data the status is known at once, before anybody reads.
    if (dataSize_ == 0)
        verify();
}

void WinZipDecryptStream::findEnd()
{
    // From here on the parent ends where the data do and gives out the code after that, which is
    // the order in which read() and verify() use it.
    parent_ = makeObject<TrailingCodeStream>(parent_, codeSize);
    dataSize_ = unknownSize;
}

void WinZipDecryptStream::makeKeyStream()
{
    // The counter starts at 1 and fills the first eight bytes of each block, lowest byte first.
    // OpenSSL's own counter mode counts from the other end, so the blocks are made here.
    for (unsigned int at = 0; at < counters_.size(); at += block)
        storeLittleEndian(counters_.bytes() + at, ++counter_);
    int written = 0;
    if (EVP_EncryptUpdate(cipher_.get(), keyStream_.bytes(), &written, counters_.bytes(), counters_.size()) != 1)
        throw ZuException(ZuStatus::transformFailed);
    used_ = 0;
}

void WinZipDecryptStream::decrypt(std::span<unsigned char> data)
{
    while (!data.empty()) {
        // What is left of the key stream serves the next call. With 1024 bytes of it, a first read
        // of 1500 uses one filling and 476 bytes of the second, where the next read goes on.
        if (used_ == keyStream_.size())
            makeKeyStream();
        std::size_t const count = std::min<std::size_t>(data.size(), keyStream_.size() - used_);
        unsigned char const* const key = keyStream_.bytes() + used_;
        for (std::size_t i = 0; i < count; ++i)
            data[i] ^= key[i];
        used_ += count;
        data = data.subspan(count);
    }
}

unsigned int WinZipDecryptStream::read(void* buffer, unsigned int size)
{
    ZuStream& parent = openParent();
    if (!buffer || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    // While the size is unknown, the difference is so large that size decides.
    unsigned int const wanted = std::min<unsigned long long>(size, dataSize_ - position_);
    auto* const to = static_cast<unsigned char*>(buffer);
    unsigned int const count = wanted == 0 ? 0 : readFully(&parent, to, wanted);
    // Must come before decrypt(), which overwrites the encrypted bytes that the code is computed
    // over.
    if (count != 0 && EVP_MAC_update(mac_.get(), to, count) != 1)
        throw ZuException(ZuStatus::transformFailed);
    decrypt({to, count});
    position_ += count;
    // A short count is the end that was looked for. With a known size it means that data are
    // missing: position_ doesn't reach dataSize_, verify() isn't called, and the status stays
    // notAuthentic.
    if (dataSize_ == unknownSize && count < wanted)
        dataSize_ = position_;
    if (position_ == dataSize_)
        verify();
    return count;
}

void WinZipDecryptStream::verify()
{
    // The HMAC can be finished and the code read only once, while read() gets here again with each
    // call at the end.
    if (std::exchange(verified_, true))
        return;
    std::array<unsigned char, 20> code;
    std::size_t length = 0;
    std::array<unsigned char, codeSize> stored;
    if (EVP_MAC_final(mac_.get(), code.data(), &length, code.size()) == 1 &&
        readFully(&openParent(), stored.data(), stored.size()) == stored.size() &&
        CRYPTO_memcmp(code.data(), stored.data(), stored.size()) == 0)
        status_ = 0;
}

unsigned long long WinZipDecryptStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int)
{
    openParent();
    if (offset != 0 || origin != ZU_SEEK_CURRENT)
        throw ZuException(ZuStatus::cannotSeek);
    return position_;
}

unsigned int WinZipDecryptStream::getStat(ZuStat* stat)
{
    constexpr unsigned int lost = ZuStreamState::writable | ZuStreamState::canRewind | ZuStreamState::canSeek |
                                  ZuStreamState::segmented | ZuStreamState::resizable | ZuStreamState::shared;
    unsigned int const state = openParent().getStat(stat) & ~lost;
    // The data are as long decrypted as encrypted, so this replaces the parent's size as soon as
    // the end is known.
    if (stat && dataSize_ != unknownSize)
        stat->setSize(dataSize_);
    return state;
}
