/*
 * Keeps all settings of an archive in plain members, behind the newest of several options
 * interfaces. Simple values are set inline, while those that need a check or a fallback are set in
 * archive_options.cpp. The signature calls are passed on to a SignatureList. sizeMax, save and
 * load turn the settings into a versioned record, whose layout depends on the types of the members
 * below.
 */
#pragma once

#include "archive/options/encryption_setting.h"
#include "archive/options/signature_list.h"

#include <Brimcore/archive/options/archive_options.h>

class ArchiveOptions : public ZuCounted<ZuArchiveOptions3> {
public:
    static ZuPtr<ArchiveOptions> create(ZU_ARCHIVE_TYPE type);
    // Throws for null. The result is a separate object, though it shares the self-extractor engine
    // and its options with the source.
    static ZuPtr<ArchiveOptions> create(ZuArchiveOptions* source);

    void* getInterface(unsigned int id) override;

    ZU_ARCHIVE_DATE getArchiveDate() override { return archiveDate_; }
    void setArchiveDate(ZU_ARCHIVE_DATE date) override { archiveDate_ = date; }
    unsigned short getAuthMethod() override { return authMethod_; }
    void setAuthMethod(unsigned short method) override { authMethod_ = method; }
    unsigned short getExtraData() override { return extraData_; }
    void setExtraData(unsigned short mode) override { extraData_ = mode; }
    ZU_FILE_WIPE getFileWipe() override { return fileWipe_; }
    void setFileWipe(ZU_FILE_WIPE mode) override;
    unsigned long long getItemLimit() override { return itemLimit_; }
    void setItemLimit(unsigned long long count) override { itemLimit_ = count; }
    unsigned long long getItemSizeLimit() override { return itemSizeLimit_; }
    void setItemSizeLimit(unsigned long long size) override { itemSizeLimit_ = size; }
    ZuPtr<ZuSfxEngine> getSfxEngine() override { return sfxEngine_; }
    ZuPtr<ZuSfxOptions> getSfxOptions() override { return sfxOptions_; }
    void setSfxEngine(ZuSfxEngine* engine, ZuSfxOptions* options) override;
    unsigned long long getSegmentSize() override { return segmentSize_; }
    void setSegmentSize(unsigned long long size) override { segmentSize_ = size; }
    // Hands out the text of the member itself, so don't keep the pointer beyond the next
    // setTempPath, reset or load.
    wchar_t const* getTempPath() override { return tempPath_; }
    void setTempPath(wchar_t const* folder) override;
    ZU_DISK_FMT getFormatOption() override { return formatOption_; }
    void setFormatOption(ZU_DISK_FMT option) override;
    void reset(ZU_ARCHIVE_TYPE type) override;
    unsigned int getFlags() override { return flags_; }
    void setFlags(unsigned int flags) override { flags_ = flags; }

    // Both pointers are optional outputs; the method itself is the return value.
    ZU_COMPRESS_METHOD getCompressMethodID(unsigned short* level, unsigned short* options) override;
    void setCompressMethodID(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options) override;
    ZU_ENCRYPT_METHOD getEncryptMethod(unsigned int* keyBits, unsigned int* flags) override;
    void setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags) override;
    ZU_HASH_ALG getHashAlg() override { return hashAlgorithm_; }
    void setHashAlg(ZU_HASH_ALG algorithm) override;
    wchar_t const* getTimestampURL() override { return timestampUrl_; }
    void setTimestampURL(wchar_t const* url) override { timestampUrl_ = url; }
    unsigned int getThreadLimit() override { return threadLimit_; }
    void setThreadLimit(unsigned int threads) override;
    unsigned int getThreadBufferSize() override { return threadBufferSize_; }
    void setThreadBufferSize(unsigned int size) override;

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
    // Also called by reset and load, so signatures don't outlive either.
    void clearSignatureList() override { signatures_.clearSignatureList(); }

    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

    // The comment of the archive around a compound one: a gzip file has a comment of its own.
    ZuString outerComment;

private:
    // These initial values matter beyond reset: create from another options object doesn't call
    // reset and leaves them where the source lacks an interface. Keep them equal to those in
    // reset.
    unsigned int flags_ = 1;
    // Empty until setTempPath, reset, load or a copy fills it; reset asks the system for a folder.
    ZuString tempPath_;
    ZU_ARCHIVE_DATE archiveDate_{};
    // This and extraData_ are written to the record with their own width, one byte each, and read
    // back as such. A wider type here would shift all fields after them.
    unsigned char authMethod_ = 0;
    unsigned char extraData_ = ZuExtraData::usual;
    ZU_FILE_WIPE fileWipe_ = ZU_WIPE_NONE;
    ZU_DISK_FMT formatOption_ = ZU_DISK_CHECK;
    // 4294967295, the largest 32-bit count, though the field has 64 bits and the setter takes
    // larger ones.
    unsigned long long itemLimit_ = 0xFFFFFFFF;
    // The largest 64-bit value, so no size can exceed it unless a limit is set. The segment size
    // starts the same way.
    unsigned long long itemSizeLimit_ = ~0ULL;
    unsigned long long segmentSize_ = ~0ULL;
    // Reference-counted and shared with whoever set them. They aren't part of the saved record,
    // and load leaves them as they are.
    ZuPtr<ZuSfxEngine> sfxEngine_;
    ZuPtr<ZuSfxOptions> sfxOptions_;
    // Not saved either; load empties the list.
    SignatureList signatures_;
    ZuCompressMethod centralMethod_{ZU_METHOD_STORE};
    // The record code reads and writes its method, keyBits and flags directly, so their types are
    // part of the format too.
    EncryptionSetting encryption_;
    ZU_HASH_ALG hashAlgorithm_ = ZU_HASH_CRC32;
    ZuString timestampUrl_;
    // The same number as defaultThreads, which is visible only in archive_options.cpp.
    unsigned int threadLimit_ = 8;
    // 262144 bytes, or 256 KiB.
    unsigned int threadBufferSize_ = 0x40000;
};
