/*
 * Turns the public part of a key packet into a key id and, when needed, into OpenSSL's form of the
 * key. init comes first: it reads the packet, drops what was kept of an earlier key and calculates
 * the id. openSslKey then builds the key at its first use and keeps it in key_, so its callers
 * must hold the mutex. Elgamal keys never get such a form and are given out as packet bytes
 * instead. The free functions at the top convert numbers between bytes and OpenSSL.
 */
#include "openpgp/keys/key_material.h"

#include "crypto/provider/openssl_binding.h"
#include "openpgp/keys/string_to_key.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/big_numbers.h"
#include "openpgp/packets/packet_header.h"

#include <openssl/core_names.h>
#include <openssl/param_build.h>

#include <algorithm>
#include <numeric>

BigNumber bigNumberOf(std::span<unsigned char const> bytes)
{
    BigNumber number(BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr));
    if (!number)
        throw ZuException(ZuStatus::outOfMemory);
    return number;
}

BigNumber secretNumberOf(std::span<unsigned char const> bytes)
{
    // The number is made beforehand because BN_bin2bn, given none, would make an ordinary one
    // outside the secure memory.
    BigNumber number(BN_secure_new());
    if (!number || !BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), number.get()))
        throw ZuException(ZuStatus::outOfMemory);
    BN_set_flags(number.get(), BN_FLG_CONSTTIME);
    return number;
}

unsigned int sumOf(std::span<unsigned char const> bytes)
{
    // Cutting once at the end is enough, since 65536 divides the range of an unsigned int. For
    // example, 258 bytes of 0xFF add up to 65790, which gives 254.
    return std::accumulate(bytes.begin(), bytes.end(), 0U) & 0xFFFF;
}

void appendNumber(std::vector<unsigned char>& out, BIGNUM const* number)
{
    std::vector<unsigned char> bytes(BN_num_bytes(number));
    BN_bn2bin(number, bytes.data());
    appendBigNumber(out, bytes);
}

bool PGPCert::Key::isRsa() const
{
    return public_.kind && PgpKeyAlgorithm::isRsa(algorithm());
}

void PGPCert::Key::requireKey() const
{
    if (!public_.kind)
        throw ZuException(ZuStatus::emptyObject);
}

void PGPCert::Key::init(ZuSession* session, Packet* packet)
{
    constexpr unsigned int bitsOfByte = 8;
    if (!session || !packet)
        throw ZuException(ZuStatus::missingObject);
    std::lock_guard const lock(mutex_);
    Packet::PublicKey const found = packet->getPublicKey();
    if (PgpKeyAlgorithm::isRsa(found.kind->algorithm)) {
        auto const& modulus = found.numbers[0];
        // What zuCalcMPI gives for the modulus must be a multiple of eight: 2048 passes, 2047 is
        // refused.
        if (zuCalcMPI(modulus.data(), static_cast<unsigned short>(modulus.size()), false) % bitsOfByte != 0)
            throw ZuException(ZuStatus::keyNotUnwrapped);
    } else if (!found.version4) {
        // Keys before version 4 are taken only if they are RSA keys; calculateId takes their id
        // from the modulus, which is the first number.
        throw ZuException(ZuStatus::invalidArgument);
    }
    // Nothing has been changed up to here, so a packet that was refused above leaves the earlier
    // key as it was.
    packet_ = packet;
    public_ = found;
    key_.reset();
    exponent_.reset();
    unlocked_ = false;
    calculateId(session);
}

void PGPCert::Key::calculateId(ZuSession* session)
{
    id_ = {};
    SimpleSecureBuffer digest;
    std::span<unsigned char const> source = public_.numbers[0];
    if (public_.version4) {
        ZuPtr<ZuHash> const hash = zuCreateHash(session, ZU_HASH_SHA1);
        packet_->calculate(&*hash, true);
        hash->getHashValue(digest);
        source = digest.span();
    }
    // The id is the last eight bytes of the source: bytes 12 to 19 of a SHA-1 hash, or the end of
    // an old key's modulus. A shorter modulus is aligned to the right, so five bytes fill id_[3]
    // to id_[7] behind three zeros.
    source = source.last(std::min(source.size(), id_.size()));
    std::ranges::copy(source, id_.end() - static_cast<std::ptrdiff_t>(source.size()));
}

