// Certificates made to measure.

#pragma once

#include "crypto/certificates/keychain_certificate.h"
#include "crypto/provider/openssl_binding.h"

#include <openssl/pem.h>
#include <openssl/rsa.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

using namespace std::string_literals;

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
    static unsigned int made = 0;
    TestCertificate result{X509Ptr(X509_new()), shareKey(keys[made++ % 3])};
    X509* const certificate = result.certificate.get();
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
        X509_add_ext(certificate, extension.get(), -1);
    }
    X509_sign(certificate, signer.key.get(), EVP_sha256());
    // As it is read from a file.
    result.certificate = decodeCertificate(encodeCertificate(certificate).span());
    return result;
}

class FolderForTest {
public:
    FolderForTest()
    {
        std::string name = std::filesystem::temp_directory_path() / "certificates.XXXXXX";
        path_ = mkdtemp(name.data());
    }
    ~FolderForTest() { std::filesystem::remove_all(path_); }

    std::string operator/(char const* name) const { return path_ / name; }

    std::string write(char const* name, std::span<unsigned char const> content) const
    {
        std::ofstream(path_ / name, std::ios::binary)
            .write(reinterpret_cast<char const*>(content.data()), content.size());
        return path_ / name;
    }
    std::string write(char const* name, std::vector<X509*> const& certificates) const
    {
        FILE* const file = fopen((path_ / name).c_str(), "w");
        for (X509* const certificate : certificates)
            PEM_write_X509(file, certificate);
        fclose(file);
        return path_ / name;
    }
    std::string write(char const* name, EVP_PKEY* key) const
    {
        FILE* const file = fopen((path_ / name).c_str(), "w");
        PEM_write_PrivateKey(file, key, nullptr, nullptr, 0, nullptr, nullptr);
        fclose(file);
        return path_ / name;
    }
    std::string read(char const* name) const
    {
        std::ifstream file(path_ / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

private:
    std::filesystem::path path_;
};

inline bool succeeds(std::string const& command)
{
    return std::system((command + " >/dev/null 2>&1").c_str()) == 0;
}
