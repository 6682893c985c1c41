// Reads ZIP archives by their central directory, or front to back where the stream can't seek.

#pragma once

#include "archive/extract_archive.h"
#include "zip/crypto/transform_stream_with_hash.h"
#include "zip/item/zip_archive_item.h"
#include "zip/records/central_dir_end.h"
#include "zip/records/central_extra_data.h"
#include "zip/signature/signature_engine.h"

#include <Brimcore/crypto/crypto_method.h>
#include <Brimcore/zip/zip_extract_archive.h>

#include <functional>
#include <optional>

namespace ZipExtractFlag {

inline constexpr unsigned int decrypt = 0x2;
inline constexpr unsigned int decompress = 0x4;

} // namespace ZipExtractFlag

struct ExtractionPass;

class ZipExtractArchive : public ExtractArchive,
                          public ZuZipExtractArchive,
                          public ZuSignatureList,
                          public ZuZipEvidenceRecordList,
                          public DirectoryProperties,
                          public DirectoryRecipients,
                          public SignatureReport {
public:
    static ZuPtr<ZipExtractArchive> create() { return makeObject<ZipExtractArchive>(); }

    unsigned int addRef() override { return doAddRef(); }
    unsigned int release() override { return doRelease(); }
    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_ZIP; }

    // extractor_open.cpp. An archive that only wraps another one answers as that one.
    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override;
    unsigned int itemCount(unsigned int flags, bool recurse) override;
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override;
    ZuArchiveItem* findItem(wchar_t const* path, unsigned int flags) override;
    unsigned int getArchiveFlags() override;
    wchar_t const* getComment() override;
    unsigned long long getCompressSize() override;
    unsigned long long getSize() override;
    bool lock(ZuArchiveContext* context, ZU_EXTRACT_LT type) override;
    bool unlock(ZuArchiveContext* context, ZU_EXTRACT_LT type) override;
    unsigned int queryLockCount(ZU_EXTRACT_LT type) override;
    void closeStream() override;
    void initialize(ZuSession* session, ZuArchiveOptions* archiveOptions, ZuItemOptions* itemOptions, ZuStream* stream,
                    ArchiveRootFolder* rootFolder) override;
    bool initializeStream(ZuStream* stream) override;
    bool loadDirectory(ZuArchiveContext* context) override { return loadDirectoryEx(context, nullptr); }
    // Signatures are judged as of the date; without one as of now.
    bool loadDirectoryEx(ZuArchiveContext* context, ZuDate* date);
    // What the writer of the archive knows already.
    void adoptDirectory(ZipCentralDirEnd const& end, ZipCentralExtraData const& extraData, ZuCryptoMethod* method,
                        ZipDS* signatureEngine, unsigned int linkCount);

    // extractor_item.cpp
    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;
    unsigned long long extractToStream(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* target,
                                       unsigned int flags) override;
    ZuPtr<ZuStream> getArchiveStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int which) override;

    // extractor_verify.cpp
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override;

    // extractor_sequential.cpp
    unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                unsigned int flags) override;

    // extractor_signatures.cpp
    unsigned short getAuthMethod() override;
    unsigned char getZuDSInfo(ZuCertificate** signer) override;
    void reportZuDSStatus(ZuArchiveContext* context) override;
    void setChangeCheck(std::function<bool()> isChanged) override;
    ZuPtr<ZuCertificateStore> getCertificateStore() override;
    void addCertificate(ZuCertificate* certificate) override;
    ZuPtr<ZuCertificateStore> getRecipientList() override;
    // The directory's signature is the only one, and can't be changed here.
    unsigned int addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm, unsigned char const* data,
                              unsigned int size) override;
    unsigned int getSignatureCount() override;
    ZuPtr<ZuCertificate> getSignature(unsigned int index, unsigned short* hashAlgorithm,
                                      unsigned short* status) override;
    void removeSignature(unsigned int) override {}
    void clearSignatureList() override {}
    unsigned int getEvidenceRecordCount() override;
    ZuPtr<ZuZipEvidenceRecord> getEvidenceRecord(unsigned int index) override;

    // What an archive that is written from this one's items has to keep.
    ZU_ENCRYPT_METHOD getDirectoryEncryption(unsigned int* keyBits, unsigned int* flags) override;
    ZuCryptoMethod* getCentralMethod() const override;
    std::span<unsigned char const> getCentralExtraFields() override;

