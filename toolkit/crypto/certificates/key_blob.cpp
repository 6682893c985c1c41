/*
 * Wraps a cipher key with an RSA public key into a block with a fixed header, and unwraps it with
 * the private key. Both directions reverse the encrypted bytes, since the block keeps them in the
 * opposite order to the RSA operations.
 */
#include "crypto/certificates/key_blob.h"

#include "foundation/values/record_fields.h"

#include <Brimcore/crypto/certificate.h>

namespace {

constexpr std::uint8_t version = 2;
constexpr std::uint32_t rsaKeyExchange = 0xA400;

} // namespace

ZuBuffer makeKeyBlob(EVP_PKEY* publicKey, CryptoKey& key, RsaPadding padding)
{
    unsigned int const size = keyBlockSize(publicKey);
    if (!key.getAlgorithm())
        throw ZuException(ZuStatus::missingObject);
    ZuBuffer encrypted = encryptForKey(publicKey, key.getKey(), padding);
    // The reader derives the blob's length from its own key, so the encrypted part must fill the
    // key's size exactly.
    if (size == 0 || encrypted.size() != size)
        throw ZuException(ZuStatus::keyNotWrapped);
    zuInPlaceReverse(encrypted.bytes(), size);

    ZuBuffer blob;
    // The fields below add up to the header: 1 + 1 + 2 + 4 + 4 = 12. A key of 2048 bits makes a
    // blob of 12 + 256 = 268 bytes.
    FieldWriter writer(blob.allocate(keyBlobHeader + size));
    writer.put(keyBlobType);
    writer.put(version);
    writer.put<std::uint16_t>(0);
    writer.put<std::uint32_t>(key.getAlgorithm()->id());
    writer.put(rsaKeyExchange);
    writer.put(encrypted.span());
    return blob;
}

ZuPtr<CryptoKey> openKeyBlob(EVP_PKEY* privateKey, std::span<unsigned char const> blob, RsaPadding padding,
                             CryptoProvider& provider)
{
    // This also ensures that the header is complete, so the subtraction below can't wrap.
    if (blob.size() != keyBlobHeader + keyBlockSize(privateKey))
        throw ZuException(ZuStatus::keyNotUnwrapped);
    FieldReader reader(blob.data(), blob.size(), ZuStatus::keyNotUnwrapped);
    // The kind of block is left to the caller, as importKey tests it.
    reader.take(4);
    auto const algorithm = reader.take<std::uint32_t>();
    reader.take(4);
    ZuBuffer encrypted;
    encrypted.assign(blob.data() + keyBlobHeader, static_cast<unsigned int>(blob.size()) - keyBlobHeader);
    zuInPlaceReverse(encrypted.bytes(), encrypted.size());
    SimpleSecureBuffer const secret = decryptWithKey(privateKey, encrypted.span(), padding);
    if (secret.size() == 0)
        throw ZuException(ZuStatus::keyNotUnwrapped);
    // The length is given in bits, too: 32 bytes make 256.
    ZuPtr<CryptoKey> const key = provider.createKey(algorithm, secret.bytes(), secret.size(), secret.size() * 8, 0);
    // The decrypted bytes may be meant for another cipher, or for none.
    if (!key->fitsCipher())
        throw ZuException(ZuStatus::keyNotUnwrapped);
    return key;
}
