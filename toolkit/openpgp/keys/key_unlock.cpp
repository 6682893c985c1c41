// The secret numbers of a key stand behind its public ones, mostly encrypted with a key that is made from the
// passphrase. Behind them stands a digest or a sum: a wrong passphrase shows when that doesn't fit. Once read, the
// numbers stay in OpenSSL's form of the key until the caller locks it again.

#include "crypto/provider/openssl_binding.h"
#include "foundation/values/byte_order.h"
#include "openpgp/keys/key_material.h"
#include "openpgp/keys/key_passphrase.h"
#include "openpgp/keys/string_to_key.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/big_numbers.h"
#include "openpgp/packets/cfb_transform.h"

#include <openssl/core_names.h>

#include <algorithm>

namespace {

// The first byte of a secret part.
constexpr unsigned char unprotected = 0;
constexpr unsigned char withDigest = 254;

constexpr unsigned int digestSize = 20;
constexpr unsigned int sumSize = 2;

void require(bool condition, unsigned int status = ZuStatus::cipherFailed)
{
    if (!condition)
        throw ZuException(status);
}

// The secret numbers of old keys are encrypted one by one, their headers and the sum not at all. Each goes on with the
// cipher's state at a block's start, which is the last block of what was encrypted before.
class OldNumbers {
public:
    OldNumbers(CryptoKey* key, std::span<unsigned char const> iv) : key_(key), encrypted_(iv.begin(), iv.end()) {}

    void decrypt(std::span<unsigned char const> number, unsigned char* out)
    {
        if (number.empty())
            return;
        auto const iv = std::span(encrypted_).last(key_->getIVSize());
        auto const size = static_cast<unsigned int>(number.size());
        PgpCfbTransform::create(false, key_, iv)->transform(number.data(), size, out, size, true);
        encrypted_.insert(encrypted_.end(), number.begin(), number.end());
    }

private:
    ZuPtr<CryptoKey> key_;
    std::vector<unsigned char> encrypted_;
};

// Answers how many bytes it wrote.
unsigned int decryptOldKey(OldNumbers numbers, std::span<unsigned char const> data, unsigned int checkSize,
                           unsigned char* const plain)
{
    unsigned char* out = plain;
    constexpr unsigned int rsaNumbers = 4;
    for (unsigned int i = 0; i < rsaNumbers; ++i) {
        auto const start = data;
        auto const number = takeBigNumber(data);
        require(number.has_value());
        out = std::ranges::copy(start.first(bigNumberHeader), out).out;
        numbers.decrypt(*number, out);
        out += number->size();
    }
    require(data.size() >= checkSize);
    return static_cast<unsigned int>(std::ranges::copy(data.first(checkSize), out).out - plain);
}

// One of the two smaller exponents with which RSA is faster.
BigNumber exponentModulo(BIGNUM const* exponent, BIGNUM const* prime)
{
    ExpectedErrors const errors;
    OpenSslPtr<BN_CTX, BN_CTX_free> const context(BN_CTX_secure_new());
    BigNumber const order(BN_dup(prime));
    BigNumber result(BN_secure_new());
    require(context && order && result, ZuStatus::outOfMemory);
    BN_set_flags(order.get(), BN_FLG_CONSTTIME);
    require(BN_sub_word(order.get(), 1) && BN_mod(result.get(), exponent, order.get(), context.get()),
            ZuStatus::invalidArgument);
    return result;
}

} // namespace

bool PGPCert::Key::cachePrivateKey(ZuSession* session, wchar_t const* keyName)
{
    if (!realHasPrivateKey())
        return false;
    if (unlocked_)
        return true;
    auto const secretPart = packet_->getBody().subspan(public_.size);
    require(!secretPart.empty());
    auto const size = static_cast<unsigned int>(secretPart.size());
    if (secretPart[0] == unprotected) {
        auto const* const numbers = secretPart.data() + 1;
        return parsePrivateKey(numbers, verifyPrivateKeyAndGetSize(session, false, numbers, size - 1));
    }
    SimpleSecureBuffer plain;
    unsigned int plainSize = 0;
    unsigned char const* const numbers = decryptPrivateKey(session, secretPart.data(), size, keyName, plain, plainSize);
    return numbers && parsePrivateKey(numbers, verifyPrivateKeyAndGetSize(session, secretPart[0] == withDigest, numbers,
                                                                          plainSize));
}

