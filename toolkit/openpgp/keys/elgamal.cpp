/*
 * Encrypts and decrypts short blocks with Elgamal, on OpenSSL's big numbers. Encryption pads the
 * block to the length of the prime and multiplies it, as a number, by a power of the public
 * number; a power of the generator with the same random exponent goes along. From that one the
 * owner's secret exponent gives the same factor, which decryption divides out before it strips the
 * padding. Steps that fail go through require, which throws one status for encryption and another
 * for decryption.
 */
#include "openpgp/keys/elgamal.h"

#include "crypto/platform/random_bytes.h"
#include "crypto/provider/openssl_binding.h"

#include <openssl/rsa.h>

#include <algorithm>

namespace {

using NumberContext = OpenSslPtr<BN_CTX, BN_CTX_free>;

// Between the kind of the padding and the block stand random bytes, at least so many, and a zero.
constexpr std::size_t shortestPadding = 8;
// A zero, the kind, eight random bytes and the closing zero: 11 bytes at least.
constexpr std::size_t paddingOverhead = 3 + shortestPadding;
constexpr unsigned char paddingKind = 2;

void require(bool done, unsigned int status)
{
    if (!done)
        throw ZuException(status);
}

SimpleSecureBuffer padBlock(std::span<unsigned char const> block, unsigned int size)
{
    // With a prime of 256 bytes, a block can have up to 245. An empty one is refused here because
    // unpadBlock wouldn't give it back.
    require(!block.empty() && block.size() + paddingOverhead <= size, ZuStatus::keyNotWrapped);
    SimpleSecureBuffer padded;
    // Nothing below writes the first byte or the one just before the block, so both must be zero
    // from here on. The loop also fills only bytes that are still zero.
    padded.allocate(size, true);
    unsigned char* const end = padded.bytes() + size - block.size();
    std::ranges::copy(block, end);
    padded.bytes()[1] = paddingKind;
    for (unsigned char* byte = padded.bytes() + 2; byte < end - 1; ++byte) {
        // A zero among the random bytes would end the padding too early in unpadBlock, so it is
        // drawn again.
        while (*byte == 0)
            require(fillRandom(byte, 1), ZuStatus::keyNotWrapped);
    }
    return padded;
}

SimpleSecureBuffer unpadBlock(SimpleSecureBuffer const& padded)
{
    std::span<unsigned char const> const data = padded.span();
    require(data.size() > paddingOverhead && data[0] == 0 && data[1] == paddingKind, ZuStatus::keyNotUnwrapped);
    auto const zero = std::ranges::find(data.subspan(2), 0);
    // In 256 bytes with a block of 16, the zero is at 239 and start is 240. Without a zero, start
    // is one more than the size, and the next check refuses it.
    auto const start = static_cast<std::size_t>(zero - data.begin()) + 1;
    require(start >= paddingOverhead && start < data.size(), ZuStatus::keyNotUnwrapped);
    SimpleSecureBuffer block;
    block.assign(data.data() + start, static_cast<unsigned int>(data.size() - start));
    return block;
}

// A random number below order that has no factor in common with it. The order is far above the shortest exponent, since
// the key can hold a block.
BigNumber randomExponent(BIGNUM const* order, BN_CTX* context)
{
    constexpr int shortestExponent = 33;
    BigNumber const divisor(BN_new());
    for (BigNumber exponent(BN_secure_new());;) {
        require(exponent && divisor && BN_priv_rand_range_ex(exponent.get(), order, 0, context),
                ZuStatus::keyNotWrapped);
        // The order of an odd prime is even, so an even candidate fails, and the next number is
        // tried. Counting up may reach the order itself; then a new number is drawn.
        while (BN_num_bits(exponent.get()) >= shortestExponent && BN_cmp(exponent.get(), order) < 0) {
            require(BN_gcd(divisor.get(), exponent.get(), order, context), ZuStatus::keyNotWrapped);
            if (BN_is_one(divisor.get())) {
                BN_set_flags(exponent.get(), BN_FLG_CONSTTIME);
                return exponent;
            }
            require(BN_add_word(exponent.get(), 1), ZuStatus::keyNotWrapped);
        }
    }
}

} // namespace

ElgamalBlock encryptForElgamal(ElgamalKey const& key, std::span<unsigned char const> block)
{
    ExpectedErrors const errors;
    BIGNUM const* const prime = key.prime.get();
    // As OpenSSL limits RSA keys: longer ones only keep the processor busy.
    require(BN_num_bits(prime) <= OPENSSL_RSA_MAX_MODULUS_BITS, ZuStatus::keyNotWrapped);
    // The padded block is as long as the prime but starts with a zero byte, so its number is below
    // the prime and survives the arithmetic modulo it.
    SimpleSecureBuffer const padded = padBlock(block, BN_num_bytes(prime));
    BigNumber const message = secretNumberOf(padded.span());
    NumberContext const context(BN_CTX_secure_new_ex(_zuGetInitOpenSSL().context()));
    BigNumber const order(BN_dup(prime));
    require(context && order && BN_sub_word(order.get(), 1), ZuStatus::keyNotWrapped);
    BigNumber const exponent = randomExponent(order.get(), context.get());
    ElgamalBlock result{BigNumber(BN_new()), BigNumber(BN_secure_new())};
    require(result.a && result.b &&
                BN_mod_exp(result.a.get(), key.generator.get(), exponent.get(), prime, context.get()) &&
                BN_mod_exp(result.b.get(), key.publicNumber.get(), exponent.get(), prime, context.get()) &&
                BN_mod_mul(result.b.get(), result.b.get(), message.get(), prime, context.get()),
            ZuStatus::keyNotWrapped);
    return result;
}

SimpleSecureBuffer decryptWithElgamal(BIGNUM const* prime, BIGNUM const* exponent, ElgamalBlock const& encrypted)
{
    ExpectedErrors const errors;
    NumberContext const context(BN_CTX_secure_new_ex(_zuGetInitOpenSSL().context()));
    BigNumber const message(BN_secure_new());
    // The message holds the shared factor, then its inverse, then the padded block. With prime 23,
    // secret exponent 6, a = 10 and b = 1, these are 6, 4 and 4.
    require(context && message && BN_num_bits(prime) <= OPENSSL_RSA_MAX_MODULUS_BITS &&
                BN_mod_exp(message.get(), encrypted.a.get(), exponent, prime, context.get()) &&
                BN_mod_inverse(message.get(), message.get(), prime, context.get()) &&
                BN_mod_mul(message.get(), message.get(), encrypted.b.get(), prime, context.get()),
            ZuStatus::keyNotUnwrapped);
    SimpleSecureBuffer padded;
    padded.allocate(std::max(BN_num_bytes(prime), 1));
    // The number has lost the leading zero byte of the padding. It is written at the prime's full
    // length to bring that back, since unpadBlock checks for it.
    require(BN_bn2binpad(message.get(), padded.bytes(), static_cast<int>(padded.size())) > 0,
            ZuStatus::keyNotUnwrapped);
    return unpadBlock(padded);
}
