// OpenSSL's objects, freed with their owner.

#pragma once

#include <Brimcore/foundation/buffer.h>

#include <openssl/bio.h>
#include <openssl/evp.h>
#include <openssl/x509v3.h>

#include <memory>

template <auto Free>
struct OpenSslDeleter {
    template <class T>
    void operator()(T* object) const
    {
        Free(object);
    }
};

template <class T, auto Free>
using OpenSslPtr = std::unique_ptr<T, OpenSslDeleter<Free>>;

using BioPtr = OpenSslPtr<BIO, BIO_free_all>;
using X509Ptr = OpenSslPtr<X509, X509_free>;
using EvpKeyPtr = OpenSslPtr<EVP_PKEY, EVP_PKEY_free>;

inline X509Ptr shareCertificate(X509* certificate)
{
    if (certificate)
        X509_up_ref(certificate);
    return X509Ptr(certificate);
}

inline EvpKeyPtr shareKey(EVP_PKEY* key)
{
    if (key)
        EVP_PKEY_up_ref(key);
    return EvpKeyPtr(key);
}

// Reads the data, which must outlive it. Empty for more than OpenSSL can count: it would go on until it meets a zero.
BioPtr readerOf(std::span<unsigned char const> data);

// With the object's own encoder, i2d_X509 or the like; empty for what has no encoding.
template <class T>
ZuBuffer encodeDer(T const* object, int (*encoder)(T const*, unsigned char**))
{
    ZuBuffer der;
    int const size = encoder(object, nullptr);
    if (size <= 0)
        return der;
    auto* out = static_cast<unsigned char*>(der.allocate(size));
    encoder(object, &out);
    return der;
}

// Big-endian as a positive number, so that no value looks negative.
ZuBuffer positiveNumber(ASN1_INTEGER const* number);

// A certificate of the toolkit's own OpenSSL context; empty when the bytes are none.
X509Ptr decodeCertificate(std::span<unsigned char const> der);
ZuBuffer encodeCertificate(X509* certificate);
