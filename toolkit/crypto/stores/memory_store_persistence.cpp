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

} // namespace

unsigned int CertStoreCollection::save(void* data, unsigned int size, unsigned int flags) const
{
    if ((data == nullptr) != (size == 0))
        throw ZuException(ZuStatus::invalidArgument);
    ExpectedErrors const errors;
    std::lock_guard const lock(mutex_);
    Pkcs7Ptr const message = makePkcs7Message();
    requireSaved(linkedStores_.empty() && PKCS7_set_type(message.get(), NID_pkcs7_signed) &&
                 PKCS7_content_new(message.get(), NID_pkcs7_data));
    for (BaseCert* const certificate : certificates_) {
        if (auto* const x509 = interfaceOf<BaseCertOpenSSL>(certificate))
            requireSaved(PKCS7_add_certificate(message.get(), x509->getX509()));
    }
    if (ZuBuffer const payload = savePayload(flags); payload.size())
        requireSaved(ASN1_OCTET_STRING_set(message->d.sign->contents->d.data, payload.bytes(), payload.size()));

    int const length = i2d_PKCS7(message.get(), nullptr);
    requireSaved(length > 0);
    if (!data)
        return length;
    if (static_cast<unsigned int>(length) > size)
        throw ZuException(ZuStatus::invalidArgument);
    auto* out = static_cast<unsigned char*>(data);
    return i2d_PKCS7(message.get(), &out);
}

// OpenPGP keys are no part of PKCS#7: they are its content.
ZuBuffer CertStoreCollection::savePayload(unsigned int flags) const
{
    unsigned int room = 0;
    for (BaseCert* const key : keys_)
        room += key->sizeMax(flags);
    ZuBuffer payload;
    if (room == 0)
        return payload;
    payload.allocate(room, true);
    unsigned int used = 0;
    for (BaseCert* const key : keys_)
        used += key->save(payload.bytes() + used, room - used, flags);
    ZuBuffer saved;
    saved.assign(used ? payload.bytes() : nullptr, used);
    return saved;
}

unsigned int CertStoreCollection::load(void const* data, unsigned int size, unsigned int)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    close();
    Pkcs7Ptr const message = readPkcs7Message({static_cast<unsigned char const*>(data), size});
    if (!message)
        throw ZuException(ZuStatus::unreadableStore);
    add(certificatesOf(message.get()));
    return size;
}
