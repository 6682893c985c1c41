// Names a certificate by its issuer and serial number, as signatures do.

#pragma once

#include <Brimcore/foundation/object_interfaces.h>

class CertificateID : public ZuPersistMemory {
public:
    // Form 0 is the long one, of old signatures; 1 the short one.
    unsigned int sizeMax(unsigned int form) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int form) override;
    unsigned int save(void* data, unsigned int size, unsigned int form) const override;

    // Also true when only the stored serial number has the zero byte that marks a number as positive.
    bool isEqual(unsigned char const* issuer, unsigned int issuerSize, unsigned char const* serial,
                 unsigned int serialSize) const;

    unsigned char const* getIssuer() const { return issuer_.bytes(); }
    unsigned int getIssuerSize() const { return issuer_.size(); }
    unsigned char const* getSerial() const { return serial_.bytes(); }
    unsigned int getSerialSize() const { return serial_.size(); }

    void setIssuer(unsigned char const* data, unsigned int size);
    void setSerial(unsigned char const* data, unsigned int size);

private:
    // The name in DER.
    ZuBuffer issuer_;
    // The least significant byte first.
    ZuBuffer serial_;
};
