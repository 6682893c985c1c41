// Writes ZIP archives. An item's data pass a hash, the codec and the cipher on their way to the output. The header in
// front of them holds sizes and checksum, so depending on the output it is written last, the data wait in a buffer, or
// a descriptor follows them.

#pragma once

#include "archive/create_archive.h"
#include "archive/progress_stream.h"
#include "zip/crypto/crypto_method_cache.h"
#include "zip/crypto/object_vector.h"
#include "zip/records/central_dir_end.h"
#include "zip/records/central_extra_data.h"
#include "zip/signature/signature_engine.h"
#include "zip/writer/create_item_data.h"

#include <Brimcore/archive/items/alternate_streams.h>

#include <functional>

// A bit of the item options, besides those of ZuItemOption: the compressed form stays, even where it is the longer one.
inline constexpr unsigned short keepCompressed = 0x0100;

namespace ZipArchiveFlag {

// Headers come before their data, with descriptors behind them.
inline constexpr unsigned int streamed = 0x200;

} // namespace ZipArchiveFlag

class ZipCreateArchive : public CreateArchive,
                         public ZuCreateArchiveAltStream,
                         public ZuZipEvidenceRecordList,
                         public TakesCentralExtraData,
                         public TakesCertificates {
public:
    static ZuPtr<ZipCreateArchive> create() { return makeObject<ZipCreateArchive>(); }

    unsigned int addRef() override { return doAddRef(); }
    unsigned int release() override { return doRelease(); }
    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_ZIP; }

    // item_pipeline.cpp
    ZuArchiveItem* addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuPtr<ZuStream>& out,
                                ZuItemOptions* options) override;
    ZuArchiveItem* addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                  ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags) override;
    ZuArchiveItem* addItemEnd(ZuArchiveContext* context, bool keep) override;
    ZuArchiveItem* addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuStream* data,
                           ZuItemOptions* options) override;
    ZuArchiveItem* addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, wchar_t const* path,
                             ZuStream* data, ZuItemOptions* options, unsigned int addFlags) override;
    ZuArchiveItem* addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                             ZuItemOptions* options) override;
    unsigned int abort(ZuArchiveContext* context) override;

    // copy_items.cpp
    ZuArchiveItem* copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                            ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) override;

    // alt_streams.cpp. The item is one of this writer's.
    ZuArchiveItem* addItemAltStream(ZuArchiveContext* context, ZuArchiveItem* item, wchar_t const* name,
                                    unsigned int kind, ZuStream* data, ZuItemOptions* options,
                                    unsigned int flags) override;
    ZuArchiveItem* addExistingItemAltStream(ZuArchiveContext* context, ZuExtractArchive* source,
                                            ZuArchiveItem* sourceStream, ZuArchiveItem* item, wchar_t const* name,
                                            unsigned int kind, ZuItemOptions* options, unsigned int flags) override;

    // save_archive.cpp
    // 104 for one that is too long: when the archive is saved, it would cost all of it.
    void setComment(wchar_t const* comment) override;
    void initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream, ZuArchiveOptions* options,
                    unsigned int flags) override;
    ZuPtr<ZuExtractArchive> save(ZuArchiveContext* context) override;
    // The archive's own extra fields, taken over from the archive that this one replaces.
    void setCentralExtraData(unsigned char const* data, unsigned int size) override;
    // Certificates that go into the archive, by the id of the extra field that holds them.
    void setCertificateStore(unsigned short id, ZuCertificateStore* store) override;
    unsigned int getEvidenceRecordCount() override;
    ZuPtr<ZuZipEvidenceRecord> getEvidenceRecord(unsigned int index) override;