bool PGPCert::Key::realHasPrivateKey() const
{
    // The tag alone doesn't prove that the secret numbers are here: what follows the public part
    // may only say that they are kept elsewhere.
    return packet_ && (packet_->getTag() == PgpTag::secretKey || packet_->getTag() == PgpTag::secretSubkey) &&
           !isKeptElsewhere(packet_->getBody().subspan(public_.size));
}

EVP_PKEY* PGPCert::Key::openSslKey() const
{
    requireKey();
    if (!key_)
        key_ = makeOpenSslKey({});
    if (!key_)
        throw ZuException(ZuStatus::emptyObject);
    return key_.get();
}

EvpKeyPtr PGPCert::Key::makeOpenSslKey(std::span<NamedNumber const> secret) const
{
    // Both lists follow the order of the numbers in the packet, so that one index serves for the
    // name and the number.
    constexpr char const* rsaNames[] = {OSSL_PKEY_PARAM_RSA_N, OSSL_PKEY_PARAM_RSA_E};
    constexpr char const* dsaNames[] = {OSSL_PKEY_PARAM_FFC_P, OSSL_PKEY_PARAM_FFC_Q, OSSL_PKEY_PARAM_FFC_G,
                                        OSSL_PKEY_PARAM_PUB_KEY};
    // An empty answer makes openSslKey throw, so callers have to treat Elgamal keys separately
    // before they ask for one.
    if (algorithm() == PgpKeyAlgorithm::elgamal)
        return {};
    ExpectedErrors const errors;
    OpenSslPtr<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free> const builder(OSSL_PARAM_BLD_new());
    // The builder only borrows them.
    std::array<BigNumber, 4> numbers;
    for (unsigned int i = 0; i < public_.kind->numbers; ++i) {
        numbers[i] = bigNumberOf(public_.numbers[i]);
        if (!builder || !OSSL_PARAM_BLD_push_BN(builder.get(), isRsa() ? rsaNames[i] : dsaNames[i], numbers[i].get()))
            return {};
    }
    for (NamedNumber const& number : secret) {
        if (!OSSL_PARAM_BLD_push_BN(builder.get(), number.name, number.value))
            return {};
    }
    OpenSslPtr<OSSL_PARAM, OSSL_PARAM_free> const parameters(OSSL_PARAM_BLD_to_param(builder.get()));
    OpenSslPtr<EVP_PKEY_CTX, EVP_PKEY_CTX_free> const context(
        EVP_PKEY_CTX_new_from_name(_zuGetInitOpenSSL().context(), isRsa() ? "RSA" : "DSA", nullptr));
    EVP_PKEY* key = nullptr;
    if (!parameters || !context || EVP_PKEY_fromdata_init(context.get()) <= 0 ||
        EVP_PKEY_fromdata(context.get(), &key, secret.empty() ? EVP_PKEY_PUBLIC_KEY : EVP_PKEY_KEYPAIR,
                          parameters.get()) <= 0)
        return {};
    return EvpKeyPtr(key);
}

bool PGPCert::Key::getPublicKeyDER(ZuBuffer& out) const
{
    std::lock_guard const lock(mutex_);
    if (!public_.kind)
        return false;
    if (algorithm() == PgpKeyAlgorithm::elgamal) {
        out.assign(packet_->getBody().data(), public_.size);
        return true;
    }
    ExpectedErrors const errors;
    // This call only measures, but it also makes sure that key_ is filled for the second one.
    int const size = i2d_PUBKEY(openSslKey(), nullptr);
    if (size <= 0)
        throw ZuException(ZuStatus::cipherFailed);
    // i2d_PUBKEY moves the pointer that it gets behind what it has written, so it gets a variable
    // of its own.
    auto* end = static_cast<unsigned char*>(out.allocate(size, true));
    if (i2d_PUBKEY(key_.get(), &end) != size)
        throw ZuException(ZuStatus::cipherFailed);
    return true;
}