protected:
    ~ZipExtractArchive() override;

    // Whether the item's data end where a descriptor stands, because nobody has told their length yet.
    virtual bool endsAtDescriptor(ZipArchiveItem& item) const;
    ZuPtr<ZipDS> signatureEngine_;

    // Tells the listeners how an item got into the tree; false when it has no place there.
    bool reportListed(ArchiveContext* context, ZipArchiveItem& item, ZuArchiveItem* entry, unsigned long long done,
                      unsigned long long total);
    // What the folders without an entry take at least in archives of real files.
    unsigned long long leastSizeWithFolders() const
    {
        constexpr unsigned int usualDistance = 24;
        return surplusFolders() * usualDistance;
    }

    ZuPtr<ZuStream> getDecompressStream(ZuStream* source, ZipArchiveItem& item);
    ZuPtr<ZuStream> makeDecoder(ZuStream* source, ZU_COMPRESS_METHOD method, unsigned long long size,
                                unsigned short generalFlags);
    // extractor_decrypt.cpp, extractor_strong_decrypt.cpp. Failures to find a key are thrown.
    ZuPtr<ZuStream> getDecryptStream(ArchiveContext* context, ZuStream* data, ZipArchiveItem* item);
    ZuPtr<ZuStream> getStrongDecryptStream(ArchiveContext* context, ZuStream* data, ZipArchiveItem* item);

private:
    static constexpr unsigned int deepestWrapper = 16;

    // extractor_directory.cpp
    struct Loading;
    void loadCentralDirectory(ArchiveContext* context, ZuDate* date);
    ZuPtr<ZuStream> getCentralDirStream(ArchiveContext* context, ZuPtr<ZuStream>* decrypting = nullptr);
    unsigned int checkCodedDirectory(ArchiveContext* context, HashStream* decoded, ZuStream* decrypting);
    void seekDirectory();
    void readArchiveExtraData(ZuStream* stream, Loading& loading);
    std::optional<std::uint32_t> findFirstHeader(ZuStream* stream, Loading& loading);
    void loadItem(HashStream& headers, Loading& loading);
    bool hasBytes(Loading& loading, unsigned long long size);
    bool mayDecodeTo(unsigned long long size, Loading& loading);
    void checkGrowth(ZuStream* stream, ZipArchiveItem& item, Loading& loading);
    void loadAltStreams();
    void findProgramInFront(Loading const& loading);
    void completeCutItems(Loading const& loading);
    void resolveInfoZIPItems();
    void openInnerArchive(ZuArchiveContext* context);

    // extractor_signatures.cpp
    // What ZipSignatureState tells of the directory's signature; 0 when the archive isn't any more what was signed.
    unsigned int getSignatureState() const;
    void hashHeadersFrom(std::span<unsigned char const> first, HashStream& headers);
    void verifyDirectory(ArchiveContext* context, HashStream& headers, ZuStream* plain, ZuDate* date);

    // extractor_verify.cpp
    bool hasOpenEnd(ZipArchiveItem& item) const;
    bool hasRightSize(ZipArchiveItem& item, unsigned long long size) const;
    unsigned long long mostBytes(ZipArchiveItem& item) const;
    // What came of an item's data on their way to a target.
    struct Reading;
    Reading readItem(ZipArchiveItem& item, ZuStream* source, ZuStream* target);
    void tryOtherPasswords(ArchiveContext& context, ZipArchiveItem& item, unsigned int flags, ZuStream* target,
                           unsigned long long start, Reading& reading);
    // Answers a status, 0 when all is well.
    unsigned int checkData(ZipArchiveItem& item, HashStream& hashes, unsigned long long size, ZuStream* archiveStream,
                           ZuStream* decryptStream);

    // extractor_sequential.cpp
    enum class Walk { extracted, passed, stopped, truncated };
    Walk extractLocalItem(ExtractionPass& pass, ZuStream* stream, unsigned int flags);
    void reportLostLink(ZuArchiveContext* context, ZipArchiveItem& entry);
    void reportLostEntries(ZuArchiveContext* context);
    Walk passOver(ZuArchiveContext* context, ZipArchiveItem& item, ZuStream* stream, unsigned int flags);

    ZuPtr<ZipExtractArchive> innerArchive_;
    unsigned int wrapperDepth_ = 0;
    ZipCentralDirEnd end_;
    ZipCentralExtraData extraData_;
    ZuPtr<ZuCryptoMethod> centralMethod_;
    ZuPtr<LocalHeaderSource> localHeaders_;
    std::function<bool()> isChanged_;
};