protected:
    ~ZipCreateArchive() override;

    ZuArchiveItem* insertItem(ZipArchiveItem* source, ZuStat* stat, ZuArchiveFolder* folder, ZuItemOptions* options,
                              unsigned int addFlags, ZipCreateItemData& data);
    void setEncryptMethod(ZuItemOptions* options, ZipCreateItemData& data);

    // Steps that the writer with several threads does in another way.
    // Held for the tree, the count of its items and the encryption methods.
    virtual std::unique_lock<std::recursive_mutex> lockShared() { return {}; }
    virtual void openBuffer(ZipCreateItemData& data);
    // Where the codec is kept for the next item.
    virtual ZuPtr<CompressStream>& cachedCodec() { return cachedCompressStream_; }
    // The header, then the data that wait in the buffer, if there are any.
    virtual void writeItem(ZipCreateItemData& data);
    void measureLocalHeader(ZipCreateItemData& data);
    void writeMeasuredItem(ZipCreateItemData& data);
    // For what goes to the output without a buffer.
    virtual void withOutput(ZipCreateItemData&, std::function<void()> const& write) { write(); }

    // Reports the item's end, and does away with the item or, where that can't help, with the archive.
    template <class Action>
    void guardItem(ZipCreateItemData& data, Action action)
    {
        try {
            action();
        } catch (ZuException const& failure) {
            itemFailed(data, failure.getStatus());
            throw;
        } catch (...) {
            itemFailed(data, ZuStatus::foreignException);
            throw;
        }
    }
    bool isOutput(ZuExtraStat::Info const& file) override;
    virtual void itemFailed(ZipCreateItemData& data, unsigned int status);
    virtual void rollbackItem(ZipCreateItemData& data);
    virtual void requireOutput();
    // Completes the item whose data the caller writes: no other can be written beside it. 1003 once the archive is
    // saved, when a failure would delete it.
    void requireFreeOutput();
    void beginItem(ZipCreateItemData& data);
    void endItem(ZipCreateItemData& data, unsigned int result);
    void countItem(ZipCreateItemData& data);

    ZuCompressMethod getCompressMethod(ZuStat const& stat, ZuItemOptions* options);
    // For items without data: stored, unencrypted, with the checksum of nothing.
    void setupEmptyItem(ZuItemOptions* options, ZipCreateItemData& data);

    // item_data.cpp
    enum class Output { direct, buffered, streamed };

    // Writes an item's data to a stream, from the beginning each time.
    using Feed = std::function<void(ZuStream*)>;

    virtual Output chooseOutput(ZipCreateItemData const& data) const;
    // The item begins where the output stands.
    void placeItem(ZipCreateItemData& data);
    // Writes the data once, or a second time as they are when compressing made them larger.
    void writeData(ZuCompressMethod method, Feed const& feed, ZuItemOptions* options, ZipCreateItemData& data);
    // The codec writes into a chain that ends at output. Beyond limit compressed bytes it isn't worth to go on.
    void openItem(ZuCompressMethod const& wanted, Output output, unsigned long long limit, ZipCreateItemData& data);
    void reserveLocalHeader(ZipCreateItemData& data);
    void writeOpenHeader(ZipCreateItemData& data);
    // Takes the item's data, which go through hash, codec and cipher. It has to be closed before closeStreams. total is
    // what listeners hear of their size.
    ZuPtr<ProgressStream> openInput(ZuItemOptions* options, unsigned long long total, ZipCreateItemData& data);
    // False when the data turned out larger than before and may still be stored.
    bool moveData(Feed const& feed, ZuItemOptions* options, ZipCreateItemData& data);
    void closeStreams(ZipCreateItemData& data);
    void finishItem(Output output, ZipCreateItemData& data);
    void takeBackData(ZipCreateItemData& data);
    unsigned long long storedSize(unsigned long long compressBytes, ZipCreateItemData const& data) const;
    ZuPtr<CompressStream> getCompressStream(ZuStream* target, ZuCompressMethod const& method);

    // item_data_buffered.cpp
    void copyBuffer(ZipCreateItemData& data);

    // item_hashes.cpp
    void setupHash(ZuStream* stream, ZuItemOptions* options, ZipCreateItemData& data);
    void saveHash(ZipCreateItemData& data);
    // Makes those of the signatures that setupHash listed that the item doesn't have yet; answers how many it has.
    unsigned int signHash(ZipCreateItemData& data);

    // encryption_setup.cpp
    // Both write what has to stand in front of the encrypted data.
    ZuPtr<ZuStream> getStrongEncryptStream(ZuStream* output, ZipCreateItemData& data);
    ZuPtr<ZuStream> encryptTraditionally(ZuStream* output, ZipCreateItemData& data);

    // Bits of ZipHeaderFlag
    unsigned int headerFlags_ = 0;
    unsigned int nameCodePage_ = 0;
    unsigned long long itemCount_ = 0;
    unsigned int linkCount_ = 0;

