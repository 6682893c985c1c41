/*
 * Encrypts and decrypts data in pieces with OpenSSL, and wraps keys with AES. make prepares a
 * CipherState, due predicts the output of the next update so that the caller can provide room, and
 * finish comes once after the last update. held_ counts input whose output is still to come, and
 * links due with update. wrapKey and unwrapKey stand apart and share transformKey.
 */
#include "crypto/platform/cipher_state.h"

#include "crypto/provider/openssl_binding.h"

#include <algorithm>

namespace {

// OpenSSL counts in int.
constexpr std::size_t largestPiece = 1 << 30;

constexpr std::size_t wrappingBlock = 8;

bool transformKey(bool wrap, std::span<unsigned char const> wrappingKey, unsigned char const* iv,
                  std::span<unsigned char const> in, unsigned char* out)
{
    static auto const fetch = [](char const* name) {
        return EVP_CIPHER_fetch(_zuGetInitOpenSSL().context(), name, nullptr);
    };
    static EVP_CIPHER* const ciphers[] = {fetch("AES-128-WRAP"), fetch("AES-192-WRAP"), fetch("AES-256-WRAP")};
    // The size of the wrapping key picks the cipher: 16, 24 or 32 bytes. Another size finds none
    // and fails.
    auto const cipher = std::ranges::find_if(ciphers, [&](EVP_CIPHER const* c) {
        return c && static_cast<std::size_t>(EVP_CIPHER_get_key_length(c)) == wrappingKey.size();
    });
    if (cipher == std::end(ciphers) || in.size() > largestPiece)
        return false;
    ExpectedErrors const errors;
    OpenSslPtr<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> const context(EVP_CIPHER_CTX_new());
    if (!context)
        return false;
    // OpenSSL refuses wrap modes without this flag.
    EVP_CIPHER_CTX_set_flags(context.get(), EVP_CIPHER_CTX_FLAG_WRAP_ALLOW);
    int written = 0;
    return EVP_CipherInit_ex2(context.get(), *cipher, wrappingKey.data(), iv, wrap, nullptr) &&
           EVP_CipherUpdate(context.get(), out, &written, in.data(), in.size()) && written > 0;
}

} // namespace

std::optional<CipherState> CipherState::make(bool encrypt, EVP_CIPHER const* cipher, std::span<unsigned char const> key,
                                             std::span<unsigned char const> iv)
{
    CipherState state(encrypt);
    EVP_CIPHER_CTX* const context = state.context_.get();
    static constexpr unsigned char noIv[EVP_MAX_IV_LENGTH] = {};
    std::size_t const ivSize = EVP_CIPHER_get_iv_length(cipher);
    // A longer IV is accepted, and its first bytes are used.
    if (!context || (!iv.empty() && iv.size() < ivSize))
        return {};
    ExpectedErrors const errors;
    // The length first: RC4 would read 16 bytes of a shorter key.
    if (!EVP_CipherInit_ex2(context, cipher, nullptr, nullptr, encrypt, nullptr) ||
        !EVP_CIPHER_CTX_set_key_length(context, key.size()) ||
        !EVP_CipherInit_ex2(context, nullptr, key.data(), iv.empty() ? noIv : iv.data(), encrypt, nullptr))
        return {};
    state.blockSize_ = EVP_CIPHER_CTX_get_block_size(context);
    return state;
}

std::size_t CipherState::due(std::size_t size) const
{
    std::size_t const total = held_ + size;
    // While decrypting, the last whole block stays back: it may be the one with the padding.
    std::size_t const given = encrypt_ || blockSize_ == 1 || total == 0 ? total : total - 1;
    // With blocks of 16, 32 bytes give 32 when encrypting, but (32 - 1) / 16 * 16 = 16 when
    // decrypting. One byte more then gives the next 16. A total of 0 is left alone, as subtracting
    // 1 would wrap round.
    return given / blockSize_ * blockSize_;
}

std::optional<std::size_t> CipherState::update(std::span<unsigned char const> in, unsigned char* out)
{
    std::size_t total = 0;
    while (!in.empty()) {
        auto const piece = in.first(std::min(in.size(), largestPiece));
        int written = 0;
        if (!EVP_CipherUpdate(context_.get(), out + total, &written, piece.data(), piece.size()))
            return {};
        // written may exceed the piece, as when 1 byte completes a block after 15 held ones; the
        // unsigned sum wraps and still comes to 15 + 1 - 16 = 0.
        held_ += piece.size() - written;
        total += written;
        in = in.subspan(piece.size());
    }
    return total;
}

std::optional<std::size_t> CipherState::finish(unsigned char* out)
{
    // A stream cipher holds nothing back.
    if (blockSize_ == 1)
        return 0;
    ExpectedErrors const errors;
    int written = 0;
    if (!EVP_CipherFinal_ex(context_.get(), out, &written))
        return {};
    return written;
}

bool wrapKey(std::span<unsigned char const> wrappingKey, unsigned char const* iv, std::span<unsigned char const> key,
             unsigned char* wrapped)
{
    return transformKey(true, wrappingKey, iv, key, wrapped);
}

bool unwrapKey(std::span<unsigned char const> wrappingKey, unsigned char const* iv,
               std::span<unsigned char const> wrapped, unsigned char* key)
{
    // A wrapped key is 8 bytes longer than the key, so 8 bytes or fewer hold none.
    return wrapped.size() > wrappingBlock && transformKey(false, wrappingKey, iv, wrapped, key);
}
