/*
 * Writes the store as a PKCS#7 signed-data message without a signer, and reads such a message
 * back. X.509 certificates go into the message's own list, while OpenPGP keys are saved one behind
 * the other as its content. Loading empties the store first, then adds the certificates, and
 * passes the content to loadPayload if it looks like keys.
 */
#include "crypto/certificates/x509_certificate.h"
#include "crypto/platform/pkcs7_message.h"
#include "crypto/provider/openssl_binding.h"
#include "crypto/stores/memory_store.h"

namespace {

void requireSaved(bool done)
{
    if (!done)
        throw ZuException(ZuStatus::storeNotSaved);
}

// The OpenPGP keys that save wrote. Other messages have a content of their own.
std::span<unsigned char const> savedKeys(PKCS7* message)
{
    constexpr std::size_t shortestContent = 76;
    constexpr unsigned char keyPacket = 0x98, withoutLengthType = 0xFC;
    if (!PKCS7_type_is_signed(message) || !message->d.sign || !message->d.sign->contents ||
        !PKCS7_type_is_data(message->d.sign->contents) || !message->d.sign->contents->d.data)
        return {};
    ASN1_OCTET_STRING const* const content = message->d.sign->contents->d.data;
    std::span<unsigned char const> const data(ASN1_STRING_get0_data(content), ASN1_STRING_length(content));
    // The two lowest bits of the first byte don't count, so 0x98 to 0x9B all pass: 0x99 & 0xFC is
    // 0x98.
    return data.size() >= shortestContent && (data[0] & withoutLengthType) == keyPacket
               ? data
               : std::span<unsigned char const>();
}

} // namespace

unsigned int saveCertificates(std::vector<ZuPtr<BaseCert>> const& certificates, ZuBuffer& out, unsigned int flags)
{
    unsigned int room = 0;
    for (ZuPtr<BaseCert> const& certificate : certificates)
        room += certificate->sizeMax(flags);
    out.release();
    if (room == 0)
        return 0;
    out.allocate(room, true);
    unsigned int used = 0;
    for (ZuPtr<BaseCert> const& certificate : certificates)
        used += certificate->save(out.bytes() + used, room - used, flags);
    return used;
}

unsigned int CertStoreCollection::save(void* data, unsigned int size, unsigned int flags) const
{
    // sizeMax asks with null and 0 together; one without the other is refused.
    if ((data == nullptr) != (size == 0))
        throw ZuException(ZuStatus::invalidArgument);
    ExpectedErrors const errors;
    std::lock_guard const lock(mutex_);
    Pkcs7Ptr const message = makePkcs7Message();
    // Certificates of linked stores wouldn't get into the message, so a store that has any can't
    // be saved.
    requireSaved(linkedStores_.empty() && PKCS7_set_type(message.get(), NID_pkcs7_signed) &&
                 PKCS7_content_new(message.get(), NID_pkcs7_data));
    for (BaseCert* const certificate : certificates_) {
        if (auto* const x509 = interfaceOf<BaseCertOpenSSL>(certificate))
            requireSaved(PKCS7_add_certificate(message.get(), x509->getX509()));
    }
    // OpenPGP keys are no part of PKCS#7: they are its content.
    ZuBuffer payload;
    if (unsigned int const used = saveCertificates(keys_, payload, flags))
        requireSaved(ASN1_OCTET_STRING_set(message->d.sign->contents->d.data, payload.bytes(), used));

    int const length = i2d_PKCS7(message.get(), nullptr);
    requireSaved(length > 0);
    if (!data)
        return length;
    // i2d_PKCS7 isn't told how much room there is, so this has to be checked before it writes.
    if (static_cast<unsigned int>(length) > size)
        throw ZuException(ZuStatus::invalidArgument);
    // i2d_PKCS7 moves the pointer it gets behind what it wrote, hence the copy.
    auto* out = static_cast<unsigned char*>(data);
    return i2d_PKCS7(message.get(), &out);
}

unsigned int CertStoreCollection::load(void const* data, unsigned int size, unsigned int flags)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    // The store is emptied before the message is parsed, so an unreadable one leaves it empty.
    close();
    Pkcs7Ptr const message = readPkcs7Message({static_cast<unsigned char const*>(data), size});
    if (!message)
        throw ZuException(ZuStatus::unreadableStore);
    add(certificatesOf(message.get()));
    if (auto const keys = savedKeys(message.get()); !keys.empty())
        loadPayload(keys.data(), static_cast<unsigned int>(keys.size()), flags);
    return size;
}
