// Encrypted keys say how much work it takes to derive their cipher's key. A hostile file could ask for years of it.

#pragma once

#include <openssl/x509.h>

class DerivationBudget {
public:
    // False when the work goes beyond what all keys of a file together may cost, or can't be told.
    bool allows(X509_ALGOR const* encryption);
    bool allows(ASN1_INTEGER const* iterations);

private:
    // A few seconds.
    long left_ = 10'000'000;
};
