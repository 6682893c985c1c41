// PKCS#7, which also serves as a plain bag of certificates.

#pragma once

#include "crypto/platform/openssl_objects.h"

#include <openssl/pkcs7.h>

using Pkcs7Ptr = OpenSslPtr<PKCS7, PKCS7_free>;

Pkcs7Ptr makePkcs7Message();
// Both are empty when the data are no such message; the second also takes PEM.
Pkcs7Ptr decodePkcs7Message(std::span<unsigned char const> der);
Pkcs7Ptr readPkcs7Message(std::span<unsigned char const> data);
// Borrowed, and null for a message that can't hold any.
STACK_OF(X509) * certificatesOf(PKCS7* message);
