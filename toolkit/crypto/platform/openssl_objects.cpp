#include "crypto/platform/openssl_objects.h"

#include "crypto/provider/openssl_binding.h"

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
    ZuBuffer der;
    int const size = i2d_X509(certificate, nullptr);
    if (size <= 0)
        return der;
    auto* out = static_cast<unsigned char*>(der.allocate(size));
    i2d_X509(certificate, &out);
    return der;
}
