// The editable archive. Its tree holds the reader's own items until they are changed: a change that the stored data
// survive is made on them in place, any other turns them into a DelayArchiveItem, which knows by its links where the
// data come from. A save writes the whole tree anew.
//
// One thread at a time works with it, except for the workers of its own save.

#pragma once

#include "archive/archive_context.h"
#include "archive/editable/delay_archive_item.h"
#include "archive/editable/file_version.h"
#include "archive/editable/hard_links.h"
#include "archive/options/archive_options.h"
#include "archive/tree/archive_folder.h"

#include <Brimcore/archive/delay_archive.h>

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>

class DataLinkFile;
class DirectoryProperties;
struct ExtractionPass;

class DelayArchive : public ZuCounted<ZuDelayArchive> {
public:
    // source is what the archive starts with; without it the type decides.
    static ZuPtr<DelayArchive> create(ZuSession* session, ZU_ARCHIVE_TYPE type, ZuExtractArchive* source,
                                      ZuArchiveOptions* options);
    DelayArchive(ZuSession* session, ZU_ARCHIVE_TYPE type, ZuExtractArchive* source);
    ~DelayArchive() override;

    void* getInterface(unsigned int id) override;

    // delay_archive_load.cpp
    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override
    {
        return rootFolder_.itemIterator(flags, recurse, sort, exclude);
    }
    unsigned int itemCount(unsigned int flags, bool recurse) override { return rootFolder_.itemCount(flags, recurse); }
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override
    {
        return rootFolder_.getItem(index, flags);
    }
    ZuArchiveItem* findItem(wchar_t const* path, unsigned int flags) override
    {
        return rootFolder_.findItem(path, flags);
    }
    unsigned int getArchiveFlags() override { return archiveFlags_; }
    void setArchiveFlags(unsigned int flags) override;
    ZuArchiveOptions* getArchiveOptions() override { return archiveOptions_; }
    ZU_ARCHIVE_TYPE getArchiveType() override { return archiveType_; }
    wchar_t const* getComment() override;
    unsigned long long getCompressSize() override;
    ZuItemOptions* getItemOptions() override { return itemOptions_; }
    unsigned int getSegmentCount() override { return source_ ? source_->getSegmentCount() : 1; }
    ZuSession* getSession() override { return session_; }
    unsigned long long getSize() override;
    unsigned int getStat(ZuStat* stat) override;
    unsigned int getDelayFlags(bool recompute) override;
    bool lock(ZuArchiveContext* context, ZU_EXTRACT_LT type) override;
    bool unlock(ZuArchiveContext* context, ZU_EXTRACT_LT type) override;
    unsigned int queryLockCount(ZU_EXTRACT_LT type) override;

    HardLinks const& getHardLinks() const { return hardLinks_; }

    // delay_archive_edit.cpp
    void setComment(wchar_t const* comment) override;
    ZuArchiveFolder* addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                               ZuItemOptions* options) override;
    ZuArchiveItem* addLink(ZuArchiveContext* context, ZuStat& stat, ZuDataLink* link, ZuArchiveFolder* folder,
                           ZuItemOptions* options, unsigned int flags) override;
    ZuPtr<ZuDataLink> createLocalLink(ZuArchiveItem* item) override;
    ZuPtr<ZuDataLink> createRemoteLink(ZuArchiveItem* item) override;
    ZuArchiveItem* modifyItem(ZuArchiveContext* context, ZuArchiveItem* item, ZuStat* stat, ZuArchiveFolder* folder,
                              ZuDataLink* link, ZuItemOptions* options) override;
    unsigned int modifyItemFlags(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int set, unsigned int clear,
                                 bool recurse) override;
    ZuArchiveItem* renameItem(ZuArchiveContext* context, ZuArchiveItem* item, ZuArchiveFolder* folder,
                              wchar_t const* name) override;

    // delay_archive_add_files.cpp
    ZuArchiveItem* addFile(ZuArchiveContext* context, wchar_t const* path, ZuArchiveFolder* folder,
                           wchar_t const* storedName, ZuItemOptions* options, ZuItemFilter* filter,
                           unsigned int flags) override;
    unsigned int addFilePattern(ZuArchiveContext* context, wchar_t const* pattern, ZuArchiveFolder* folder,
                                ZuItemOptions* options, ZuItemFilter* filter, unsigned int flags) override;

    // delay_archive_read.cpp
    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;
    unsigned long long extractToStream(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* target,
                                       unsigned int flags) override;
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override;
    unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                unsigned int flags) override;
    ZuPtr<ZuStream> getSfxStream() override { return source_ ? source_->getSfxStream() : ZuPtr<ZuStream>(); }
    unsigned int extractFile(ZuArchiveContext* context, ZuArchiveItem* item, wchar_t const* targetPath,
                             ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                             unsigned int flags) override;
    unsigned int extractFilePattern(ZuArchiveContext* context, wchar_t const* pattern, wchar_t const* targetPath,
                                    ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                                    unsigned int flags) override;
    unsigned int extractFileSet(ZuArchiveContext* context, ZuArchiveItemSet* set, wchar_t const* targetPath,
                                ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                                unsigned int flags, unsigned int includeFlags, unsigned int excludeFlags,
                                unsigned int recurse) override;

    // delay_archive_save.cpp
    void save(ZuArchiveContext* context, wchar_t const* name, ZuStat const* stat, ZuArchiveOptions* options,
              ZuItemOptions* itemOptions, ZU_ITEM_SORT sort) override;
    ZuPtr<ZuDelayArchive> saveCopy(ZuArchiveContext* context, wchar_t const* name, ZuStat const* stat,
                                   ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options, ZuItemOptions* itemOptions,
                                   ZU_ITEM_SORT sort) override;
    ZuPtr<ZuDelayArchive> saveCopyStream(ZuArchiveContext* context, ZuStream* stream, ZU_ARCHIVE_TYPE type,
                                         ZuArchiveOptions* options, ZuItemOptions* itemOptions,
                                         ZU_ITEM_SORT sort) override;

