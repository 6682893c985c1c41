// One signature of a ZIP entry, as its extra field stores it.

#pragma once

#include "crypto/certificates/certificate_id.h"

#include <Brimcore/crypto/algorithm_ids.h>

class CAVMethod : public ZuPersistMemory {
public:
    unsigned int sizeMax(unsigned int) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int) override;
    unsigned int save(void* data, unsigned int size, unsigned int) const override;

    // 1, or 2 with a shorter form of the signer.
    unsigned char version = 1;
    // How far the signature was checked. This is never saved.
    unsigned char flags = 0;
    unsigned short hashAlgorithm = ZU_HASH_SHA1;
    CertificateID signer;
    ZuBuffer data;

private:
    unsigned int signerForm() const { return version == 1 ? 0 : 1; }
};
