// Gives any reader the means to extract to the disk.

#pragma once

#include <Brimcore/archive/extract_archive_file.h>

// Wraps a reader so that it can be used as a ZuExtractArchiveFile: the three file methods are done
// here, the rest of the interface is handed to the reader unchanged. The file methods pass reader_
// to the extractor, not this object. A change to one of the forwarders below is therefore seen by
// callers of this class, but not by an extraction that it runs.
class ExtractArchiveFile : public ZuCounted<ZuExtractArchiveFile> {
public:
    static ZuPtr<ExtractArchiveFile> create(ZuExtractArchive* reader);
    // Takes the reader unchecked; create is the way in that refuses null.
    explicit ExtractArchiveFile(ZuExtractArchive* reader) : reader_(reader) {}

    void* getInterface(unsigned int id) override;

    // The answer is a count, not a status. An item that the filter rejects, or one whose failure
    // lets the archive go on, isn't counted and raises no exception, so a caller who needs to know
    // about it must listen to the context's progress messages.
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

    // All else is the reader's.
    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override
    {
        // Sort order and exclusions are passed on as they are, so iterating here or on the reader
        // gives the same items.
        return reader_->itemIterator(flags, recurse, sort, exclude);
    }
    unsigned int itemCount(unsigned int flags, bool recurse) override { return reader_->itemCount(flags, recurse); }
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override { return reader_->getItem(index, flags); }
    ZuArchiveItem* findItem(wchar_t const* path, unsigned int flags) override { return reader_->findItem(path, flags); }
    unsigned int getArchiveFlags() override { return reader_->getArchiveFlags(); }
    // Changes the reader itself, so whoever else holds that reader sees the new flags too.
    void setArchiveFlags(unsigned int flags) override { reader_->setArchiveFlags(flags); }
    ZuArchiveOptions* getArchiveOptions() override { return reader_->getArchiveOptions(); }
    ZU_ARCHIVE_TYPE getArchiveType() override { return reader_->getArchiveType(); }
    wchar_t const* getComment() override { return reader_->getComment(); }
    unsigned long long getCompressSize() override { return reader_->getCompressSize(); }
    ZuItemOptions* getItemOptions() override { return reader_->getItemOptions(); }
    unsigned int getSegmentCount() override { return reader_->getSegmentCount(); }
    ZuSession* getSession() override { return reader_->getSession(); }
    unsigned long long getSize() override { return reader_->getSize(); }
    unsigned int getStat(ZuStat* stat) override { return reader_->getStat(stat); }
    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override
    {
        // Goes straight to the reader: item options, filter and target folder play no part when
        // the data go to a stream.
        return reader_->extractStream(context, item, flags);
    }
    unsigned long long extractToStream(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* target,
                                       unsigned int flags) override
    {
        return reader_->extractToStream(context, item, target, flags);
    }
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override
    {
        return reader_->extractVerify(context, item, source, target);
    }
    unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                unsigned int flags) override
    {
        return reader_->extractArchive(context, callback, userData, flags);
    }
    ZuPtr<ZuStream> getSfxStream() override { return reader_->getSfxStream(); }
    // The three lock methods must go to the same reader. If one were answered here, a lock taken
    // through this object could not be matched with its release or its count.
    bool lock(ZuArchiveContext* context, ZU_EXTRACT_LT type) override { return reader_->lock(context, type); }
    bool unlock(ZuArchiveContext* context, ZU_EXTRACT_LT type) override { return reader_->unlock(context, type); }
    unsigned int queryLockCount(ZU_EXTRACT_LT type) override { return reader_->queryLockCount(type); }

private:
    // Set by the constructor and not replaced afterwards. Must not be null.
    ZuPtr<ZuExtractArchive> reader_;
};
