/*
 * Holds what writers of archives have in common: the tree of entries, the output stream and the
 * copying of items from other archives. initialize has to come first, since the other calls use
 * the root folder and the options without a check. Writing ends in makeExtractStream, which closes
 * the output and may open it again for reading, or in deleteArchive, which gets rid of it. Copied
 * items are noted in copiedFiles_, under linkMutex_, so that later hard links can name them.
 */
#include "archive/create_archive.h"

#include "archive/archive_parts.h"
#include "archive/editable/hard_links.h"
#include "archive/factory/format_table.h"
#include "archive/format_extras.h"
#include "archive/links/archive_item_link.h"
#include "archive/tree/sh_link.h"
#include "archive/writer/hard_link_memory.h"
#include "archive/writer/replaced_file.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/written_file.h"
#include "foundation/text_streams/eol_translation_stream.h"

#include <Brimcore/foundation/text_conversion.h>

#include <sys/stat.h>

namespace {

// How much of an item's data is looked at to tell text from other data.
constexpr unsigned int textTestLength = 0x8000;

// Turns an exception into false, so that deleteArchive can answer with a status.
bool cutBack(FileStream& file, unsigned long long size)
try {
    return file.setSize(size);
} catch (ZuException const&) {
    return false;
}

// Whether somebody has put another file in the place of this one, which nobody finds any more. Some disks number their
// files anew at times, but then they still have a name.
bool hasLostItsPlace(FileStream& file, ZuExtraStat::Info const& atFirst)
{
    ZuExtraStat::Info now = {};
    file.getExtraStat(nullptr, &now);
    struct stat there;
    // All four conditions must hold. A file that had no name at first passes, and so does one
    // whose path now leads nowhere.
    return atFirst.linkCount != 0 && now.linkCount == 0 &&
           ::stat(nativeFromWide(file.getPath().view()).c_str(), &there) == 0 && there.st_ino != now.serialNumber;
}

} // namespace

CreateArchive::CreateArchive() : linkMap_(LinkMapMap::create()) {}

CreateArchive::~CreateArchive() = default;

void* CreateArchive::getInterface(unsigned int id)
{
    ArchiveParts const parts{archiveOptions_, itemOptions_, session_, rootFolder_, stream_};
    return parts.find<ZuCreateArchive, CreateArchive>(this, id);
}

ZuPtr<ZuIterator> CreateArchive::itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude)
{
    return rootFolder_->itemIterator(flags, recurse, sort, exclude);
}

unsigned int CreateArchive::itemCount(unsigned int flags, bool recurse)
{
    return rootFolder_->itemCount(flags, recurse);
}

ZuArchiveItem* CreateArchive::getItem(unsigned int index, unsigned int flags)
{
    return rootFolder_->getItem(index, flags);
}

ZuArchiveItem* CreateArchive::findItem(wchar_t const* path, unsigned int flags)
{
    return rootFolder_->findItem(path, flags);
}

void CreateArchive::setArchiveFlags(unsigned int flags)
{
    // Takes a bit over whether it is set or cleared; the others stay as initialize left them.
    auto const take = [&](unsigned int bit) { archiveFlags_ = (archiveFlags_ & ~bit) | (flags & bit); };
    take(ZuArchiveFlag::noReopen);
    // Names that were told apart already can't become the same.
    if (rootFolder_->itemCount(ZuItemFlag::any, false) == 0) {
        take(ZuArchiveFlag::caseSensitive);
        rootFolder_->setFolderFlags((archiveFlags_ & ZuArchiveFlag::caseSensitive) ? ArchiveFolder::caseSensitive : 0);
    }
}

// Goes into subfolders as well. An empty archive gives 0.
unsigned long long sumOfItems(ZuItemCollection* archive, unsigned long long (ZuArchiveItem::*size)())
{
    ZuPtr<ZuIterator> const items = archive->itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, 0);
    unsigned long long sum = 0;
    while (ZuArchiveItem* const item = items->next())
        sum += (item->*size)();
    return sum;
}

