// The digests under time-stamps and evidence records, as ASN.1 names them.

#pragma once

#include "crypto/platform/openssl_objects.h"

#include <Brimcore/crypto/hash.h>

using DigestIdentifier = OpenSslPtr<X509_ALGOR, X509_ALGOR_free>;

// 104 for what is no such digest.
DigestIdentifier makeDigestIdentifier(unsigned int hashAlgorithm);
// A ZU_HASH_ALG, or 0.
unsigned int digestNamedBy(X509_ALGOR const* identifier);

ZuBuffer digestOf(ZuSession* session, unsigned int hashAlgorithm, ZuBuffer const& data);
