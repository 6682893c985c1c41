// What the ZIP format knows of an entry beyond all others.

#pragma once

#include <Brimcore/archive/options/signature_list.h>
#include <Brimcore/foundation/object_interfaces.h>

class BRIMCORE_API ZuZipArchiveItem : public ZuSignatureList {
public:
    // ZuAuthMethod::signItem when it is signed, and foreignSignature.
    virtual unsigned int getAuthMethod() = 0;
    virtual unsigned short getGeneralFlags() = 0;
    virtual unsigned short getInternalAttributes() = 0;
    virtual unsigned short getVersionCreatedBy() = 0;
    virtual unsigned short getVersionToExtract() = 0;
    // Those who signed the entry; empty when nobody did.
    virtual ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> certificateIterator() = 0;
    // The hashes of the recipients' public keys, one behind the other; answers their count.
    virtual unsigned int getRecipientHashData(unsigned short* hashAlgorithm, unsigned short* hashSize,
                                              ZuBuffer& list) = 0;

    // The extra fields, each with a size of 2 bytes. Adding replaces fields of the same id, appending doesn't; both
    // answer 1109 when the fields don't fit into a header any more.
    virtual unsigned char const* getExtraData() = 0;
    virtual unsigned int getExtraSize() = 0;
    virtual unsigned char const* parseExtraField(unsigned char const* block, unsigned short& id, unsigned short& size,
                                                 unsigned int& remaining) = 0;
    virtual void addExtraField(unsigned short id, unsigned char const* data, unsigned int size) = 0;
    virtual void appendExtraField(unsigned short id, unsigned char const* data, unsigned int size) = 0;
    virtual void delExtraField(unsigned short id) = 0;

protected:
    ~ZuZipArchiveItem() = default;
};

// The central records of an item and its alternate streams as one block, and an item made from such a block. Both
// answer a status.
BRIMCORE_FUNCTION unsigned int zuSaveZipArchiveItemCD(ZuArchiveItem* item, ZuBuffer* out);
BRIMCORE_API unsigned int zuCreateZipArchiveItem(ZuBuffer const* in, ZuPtr<ZipArchiveItem>& out);
