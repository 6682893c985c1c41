// Certificates made to measure.

#pragma once

#include "crypto/certificates/keychain_certificate.h"
#include "crypto/provider/openssl_binding.h"

#include "helpers/command.h"
#include "helpers/temporary_folder.h"

#include <openssl/pem.h>
#include <openssl/rsa.h>

#include <ctime>
#include <vector>

using namespace std::string_literals;

// The defaults give a certificate that is valid now, from ten days ago until ten days ahead. A
// negative until makes an expired one, a positive from one that isn't valid yet. Without
// extensions it becomes a version 1 certificate.
struct CertificatePlan {
    // Field and value, the most general one first.
    std::vector<std::pair<int, std::string>> subject;
    // As in OpenSSL's configuration files.
    std::vector<std::pair<int, char const*>> extensions = {};
    long serial = 1;
    // In days from now.
    int from = -10, until = 10;
};

struct TestCertificate {
    X509Ptr certificate;
    EvpKeyPtr key;

    // Without withKey the object has a null private key, like a certificate that came from
    // somebody else.
    ZuPtr<X509CertApple> object(bool withKey = false) const
    {
        return makeObject<X509CertApple>(shareCertificate(certificate.get()),
                                         withKey ? std::make_shared<PrivateKey>(shareKey(key.get())) : nullptr);
    }
};

// Without an issuer it signs itself.
inline TestCertificate makeCertificate(CertificatePlan const& plan, TestCertificate const* issuer = nullptr)
{
    // Making a key takes long, and who has it doesn't matter here.
    static EVP_PKEY* const keys[] = {EVP_RSA_gen(2048), EVP_RSA_gen(2048), EVP_RSA_gen(2048)};
    // The keys go round: the first and the fourth certificate share one, but up to three made in a
    // row have different keys, so an issuer and the certificate made right after it do too.
    static unsigned int made = 0;
    TestCertificate result{X509Ptr(X509_new()), shareKey(keys[made++ % 3])};
    X509* const certificate = result.certificate.get();
    // A self-signed certificate is its own signer. The subject therefore has to be complete before
    // it is copied as the issuer's name below.
    TestCertificate const& signer = issuer ? *issuer : result;
    X509_set_version(certificate, plan.extensions.empty() ? X509_VERSION_1 : X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate), plan.serial);
    X509_gmtime_adj(X509_getm_notBefore(certificate), plan.from * 86400L);
    X509_gmtime_adj(X509_getm_notAfter(certificate), plan.until * 86400L);
    for (auto const& [nid, value] : plan.subject)
        X509_NAME_add_entry_by_NID(X509_get_subject_name(certificate), nid, V_ASN1_UTF8STRING,
                                   reinterpret_cast<unsigned char const*>(value.data()), value.size(), -1, 0);
    X509_set_issuer_name(certificate, X509_get_subject_name(signer.certificate.get()));
    X509_set_pubkey(certificate, result.key.get());
    for (auto const& [nid, value] : plan.extensions) {
        OpenSslPtr<X509_EXTENSION, X509_EXTENSION_free> const extension(
            X509V3_EXT_conf_nid(nullptr, nullptr, nid, value));
        // OpenSSL adds a copy, so the extension made here is still freed by its own pointer.
        X509_add_ext(certificate, extension.get(), -1);
    }
    // The signature covers all fields set above, so nothing may change after it.
    X509_sign(certificate, signer.key.get(), EVP_sha256());
    // As it is read from a file.
    result.certificate = decodeCertificate(encodeCertificate(certificate).span());
    return result;
}

// These answer the file's path, as commands take it.
inline std::string writePem(std::filesystem::path const& file, std::vector<X509*> const& certificates)
{
    // The file is closed when this pointer goes at the end of the function, so a command that gets
    // the returned path finds it complete.
    OpenSslPtr<BIO, BIO_free_all> const out(BIO_new_file(file.c_str(), "w"));
    for (X509* const certificate : certificates)
        PEM_write_bio_X509(out.get(), certificate);
    return file;
}

inline std::string writePem(std::filesystem::path const& file, EVP_PKEY* key)
{
    OpenSslPtr<BIO, BIO_free_all> const out(BIO_new_file(file.c_str(), "w"));
    // No cipher and no passphrase are given, so the key is written unencrypted and commands can
    // read it without asking.
    PEM_write_bio_PrivateKey(out.get(), key, nullptr, nullptr, 0, nullptr, nullptr);
    return file;
}

inline std::string writeBytes(std::filesystem::path const& file, std::span<unsigned char const> content)
{
    writeFile(file, {reinterpret_cast<char const*>(content.data()), content.size()});
    return file;
}

inline bool succeeds(std::string const& command)
{
    return runCommand(command).status == 0;
}
