// What a ZIP reader tells beyond all others: who signed the archive, and where its records stand.

#pragma once

#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/foundation/stream.h>

class BRIMCORE_API ZuZipExtractArchive : public ZuObject {
public:
    // ZuAuthMethod::signDirectory when the directory is signed.
    virtual unsigned short getAuthMethod() = 0;
    // 1 when the holder of the signer's certificate has signed this directory. Anybody can make a certificate of any
    // name: the signer's check tells whether somebody vouches for it. The signer is borrowed.
    virtual unsigned char getZuDSInfo(ZuCertificate** signer) = 0;
    virtual void reportZuDSStatus(ZuArchiveContext* context) = 0;
    virtual ZuPtr<ZuCertificateStore> getCertificateStore() = 0;
    virtual void addCertificate(ZuCertificate* certificate) = 0;
    // The archive's stream, at the record that which names: 0 the item's local header, 0x1000 its central one, 0x2000
    // the end records, 0x3000 the directory's signature.
    virtual ZuPtr<ZuStream> getArchiveStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int which) = 0;
    virtual ZuPtr<ZuCertificateStore> getRecipientList() = 0;

protected:
    ~ZuZipExtractArchive() = default;
};
