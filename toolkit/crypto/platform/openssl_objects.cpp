/*
 * Converts between bytes and OpenSSL's objects. Certificates are decoded into an object made
 * beforehand, since that is how they come to belong to the toolkit's own context rather than
 * OpenSSL's default one.
 */
#include "crypto/platform/openssl_objects.h"

#include "crypto/provider/openssl_binding.h"

#include <algorithm>
#include <climits>

BioPtr readerOf(std::span<unsigned char const> data)
{
    return BioPtr(data.size() <= INT_MAX ? BIO_new_mem_buf(data.data(), data.size()) : nullptr);
}

X509Ptr decodeCertificate(std::span<unsigned char const> der)
{
    ExpectedErrors const errors;
    X509* certificate = X509_new_ex(_zuGetInitOpenSSL().context(), nullptr);
    unsigned char const* data = der.data();
    // A failure frees the object.
    if (!certificate || !d2i_X509(&certificate, &data, der.size()))
        return {};
    // Makes OpenSSL examine the extensions now: later readers may be several threads.
    X509_check_purpose(certificate, -1, 0);
    return X509Ptr(certificate);
}

ZuBuffer encodeCertificate(X509* certificate)
{
    return encodeDer(certificate, i2d_X509);
}

ZuBuffer positiveNumber(ASN1_INTEGER const* number)
{
    std::span<unsigned char const> const digits(ASN1_STRING_get0_data(number), ASN1_STRING_length(number));
    // OpenSSL keeps the sign apart from the digits, so a set top bit is part of the value. The
    // digits 9C 01 become 00 9C 01, while 7F 01 stays as it is.
    bool const needsZero = !digits.empty() && digits[0] & 0x80;
    ZuBuffer bytes;
    bytes.allocate(digits.size() + needsZero, true);
    std::ranges::copy(digits, bytes.bytes() + needsZero);
    return bytes;
}