unsigned long long CreateArchive::getCompressSize()
{
    unsigned long long const sum = sumOfItems(&*rootFolder_, &ZuArchiveItem::getCompressSize);
    // In a solid archive the items may report no packed size of their own. When they add up to 0,
    // the size of the output stream is taken instead.
    if (sum != 0 || !(archiveFlags_ & ZuArchiveFlag::solid) || !stream_)
        return sum;
    ZuStat stat(nullptr, 0);
    stream_->getStat(&stat);
    return stat.getSize();
}

unsigned long long CreateArchive::getSize()
{
    return sumOfItems(&*rootFolder_, &ZuArchiveItem::getSize);
}

unsigned int CreateArchive::getStat(ZuStat* stat)
{
    if (stream_)
        return stream_->getStat(stat);
    // Without a stream no field means anything, and an empty mask says so.
    if (stat)
        stat->setUsageMask(0);
    return 0;
}

void CreateArchive::initialize(ZuSession* session, ZuArchiveContext*, ZuStream* stream, ZuArchiveOptions* options,
                               unsigned int flags)
{
    if (!session || !stream)
        throw ZuException(ZuStatus::invalidArgument);
    session_ = session;
    stream_ = stream;
    archiveFlags_ = flags;
    archiveOptions_ = options ? ZuPtr<ArchiveOptions>(interfaceOf<ArchiveOptions>(options))
                              : ArchiveOptions::create(getArchiveType());
    // Options that came from elsewhere and don't offer ArchiveOptions end up here as null.
    if (!archiveOptions_)
        throw ZuException(ZuStatus::invalidArgument);
    itemOptions_ = zuCreateItemOptions(getArchiveType());
    rootFolder_ = ArchiveRootFolder::create();
    rootFolder_->assign(this);
    auto* const file = interfaceOf<ZuExtraStat>(stream);
    // output_ keeps the identity of the output file. isOutput needs it to keep the archive out of
    // itself, finishFile to see whether the file was exchanged.
    unsigned int const state = file ? file->getExtraStat(nullptr, &output_) : stream->getStat(nullptr);
    if ((archiveOptions_->getFlags() & ZuArchiveOption::sequential) || !(state & ZuStreamState::canSeek))
        archiveFlags_ |= ZuArchiveFlag::sequential;
    // The archive may begin behind other data; deleteArchive must know where.
    if (file)
        outputStart_ = stream->tell();
}

ZuPtr<ZuStream> CreateArchive::makeExtractStream(ZuArchiveContext*, ZuStat const* stat)
{
    if (!stream_)
        return {};
    stream_->flush();
    bool const reopen = !(archiveFlags_ & ZuArchiveFlag::noReopen);
    if (auto* const segments = dynamic_cast<SegmentFiles*>(static_cast<ZuStream*>(stream_)))
        return segments->reopenForReading(reopen, archiveOptions_);
    auto* const file = interfaceOf<FileStream>(static_cast<ZuStream*>(stream_));
    // A second call finds the file closed and must not finish it again.
    if (file && file->isOpen())
        finishFile(*file, stat && stat->getUsageMask() ? *stat : stat_);
    stream_->close();
    if (!file || file->getPath().empty() || !reopen)
        return {};
    // An archive that replaces a file is opened under the path of that file, not under the one it
    // was written to.
    ZuString const& path = replaced_ ? replaced_->getPath() : file->getPath();
    unsigned int const share = (archiveOptions_->getFlags() & ZuArchiveOption::exclusive) ? 0 : 1;
    return FileStream::create(path, ZuFileAccess::read, share, ZuFileDisposition::openExisting, nullptr, nullptr, 0);
}

// The order matters. The check for a lost place needs the open file, and it throws before
// replace() can touch anything. The times are set after closing, as a later write would change
// them again, and before replace(), while the file still has the path used here.
void CreateArchive::finishFile(FileStream& file, ZuStat const& stat)
{
    // A device, or a file that was only written over, belongs to others, too.
    bool const isOwn = stat.getUsageMask() && !file.getPath().empty() && !(replaced_ && replaced_->isWrittenOver()) &&
                       file.isRegularFile();
    if (hasLostItsPlace(file, output_))
        throw ZuException(ZuStatus::archiveFileChanged, file.getPath());
    file.close();
    if (isOwn)
        setWrittenFileStat(file.getPath(), stat, 1);
    if (replaced_)
        replaced_->replace();
}

