// The certificates with which items or archives are signed, each with the digest of its signature.

#pragma once

#include <Brimcore/foundation/object.h>

class BRIMCORE_API ZuSignatureList {
public:
    // Answers the number of entries. A certificate stands once for each digest.
    virtual unsigned int addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm,
                                      unsigned char const* data, unsigned int size) = 0;
    virtual unsigned int getSignatureCount() = 0;
    virtual ZuPtr<ZuCertificate> getSignature(unsigned int index, unsigned short* hashAlgorithm,
                                              unsigned short* kind) = 0;
    virtual void removeSignature(unsigned int index) = 0;
    virtual void clearSignatureList() = 0;

protected:
    ~ZuSignatureList() = default;
};
