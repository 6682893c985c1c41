/*
 * Signs, verifies, encrypts and decrypts through OpenSSL's EVP_PKEY functions. Each operation gets
 * a fresh context from startOperation; signatures then need setDigest, and run collects the
 * output. Verifying has no output and calls OpenSSL directly. Whatever OpenSSL refuses ends in an
 * empty buffer or false.
 */
#include "crypto/platform/rsa_operations.h"

#include "crypto/provider/algorithm_table.h"
#include "crypto/provider/openssl_binding.h"

#include <openssl/rsa.h>

namespace {

using KeyContext = OpenSslPtr<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;

// Ready for the operation that start begins, or empty.
KeyContext startOperation(EVP_PKEY* key, int (*start)(EVP_PKEY_CTX*), RsaPadding padding = RsaPadding::v15)
{
    int const number = padding == RsaPadding::oaep ? RSA_PKCS1_OAEP_PADDING : RSA_PKCS1_PADDING;
    KeyContext context(key ? EVP_PKEY_CTX_new_from_pkey(_zuGetInitOpenSSL().context(), key, nullptr) : nullptr);
    if (!context || start(context.get()) <= 0)
        return {};
    // The padding can be set only once the operation has been started. Keys of other kinds, such
    // as elliptic curves, have no padding and would fail here, so they are left out.
    if (EVP_PKEY_is_a(key, "RSA") && EVP_PKEY_CTX_set_rsa_padding(context.get(), number) <= 0)
        return {};
    return context;
}

bool setDigest(EVP_PKEY_CTX* context, unsigned int algorithm)
{
    ZuAlg const* row = nullptr;
    zuIsAlgorithmValid(algorithm, &row);
    // An id that isn't listed or names a cipher is refused. OpenSSL must know the digest, because
    // an RSA signature of the older padding also names the algorithm.
    return row && row->isHash() &&
           EVP_PKEY_CTX_set_signature_md(context, static_cast<EVP_MD const*>(boundAlgorithm(*row).object)) > 0;
}

// Runs one of OpenSSL's operations, which first say how much room they need.
template <class Buffer>
Buffer run(EVP_PKEY_CTX* context,
           int (*operation)(EVP_PKEY_CTX*, unsigned char*, std::size_t*, unsigned char const*, std::size_t),
           std::span<unsigned char const> in)
{
    // The first call gives an upper limit, the second one the true size. Decrypting a 32-byte
    // secret with a 2048-bit RSA key asks for up to 256 bytes of room, and the result then holds
    // 32. The room has the same type as the result, so that a decrypted secret doesn't pass
    // through an ordinary buffer.
    std::size_t size = 0;
    if (operation(context, nullptr, &size, in.data(), in.size()) <= 0 || size == 0)
        return {};
    Buffer room;
    room.allocate(size);
    if (operation(context, room.bytes(), &size, in.data(), in.size()) <= 0 || size == 0)
        return {};
    Buffer result;
    result.assign(room.bytes(), size);
    return result;
}

} // namespace

unsigned int keyBlockSize(EVP_PKEY* key)
{
    // For RSA this is the length of the modulus, such as 256 for 2048 bits.
    return key ? EVP_PKEY_get_size(key) : 0;
}

ZuBuffer signDigest(EVP_PKEY* key, unsigned int algorithm, std::span<unsigned char const> digest)
{
    ExpectedErrors const errors;
    KeyContext const context = startOperation(key, EVP_PKEY_sign_init);
    if (!context || !setDigest(context.get(), algorithm))
        return {};
    return run<ZuBuffer>(context.get(), EVP_PKEY_sign, digest);
}

bool verifyDigest(EVP_PKEY* key, unsigned int algorithm, std::span<unsigned char const> digest,
                  std::span<unsigned char const> signature)
{
    ExpectedErrors const errors;
    KeyContext const context = startOperation(key, EVP_PKEY_verify_init);
    return context && setDigest(context.get(), algorithm) &&
           EVP_PKEY_verify(context.get(), signature.data(), signature.size(), digest.data(), digest.size()) == 1;
}

ZuBuffer encryptForKey(EVP_PKEY* key, std::span<unsigned char const> secret, RsaPadding padding)
{
    ExpectedErrors const errors;
    KeyContext const context = startOperation(key, EVP_PKEY_encrypt_init, padding);
    return context ? run<ZuBuffer>(context.get(), EVP_PKEY_encrypt, secret) : ZuBuffer();
}

SimpleSecureBuffer decryptWithKey(EVP_PKEY* key, std::span<unsigned char const> encrypted, RsaPadding padding)
{
    ExpectedErrors const errors;
    KeyContext const context = startOperation(key, EVP_PKEY_decrypt_init, padding);
    return context ? run<SimpleSecureBuffer>(context.get(), EVP_PKEY_decrypt, encrypted) : SimpleSecureBuffer();
}
