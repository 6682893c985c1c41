#include "crypto/platform/certificate_import.h"

#include "crypto/platform/pkcs7_message.h"
#include "crypto/provider/openssl_binding.h"

#include <openssl/pem.h>
#include <openssl/pkcs12.h>

#include <algorithm>
#include <cstring>

namespace {

// Certificates of the toolkit's own context, wherever OpenSSL made them.
void append(std::vector<Identity>& found, X509* certificate, EvpKeyPtr key = {})
{
    X509Ptr own = decodeCertificate(encodeCertificate(certificate).span());
    if (own)
        found.push_back({std::move(own), key ? std::make_shared<PrivateKey>(std::move(key)) : nullptr});
}

void appendAll(std::vector<Identity>& found, STACK_OF(X509) const* certificates)
{
    for (int i = 0; certificates && i < sk_X509_num(certificates); ++i)
        append(found, sk_X509_value(certificates, i));
}

void freeCertificates(STACK_OF(X509) * certificates)
{
    sk_X509_pop_free(certificates, X509_free);
}

std::vector<Identity> readPkcs12(std::span<unsigned char const> data, wchar_t const* name, ZuSession* session)
{
    // In the default context, old files with RC2 wouldn't open.
    PKCS12* box = PKCS12_init_ex(NID_pkcs7_data, _zuGetInitOpenSSL().context(), nullptr);
    unsigned char const* der = data.data();
    // A failure frees the box.
    if (!box || !d2i_PKCS12(&box, &der, data.size()))
        return {};
    OpenSslPtr<PKCS12, PKCS12_free> const owner(box);
    std::vector<Identity> found;
    openWithPassphrase(session, name, [&](std::string_view passphrase) {
        SimpleSecureBuffer text;
        text.allocate(passphrase.size() + 1, true);
        std::ranges::copy(passphrase, text.bytes());
        EVP_PKEY* key = nullptr;
        X509* certificate = nullptr;
        STACK_OF(X509)* others = nullptr;
        if (!PKCS12_parse(box, reinterpret_cast<char const*>(text.bytes()), &key, &certificate, &others))
            return false;
        EvpKeyPtr keyOwner(key);
        X509Ptr const certificateOwner(certificate);
        OpenSslPtr<STACK_OF(X509), freeCertificates> const othersOwner(others);
        if (certificate)
            append(found, certificate, std::move(keyOwner));
        appendAll(found, others);
        return true;
    });
    return found;
}

// One block of a PEM file, between its BEGIN and END.
struct PemBlock {
    char* name = nullptr;
    char* header = nullptr;
    unsigned char* data = nullptr;
    long size = 0;

    PemBlock() = default;
    PemBlock(PemBlock const&) = delete;
    PemBlock& operator=(PemBlock const&) = delete;
    ~PemBlock()
    {
        OPENSSL_free(name);
        OPENSSL_free(header);
        OPENSSL_clear_free(data, size);
    }
};

int givePassphrase(char* buffer, int size, int, void* given)
{
    auto const& passphrase = *static_cast<std::string_view const*>(given);
    if (passphrase.empty() || passphrase.size() > static_cast<std::size_t>(size))
        return -1;
    std::ranges::copy(passphrase, buffer);
    return passphrase.size();
}

EvpKeyPtr readPemKey(PemBlock const& block, wchar_t const* name, ZuSession* session)
{
    EvpKeyPtr key;
    openWithPassphrase(session, name, [&](std::string_view passphrase) {
        BioPtr const text(BIO_new(BIO_s_secmem()));
        if (text && PEM_write_bio(text.get(), block.name, block.header, block.data, block.size))
            key.reset(PEM_read_bio_PrivateKey_ex(text.get(), nullptr, givePassphrase, &passphrase,
                                                 _zuGetInitOpenSSL().context(), nullptr));
        return key != nullptr;
    });
    return key;
}

std::vector<Identity> readPem(std::span<unsigned char const> data, wchar_t const* name, ZuSession* session)
{
    std::vector<Identity> found;
    std::vector<EvpKeyPtr> keys;
    BioPtr const text(BIO_new_mem_buf(data.data(), data.size()));
    for (;;) {
        PemBlock block;
        if (!text || !PEM_read_bio(text.get(), &block.name, &block.header, &block.data, &block.size))
            break;
        std::string_view const kind = block.name;
        if (kind.ends_with("PRIVATE KEY")) {
            if (EvpKeyPtr key = readPemKey(block, name, session))
                keys.push_back(std::move(key));
        } else if (kind.ends_with("CERTIFICATE")) {
            if (X509Ptr certificate = decodeCertificate({block.data, static_cast<std::size_t>(block.size)}))
                found.push_back({std::move(certificate), nullptr});
        }
    }
    for (Identity& identity : found) {
        auto const key = std::ranges::find_if(keys, [&](EvpKeyPtr const& candidate) {
            return X509_check_private_key(identity.certificate.get(), candidate.get()) == 1;
        });
        if (key != keys.end())
            identity.key = std::make_shared<PrivateKey>(shareKey(key->get()));
    }
    return found;
}

} // namespace

std::vector<Identity> importCertificates(std::span<unsigned char const> data, wchar_t const* name, ZuSession* session)
{
    ExpectedErrors const errors;
    std::vector<Identity> found = readPkcs12(data, name, session);
    if (found.empty()) {
        if (Pkcs7Ptr const message = readPkcs7Message(data))
            appendAll(found, certificatesOf(message.get()));
    }
    if (found.empty())
        found = readPem(data, name, session);
    if (found.empty()) {
        if (X509Ptr certificate = decodeCertificate(data))
            found.push_back({std::move(certificate), nullptr});
    }
    return found;
}
