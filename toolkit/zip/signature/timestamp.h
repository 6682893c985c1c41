// A time-stamp token: requested from an authority over HTTP, or taken from an archive.

#pragma once

#include "crypto/certificates/x509_certificate.h"

#include <Brimcore/archive/session.h>
#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/zip/timestamp.h>

#include <openssl/x509v3.h>

#include <string>
#include <vector>

struct FetchLimit;

class ZipTimestamp : public ZuCounted<ZuZipTimestamp> {
public:
    // Asks the authority at url for a time-stamp over digest; a policy may be null. A token that doesn't verify is
    // answered all the same: its status tells.
    static ZuPtr<ZipTimestamp> create(ZuSession* session, unsigned int hashAlgorithm, ZuBuffer const& digest,
                                      wchar_t const* url, char const* policy, FetchLimit const& limit);
    // From a token that an archive holds. What is no token at all gives an empty time-stamp.
    static ZuPtr<ZipTimestamp> create(ZuSession* session, unsigned char const* der, unsigned int size);

    explicit ZipTimestamp(ZuSession* session) : session_(session) {}

    void* getInterface(unsigned int id) override;
    unsigned short getStatus() override { return status_; }
    unsigned int getVersion() override { return token_.version; }
    unsigned int getHashAlgID() override { return token_.hashAlgorithm; }
    unsigned int getTSANameCount() override { return static_cast<unsigned int>(token_.authorityNames.size()); }
    bool getTSAName(unsigned int index, ZuString& name) override;
    ZuBuffer const& getSerialNumber() override { return token_.serialNumber; }
    ZuBuffer const& getNonce() override { return token_.nonce; }
    ZuDate getTime() override { return token_.time; }
    ZuPtr<ZuCertificate> getSigner() override { return token_.signer; }
    char const* getPolicy() override { return token_.policy.c_str(); }

    // Whether the token is the authority's word on this digest, judged at date. Sets the status.
    bool verify(unsigned int hashAlgorithm, ZuBuffer const& digest, ZuDate date);
    // The token as it was received.
    ZuBuffer const& getEncoding() const { return token_.encoding; }

    // timestamp_request.cpp. The nonce, unless the caller has one of 8 bytes or more, is drawn here.
    static ZuBuffer createRequest(ZuCryptoProvider* provider, unsigned int hashAlgorithm, ZuBuffer const& digest,
                                  char const* policy, ZuBuffer& nonce);
    // Takes the token out of the authority's answer. A refusal, or one that doesn't fit the request, gives 1121; what
    // is no answer at all leaves the time-stamp empty.
    void takeResponse(ZuBuffer const& request, ZuBuffer const& response);

private:
    struct Token {
        unsigned int version = 0;
        unsigned int hashAlgorithm = 0;
        ZuDate time;
        ZuBuffer imprint;
        // Both begin with their lowest byte.
        ZuBuffer serialNumber;
        ZuBuffer nonce;
        std::vector<ZuString> authorityNames;
        std::string policy;
        ZuPtr<BaseCertOpenSSL> signer;
        // What the token brings along; the signer finds its issuers there.
        ZuPtr<ZuCertificateStore> certificates;
        ZuBuffer encoding;
    };

    void decode(std::span<unsigned char const> der);
    unsigned short judge(unsigned int hashAlgorithm, ZuBuffer const& digest, ZuDate date);

    ZuPtr<ZuSession> session_;
    Token token_;
    unsigned short status_ = ZuTimestampStatus::notVerified;
};

// 1 when the name is the certificate's, as subject or as alternative name.
int ZU_check_signer_name(GENERAL_NAME* name, X509* signer);
