// One entry of a ZIP archive: its headers, its extra fields, and the alternate streams that hang on it.

#pragma once

#include "archive/format_extras.h"
#include "archive/tree/base_archive_item.h"
#include "archive/tree/sh_link.h"
#include "codecs/zip_cipher/encrypted_item.h"
#include "zip/item/header_flags.h"
#include "zip/item/local_header_source.h"
#include "zip/records/central_dir_end.h"

#include <Brimcore/archive/items/alternate_streams.h>
#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/codecs/compress_method.h>
#include <Brimcore/foundation/hash_stream.h>
#include <Brimcore/zip/zip_archive_item.h>

#include <optional>
#include <string>
#include <vector>

class ZipArchiveItem : public BaseArchiveItem,
                       public ZuZipArchiveItem,
                       public SHLink,
                       public ZuItemCollection,
                       public AlternateStreamItem,
                       public FinderInformation,
                       public SignedItem,
                       public ZipCipherItem {
public:
    static ZuPtr<ZipArchiveItem> create() { return makeObject<ZipArchiveItem>(); }
    // A copy for another archive, without the alternate streams.
    static ZuPtr<ZipArchiveItem> create(ZipArchiveItem& other);
    ~ZipArchiveItem() override;

    unsigned int addRef() override { return doAddRef(); }
    unsigned int release() override { return doRelease(); }
    void* getInterface(unsigned int id) override;

    // item_model.cpp
    unsigned int getAttributes() override;
    unsigned int getRawAttributes() const { return attributes_; }
    unsigned int getCheckSum() override { return checkSum_; }
    void setCheckSum(unsigned int checkSum) { checkSum_ = checkSum; }
    wchar_t const* getComment() override { return comment_; }
    void setComment(wchar_t const* comment) override { comment_ = comment; }
    wchar_t const* getCompressMethodName(ZuString& out, unsigned int) override;
    wchar_t const* getEncryptMethodName(ZuString& out, unsigned int) override;
    ZuArchiveFolder* getParentFolder() override;
    bool getFullName(ZuString& out, ZuArchiveFolder* upTo, bool reset) override;
    void getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo) override;
    void setStat(ZuStat const& stat, unsigned short mode) override;
    void setDate(ZuDate const& date, ZU_DATE_TYPE type) override;
    // The header's own field while nobody set the date: the local hour that a clock change skips has no other form.
    // Where that field tells the right password, it stays, and only the extra fields tell the new date.
    unsigned int getRawDosDateTime() const;
    unsigned long long getStreamOffset(unsigned short stream) override;
    unsigned int getStreamSegment(unsigned short stream) override;
    void setStreamPosition(unsigned long long offset, unsigned int segment, unsigned short stream) override;
    unsigned int getUsageMask() override;

    bool isEncrypted() const { return generalFlags_ & ZipGeneralFlag::encrypted; }
    bool isStrongEncrypted() const { return (generalFlags_ & strongFlags) == strongFlags; }
    // One wrong password in 256 or 65,536 seems to be right, and only the data tell.
    bool isWeaklyEncrypted() const { return isEncrypted() && !isStrongEncrypted(); }
    bool isPatched() const { return generalFlags_ & ZipGeneralFlag::patched; }
    bool isWinZipAES() const { return method_ == winZipMethod; }
    void setCompressMethodID(ZU_COMPRESS_METHOD method) override;
    void setCompressMethod(ZuCompressMethod const& method);
    void setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags) override;
    void setGeneralFlags(unsigned short bits, unsigned short mask) { generalFlags_ = (generalFlags_ & ~mask) | bits; }
    void setOptions(ZuItemOptions* options) override;
    // For an entry without data.
    void dropCoding();
    // Whether the header's date tells the right password.
    bool isCheckedByDate() const
    {
        constexpr unsigned short withDescriptor = ZipGeneralFlag::encrypted | ZipGeneralFlag::descriptor;
        return (generalFlags_ & (strongFlags | withDescriptor)) == withDescriptor && !isWinZipAES();
    }
    // For data that are coded anew.
    void forgetOldHeaderDate()
    {
        if (isDateSet_)
            headerDate_.reset();
    }
    void setContentType(ZU_CONTENT_TYPE type);
    unsigned int setFlags(unsigned int bits, unsigned int mask) override;
    // Brings the flags in line with the fields.
    void resetFlags();

    unsigned int isLink() override;
    unsigned int getLinkInfo(ZuString& target) override;
    ZuArchiveItem* getLinkedItem(unsigned int allowContaining) override;

    // Keeps the streams in the order of their names. 104 when the name is taken.
    unsigned int addAltStream(ZipArchiveItem* stream, unsigned int kind);
    void removeAltStream(ZipArchiveItem* stream);
    // Whose alternate stream this is; null for an item of the tree.
    ZipArchiveItem* getMainItem() const { return mainItem_; }
    unsigned int getAltStreamKind() const { return streamKind_; }
    ZipArchiveItem* getAltStream(std::size_t index) const;
    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override;
    unsigned int itemCount(unsigned int flags, bool recurse) override;
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override;
    ZuArchiveItem* findItem(wchar_t const* name, unsigned int flags) override;
    unsigned int getStreamKind() override { return streamKind_; }
    wchar_t const* getStreamName() override { return name_; }

    std::uint32_t getCipherCheckSum() override { return checkSum_; }
    std::uint32_t getCipherDosDateTime() override { return getRawDosDateTime(); }
    std::uint32_t getCipherCompressSize() override { return compressSize_; }
    bool hasDescriptor() override { return generalFlags_ & ZipGeneralFlag::descriptor; }

    // item_headers.cpp. A header is measured before the data are there, and written when sizes and checksum are known.
    struct HeaderInfo {
        unsigned int totalSize = 0;
        std::string name;
        std::string comment;
        std::vector<unsigned char> extra;
        // The size of the ZIP64 field, its own header included; 0 when there is none.
        unsigned short zip64Length = 0;
        unsigned short extraMode = ZuExtraData::usual;
        unsigned int headerFlags = 0;
    };
    // addend is what encryption may add to the data. Sets the date when there is none, and decides how text is stored.
    unsigned int getLocalHeaderSize(HeaderInfo& info, unsigned short extraMode, unsigned int addend,
                                    unsigned int headerFlags, unsigned int codePage);
    void writeLocalHeader(ZuStream* stream, HeaderInfo const& info);
    // For an item whose sizes are known already.
    HeaderInfo getFinalLocalHeader(unsigned short extraMode, unsigned int headerFlags, unsigned int codePage);
    void writeFinalLocalHeader(ZuStream* stream, HeaderInfo const& info);
    // With the extra fields of a source archive's local header in place of the item's own.
    void writeLocalHeaderExtra(ZuStream* stream, std::span<unsigned char const> extra, unsigned int headerFlags,
                               unsigned int codePage);
    // A masked one tells no more of the item than its header does.
    void writeDataDescriptor(ZuStream* stream, bool zip64, unsigned int headerFlags) const;
    unsigned int getCentralHeaderSize(HeaderInfo& info, unsigned short extraMode, unsigned int headerFlags,
                                      unsigned int codePage);
    unsigned char* writeCentralHeader(unsigned char* to, HeaderInfo const& info);
    void setVersion(unsigned short minimum);

    // item_header_reading.cpp. The caller may have read the signature already.
    void readLocalHeader(ZuStream* stream, bool signatureRead);
    void readCentralHeader(ZuStream* stream, bool signatureRead);
    // Both leave the stream at the item's data. check compares the encryption with the central header's.
    unsigned int skipLocalHeader(ZuStream* stream, bool check);
    unsigned int readLocalExtraData(ZuStream* stream, ZuBuffer& extra);
    // Answers the bytes read; 0, and nothing changed, when the data end before.
    unsigned int readDataDescriptor(ZuStream* stream, bool zip64);
    // Whether a descriptor behind the data has 8-byte sizes.
    bool hasZip64Descriptor() const { return zip64Seen_; }

    // item_extra_fields.cpp
    unsigned char const* getExtraData() override;
    unsigned int getExtraSize() override;
    unsigned char const* parseExtraField(unsigned char const* block, unsigned short& id, unsigned short& size,
                                         unsigned int& remaining) override;
    void addExtraField(unsigned short id, unsigned char const* data, unsigned int size) override;
    void appendExtraField(unsigned short id, unsigned char const* data, unsigned int size) override;
    void delExtraField(unsigned short id) override;
    // Empty when there is no such field, or nothing in it.
    std::span<unsigned char const> findExtraField(unsigned short id) const;
    unsigned int getEncryptMethod(unsigned int* keyBits, unsigned int* flags) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override;
    // False for entries whose only check is their authentication code.
    bool isCRC32Valid() const;
    unsigned int getRecipientHashData(unsigned short* hashAlgorithm, unsigned short* hashSize, ZuBuffer& list) override;
    std::vector<unsigned char> getFinderInformation() override;

    // item_unix_metadata.cpp
    ZuDate getDate(ZU_DATE_TYPE type) override;
    bool getExtraNTFS(unsigned int wanted, ZuStat& stat);
    void setExtraNTFS(ZuStat const& stat);
    bool getExtraUnix(unsigned int wanted, ZuStat& stat);
    void setExtraUnix(ZuStat const& stat);
    // What both fields tell.
    void readExtraStat(unsigned int wanted, ZuStat& stat);
    // What the record doesn't know stays.
    void changeExtraStat(ZuStat const& stat);
    // Puts what Info-ZIP tells in the local header into the fields above; at once, or when it is first asked for.
    void resolveInfoZIPUnix(ZuStream* archiveStream);
    void resolveInfoZIPUnixLater(LocalHeaderSource* source) { unresolved_ = source; }
    bool hasInfoZIPFields() const;
    // Whether the fields of a local header tell another date or owner than the item has now.
    bool hasOtherInfoZIPData(std::span<unsigned char const> localFields);

    // item_signatures.cpp
    unsigned int getAuthMethod() override;
    unsigned short getGeneralFlags() override { return generalFlags_; }
    unsigned short getInternalAttributes() override { return internalAttributes_; }
    unsigned short getVersionCreatedBy() override { return versionMadeBy_; }
    unsigned short getVersionToExtract() override { return versionNeeded_; }
    ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> certificateIterator() override;
    unsigned int addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm, unsigned char const* data,
                              unsigned int size) override;
    // Signs the hash of the item's data; blank leaves only the room for the signature.
    void appendSignature(ZuSession* session, ZuCertificate* signer, ZuHash* hash, bool blank);
    unsigned int getSignatureCount() override;
    ZuPtr<ZuCertificate> getSignature(unsigned int index, unsigned short* hashAlgorithm,
                                      unsigned short* status) override;
    ZuPtr<ZuCertificate> getSignature(ZuCertificateStore* store, unsigned int index, unsigned short* hashAlgorithm,
                                      unsigned short* status);
    // How the check of a readable signature ended, in bits of ZipSignatureCheck. This never reaches a file.
    void setSignatureCheck(unsigned int index, unsigned short result);
    bool isSignedBy(ZuCertificate* certificate, unsigned short hashAlgorithm) override;
    // Whether one of these signatures fitted the data when they were last read.
    bool isGenuineBy(ZuCertificate* certificate, unsigned short hashAlgorithm);
    void removeSignature(unsigned int index) override;
    void clearSignatureList() override;

