// Item options of an entry that waits to be written. Most entries share one object; the few settings that differ from
// entry to entry are kept here, and a change of any other makes a copy for this entry alone.

#pragma once

#include "archive/options/item_options.h"

// The inline getters for the mostly shared settings read through held(), which puts the entry's
// own copy before the shared object, and give a fixed default when neither is there. The matching
// setters go through ownCopy() and not to shared_, because a write there would show in each entry
// that holds the same object.
class DelayItemOptions : public ZuItemOptions {
public:
    DelayItemOptions() = default;
    // Copying is barred because a memberwise copy would leave two entries pointing at one copy_,
    // and a change made for one could then reach the other.
    DelayItemOptions(DelayItemOptions const&) = delete;
    DelayItemOptions& operator=(DelayItemOptions const&) = delete;
    ~DelayItemOptions() override = default;

    // It lives and dies with its entry.
    unsigned int addRef() override { return 0; }
    // Neither call counts anything, so holding a reference doesn't keep this object alive. Whoever
    // takes a pointer has to let go of it before the entry is gone.
    unsigned int release() override { return 0; }
    void* getInterface(unsigned int id) override;

    void share(ZuItemOptions* options);

    // What each entry has for itself
    ZuCompressMethod const& getCompressMethod() override { return compressMethod_; }
    ZU_COMPRESS_METHOD getCompressMethodID(unsigned short* level, unsigned short* options) override;
    void setCompressMethod(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options) override;
    void setCompressMethod(ZuCompressMethod const& method) override { compressMethod_ = method; }
    ZU_ENCRYPT_METHOD getEncryptMethod(unsigned int* keyBits, unsigned int* flags) override;
    void setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags) override;
    unsigned short getOptionFlags() override { return optionFlags_; }
    void setOptionFlags(unsigned short flags) override { optionFlags_ = flags; }
    unsigned short getSaveActions() override { return saveActions_; }
    // Only the low three bits are kept, so 0x9 is stored as 0x1. This also makes every result fit
    // the unsigned char that holds it.
    void setSaveActions(unsigned short actions) override { saveActions_ = actions & 0x7; }
    void reset(ZU_ARCHIVE_TYPE type) override;

    // What the entry mostly shares with others
    unsigned short getAuthMethod() override { return held() ? held()->getAuthMethod() : 0; }
    // With nothing held, this and the other getters of the group answer what ItemOptions::reset
    // would set: a full mask, no attributes to add, detected content and no line end change.
    unsigned int getAttributeMask() override { return held() ? held()->getAttributeMask() : ~0U; }
    void setAttributeMask(unsigned int mask) override { ownCopy().setAttributeMask(mask); }
    unsigned int getAttributeAdd() override { return held() ? held()->getAttributeAdd() : 0; }
    void setAttributeAdd(unsigned int attributes) override { ownCopy().setAttributeAdd(attributes); }
    ZU_CONTENT_TYPE getContentType() override { return held() ? held()->getContentType() : ZU_CONTENT_DETECT; }
    void setContentType(ZU_CONTENT_TYPE type) override { ownCopy().setContentType(type); }
    ZU_EOL getEOLMode() override { return held() ? held()->getEOLMode() : ZU_EOL_NONE; }
    void setEOLMode(ZU_EOL mode) override { ownCopy().setEOLMode(mode); }
    ZuPtr<ZuCertificateStore> getRecipientList() override;
    void setRecipientList(ZuCertificateStore* store) override { ownCopy().setRecipientList(store); }
    void addRecipient(ZuCertificate* certificate, unsigned int flags) override;
    unsigned int addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm, unsigned char const* data,
                              unsigned int size) override;
    unsigned int getSignatureCount() override { return held() ? held()->getSignatureCount() : 0; }
    ZuPtr<ZuCertificate> getSignature(unsigned int index, unsigned short* hashAlgorithm, unsigned short* kind) override;
    void removeSignature(unsigned int index) override { ownCopy().removeSignature(index); }
    void clearSignatureList() override { ownCopy().clearSignatureList(); }

    // These have done their work when the entry is there: it has its name and its method.
    void setAuthMethod(unsigned short) override {}
    // From here on a setter drops its argument and a getter gives a constant, so a value that was
    // set can't be read back. ItemOptions::create, when it copies such an object, takes over these
    // constants too.
    ZuPtr<ZuCompressProfile> getCompressProfile() override { return {}; }
    void setCompressProfile(ZuCompressProfile*) override {}
    ZU_NAME_CONVERT getNameConvert() override { return ZU_NAME_LONG; }
    void setNameConvert(ZU_NAME_CONVERT) override {}
    ZU_OVERWRITE getOverwrite() override { return ZU_OVERWRITE_ALWAYS_3; }
    void setOverwrite(ZU_OVERWRITE) override {}
    ZU_PROCESS_MODE getProcessMode() override { return ZU_PROCESS_ALL; }
    void setProcessMode(ZU_PROCESS_MODE) override {}
    unsigned short getTimeMask() override { return ZU_DATE_ACCESS | ZU_DATE_MODIFY | ZU_DATE_CREATE; }
    void setTimeMask(unsigned short) override {}
    // ItemOptions::reset chooses relative storage with the current folder as its base; here it is
    // full storage, with no base folder below.
    ZU_PATH_STORE getPathStorage() override { return ZU_PATH_FULL; }
    void setPathStorage(ZU_PATH_STORE) override {}
    wchar_t const* getRelativePath() override { return nullptr; }
    void setRelativePath(wchar_t const*) override {}

    // They have no saved form.
    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

private:
    static constexpr unsigned short usualFlags = ZuItemOption::storeFolders | ZuItemOption::keepDates;

    // Null as long as neither pointer is set, which is why the getters test it before use. The
    // result is a bare pointer that adds no reference.
    ZuItemOptions* held() const
    {
        if (copy_)
            return copy_;
        return shared_;
    }
    // Gives a reference, so the setters need no test for null.
    ItemOptions& ownCopy();

    ZuPtr<ZuItemOptions> shared_;
    // While this is set, held() doesn't look at shared_ at all.
    ZuPtr<ItemOptions> copy_;
    ZuCompressMethod compressMethod_;
    EncryptionSetting encryption_;
    unsigned short optionFlags_ = usualFlags;
    unsigned char saveActions_ = 0;
};
