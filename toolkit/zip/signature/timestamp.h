// A time-stamp token: requested from an authority over HTTP, or taken from an archive.

#pragma once

#include <Brimcore/archive/session.h>
#include <Brimcore/zip/timestamp.h>

#include <openssl/x509v3.h>

#include <string>
#include <vector>

class ZipTimestamp : public ZuCounted<ZuZipTimestamp> {
public:
    // Asks the authority at url for a time-stamp over digest; a policy may be null. Seconds limit the exchange. A token
    // that doesn't verify is answered all the same: its status tells.
    static ZuPtr<ZipTimestamp> create(ZuSession* session, unsigned int hashAlgorithm, ZuBuffer const& digest,
                                      wchar_t const* url, char const* policy, unsigned int, unsigned int seconds);
    // From a token that an archive holds.
    static ZuPtr<ZipTimestamp> create(ZuSession* session, unsigned char const* der, unsigned int size);

    explicit ZipTimestamp(ZuSession* session) : session_(session) {}

    void* getInterface(unsigned int id) override;
    unsigned short getStatus() override { return status_; }
    unsigned int getVersion() override { return version_; }
    unsigned int getHashAlgID() override { return hashAlgorithm_; }
    unsigned int getTSANameCount() override { return static_cast<unsigned int>(authorityNames_.size()); }
    bool getTSAName(unsigned int index, ZuString& name) override;
    ZuBuffer const& getSerialNumber() override { return serialNumber_; }
    ZuBuffer const& getNonce() override { return nonce_; }
    ZuDate getTime() override { return time_; }
    ZuPtr<ZuCertificate> getSigner() override { return signer_; }
    char const* getPolicy() override { return policy_.c_str(); }

    // Whether the token is the authority's word on this digest, judged at date. Sets the status.
    bool verify(unsigned int hashAlgorithm, ZuBuffer const& digest, ZuDate date);
    // The token as it was received.
    ZuBuffer const& getEncoding() const { return encoding_; }

private:
    void init();
    void init(ZuCryptoProvider* provider, unsigned int hashAlgorithm, ZuBuffer const& digest, wchar_t const* url,
              char const* policy, unsigned int, unsigned int seconds);
    void decode(unsigned char const* der, unsigned int size);

    // timestamp_request.cpp
    static void createRequest(ZuCryptoProvider* provider, unsigned int hashAlgorithm, ZuBuffer const& digest,
                              char const* policy, ZuBuffer& request, ZuBuffer& nonce);
    void submitRequest(wchar_t const* url, unsigned int, unsigned int seconds, ZuBuffer const& request);
    static void getResponse(wchar_t const* url, unsigned int, unsigned int seconds, ZuBuffer const& request,
                            ZuBuffer& response);

    ZuPtr<ZuSession> session_;
    unsigned int version_ = 0;
    unsigned int hashAlgorithm_ = 0;
    ZuDate time_;
    ZuBuffer imprint_;
    ZuBuffer serialNumber_;
    ZuBuffer nonce_;
    ZuBuffer encoding_;
    std::vector<ZuString> authorityNames_;
    ZuPtr<ZuCertificate> signer_;
    std::string policy_;
    unsigned short status_ = ZuTimestampStatus::notVerified;
};

// 1 when the name is the certificate's, as subject or as alternative name.
int ZU_check_signer_name(GENERAL_NAME* name, X509* signer);