private:
    // item_pipeline.cpp
    // Begins where the stream stands, each time.
    static Feed feedOf(ZuStream* source);
    static Feed feedOfLink(ZipCreateItemData& data);
    static bool canRepeat(ZuStream& source);
    // An empty feed leaves an item without data.
    void saveItem(ZuCompressMethod method, Feed feed, bool canRepeat, ZuItemOptions* options, ZipCreateItemData& data);

    // encryption_setup.cpp
    bool encryptsNewItems(ZuItemOptions& options) const;
    struct Secret;
    // False when neither password nor certificate was given. Without an item it is the directory's encryption.
    bool setupStrongEncryption(ArchiveContext* context, ZU_ENCRYPT_METHOD algorithm, unsigned int keyBits,
                               unsigned int flags, ZuCertificateStore* recipients, ZipCreateItemData& data);
    Secret askForSecret(ArchiveContext* context, unsigned int wanted, bool storeToo, ZipCreateItemData& data);
    // Both answer empty when there is no secret to encrypt with.
    ZuPtr<CryptoMethodCache> chooseEncryption(ArchiveContext* context, unsigned int algorithm, unsigned int keyBits,
                                              unsigned int flags, ZuCertificateStore* recipients,
                                              ZipCreateItemData& data);
    ZuPtr<CryptoMethodCache> makeEncryption(ArchiveContext* context, unsigned int algorithm, unsigned int keyBits,
                                            unsigned int flags, ZuCertificateStore* recipients,
                                            ZipCreateItemData& data);
    ZuPtr<CryptoMethodCache> findEncryption(unsigned int algorithm, unsigned int keyBits, unsigned int flags,
                                            ZuCertificateStore* recipients, bool asksListener);
    // Takes the key of the directory, with the recipients that come with it; null is none.
    void takeCentralMethod(ZuObject* encryption);
    void markEncrypted(ZuCryptoMethod& method, ZipArchiveItem& item);
    void setupEntryKey(ZuCryptoMethod& method, ZipCreateItemData& data);

    // copy_items.cpp
    // Another way to read the archive that entries are copied from, for small ones in the order of the tree.
    ZuPtr<ZuStream> windowsOver(ZuStream* archive);
    void writeCopy(ZuExtractArchive* source, ZipArchiveItem* sourceItem, ZuItemOptions* options,
                   ZipCreateItemData& data);
    void copyEntry(ZuExtractArchive* source, ZipArchiveItem* sourceItem, ZuItemOptions* options,
                   ZipCreateItemData& data);
    enum class CopyWay { headerOnly, empty, asStored, encryptedAnew, codedAnew };
    // Changes nothing of the copy.
    CopyWay chooseCopyWay(ZuExtractArchive& source, ZipArchiveItem& sourceItem, unsigned short wanted,
                          ZipCreateItemData& data);
    void copyFolder(ZuExtractArchive& source, ZipArchiveItem& sourceItem, bool keepsLocalFields,
                    ZipCreateItemData& data);
    void copyEmpty(ZipCreateItemData& data);
    void copyAsStored(ZuExtractArchive* source, ZipArchiveItem* sourceItem, bool keepsLocalFields,
                      ZipCreateItemData& data);
    unsigned short getCopyOptions(ZuItemOptions& options) const;
    void signCopy(ZuExtractArchive& source, ZipArchiveItem& sourceItem, ZuItemOptions& options,
                  ZipCreateItemData& data);
    void keepCertificates(ZuExtractArchive& source);
    ZuArchiveItem* addForeignItem(ZuArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& sourceItem,
                                  ZuStat& stat, ZuArchiveFolder* folder, ZuItemOptions* options);
    void copyRaw(ZuExtractArchive* source, ZipArchiveItem* sourceItem, std::span<unsigned char const> localFields,
                 ZipCreateItemData& data);
    void dropEncryption(ZuExtractArchive* source, ZipArchiveItem* sourceItem, ZipCreateItemData& data);
    void requireWholeEntry(ZuExtractArchive& source, ZipArchiveItem& sourceItem, ZipCreateItemData& data);
    unsigned long long checkData(ZuExtractArchive& source, ZipArchiveItem& sourceItem, ZipCreateItemData& data);
    void encryptAgain(ZuExtractArchive* source, ZipArchiveItem* sourceItem, ZuItemOptions* options,
                      ZipCreateItemData& data);
    void encodeAgain(ZuExtractArchive* source, ZipArchiveItem* sourceItem, ZuItemOptions* options,
                     ZipCreateItemData& data);
    void requireContext(ZipCreateItemData& data);

    // alt_streams.cpp
    ZipArchiveItem& ownerOfStreams(ZuArchiveItem* item);
    void describeAltStream(ZipArchiveItem& stream, wchar_t const* name, ZipArchiveItem& owner);
    void attachAltStream(ZipArchiveItem& owner, unsigned int kind, ZipCreateItemData& data);
    void writeAltStreamCopy(ZuArchiveContext* context, ZuExtractArchive* source, ZipArchiveItem& stream,
                            ZuItemOptions* options, ZipCreateItemData& data);
    void copyAltStream(ZuArchiveContext* context, ZuExtractArchive* source, ZipArchiveItem& stream,
                       ZipArchiveItem& owner, ZuItemOptions* options);

    // item_hashes.cpp
    bool signsEverything() const;
    void requestSignatures(ZuItemOptions& options, ZipCreateItemData& data);
    // 1120 when none could be made though each item must have one.
    void saveSignatures(ZipCreateItemData& data);
    void sign(ZipSignRequest const& request, ZipCreateItemData& data);

    // save_archive.cpp, central_headers.cpp
    struct Directory;
    void writeProgram(ZuSfxEngine& engine);
    void saveProgramSettings(ZuSfxEngine& engine, ZuSfxOptions& settings);
    void setupDirectoryEncryption(ZuArchiveContext* context);
    void openDirectory(Directory& directory, ArchiveContext* context);
    void hashDirectory(Directory& directory);
    void closeDirectory(Directory& directory);
    void signDirectory(Directory& directory, ArchiveContext* context);
    void writeArchiveFields(Directory& directory);
    void writeCentralHeaders(Directory& directory, ArchiveContext* context);
    unsigned long long takeRoomInVolume(unsigned int size, unsigned int behind);
    void directoryFailed(ZuArchiveContext* context, unsigned int status);
    ZuPtr<ZuExtractArchive> reopen(ZuArchiveContext* context, ZipCentralDirEnd const& end);

    ZuPtr<ZipDS> signatureEngine_;
    // The certificates of the archives that signed items were copied from.
    std::vector<ZuPtr<ZuCertificateStore>> certificateStores_;
    // Shared with other writers through the context.
    ZuPtr<ObjectVector> encryptMethodCache_;
    // While it is set, every item is encrypted with it.
    ZuPtr<ZuCryptoMethod> centralMethod_;
    ZipCentralExtraData centralExtraData_;
    ZuPtr<ZuStream> copiedArchive_;
    ZuPtr<ZuStream> copyWindows_;
    ZuPtr<CompressStream> cachedCompressStream_;
    ZuPtr<ZuStream> cachedBuffer_;
    // The item whose data the caller writes.
    ZuPtr<ZipCreateItemData> pendingItem_;
    bool isSaved_ = false;
    Output pendingOutput_ = Output::direct;
};
