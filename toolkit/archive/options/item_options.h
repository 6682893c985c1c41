#pragma once

#include "archive/options/encryption_setting.h"
#include "archive/options/signature_list.h"

#include <Brimcore/archive/options/item_options.h>

class ItemOptions : public ZuCounted<ZuItemOptions> {
public:
    static ZuPtr<ItemOptions> create(ZU_ARCHIVE_TYPE type);
    static ZuPtr<ItemOptions> create(ZuItemOptions* other);

    void* getInterface(unsigned int id) override;

    unsigned short getAuthMethod() override { return authMethod_; }
    void setAuthMethod(unsigned short method) override { authMethod_ = method; }
    unsigned int getAttributeMask() override { return attributeMask_; }
    void setAttributeMask(unsigned int mask) override { attributeMask_ = mask; }
    ZuCompressMethod const& getCompressMethod() override { return compressMethod_; }
    ZU_COMPRESS_METHOD getCompressMethodID(unsigned short* level, unsigned short* options) override;
    void setCompressMethod(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options) override;
    void setCompressMethod(ZuCompressMethod const& method) override;
    ZuPtr<ZuCompressProfile> getCompressProfile() override { return profile_; }
    void setCompressProfile(ZuCompressProfile* profile) override { profile_ = profile; }
    ZU_CONTENT_TYPE getContentType() override { return contentType_; }
    void setContentType(ZU_CONTENT_TYPE type) override;
    ZU_ENCRYPT_METHOD getEncryptMethod(unsigned int* keyBits, unsigned int* flags) override;
    void setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags) override;
    ZU_EOL getEOLMode() override { return eolMode_; }
    void setEOLMode(ZU_EOL mode) override;
    ZU_NAME_CONVERT getNameConvert() override { return nameConvert_; }
    void setNameConvert(ZU_NAME_CONVERT mode) override;
    unsigned short getOptionFlags() override { return optionFlags_; }
    void setOptionFlags(unsigned short flags) override { optionFlags_ = flags; }
    ZU_OVERWRITE getOverwrite() override { return overwrite_; }
    void setOverwrite(ZU_OVERWRITE rule) override;
    ZU_PROCESS_MODE getProcessMode() override { return processMode_; }
    void setProcessMode(ZU_PROCESS_MODE mode) override;
    unsigned short getSaveActions() override { return saveActions_; }
    void setSaveActions(unsigned short actions) override { saveActions_ = actions; }
    unsigned short getTimeMask() override { return timeMask_; }
    void setTimeMask(unsigned short mask) override { timeMask_ = mask; }
    ZU_PATH_STORE getPathStorage() override { return pathStorage_; }
    void setPathStorage(ZU_PATH_STORE storage) override;
    wchar_t const* getRelativePath() override { return relativePath_; }
    void setRelativePath(wchar_t const* path) override;
    ZuPtr<ZuCertificateStore> getRecipientList() override { return recipients_; }
    void setRecipientList(ZuCertificateStore* store) override { recipients_ = store; }
    void addRecipient(ZuCertificate* certificate, unsigned int flags) override;
    void reset(ZU_ARCHIVE_TYPE type) override;
    unsigned int getAttributeAdd() override { return attributeAdd_; }
    void setAttributeAdd(unsigned int attributes) override { attributeAdd_ = attributes; }

    unsigned int addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm, unsigned char const* data,
                              unsigned int size) override
    {
        return signatures_.addSignature(certificate, hashAlgorithm, data, size);
    }
    unsigned int getSignatureCount() override { return signatures_.getSignatureCount(); }
    ZuPtr<ZuCertificate> getSignature(unsigned int index, unsigned short* hashAlgorithm, unsigned short* kind) override
    {
        return signatures_.getSignature(index, hashAlgorithm, kind);
    }
    void removeSignature(unsigned int index) override { signatures_.removeSignature(index); }
    void clearSignatureList() override { signatures_.clearSignatureList(); }

    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

private:
    unsigned char authMethod_ = 0;
    unsigned int attributeMask_ = ~0U;
    unsigned int attributeAdd_ = 0;
    ZU_CONTENT_TYPE contentType_ = ZU_CONTENT_DETECT;
    EncryptionSetting encryption_;
    unsigned short optionFlags_ = 3;
    ZU_EOL eolMode_ = ZU_EOL_NONE;
    ZU_NAME_CONVERT nameConvert_ = ZU_NAME_LONG;
    ZU_OVERWRITE overwrite_ = ZU_OVERWRITE_ASK;
    ZU_PROCESS_MODE processMode_ = ZU_PROCESS_ALL;
    unsigned char saveActions_ = 0;
    ZU_PATH_STORE pathStorage_ = ZU_PATH_RELATIVE;
    unsigned char timeMask_ = ZU_DATE_ACCESS | ZU_DATE_MODIFY | ZU_DATE_CREATE;
    ZuCompressMethod compressMethod_;
    ZuPtr<ZuCompressProfile> profile_;
    ZuString relativePath_;
    ZuPtr<ZuCertificateStore> recipients_;
    SignatureList signatures_;
};
