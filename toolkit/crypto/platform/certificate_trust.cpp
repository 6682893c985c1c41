/*
 * Checks a certificate against the authorities of the system and returns the chain that was found.
 * SystemAuthorities keeps one X509_STORE for the process and hands out references to it;
 * evaluateTrust combines that store with the caller's helper certificates for a single
 * verification.
 */
#include "crypto/platform/certificate_trust.h"

#include "crypto/provider/openssl_binding.h"

#include <Brimcore/foundation/exception.h>

#include <cstdlib>
#include <filesystem>
#include <mutex>

namespace {

using AuthoritiesPtr = OpenSslPtr<X509_STORE, X509_STORE_free>;

// A file or folder of authorities, as it was when they were read.
struct AuthoritySource {
    AuthoritySource(char const* variable, char const* usualPath)
    {
        char const* const chosen = std::getenv(variable);
        path = chosen ? chosen : usualPath;
        std::error_code missing;
        // A missing path gives an error code instead of an exception, and a fixed earliest time,
        // so it compares equal until the file appears.
        changed = std::filesystem::last_write_time(path, missing);
    }
    bool operator==(AuthoritySource const&) const = default;

    std::filesystem::path path;
    std::filesystem::file_time_type changed;
};

// The authorities that the system trusts. To read them takes a hundred times as long as to check a certificate, so that
// is only done again when they have changed.
class SystemAuthorities {
public:
    AuthoritiesPtr get()
    {
        // Taken before the files are read: a change during the reading then shows as a difference
        // on the next call.
        std::vector<AuthoritySource> now = {{X509_get_default_cert_file_env(), X509_get_default_cert_file()},
                                            {X509_get_default_cert_dir_env(), X509_get_default_cert_dir()}};
        std::lock_guard const lock(mutex_);
        if (!authorities_ || sources_ != now) {
            authorities_.reset(X509_STORE_new());
            if (!authorities_)
                throw ZuException(ZuStatus::outOfMemory);
            X509_STORE_set_default_paths_ex(authorities_.get(), _zuGetInitOpenSSL().context(), nullptr);
            // Where nothing was read, there may only have been too many open files.
            bool const isRead = sk_X509_OBJECT_num(X509_STORE_get0_objects(authorities_.get())) > 0;
            // An empty list never equals the two entries of now, so the next call reads again.
            sources_ = isRead ? std::move(now) : std::vector<AuthoritySource>();
        }
        // The caller gets a reference of its own, so a later reload can't free the store under a
        // verification that is still running.
        X509_STORE_up_ref(authorities_.get());
        return AuthoritiesPtr(authorities_.get());
    }

private:
    std::mutex mutex_;
    AuthoritiesPtr authorities_;
    std::vector<AuthoritySource> sources_;
};

// The certificates belong to others.
void freeStack(STACK_OF(X509) * stack)
{
    sk_X509_free(stack);
}

void freeChain(STACK_OF(X509) * chain)
{
    sk_X509_pop_free(chain, X509_free);
}

} // namespace

CertificateTrust evaluateTrust(X509* certificate, std::vector<X509Ptr> const& further, std::time_t time)
{
    OSSL_LIB_CTX* const library = _zuGetInitOpenSSL().context();
    ExpectedErrors const errors;
    // Never destroyed, so that threads still running at exit can use it.
    static SystemAuthorities& system = *new SystemAuthorities;
    AuthoritiesPtr const authorities = system.get();
    OpenSslPtr<STACK_OF(X509), freeStack> const helpers(sk_X509_new_null());
    // Declared after the store and the helpers, and so destroyed before them, since it refers to
    // both.
    OpenSslPtr<X509_STORE_CTX, X509_STORE_CTX_free> const context(X509_STORE_CTX_new_ex(library, nullptr));
    if (!helpers || !context)
        throw ZuException(ZuStatus::outOfMemory);
    for (X509Ptr const& helper : further) {
        if (!sk_X509_push(helpers.get(), helper.get()))
            throw ZuException(ZuStatus::outOfMemory);
    }
    if (!X509_STORE_CTX_init(context.get(), authorities.get(), certificate, helpers.get()))
        throw ZuException(ZuStatus::outOfMemory);
    X509_STORE_CTX_set_time(context.get(), 0, time);

    CertificateTrust result;
    // Both 0 for a failed check and a negative error count as untrusted.
    result.trusted = X509_verify_cert(context.get()) == 1;
    OpenSslPtr<STACK_OF(X509), freeChain> const chain(X509_STORE_CTX_get1_chain(context.get()));
    for (int i = 0; chain && i < sk_X509_num(chain.get()); ++i)
        result.chain.push_back(shareCertificate(sk_X509_value(chain.get(), i)));
    return result;
}
