// Writes the items of an archive to the disk, by the rules of its item options. One object serves one call.

#pragma once

#include "archive/archive_context.h"
#include "archive/extract/target_folder.h"

#include <Brimcore/archive/extract_archive_file.h>
#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/archive/options/item_options.h>

#include <functional>
#include <optional>
#include <set>
#include <vector>

class ExtractFile {
public:
    ExtractFile(ZuArchiveContext* context, ZuExtractArchive* archive, ZuItemOptions* itemOptions);
    virtual ~ExtractFile() = default;

    // The number of items that were extracted: for a folder itself and, with recursion, what lies below it. base is the
    // folder from which paths count.
    unsigned int extractItem(ZuArchiveItem* item, wchar_t const* destination, ZuArchiveFolder* base,
                             ZuItemFilter* filter, unsigned int flags);

    // Most tools store where a link points as the link's data, at whose end the stream stands. Throws when that is no
    // path.
    static ZuString linkTargetIn(ZuStream* data);

protected:
    // As extractItem, for one that was not named but found: it may have to stay out.
    unsigned int extractFound(ZuArchiveItem* item, wchar_t const* destination, ZuArchiveFolder* base,
                              ZuItemFilter* filter, unsigned int flags);

    // After every item; 4 cancels.
    virtual unsigned int reportItem(ZuArchiveItem*, wchar_t const* /*path*/, unsigned int /*flags*/) { return 0; }

    // Where the data of an item go: a file, a special node that is there, or nowhere.
    struct Target {
        std::optional<TargetFile> file;
        ZuPtr<ZuStream> node;
        ZuStream* getStream() { return file ? file->getStream() : static_cast<ZuStream*>(node); }
    };

    // Whether an item may be written there at all (0), and which of its metadata are to be applied.
    unsigned int checkTargetFile(ZuArchiveItem* item, ZuString& path, ZuStat& stat);
    unsigned int checkTargetFolder(ZuArchiveItem* item, ZuString& path, ZuStat& stat, unsigned int flags);
    // Finds the place for a file's data, under another name if need be. Without a stream the data go nowhere.
    void openTargetFile(Target& target, ZuString& path, ZuStat& stat);

    // The folder's metadata are kept until all files are in it: a folder may forbid to take any.
    void makeFolder(ZuArchiveItem* item, ZuString const& path, ZuStat const& stat);
    void applyFolderStats();
    // When the extraction fails, nothing is left of it. Whoever cancels keeps what he has got.
    void tryExtraction(std::function<void()> const& extract);

    ZuString itemTargetPath(ZuString const& name, wchar_t const* folder);
    // The target folder of this call; a destination is set once, at its start.
    TargetFolder& targetFolder() { return *targetFolder_; }
    void setDestination(wchar_t const* destination);
    ZU_PROGRESS itemKind(unsigned int flags) const;
    // A check value that didn't match while the item's data were copied.
    unsigned int takeCheckResult() { return context_ ? context_->takeCheckResult() : 0; }

    // Links and special files, which have no data of their own.
    static bool isNode(ZuStat const& stat);
    unsigned int makeNode(ZuArchiveItem* item, ZuString& path, ZuStat& stat, unsigned int flags);
    // Where an extraction of this archive wrote the item, when path can become a hard link to that file; else empty.
    ZuString writtenPath(ZuArchiveItem* item, ZuString const& path);
    void keepWrittenPath(ZuArchiveItem* item, ZuString const& path);
    // Whatever path the archive gives: a hard link is only made to such a file.
    static void setHardLink(ZuStat& stat, ZuString const& writtenPath);

    ZuPtr<ArchiveContext> context_;
    ZuPtr<ZuItemFilterListener> filterListener_;
    ZuPtr<ZuExtractArchive> archive_;
    ZuPtr<ZuItemOptions> itemOptions_;
    unsigned short statFlags_ = 0;
    // Nested calls leave the folders' metadata to the outermost one.
    unsigned int depth_ = 0;
    // Set when a link that is extracted as a copy brings what this filter lets through of its folder, even if the call
    // itself doesn't go into folders.
    std::optional<ZuPtr<ZuItemFilter>> insideCopies_;
    // Items with one of these flags stay out. An edited archive has the deleted ones until it is saved.
    unsigned int excludeFlags_ = ZuItemFlag::deleted;
    bool staysOut(ZuArchiveItem* item) const { return item->getFlags() & excludeFlags_; }
    // So does what is in such a folder. But a deleted one may have got new files since.
    bool mayHoldWanted(ZuArchiveItem* folder) const
    {
        return !(folder->getFlags() & excludeFlags_ & ~ZuItemFlag::deleted);
    }

private:
    unsigned int extractResolved(ZuArchiveItem* item, wchar_t const* destination, ZuArchiveFolder* base,
                                 ZuItemFilter* filter, unsigned int flags);
    bool mayCopy(ZuArchiveItem* folder);
    unsigned int extractFolder(ZuArchiveItem* item, ZuString& path, ZuStat& stat, ZuItemFilter* filter,
                               unsigned int flags);
    unsigned int extractContents(ZuArchiveItem* item, ZuString const& path, ZuItemFilter* filter, unsigned int flags);
    unsigned int performFolderExtract(ZuArchiveItem* item, ZuString& path, ZuStat& stat, ZuItemFilter* filter,
                                      unsigned int flags);
    bool extractFile(ZuArchiveItem* item, ZuString& path, ZuStat& stat, ZuItemFilter* filter, unsigned int flags);
    unsigned int performFileExtract(ZuArchiveItem* item, ZuString& path, ZuStat& stat, ZuItemFilter* filter,
                                    unsigned int flags);
    void copyData(ZuArchiveItem* item, ZuStream* source, ZuStream* target, wchar_t const* path);
    void extractFileAltStream(ZuArchiveItem* item, wchar_t const* path, unsigned int flags);

    ZuString symbolicLinkTarget(ZuArchiveItem* item, ZuStat const& stat);

    // The answer of the listener to a target that exists, or its silence: 0 goes on with path as it is now.
    unsigned int resolveConflict(ZuString& path, ZuStat const& existing, ZuStat const& stat, bool& replace);
    unsigned int nextFreeName(ZuString& path);
    bool takesData(ZuStat const& item, struct stat const& existing) const;

    std::optional<TargetFolder> targetFolder_;
    ZuString destination_;
    std::vector<ZuStat> folderStats_;
    // Pipes, devices and links, by device and serial number.
    std::set<std::pair<unsigned long long, unsigned long long>> madeNodes_;
    // Folders that are being extracted.
    std::vector<ZuArchiveItem*> inside_;
    unsigned long long visited_ = 0;
    unsigned long long visitLimit_ = 0;
};
