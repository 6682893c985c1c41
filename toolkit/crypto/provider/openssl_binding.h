// The toolkit's own OpenSSL context. The host's stays as it is: the old ciphers that archives hold are loaded here
// only.

#pragma once

#include <openssl/err.h>
#include <openssl/types.h>

struct ZuAlg;

class InitOpenSSL {
public:
    InitOpenSSL();

    void Init() {}
    OSSL_LIB_CTX* context() const { return context_; }

private:
    OSSL_LIB_CTX* context_;
};

// Made on the first call and never destroyed: streams may still be closed when the process ends.
InitOpenSSL& _zuGetInitOpenSSL();

// OpenSSL's objects for a row of the algorithm table, null where it has none.
struct BoundAlgorithm {
    // The digest, or the cipher in CBC mode.
    void const* object;
    EVP_CIPHER const* cfb;
};

// All rows are bound at the first call: fetching takes longer than encrypting a small file.
BoundAlgorithm const& boundAlgorithm(ZuAlg const& row);

// Takes the errors of expected failures, such as a wrong password, off OpenSSL's queue, where the host looks for its
// own.
class ExpectedErrors {
public:
    ExpectedErrors() { ERR_set_mark(); }
    ~ExpectedErrors() { ERR_pop_to_mark(); }
    ExpectedErrors(ExpectedErrors const&) = delete;
    ExpectedErrors& operator=(ExpectedErrors const&) = delete;
};
