/*
 * Makes and decodes PKCS #7 messages in the toolkit's own OpenSSL context. Bad data give an empty
 * pointer, whereas a message that can't even be allocated throws. Reading tries DER first and PEM
 * after that.
 */
#include "crypto/platform/pkcs7_message.h"

#include "crypto/provider/openssl_binding.h"

#include <Brimcore/foundation/exception.h>

#include <openssl/pem.h>

Pkcs7Ptr makePkcs7Message()
{
    Pkcs7Ptr message(PKCS7_new_ex(_zuGetInitOpenSSL().context(), nullptr));
    if (!message)
        throw ZuException(ZuStatus::outOfMemory);
    return message;
}

Pkcs7Ptr decodePkcs7Message(std::span<unsigned char const> der)
{
    ExpectedErrors const errors;
    // A failure frees the message.
    PKCS7* message = makePkcs7Message().release();
    unsigned char const* data = der.data();
    return Pkcs7Ptr(d2i_PKCS7(&message, &data, der.size()));
}

Pkcs7Ptr readPkcs7Message(std::span<unsigned char const> data)
{
    if (Pkcs7Ptr message = decodePkcs7Message(data))
        return message;
    ExpectedErrors const errors;
    BioPtr const text = readerOf(data);
    // Without a callback OpenSSL would ask for a passphrase on the terminal.
    auto const noPassphrase = [](char*, int, int, void*) { return -1; };
    PKCS7* message = makePkcs7Message().release();
    if (text && PEM_read_bio_PKCS7(text.get(), &message, noPassphrase, nullptr))
        return Pkcs7Ptr(message);
    // The message is still whole if no PEM block was found or the data were too large for a
    // reader. If decoding failed, it has been freed and the pointer is null, which does no harm
    // here.
    PKCS7_free(message);
    return {};
}

STACK_OF(X509) * certificatesOf(PKCS7* message)
{
    // The type may come without what belongs to it.
    if (!message->d.ptr)
        return nullptr;
    // The list belongs to the message and must not be used after it. It may be null if the message
    // carries no certificates.
    if (PKCS7_type_is_signed(message))
        return message->d.sign->cert;
    return PKCS7_type_is_signedAndEnveloped(message) ? message->d.signed_and_enveloped->cert : nullptr;
}