private:
    // delay_archive_load.cpp
    void load(ZuExtractArchive* source);
    void clear();
    // For the reader, which knows only what was signed.
    void offerChangeCheck(std::function<bool()> isChanged);
    bool isChanged() { return (delayFlags_ & ZuDelayFlag::modified) || rootFolder_.isDirty(); }
    void setOptions(ZuArchiveOptions* options);
    void copyTree(ZuArchiveFolder* from, ArchiveFolder& to, std::vector<ZuArchiveItem*>& hardLinks);
    void rememberArchiveFile();
    ZU_ENCRYPT_METHOD getDirectoryEncryption(unsigned int* keyBits, unsigned int* flags) const;
    void requireEditable() const;
    ZuItemOptions& optionsOr(ZuItemOptions* options) const;

    // delay_archive_edit.cpp
    ZuArchiveItem* newItem(ArchiveContext* context, ZuStat& stat, ZuDataLink* link, ZuArchiveFolder* folder,
                           ZuItemOptions& options, unsigned int flags);
    // What an item of the same name does to a new one.
    struct Placement {
        enum { create, replace, reuse, keep } decision;
        ZuArchiveFolder* folder;
        ZuArchiveItem* existing;
    };
    // Numbers the record's name until the folder has none like it.
    void numberName(ZuArchiveFolder* folder, ZuStat& stat, ZU_NAME_CONVERT mode);
    Placement placeItem(ArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuItemOptions& options,
                        unsigned int flags);
    Placement askListener(ZuItemFilterListener& listener, ZuStat& stat, Placement placement, ZuItemOptions& options);
    ZuArchiveItem* createItem(ZuStat const& stat, ZuDataLink* link, ZuArchiveFolder* folder, ZuItemOptions& options);
    void encryptAsDirectory(DelayArchiveItem& item) const;
    ZuArchiveItem* changeKind(ZuArchiveItem* item, ZuStat& stat);
    ZuArchiveItem* changeIdentity(ZuArchiveItem* item, ZuStat& stat, ZuArchiveFolder* folder);
    DelayArchiveItem* convertItem(ZuArchiveItem* item);
    // Marked deleted, with all below it: a deleted folder is still there for what it holds.
    static bool isGone(ZuArchiveItem* item);
    // Whether the data of the item, or of anything below it, are in the old archive.
    static bool isInOldArchive(ZuArchiveItem* item);

    // delay_archive_add_files.cpp
    struct Adding;
    bool isOwnFile(wchar_t const* path) const;
    ZuArchiveItem* newFile(Adding& adding, wchar_t const* path, ZuStat& stat, ZuArchiveFolder* folder);
    ZuArchiveItem* newFolder(Adding& adding, wchar_t const* path, ZuStat& stat, ZuArchiveFolder* folder);
    void addContents(Adding& adding, wchar_t const* path, ZuArchiveFolder* folder);
    // What lies in a folder that can't be listed is missing in the archive: that must not go unheard.
    void reportUnlisted(Adding& adding, wchar_t const* path, unsigned int status);

    // delay_archive_read.cpp
    std::vector<ZuArchiveItem*> listItems(unsigned int flags, unsigned int exclude);
    unsigned int extractChanged(ExtractionPass& pass, ZuArchiveItem* item, unsigned int flags);

    // delay_archive_save.cpp
    static bool isSplit(ZuArchiveOptions& options);
    ZuPtr<ArchiveOptions> validateOptions(ZuArchiveOptions* options);
    void carryDirectoryMethod(ArchiveContext& context, ArchiveOptions& options, ZU_ARCHIVE_TYPE type);
    // Writing there would destroy what is read at the same time.
    bool isArchiveFile(wchar_t const* path) const;
    bool isArchiveStream(ZuStream* stream) const;
    void saveBegin(ArchiveContext* context, wchar_t const* name, ZuArchiveOptions& options);
    unsigned int saveIncrement(ArchiveContext* context, ZuArchiveItem* item);
    void saveEnd(ArchiveContext* context, unsigned int result);
    // Runs write between the reports of the whole save.
    template <class Write>
    void reported(ArchiveContext* context, wchar_t const* name, ZuArchiveOptions& options, Write const& write);
    ZuStat getTargetArchiveStat(ZuStat const* stat, ZuArchiveOptions& options);
    bool isSolid() { return source_ && (source_->getArchiveFlags() & ZuArchiveFlag::solid); }
    unsigned int flagsToWrite();
    ZU_ARCHIVE_TYPE typeToWrite(ZU_ARCHIVE_TYPE type, ArchiveOptions& options);
    void saveArchive(ArchiveContext* context, ZuCreateArchive* writer, ArchiveOptions& options, ZU_ITEM_SORT sort,
                     bool replacing);
    // 317 when somebody has written to the file out of which entries are copied: there is something else in it now.
    void requireUnchangedSource();
    void passDirectoryProperties(ZuCreateArchive* writer, ArchiveOptions& options);
    void passRecipients(ZuCreateArchive* writer);
    void saveInPlace(ArchiveContext* context, wchar_t const* path, ZuStat const* stat, ArchiveOptions& options,
                     ZU_ITEM_SORT sort);
    ZuPtr<ZuExtractArchive> writeOver(ArchiveContext* context, wchar_t const* path, wchar_t const* temporary,
                                      ZuStat const& stat, ArchiveOptions& options, ZU_ITEM_SORT sort,
                                      std::function<bool()> const& mayReplace);
    ZuPtr<ZuExtractArchive> reopened(ZuExtractArchive* archive, wchar_t const* path, ZU_ARCHIVE_TYPE type,
                                     FileVersion const& written, ArchiveOptions& options);
    void saveElsewhere(ArchiveContext* context, wchar_t const* name, wchar_t const* fullPath, ZuStat const* stat,
                       ArchiveOptions& options, ZU_ITEM_SORT sort);
    ZuPtr<ZuExtractArchive> writeFile(ArchiveContext* context, wchar_t const* name, ZU_ARCHIVE_TYPE type,
                                      ZuStat const& stat, ArchiveOptions& options, ZU_ITEM_SORT sort);
    void finishSave(ArchiveContext* context, ZuExtractArchive* archive, ArchiveOptions& options);

    // delay_archive_tree_writer.h
    class TreeWriter;

    // delay_archive_remove_sources.cpp
    void saveComplete(ArchiveContext* context, ZuArchiveOptions& options);
    void saveCompleteDeleteSource(ArchiveContext* context, ZuArchiveItem* item, DataLinkFile const& source,
                                  ZU_FILE_WIPE wipeMode);

    ZuPtr<ZuArchiveOptions> archiveOptions_;
    ZuPtr<ZuItemOptions> itemOptions_;
    ArchiveFolder rootFolder_;
    // Stays open: unchanged items and the links of changed ones read from it.
    ZuPtr<ZuExtractArchive> source_;
    // What the source's directory knows; null where the format has none.
    DirectoryProperties* directory_ = nullptr;
    ZuString archiveName_;
    ZuString archivePath_;
    // The archive's file as it was when it was opened, before it was read.
    std::optional<FileVersion> archiveFile_;
    unsigned int archiveFlags_ = ZuArchiveFlag::caseSensitive;
    ZU_ARCHIVE_TYPE archiveType_;
    unsigned int delayFlags_ = 0;
    unsigned int delaySnapshot_ = 0;
    HardLinks hardLinks_;
    // The last one made for each name that was taken in a folder.
    std::map<std::pair<ZuArchiveFolder*, std::wstring>, std::wstring> numberedNames_;
    ZuString comment_;
    ZuPtr<ZuSession> session_;

    // How far the save has come that runs now
    std::atomic<unsigned int> itemsDone_ = 0;
    unsigned int itemsTotal_ = 0;

    // While there is no source that counts them
    unsigned int sharedLocks_ = 0;
    unsigned int streamLocks_ = 0;
    unsigned int exclusiveLock_ = 0;
    std::mutex lockMutex_;
};