unsigned char const* PGPCert::Key::decryptPrivateKey(ZuSession* session, unsigned char const* secretPart,
                                                     unsigned int size, wchar_t const* keyName,
                                                     SimpleSecureBuffer& plain, unsigned int& plainSize)
{
    requireKnownProtection({secretPart, size});
    SimpleSecureBuffer passphrase;
    ZUBRIPW request(session, keyName ? keyName : L"PGP Key", ZUBRIPW::namedKey);
    if (request.getPW(passphrase, 0, true) != ZuPasswordListener::given)
        return nullptr;
    unsigned int consumed = 0;
    ZuPtr<CryptoKey> const key = zuGetPGPPassKey(zuCreateArchiveContext(session), secretPart, size,
                                                 reinterpret_cast<char*>(passphrase.bytes()), consumed, true);
    unsigned int const ivSize = key->getIVSize();
    require(size - consumed > ivSize);
    std::span<unsigned char const> const iv(secretPart + consumed, ivSize);
    std::span<unsigned char const> const data(iv.data() + ivSize, size - consumed - ivSize);
    plainSize = static_cast<unsigned int>(data.size());
    plain.allocate(plainSize, true);
    if (public_.version4)
        PgpCfbTransform::create(false, key, iv)->transform(data.data(), plainSize, plain, plainSize, true);
    else
        plainSize = decryptOldKey({key, iv}, data, secretPart[0] == withDigest ? digestSize : sumSize, plain.bytes());
    return plain.bytes();
}

// A wrong passphrase shows here.
unsigned int PGPCert::Key::verifyPrivateKeyAndGetSize(ZuSession* session, bool sha1, unsigned char const* data,
                                                      unsigned int size) const
{
    unsigned int const checkSize = sha1 ? digestSize : sumSize;
    require(size > checkSize);
    unsigned int const numbersSize = size - checkSize;
    std::span<unsigned char const> const check(data + numbersSize, checkSize);
    if (sha1) {
        ZuPtr<ZuHash> const hash = zuCreateHash(session, ZU_HASH_SHA1);
        hash->calculate(data, numbersSize);
        SimpleSecureBuffer digest;
        hash->getHashValue(digest);
        require(std::ranges::equal(digest.span(), check));
    } else {
        require(sumOf({data, numbersSize}) == loadBigEndian(check));
    }
    return numbersSize;
}

bool PGPCert::Key::parsePrivateKey(unsigned char const* data, unsigned int size)
{
    std::span<unsigned char const> rest(data, size);
    std::array<BigNumber, 4> secret;
    for (unsigned int i = 0; i < (isRsa() ? secret.size() : 1); ++i) {
        auto const number = takeBigNumber(rest);
        require(number.has_value(), ZuStatus::invalidArgument);
        secret[i] = secretNumberOf(*number);
    }
    if (algorithm() == PgpKeyAlgorithm::elgamal) {
        exponent_ = std::move(secret[0]);
        return unlocked_ = true;
    }
    EvpKeyPtr key;
    if (isRsa()) {
        auto const& [d, p, q, u] = secret;
        BigNumber const exponentP = exponentModulo(d.get(), p.get()), exponentQ = exponentModulo(d.get(), q.get());
        // u is the inverse of p modulo q, OpenSSL's coefficient that of the second factor modulo the first.
        NamedNumber const named[] = {{OSSL_PKEY_PARAM_RSA_D, d.get()},
                                     {OSSL_PKEY_PARAM_RSA_FACTOR1, q.get()},
                                     {OSSL_PKEY_PARAM_RSA_FACTOR2, p.get()},
                                     {OSSL_PKEY_PARAM_RSA_EXPONENT1, exponentQ.get()},
                                     {OSSL_PKEY_PARAM_RSA_EXPONENT2, exponentP.get()},
                                     {OSSL_PKEY_PARAM_RSA_COEFFICIENT1, u.get()}};
        key = makeOpenSslKey(named);
    } else {
        NamedNumber const named[] = {{OSSL_PKEY_PARAM_PRIV_KEY, secret[0].get()}};
        key = makeOpenSslKey(named);
    }
    require(key != nullptr, ZuStatus::invalidArgument);
    key_ = std::move(key);
    return unlocked_ = true;
}

void PGPCert::Key::clearPrivateKey()
{
    std::lock_guard const lock(mutex_);
    if (!unlocked_)
        return;
    // The public key is made anew when it is needed.
    key_.reset();
    exponent_.reset();
    unlocked_ = false;
}

bool PGPCert::Key::isUnlocked() const
{
    std::lock_guard const lock(mutex_);
    return unlocked_;
}
