// An entry of an editable archive that was added or changed and isn't written yet.

#pragma once

#include "archive/options/delay_item_options.h"

#include <Brimcore/archive/items/archive_folder.h>
#include <Brimcore/archive/items/data_link.h>

// Holds what is known before the save: a record for name, dates and size, the options for packing
// and signing, and a link to where the data lie. What the writing has yet to settle gets a neutral
// answer, such as 0 for the checksum, and the setters for packed size and stream position do
// nothing.
class DelayArchiveItem : public ZuCounted<ZuArchiveItemUpdate, ZuSignatureList> {
public:
    static ZuPtr<DelayArchiveItem> create(ZuStat const& stat) { return makeObject<DelayArchiveItem>(stat); }
    explicit DelayArchiveItem(ZuStat const& stat) : stat_(stat) {}

    void* getInterface(unsigned int id) override;

    // Where the data come from now, and where they came from before the entry was changed.
    ZuDataLink* getDataLink() const { return dataLink_; }
    // DelayArchive::findOrphans follows this link from a deleted entry to the item that holds the
    // data for its hard links.
    ZuDataLink* getOriginalDataLink() const { return originalDataLink_; }
    // Leaves originalDataLink_ alone, so the way back to the earlier data stays open.
    void setDataLink(ZuDataLink* link) { dataLink_ = link; }
    // Sets both links and so overrides an earlier setDataLink; call it first.
    void setOriginalDataLink(ZuDataLink* link) { dataLink_ = originalDataLink_ = link; }
    // A ZuDataLink::Type.
    unsigned int getLinkType() const { return dataLink_ ? dataLink_->getType() : 0U; }

    // The record itself, not a copy: changes made through it show in the getters at once.
    ZuStat& getRecord() { return stat_; }
    DelayItemOptions& getOptions() { return options_; }
    // What a file's own record says beyond setOptions: its method, and whether it goes once it is in the archive.
    void setFileOptions(ZuItemOptions* options, ZuStat const& fileStat);

    ZuArchiveRootFolder* getArchive() override;
    unsigned int getAttributes() override { return stat_.getAttributes(); }
    unsigned int getCheckSum() override { return 0; }
    wchar_t const* getComment() override { return stat_.getComment(); }
    ZU_COMPRESS_METHOD getCompressMethodID() override { return options_.getCompressMethodID(nullptr, nullptr); }
    wchar_t const* getCompressMethodName(ZuString& out, unsigned int flags) override;
    float getCompressRatio() override { return 0; }
    // Nothing is packed yet, so the full size stands in. DelayArchive::getCompressSize adds it up
    // like any packed size: 1000 new bytes count as 1000.
    unsigned long long getCompressSize() override { return stat_.getSize(); }
    ZuDate getDate(ZU_DATE_TYPE type) override;
    unsigned int getEncryptMethod(unsigned int* keyBits, unsigned int* flags) override;
    wchar_t const* getEncryptMethodName(ZuString& out, unsigned int flags) override;
    unsigned int getFlags() override;
    bool getFullName(ZuString& out, ZuArchiveFolder* upTo, bool reset) override;
    wchar_t const* getName() override { return stat_.getName(); }
    ZuArchiveFolder* getParentFolder() override { return parent_; }
    unsigned long long getSize() override { return stat_.getSize(); }
    void getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo) override;
    // All bits are set because 0 could be a real position.
    unsigned long long getStreamOffset(unsigned short) override { return ~0ULL; }
    unsigned int getStreamSegment(unsigned short) override { return ~0U; }
    unsigned int getUsageMask() override;

    void setAttributes(unsigned int attributes) override { stat_.setAttributes(attributes); }
    void setCompressMethodID(ZU_COMPRESS_METHOD method) override { options_.setCompressMethod(method, 0, 0); }
    void setCompressSize(unsigned long long) override {}
    void setComment(wchar_t const* comment) override { stat_.setComment(comment); }
    void setDate(ZuDate const& date, ZU_DATE_TYPE type) override { stat_.setDate(date, type); }
    void setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags) override
    {
        options_.setEncryptMethod(method, keyBits, flags);
    }
    // Clears mask, then sets bits, so a bit in both ends up set: 6 with mask 2 and bits 1 becomes
    // 5. Returns the stored flags, without what getFlags computes.
    unsigned int setFlags(unsigned int bits, unsigned int mask) override { return flags_ = (flags_ & ~mask) | bits; }
    void setName(wchar_t const* name) override { stat_.setName(name); }
    void setOptions(ZuItemOptions* options) override;
    void setParentFolder(ZuArchiveFolder* folder) override { parent_ = folder; }
    void setSize(unsigned long long size) override { stat_.setSize(size); }
    void setStat(ZuStat const& stat, unsigned short) override { stat_.copy(stat); }
    void setStreamPosition(unsigned long long, unsigned int, unsigned short) override {}

    // The signatures that are kept from the source, then those that the options ask for.
    unsigned int addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm, unsigned char const* data,
                              unsigned int size) override;
    // With 2 kept and 1 in the options this is 3, and index 2 is the first that options_ answers
    // for.
    unsigned int getSignatureCount() override { return keptCount() + options_.getSignatureCount(); }
    ZuPtr<ZuCertificate> getSignature(unsigned int index, unsigned short* hashAlgorithm, unsigned short* kind) override;
    void removeSignature(unsigned int index) override;
    void clearSignatureList() override;

private:
    // The item behind the link; null for other data than that of an open archive.
    ZuArchiveItem* source() const { return interfaceOf<ZuArchiveItem>(static_cast<ZuDataLink*>(dataLink_)); }
    ZuSignatureList* keptSignatures();
    unsigned int keptCount();
    // Puts the signatures asked for so far into the options that are about to take over.
    void mergeSignatures(ZuItemOptions& options);
    // Removes from options_ what the source is already signed with, or else keeping and signing
    // would give the same signature twice.
    void dropKeptSignatures(ZuArchiveItem* source);

    // A plain pointer that doesn't keep the folder alive; it has to be changed through
    // setParentFolder before the folder goes.
    ZuArchiveFolder* parent_ = nullptr;
    ZuPtr<ZuDataLink> dataLink_;
    // The same as dataLink_ until setDataLink gives the entry other data.
    ZuPtr<ZuDataLink> originalDataLink_;
    ZuStat stat_;
    DelayItemOptions options_;
    // An entry counts as added until setFlags clears the bit. The folder bit comes in through
    // setFlags too, and getFlags and getFullName depend on it.
    unsigned int flags_ = ZuItemFlag::added;
};
