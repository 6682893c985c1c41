// Settings of a whole archive while it is written or opened.

#pragma once

#include <Brimcore/archive/archive_type.h>
#include <Brimcore/archive/options/signature_list.h>
#include <Brimcore/archive/secure_wipe.h>
#include <Brimcore/archive/sfx_engine.h>
#include <Brimcore/codecs/compress_method.h>
#include <Brimcore/crypto/algorithm_ids.h>

// The date that a rewritten archive file gets: of its writing, of its newest or oldest file, or of the old archive.
enum ZU_ARCHIVE_DATE : unsigned int {
    ZU_ARCHIVE_DATE_WRITTEN = 0,
    ZU_ARCHIVE_DATE_NEWEST = 1,
    ZU_ARCHIVE_DATE_OLDEST = 2,
    ZU_ARCHIVE_DATE_KEPT = 3,
};

// How removable media of a spanned archive are prepared.
enum ZU_DISK_FMT : int { ZU_DISK_CHECK = 0, ZU_DISK_AS_IS = 1, ZU_DISK_AS_IS_2 = 2, ZU_DISK_ERASE = 3 };

namespace ZuArchiveOption {

inline constexpr unsigned int keepSelfExtractor = 0x01;
inline constexpr unsigned int sequential = 0x02;
// The directory's encryption and recipients aren't carried over to a rewritten archive.
inline constexpr unsigned int newDirectoryKey = 0x08;
inline constexpr unsigned int exclusive = 0x20;
// An OpenPGP message as text. One with a comment is written so in any case.
inline constexpr unsigned int armor = 0x40;

} // namespace ZuArchiveOption

// What a ZIP archive keeps of its items beyond DOS's attributes and date. The usual is all but the repetitions.
namespace ZuExtraData {

inline constexpr unsigned short directory = 0x1;    // without it only what no reader can do without
inline constexpr unsigned short localHeaders = 0x2; // repeats it there, for readers that don't see the directory
// Owners, the Unix mode and exact dates are taken from the disk and, by whoever extracts, given back.
inline constexpr unsigned short fromDisk = 0x4;
inline constexpr unsigned short usual = directory | fromDisk;

} // namespace ZuExtraData

class BRIMCORE_API ZuArchiveOptions : public ZuObject, public ZuSignatureList, public ZuPersistMemory {
public:
    virtual ZU_ARCHIVE_DATE getArchiveDate() = 0;
    virtual void setArchiveDate(ZU_ARCHIVE_DATE date) = 0;
    // Bits of ZuAuthMethod.
    virtual unsigned short getAuthMethod() = 0;
    virtual void setAuthMethod(unsigned short method) = 0;
    // Bits of ZuExtraData.
    virtual unsigned short getExtraData() = 0;
    virtual void setExtraData(unsigned short mode) = 0;
    virtual ZU_FILE_WIPE getFileWipe() = 0;
    virtual void setFileWipe(ZU_FILE_WIPE mode) = 0;
    virtual unsigned long long getItemLimit() = 0;
    virtual void setItemLimit(unsigned long long count) = 0;
    virtual unsigned long long getItemSizeLimit() = 0;
    virtual void setItemSizeLimit(unsigned long long size) = 0;
    virtual ZuPtr<ZuSfxEngine> getSfxEngine() = 0;
    virtual ZuPtr<ZuSfxOptions> getSfxOptions() = 0;
    virtual void setSfxEngine(ZuSfxEngine* engine, ZuSfxOptions* options) = 0;
    // All bits set: not split. Volumes are written only where the context has a listener for them, for else nobody
    // could say where the next one goes: without one the archive becomes a single file, whatever its size.
    virtual unsigned long long getSegmentSize() = 0;
    virtual void setSegmentSize(unsigned long long size) = 0;
    virtual wchar_t const* getTempPath() = 0;
    virtual void setTempPath(wchar_t const* folder) = 0;
    virtual ZU_DISK_FMT getFormatOption() = 0;
    virtual void setFormatOption(ZU_DISK_FMT option) = 0;
    virtual void reset(ZU_ARCHIVE_TYPE type) = 0;
    virtual unsigned int getFlags() = 0;
    virtual void setFlags(unsigned int flags) = 0;

protected:
    ~ZuArchiveOptions() = default;
};

// The directory of a ZIP archive, or the encryption of an OpenPGP message: the context's password listener answers the
// passphrase, the recipients' certificates or both.
class BRIMCORE_API ZuArchiveOptionsCD : public ZuArchiveOptions {
public:
    virtual ZU_COMPRESS_METHOD getCompressMethodID(unsigned short* level, unsigned short* options) = 0;
    virtual void setCompressMethodID(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options) = 0;
    virtual ZU_ENCRYPT_METHOD getEncryptMethod(unsigned int* keyBits, unsigned int* flags) = 0;
    virtual void setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags) = 0;
    virtual ZU_HASH_ALG getHashAlg() = 0;
    virtual void setHashAlg(ZU_HASH_ALG algorithm) = 0;

protected:
    ~ZuArchiveOptionsCD() = default;
};

class BRIMCORE_API ZuArchiveOptions2 : public ZuArchiveOptionsCD {
public:
    virtual wchar_t const* getTimestampURL() = 0;
    virtual void setTimestampURL(wchar_t const* url) = 0;

protected:
    ~ZuArchiveOptions2() = default;
};

class BRIMCORE_API ZuArchiveOptions3 : public ZuArchiveOptions2 {
public:
    virtual unsigned int getThreadLimit() = 0;
    virtual void setThreadLimit(unsigned int threads) = 0;
    virtual unsigned int getThreadBufferSize() = 0;
    virtual void setThreadBufferSize(unsigned int size) = 0;

protected:
    virtual ~ZuArchiveOptions3() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuArchiveOptions> zuCreateArchiveOptions(ZU_ARCHIVE_TYPE type);
