// The base of the readers of all formats.

#pragma once

#include "archive/archive_context.h"
#include "archive/editable/file_version.h"
#include "archive/tree/archive_root_folder.h"

#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/archive/options/item_options.h>

#include <unordered_map>

class ExtractArchive : public ZuCounted<ZuExtractArchive> {
public:
    ~ExtractArchive() override;

    // What the reader doesn't know is asked of its stream.
    void* getInterface(unsigned int id) override;

    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override;
    unsigned int itemCount(unsigned int flags, bool recurse) override;
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override;
    ZuArchiveItem* findItem(wchar_t const* path, unsigned int flags) override;
    unsigned int getArchiveFlags() override;
    void setArchiveFlags(unsigned int flags) override { archiveFlags_ = flags; }
    ZuArchiveOptions* getArchiveOptions() override { return archiveOptions_; }
    wchar_t const* getComment() override { return rootFolder_->getComment(); }
    unsigned long long getCompressSize() override;
    ZuItemOptions* getItemOptions() override { return itemOptions_; }
    unsigned int getSegmentCount() override { return rootFolder_->getSegmentCount(); }
    ZuSession* getSession() override { return session_; }
    unsigned long long getSize() override;
    unsigned int getStat(ZuStat* stat) override;

    unsigned long long extractToStream(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* target,
                                       unsigned int flags) override;
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override;
    unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                unsigned int flags) override;
    ZuPtr<ZuStream> getSfxStream() override;
    bool lock(ZuArchiveContext* context, ZU_EXTRACT_LT type) override;
    bool unlock(ZuArchiveContext* context, ZU_EXTRACT_LT type) override;
    unsigned int queryLockCount(ZU_EXTRACT_LT type) override;

    virtual void closeStream();
    // A stream comes with the tree that belongs to it, or without both.
    virtual void initialize(ZuSession* session, ZuArchiveOptions* archiveOptions, ZuItemOptions* itemOptions,
                            ZuStream* stream, ArchiveRootFolder* rootFolder);
    virtual bool initializeStream(ZuStream* stream);
    virtual bool loadDirectory(ZuArchiveContext* context) = 0;

    // The status that ended the loading of the directory early; what was read by then can be extracted, but the archive
    // must not be replaced by what is left of it.
    unsigned int getLoadStatus() const { return loadStatus_; }

    // The file as it was before anything was read from it. Nothing for an archive that isn't in a file of its own.
    std::optional<FileVersion> const& getFile() const { return file_; }

protected:
    // As initializeStream, for formats that can't be read front to back: what comes down a pipe is copied first.
    bool initializeWayBack(ZuStream* stream);
    // target, with the line ends that the extraction flags ask for.
    static ZuPtr<ZuStream> prepareExtractTarget(ZuStream* target, unsigned int flags);
    // Marks the targets of so many links.
    void establishLink(unsigned int linkCount);
    // Two bytes of a path make a folder. In archives of real files far fewer folders have no entry of their own: how
    // many there are beyond what any archive may have.
    unsigned long long surplusFolders() const
    {
        constexpr unsigned int anyArchive = 4096;
        unsigned int const count = rootFolder_->getImpliedFolders();
        return count > anyArchive ? count - anyArchive : 0;
    }
    // For formats that compress their headers, where the same path costs nothing the second time.
    bool hasTooManyFolders(unsigned long long entryCount) const
    {
        constexpr unsigned int usualDepth = 16;
        return surplusFolders() > entryCount * usualDepth;
    }
    // For readers that meet the entries once more, and find no names in them that tell them apart.
    std::unordered_map<unsigned long long, ZuArchiveItem*> itemsByOffset();
    // The stream to read from: the context's own while several threads read.
    ZuPtr<ZuStream> streamFor(ZuArchiveContext* context);

    unsigned int archiveFlags_ = ZuArchiveFlag::caseSensitive;
    ZuPtr<ArchiveRootFolder> rootFolder_;
    ZuPtr<ZuSession> session_;
    ZuPtr<ZuArchiveOptions> archiveOptions_;
    ZuPtr<ZuItemOptions> itemOptions_;
    ZuPtr<ZuStream> archiveStream_;
    unsigned int loadStatus_ = 0;

private:
    std::optional<FileVersion> file_;
    unsigned int sharedLocks_ = 0;
    unsigned int streamLocks_ = 0;
    ZuPtr<ZuStream> unreadStream_;
    std::mutex lockMutex_;
};
