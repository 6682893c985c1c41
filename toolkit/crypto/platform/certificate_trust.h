// Whether a certificate leads to an authority that this system trusts.

#pragma once

#include "crypto/platform/openssl_objects.h"

#include <ctime>
#include <vector>

struct CertificateTrust {
    bool trusted = false;
    // The certificate, its issuer and so on, as far as they are known; also when the chain isn't trusted.
    std::vector<X509Ptr> chain;
};

// The further certificates only help to find the way: none of them is trusted by itself.
CertificateTrust evaluateTrust(X509* certificate, std::vector<X509Ptr> const& further, std::time_t time);
