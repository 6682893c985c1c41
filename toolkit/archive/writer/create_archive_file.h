// Gives any writer the means to take its items from the disk.

#pragma once

#include "archive/create_archive.h"
#include "archive/writer/visited_folders.h"

#include <Brimcore/archive/create_archive_file.h>

// Puts reading from the disk in front of a writer that only needs to know how to store items.
// addFile and addFilePattern work through the private helpers, which end in the writer's addFolder
// and performAddFile. Most other calls go to the writer with their arguments unchanged, while save
// and saveFile check something first. The only state is writer_, so calls made here and calls made
// on the writer itself work on the same archive and can be mixed.
class CreateArchiveFile : public ZuCounted<ZuCreateArchiveFile> {
public:
    static ZuPtr<CreateArchiveFile> create(CreateArchive* writer);
    // Doesn't check for null; create does.
    explicit CreateArchiveFile(CreateArchive* writer) : writer_(writer) {}

    void* getInterface(unsigned int id) override;

    // Without storedName the name is worked out from the full path and the options. Null options
    // stand for the writer's own, and a null filter accepts everything.
    ZuArchiveItem* addFile(ZuArchiveContext* context, wchar_t const* path, ZuArchiveFolder* folder,
                           wchar_t const* storedName, ZuItemOptions* options, ZuItemFilter* filter,
                           unsigned int flags) override;
    // The filter goes to the search. In contrast to addFile, no stored name can be given, as there
    // may be many matches.
    unsigned int addFilePattern(ZuArchiveContext* context, wchar_t const* pattern, ZuArchiveFolder* folder,
                                ZuItemOptions* options, ZuItemFilter* filter, unsigned int flags) override;
    // Takes no flags yet: a value other than 0 throws. Null when the writer's save gives no
    // archive.
    ZuPtr<ZuExtractArchiveFile> saveFile(ZuArchiveContext* context, unsigned int flags) override;

    // All else is the writer's.
    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override
    {
        return writer_->itemIterator(flags, recurse, sort, exclude);
    }
    unsigned int itemCount(unsigned int flags, bool recurse) override { return writer_->itemCount(flags, recurse); }
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override { return writer_->getItem(index, flags); }
    ZuArchiveItem* findItem(wchar_t const* path, unsigned int flags) override { return writer_->findItem(path, flags); }
    unsigned int getArchiveFlags() override { return writer_->getArchiveFlags(); }
    void setArchiveFlags(unsigned int flags) override { writer_->setArchiveFlags(flags); }
    ZuArchiveOptions* getArchiveOptions() override { return writer_->getArchiveOptions(); }
    ZU_ARCHIVE_TYPE getArchiveType() override { return writer_->getArchiveType(); }
    wchar_t const* getComment() override { return writer_->getComment(); }
    unsigned long long getCompressSize() override { return writer_->getCompressSize(); }
    ZuItemOptions* getItemOptions() override { return writer_->getItemOptions(); }
    unsigned int getSegmentCount() override { return writer_->getSegmentCount(); }
    ZuSession* getSession() override { return writer_->getSession(); }
    unsigned long long getSize() override { return writer_->getSize(); }
    unsigned int getStat(ZuStat* stat) override { return writer_->getStat(stat); }
    void setComment(wchar_t const* comment) override { writer_->setComment(comment); }
    // The caller writes the data into out and then calls addItemEnd; nothing is read from the
    // disk.
    ZuArchiveItem* addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuPtr<ZuStream>& out,
                                ZuItemOptions* options) override
    {
        return writer_->addItemBegin(context, stat, folder, out, options);
    }
    ZuArchiveItem* addItemEnd(ZuArchiveContext* context, bool keep) override
    {
        return writer_->addItemEnd(context, keep);
    }
    ZuArchiveItem* addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuStream* data,
                           ZuItemOptions* options) override
    {
        return writer_->addItem(context, stat, folder, data, options);
    }
    // Adds the folder alone. What lies in it on the disk comes along only through addFile with the
    // recurse flag.
    ZuArchiveItem* addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                             ZuItemOptions* options) override
    {
        return writer_->addFolder(context, stat, folder, options);
    }
    ZuArchiveItem* addExistingItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                   ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) override
    {
        return writer_->addExistingItem(context, source, item, folder, stat, options);
    }
    // reported calls the writer's abort too, when a failure concerns more than one item.
    unsigned int abort(ZuArchiveContext* context) override { return writer_->abort(context); }
    // Not simply passed on: throws emptyArchive, after an abort, when the writer says that it only
    // destroys.
    ZuPtr<ZuExtractArchive> save(ZuArchiveContext* context) override;

private:
    // What stays the same while one addFile works through a tree.
    struct Adding {
        // May be null, so it is checked before its filter listener is asked for.
        ArchiveContext* context;
        // Never null, as it comes from optionsOr.
        ZuItemOptions* options;
        // Null when everything is wanted. Only then does addContents let files be opened while the
        // folder is listed.
        ZuItemFilter* filter;
        // newFolder looks for recurse in them at each level, and newFile hands them on to the
        // writer.
        unsigned int flags;
        // One object for the whole descent, which is why Adding is passed by reference. A link
        // that leads back to a folder above it is noticed here and not followed in circles.
        VisitedFolders visited;
    };

    ZuItemOptions* optionsOr(ZuItemOptions* options);
    ZuArchiveItem* newFolder(Adding& adding, wchar_t const* path, ZuStat& stat, ZuArchiveFolder* folder);
    // opened is empty unless addContents had the file opened with the listing.
    ZuArchiveItem* newFile(Adding& adding, wchar_t const* path, ZuStat& stat, ZuArchiveFolder* folder,
                           OpenedFile const& opened = {});
    void addContents(Adding& adding, wchar_t const* path, ZuArchiveFolder* folder);
    // What lies in a folder that can't be listed is missing in the archive: that must not go unheard.
    void reportUnlisted(Adding& adding, wchar_t const* path, unsigned int status);
    // Adds one item between its progress reports. Failures of this item alone are reported; others end the archive.
    template <class Add>
    ZuArchiveItem* reported(Adding& adding, wchar_t const* path, unsigned long long size, Add const& add);

    // Holds a counted reference, so the writer lives at least as long as this object.
    ZuPtr<CreateArchive> writer_;
};