private:
    static constexpr unsigned short strongFlags = ZipGeneralFlag::encrypted | ZipGeneralFlag::strong;
    static constexpr int winZipMethod = 99;

    struct Extras;

    struct StoredTexts {
        std::string name;
        std::string comment;
        enum { utf8, anyBytes, dos } encoding;
    };
    // 104 when the directory has no room for them.
    StoredTexts getStoredTexts();
    void markTextEncoding(StoredTexts const& texts, unsigned int codePage);
    void collectLocalExtra(std::vector<unsigned char>& out);
    void collectNecessaryFields(std::vector<unsigned char>& out);
    void makeMarkHeeded();
    unsigned short getZip64Size(bool central, unsigned int addend, unsigned int headerFlags) const;
    unsigned char* writeZip64(unsigned char* to, unsigned short length, bool central, unsigned int headerFlags) const;

    // The first alternate stream whose name isn't less.
    std::vector<ZuPtr<ZipArchiveItem>>::iterator findStream(wchar_t const* name);
    void setHeaderDate(unsigned int dosDateTime);
    void loadData(std::span<unsigned char const> name, std::span<unsigned char const> comment);
    void loadZip64(std::span<unsigned char const> field);
    bool loadUnicodeText(std::span<unsigned char const> field, std::span<unsigned char const> raw, ZuString& text);
    void becomeFolderIfEmpty();
    bool isMadeOnUnix() const;
    void setExtra(std::span<unsigned char const> extra);
    std::span<unsigned char const> extra() const { return extraData_.span().first(extraLength_); }
    void adoptExtra(unsigned char* block, unsigned int length);
    void markChanged(unsigned short fieldId);
    // The first with these bits of ZipSignatureCheck; anybody's without a certificate.
    std::optional<unsigned int> findSignature(ZuCertificate* certificate, unsigned short hashAlgorithm,
                                              unsigned short check);
    void cutSignature(unsigned int index);
    void resolvePending();

    // The central header's place; while names are masked, the number that stands for the name.
    unsigned long long secondOffset_ = 0;
    unsigned int secondSegment_ = 0;
    int method_ = ZU_METHOD_DEFLATE;
    unsigned int checkSum_ = 0;
    unsigned short versionMadeBy_ = newestZipVersion;
    unsigned short versionNeeded_ = 10;
    unsigned short generalFlags_ = 0;
    unsigned short internalAttributes_ = 0;
    bool zip64Seen_ = false;
    // With which the data were written. Somebody may have set another date since.
    std::optional<unsigned int> headerDate_;
    bool isDateSet_ = false;
    ZuString comment_;
    // The path that was read as DOS text.
    ZuString dosPath_;
    ZuBuffer extraData_;
    unsigned int extraLength_ = 0;
    unsigned int streamKind_ = 0;
    std::vector<ZuPtr<ZipArchiveItem>> streams_;
    // The item that an alternate stream belongs to; null again once the stream has left its list.
    ZipArchiveItem* mainItem_ = nullptr;
    ZuPtr<LocalHeaderSource> unresolved_;
};
