// The list itself, as item and archive options hold it.

#pragma once

#include <Brimcore/archive/options/signature_list.h>
#include <Brimcore/crypto/certificate.h>
#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/foundation/object_interfaces.h>

#include <vector>

struct CAVData {
    unsigned short hashAlgorithm;
    ZuPtr<ZuCertificate> certificate;
    // Keeps the certificate's store open; may be empty.
    ZuPtr<ZuCertificateStore> store;
};

// Saved, a certificate is only named by its issuer and serial number: load looks it up in the stores of the session.
class SignatureList : public ZuSignatureList, public ZuPersistMemory {
public:
    void setSession(ZuSession* session) { session_ = session; }

    unsigned int addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm, unsigned char const* data,
                              unsigned int size) override;
    unsigned int getSignatureCount() override { return entries_.size(); }
    ZuPtr<ZuCertificate> getSignature(unsigned int index, unsigned short* hashAlgorithm, unsigned short* kind) override;
    void removeSignature(unsigned int index) override;
    void clearSignatureList() override { entries_.clear(); }

    // Takes over what another list holds.
    void copy(ZuSignatureList& other);

    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

private:
    std::vector<CAVData> entries_;
    ZuSession* session_ = nullptr;
};