// Returns 0 when nothing is left to delete, also on a second call, and notImplemented when the
// output couldn't be removed.
unsigned int CreateArchive::deleteArchive()
{
    // Keeps the stream alive once stream_ is null.
    ZuPtr<ZuStream> const stream = stream_;
    if (!stream)
        return 0;
    if (auto* const segments = dynamic_cast<SegmentFiles*>(static_cast<ZuStream*>(stream)))
        return segments->deleteSegments();
    auto* const file = interfaceOf<FileStream>(static_cast<ZuStream*>(stream));
    if (!file)
        return 0;
    ZuString const path = file->getPath();
    stream_ = nullptr;
    // What lies in front of the archive is somebody else's.
    if (outputStart_ != 0)
        return cutBack(*file, outputStart_) ? 0 : +ZuStatus::notImplemented;
    try {
        file->close();
    } catch (ZuException const&) {
        // The file goes anyway: what couldn't be written to it doesn't matter any more.
    }
    return path.empty() || removeWrittenFile(path, output_) ? 0 : ZuStatus::notImplemented;
}

// A hard link takes its own way. Another item is copied, and if links lead to it, the name of its
// copy is remembered.
ZuArchiveItem* CreateArchive::addExistingItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                              ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options)
{
    if (!source || !item)
        throw ZuException(ZuStatus::invalidArgument);
    if (linkKindOf(item) == ZU_LINK_HARD)
        return copyHardLink(context, source, item, folder, stat, options);
    ZuArchiveItem* const copy = copyItem(context, source, item, folder, stat, options);
    if (copy && (item->getFlags() & ZuItemFlag::linkTarget)) {
        ZuString path;
        copy->getFullName(path, nullptr, true);
        std::lock_guard const lock(linkMutex_);
        // The first copy stays the one that links refer to; try_emplace doesn't overwrite it.
        copiedFiles_.try_emplace(item, CopiedFile{item, path});
    }
    return copy;
}

// True when a hard link should become a full copy: the format wants links only on request, the
// source is of another type, and the options don't ask for them.
bool CreateArchive::copiesLinkedFiles(ZuExtractArchive& source, ZuItemOptions& options)
{
    return formatOf(getArchiveType()).hardLinksOnRequest && source.getArchiveType() != getArchiveType() &&
           !(options.getOptionFlags() & ZuItemOption::hardLinks);
}

// Say b and c are hard links to a, and a itself was not copied. Then b gets the data of a, and its
// name is remembered for a if a is marked as a link target. When c comes, it is stored as a link
// to b, unless links are to become full copies.
ZuArchiveItem* CreateArchive::copyHardLink(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* link,
                                           ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options)
{
    ZuArchiveItem* const file = fileOfHardLink(source, link);
    if (!file)
        return copyItem(context, source, link, folder, stat, options);
    ZuStat own;
    link->getStat(own, 0, nullptr);
    // What the caller gives goes over the values of the link itself.
    if (stat)
        own.copy(*stat);
    std::unique_lock lock(linkMutex_);
    auto const copied = copiedFiles_.find(file);
    bool const isThere =
        copied != copiedFiles_.end() && !copiesLinkedFiles(*source, options ? *options : *itemOptions_);
    if (isThere) {
        own.setLinkCount(2);
        own.setLinkName(copied->second.path);
    }
    // The path is in own by now. addExistingItem takes the same mutex, so it must be free before
    // that call.
    lock.unlock();
    if (isThere)
        return copyItem(context, source, link, folder, &own, options);
    describeData(own, *file);
    return addExistingItem(context, source, file, folder, &own, options);
}

// Returns the stream it was given when nothing is to be translated. Null options stand for those
// of the archive.
ZuPtr<ZuStream> CreateArchive::getTranslateStream(ZuArchiveContext*, ZuStream* data, ZuItemOptions* options)
{
    if (!options)
        options = itemOptions_;
    ZU_EOL const mode = options->getEOLMode();
    ZU_CONTENT_TYPE const type = options->getContentType();
    if (mode == ZU_EOL_NONE || type == ZU_CONTENT_BINARY)
        return data;
    // Declared text needs no test. Otherwise up to 32768 bytes decide whether the data is text.
    return EOLTranslationStream::create(data, mode, type == ZU_CONTENT_TEXT ? 0 : textTestLength);
}
