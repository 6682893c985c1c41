// The base of the writers of all formats.

#pragma once

#include "archive/archive_context.h"
#include "archive/options/archive_options.h"
#include "archive/tree/archive_root_folder.h"
#include "foundation/files/file_stream.h"

#include <Brimcore/archive/create_archive.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/foundation/file_system.h>

#include <map>

class LinkMapMap;
class ReplacedFile;

// The addFlags of addItemEx.
namespace ZuWriterAdd {

inline constexpr unsigned int copied = 1;
inline constexpr unsigned int usual = 2;

} // namespace ZuWriterAdd

class CreateArchive : public ZuCounted<ZuCreateArchive> {
public:
    CreateArchive();
    ~CreateArchive() override;

    // What the writer doesn't know is asked of its output.
    void* getInterface(unsigned int id) override;

    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override;
    unsigned int itemCount(unsigned int flags, bool recurse) override;
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override;
    ZuArchiveItem* findItem(wchar_t const* path, unsigned int flags) override;
    unsigned int getArchiveFlags() override { return archiveFlags_; }
    void setArchiveFlags(unsigned int flags) override;
    ZuArchiveOptions* getArchiveOptions() override { return archiveOptions_; }
    wchar_t const* getComment() override { return rootFolder_->getComment(); }
    unsigned long long getCompressSize() override;
    ZuItemOptions* getItemOptions() override { return itemOptions_; }
    unsigned int getSegmentCount() override { return rootFolder_->getSegmentCount(); }
    ZuSession* getSession() override { return session_; }
    unsigned long long getSize() override;
    unsigned int getStat(ZuStat* stat) override;
    void setComment(wchar_t const* comment) override { rootFolder_->setComment(comment); }

    // A hard link becomes the file that it names, unless that one was copied before.
    ZuArchiveItem* addExistingItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                   ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) override;

    virtual void initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream, ZuArchiveOptions* options,
                            unsigned int flags);
    // The item as it is, also when it is a link.
    virtual ZuArchiveItem* copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                    ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) = 0;
    virtual ZuArchiveItem* addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                          ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags) = 0;
    // The same for a copy of another archive's item. The writer may take over more of that than stat can tell.
    virtual ZuArchiveItem* copyItemBegin(ZuArchiveContext* context, ZuArchiveItem* /*item*/, ZuStat& stat,
                                         ZuArchiveFolder* folder, ZuPtr<ZuStream>& out, ZuItemOptions* options)
    {
        return addItemBeginEx(context, stat, folder, out, options, ZuWriterAdd::copied);
    }
    // Reads data to its end; without data the item is stored by its stat alone. path is the file on the disk, if there
    // is one. Null when nothing was added.
    virtual ZuArchiveItem* addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                     wchar_t const* path, ZuStream* data, ZuItemOptions* options,
                                     unsigned int addFlags) = 0;

    // The metadata that the finished archive file gets.
    void setStat(ZuStat const& stat) { stat_ = stat; }

    // Turns a file of the disk (not a folder) into an item: links, special files and further hard links as the options
    // say. Answers the status with which the file couldn't be opened, or 0; opened is a regular file that is open
    // already.
    unsigned int performAddFile(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, wchar_t const* path,
                                ZuItemOptions* options, unsigned int addFlags, unsigned int linkFlags,
                                ZuArchiveItem** item, OpenedFile const& opened = {});

    // For save: closes the output and opens the finished archive for reading; empty when that can't be.
    ZuPtr<ZuStream> makeExtractStream(ZuArchiveContext* context, ZuStat const* stat);
    // For abort: 0 when nothing is left of the archive.
    unsigned int deleteArchive();
    // An item's data with the line ends that the options ask for.
    ZuPtr<ZuStream> getTranslateStream(ZuArchiveContext* context, ZuStream* data, ZuItemOptions* options);

    // Whether a hard link of the source becomes a file of its own: few other programs know them in the format.
    bool copiesLinkedFiles(ZuExtractArchive& source, ZuItemOptions& options);

    void setInsertFlags(unsigned int flags) { insertFlags_ = flags; }
    // False once the archive was given up.
    bool hasOutput() const { return stream_; }
    // Before the first item. The output lies beside the file then.
    void setReplacedFile(std::shared_ptr<ReplacedFile> file) { replaced_ = std::move(file); }
    // Whether the file whose place the archive takes was to move into it, or was all that should go in. An archive
    // leaves that one out.
    bool onlyDestroys();
    // For a file that was to move into the archive, and was left out. An archive that would take its place can't be
    // saved from then on; false for any other.
    bool protectLeftOutFile();
    // For an archive inside another one, to know the file in which both end.
    void takeOutputOf(CreateArchive const& outer)
    {
        output_ = outer.output_;
        replaced_ = outer.replaced_;
    }
    // Set for the wrapper of a compound archive: its one item isn't worth a report of its own.
    void setNestedOuter(bool nested) { nestedOuter_ = nested; }

protected:
    // Whether the archive is being written to the file.
    virtual bool isOutput(ZuExtraStat::Info const& file);

    unsigned int archiveFlags_ = 1;
    // How the writer's own tree takes its items (ZuAddItem).
    unsigned int insertFlags_ = 0;
    bool nestedOuter_ = false;
    ZuStat stat_{nullptr, 0};
    ZuPtr<ArchiveRootFolder> rootFolder_;
    ZuPtr<ZuSession> session_;
    ZuPtr<ZuStream> stream_;
    ZuPtr<ArchiveOptions> archiveOptions_;
    ZuPtr<ZuItemOptions> itemOptions_;

private:
    ZuPtr<ZuStream> openSpecialSource(ZuArchiveContext* context, ZuStat& stat, wchar_t const* path,
                                      ZuItemOptions* options);
    // Adds a further name of a file that the archive has already; false when it hasn't.
    bool addHardLink(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuItemOptions* options,
                     ZuExtraStat::Info const& file, ZuArchiveItem** item);
    void rememberForHardLinks(ZuExtraStat::Info const& file, ZuArchiveItem& item);
    void finishFile(FileStream& file, ZuStat const& stat);

    ZuArchiveItem* copyHardLink(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* link,
                                ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options);

    ZuPtr<LinkMapMap> linkMap_;
    // Some writers take files from several threads.
    std::mutex linkMutex_;
    // The copies of files that have hard links in their archive.
    struct CopiedFile {
        ZuPtr<ZuArchiveItem> file;
        ZuString path;
    };
    std::map<ZuArchiveItem*, CopiedFile> copiedFiles_;
    ZuExtraStat::Info output_{};
    std::shared_ptr<ReplacedFile> replaced_;
    // Where the archive begins in its file.
    unsigned long long outputStart_ = 0;
};

// The sum over all items of an archive, folders too.
unsigned long long sumOfItems(ZuItemCollection* archive, unsigned long long (ZuArchiveItem::*size)());
