// A DSA signature is two numbers. Archives hold them side by side, the least significant byte first, OpenSSL as DER.

#pragma once

#include <Brimcore/crypto/certificate.h>

// The way back from zuOpenSSL2CAPI_DSA.
ZuBuffer derFromDsaSignature(std::span<unsigned char const> signature);
