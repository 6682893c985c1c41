// How an item is compressed, encrypted, named, written and extracted. One object usually serves many items.

#pragma once

#include <Brimcore/archive/archive_type.h>
#include <Brimcore/archive/options/compress_profile.h>
#include <Brimcore/archive/options/signature_list.h>
#include <Brimcore/crypto/algorithm_ids.h>
#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/hash_stream.h>
#include <Brimcore/foundation/text_encoding.h>

// What happens to a file that stands where an item is to be extracted.
enum ZU_OVERWRITE : int {
    ZU_OVERWRITE_NEVER = 0,
    ZU_OVERWRITE_NEVER_1 = 1, // as 0
    ZU_OVERWRITE_ALWAYS = 2,
    ZU_OVERWRITE_ALWAYS_3 = 3, // as 2
    ZU_OVERWRITE_ASK = 4,      // the context's filter listener; without one the file stays
    ZU_OVERWRITE_ASK_6 = 6,    // as 4; what is added to an editable archive gets a numbered name
};

enum ZU_PROCESS_MODE : int {
    ZU_PROCESS_ALL = 0,
    ZU_PROCESS_FRESHEN = 1, // only what exists and is older
    ZU_PROCESS_UPDATE = 2,  // what is missing or older
};

namespace ZuItemOption {

inline constexpr unsigned short storeFolders = 0x0001; // as entries of their own, with their metadata
inline constexpr unsigned short keepDates = 0x0002;    // doesn't correct an item's dates for the time zone
inline constexpr unsigned short lowerCase = 0x0004;
inline constexpr unsigned short upperCase = 0x0008;
inline constexpr unsigned short followLinks = 0x0010;
inline constexpr unsigned short hardLinks = 0x0020; // adding: finds them; extracting: makes copies instead
inline constexpr unsigned short restoreOwner = 0x0040;
inline constexpr unsigned short restoreGroup = 0x0080;
inline constexpr unsigned short specialFiles = 0x0200; // reads from and writes into pipes, devices and sockets
// For items that are copied from another archive, which else keep their stored form.
inline constexpr unsigned short keepSignatures = 0x0800;
inline constexpr unsigned short encryptCopies = 0x1000;
inline constexpr unsigned short compressCopies = 0x2000;
inline constexpr unsigned short signCopies = 0x4000;

} // namespace ZuItemOption

// What becomes of a file that an editable archive has taken in, once that is saved.
namespace ZuSaveAction {

inline constexpr unsigned short removeSource = 0x2;
inline constexpr unsigned short removeEncryptedSource = 0x4; // only when it was stored encrypted

} // namespace ZuSaveAction

class BRIMCORE_API ZuItemOptions : public ZuObject, public ZuSignatureList, public ZuPersistMemory {
public:
    // Bits of ZuAuthMethod.
    virtual unsigned short getAuthMethod() = 0;
    virtual void setAuthMethod(unsigned short method) = 0;
    virtual unsigned int getAttributeMask() = 0;
    virtual void setAttributeMask(unsigned int mask) = 0;
    virtual ZuCompressMethod const& getCompressMethod() = 0;
    virtual ZU_COMPRESS_METHOD getCompressMethodID(unsigned short* level, unsigned short* options) = 0;
    virtual void setCompressMethod(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options) = 0;
    virtual void setCompressMethod(ZuCompressMethod const& method) = 0;
    virtual ZuPtr<ZuCompressProfile> getCompressProfile() = 0;
    virtual void setCompressProfile(ZuCompressProfile* profile) = 0;
    virtual ZU_CONTENT_TYPE getContentType() = 0;
    virtual void setContentType(ZU_CONTENT_TYPE type) = 0;
    virtual ZU_ENCRYPT_METHOD getEncryptMethod(unsigned int* keyBits, unsigned int* flags) = 0;
    // The length of the key follows from the method; only RC2 and RC4 have a choice. Flags of 0 ask for a password,
    // others are bits of ZuEncryptFlag. Where neither the context's listener nor the recipients have anything to
    // encrypt with, an item of a ZIP archive is stored in the clear: a listener without a password answers cancelled.
    // Items of other formats always are. An OpenPGP message is encrypted as a whole, as ZuArchiveOptionsCD says.
    virtual void setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags) = 0;
    virtual ZU_EOL getEOLMode() = 0;
    virtual void setEOLMode(ZU_EOL mode) = 0;
    virtual ZU_NAME_CONVERT getNameConvert() = 0;
    virtual void setNameConvert(ZU_NAME_CONVERT mode) = 0;
    virtual unsigned short getOptionFlags() = 0;
    virtual void setOptionFlags(unsigned short flags) = 0;
    virtual ZU_OVERWRITE getOverwrite() = 0;
    virtual void setOverwrite(ZU_OVERWRITE rule) = 0;
    virtual ZU_PROCESS_MODE getProcessMode() = 0;
    virtual void setProcessMode(ZU_PROCESS_MODE mode) = 0;
    virtual unsigned short getSaveActions() = 0;
    virtual void setSaveActions(unsigned short actions) = 0;
    // ZU_DATE_TYPE bits of the dates that are carried over.
    virtual unsigned short getTimeMask() = 0;
    virtual void setTimeMask(unsigned short mask) = 0;
    virtual ZU_PATH_STORE getPathStorage() = 0;
    virtual void setPathStorage(ZU_PATH_STORE storage) = 0;
    virtual wchar_t const* getRelativePath() = 0;
    virtual void setRelativePath(wchar_t const* path) = 0;
    // Whoever holds one of these certificates can decrypt the items of a ZIP archive. There is no list until one is
    // set, and addRecipient throws: zuCreateCertificateStore makes an empty one of the type ZuStoreType::memory.
    virtual ZuPtr<ZuCertificateStore> getRecipientList() = 0;
    virtual void setRecipientList(ZuCertificateStore* store) = 0;
    virtual void addRecipient(ZuCertificate* certificate, unsigned int flags) = 0;
    virtual void reset(ZU_ARCHIVE_TYPE type) = 0;
    virtual unsigned int getAttributeAdd() = 0;
    virtual void setAttributeAdd(unsigned int attributes) = 0;

protected:
    virtual ~ZuItemOptions() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuItemOptions> zuCreateItemOptions(ZU_ARCHIVE_TYPE type);
