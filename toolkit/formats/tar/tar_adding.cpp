/*
 * Adds entries to a TAR archive, from streams that the caller fills or from items of other
 * archives. An entry goes through beginEntry, which puts it into the tree, openData, which chooses
 * where its data go, and finishEntry, which settles its size and fills up the last block; entry_
 * holds its state in between. The header with the size stands in front of the data. A target that
 * can seek has a wrong size corrected afterwards, while a sequential one needs the right size at
 * once or gets the data by way of a buffer.
 */
#include "archive/extract/extract_file.h"
#include "archive/extract/extraction_pass.h"
#include "archive/item_failure.h"
#include "archive/progress_stream.h"
#include "archive/writer/tree_entries.h"
#include "archive/writer/verified_copy.h"
#include "formats/tar/tar_create_archive.h"
#include "foundation/streams/sub_stream.h"
#include "foundation/streams/temp_buffer_stream.h"

#include <sys/stat.h>

namespace {

// Up to this size, data wait in memory until their header is written; larger ones wait in a file.
constexpr unsigned int memoryLimit = 1 << 20;

// A symbolic link of another format, whose data say where it leads.
bool hasLinkInData(TarArchiveItem& item)
{
    // The upper 16 bits hold the Unix mode. Once the target is set as link name, isLink() answers
    // something else and this turns false.
    return S_ISLNK(item.getAttributes() >> 16) && item.isLink() == ZU_LINK_NONE;
}

bool isFolder(TarArchiveItem& item)
{
    return item.getFlags() & ZuItemFlag::folder;
}

} // namespace

// Puts the new item into the tree, but writes nothing of the entry yet. For a folder that only the
// tree gets, entry_.item stays null, which the callers check before they write. Either source or
// stat has to be there, since the name comes from one of them; what stat knows replaces what was
// copied from source.
ZuArchiveItem* TarCreateArchive::beginEntry(TarArchiveItem* source, ZuStat const* stat, ZuArchiveFolder* folder,
                                            ZuItemOptions* options, unsigned int addFlags, ZuArchiveContext* context)
{
    ArchiveFolder* parent = interfaceOf<ArchiveFolder>(folder);
    if (!parent)
        parent = rootFolder_;
    ArchiveContext* const own = ownContext(context);
    if (isTreeOnly(source, stat, options)) {
        ZuArchiveItem* const entry = addTreeFolder(*parent, stat ? stat->getName().str() : source->getName());
        if (own)
            throwIfCancelled(own->notifyProgressResult(this, entry, ZU_PROGRESS_ADD_ITEM, nullptr, 0));
        return entry;
    }

    ZuPtr<TarArchiveItem> const item = source ? TarArchiveItem::create(*source) : TarArchiveItem::create();
    item->setFlags(addFlags & ZuItemFlag::present, ZuItemFlag::anyState);
    if (stat)
        item->setStat(*stat, 0);
    // In archives that are to be the same whenever they are made, all dates may be 0. Copies keep that.
    if (!source && item->getDate(ZU_DATE_MODIFY) == ZuDate())
        item->setDate(ZuDate::currentTime(), ZU_DATE_MODIFY);
    item->setFlags(item->isLink() != ZU_LINK_NONE ? +ZuItemFlag::link : 0, ZuItemFlag::link);
    // What the disk calls the size of a link or folder isn't that of any data here.
    if (!item->holdsData()) {
        item->setSize(0);
        item->setCompressSize(0);
    }
    ZuArchiveItem* const entry = parent->addItem(item, insertFlags_);
    if (!entry)
        throw ZuException(ZuStatus::invalidTarget);
    // Set only when the tree has the item, so that dropEntry takes out nothing that never went in,
    // and before the progress call, which may cancel and then leaves an entry to be dropped.
    entry_.item = item;
    entry_.context = own;
    if (own)
        throwIfCancelled(own->notifyProgressBegin(this, entry, ZU_PROGRESS_ADD_ITEM, nullptr, item->getSize()));
    return entry;
}

void TarCreateArchive::writeHeader()
{
    // Until now, a copy has the place that it had in the older archive.
    writeArchiveHeaders(entry_.item->getStreamOffset(0));
    // Taken after the headers of the whole archive, so that these stay when takeBack cuts the
    // target off at this place.
    entry_.start = target_->tell();
    entry_.headerSize = entry_.item->writeHeader(target_, type_, entryCount_);
    entry_.item->setStreamPosition(*entry_.start + entry_.headerSize, 0, 0);
}

// One serves all entries: it keeps its memory.
ZuPtr<ZuStream> TarCreateArchive::emptyBuffer()
{
    if (buffer_)
        buffer_->close();
    else
        buffer_ = TempBufferStream::create(archiveOptions_->getTempPath(), memoryLimit);
    return buffer_;
}

// Gives the stream for the data of the entry. Unless they go into the buffer, the header is
// written here, so whatever it says has to be set before this call.
ZuPtr<ZuStream> TarCreateArchive::openData(ZuItemOptions* options, ZU_PROGRESS kind, bool buffered)
{
    TarArchiveItem& item = *entry_.item;
    bool const takesData = item.holdsData();
    ZuPtr<ZuStream> target = target_;
    // The target of a link belongs into the header, so it must be read first. In a sequential
    // target a size of 0 may just mean that nobody told it, so such data wait as well until they
    // can be counted.
    if (hasLinkInData(item) || (isSequential() && takesData && (buffered || item.getSize() == 0))) {
        target = entry_.buffer = emptyBuffer();
    } else {
        writeHeader();
        if (!isSequential() && kind != ZU_PROGRESS_COPY_STORED)
            target = getTranslateStream(entry_.context, target_, options);
    }
    ZuPtr<ProgressStream> const progress = ProgressStream::create(entry_.context, this);
    progress->reset(target, &item, kind, item.getSize(), nullptr);
    // Buffered data, and files in a target that can seek, may still turn out longer or shorter
    // than the item says. For the others the header is final, and the stream ends at its size,
    // which is 0 for what holds no data.
    if (entry_.buffer || (takesData && !isSequential()))
        return progress;
    return SubStream::create(progress, item.getSize());
}

void TarCreateArchive::finishEntry()
{
    TarArchiveItem& item = *entry_.item;
    // This comes first because it writes the header, and without that entry_.start has no value
    // for the next step.
    if (entry_.buffer)
        writeBuffer();
    // If the entry starts at 1024 with a header of 512 bytes and the target now stands at 2236,
    // 700 bytes were written. They take two blocks of 512, so 324 zeros follow.
    unsigned long long const written = target_->tell() - *entry_.start - entry_.headerSize;
    if (written != item.getSize()) {
        if (isSequential())
            throw ZuException(TarStatus::missingData);
        correctSize(written);
    }
    writeZeros(TarArchiveItem::paddedSize(written) - written);
    // Raised only at the end: correctSize has to write the header with the same number as
    // writeHeader did, and a dropped entry uses up none.
    ++entryCount_;
    if (entry_.context)
        entry_.context->notifyProgressEnd(this, &item, ZU_PROGRESS_ADD_ITEM, nullptr, 0);
    entry_ = {};
}

// Writes the header that had to wait, and the data behind it. Those of a link become its link name
// and aren't written themselves; its size is 0 since beginEntry, so finishEntry finds nothing to
// correct.
void TarCreateArchive::writeBuffer()
{
    TarArchiveItem& item = *entry_.item;
    if (hasLinkInData(item)) {
        item.setLinkName(ExtractFile::linkTargetIn(entry_.buffer));
        item.setFlags(ZuItemFlag::link, 0);
        writeHeader();
        return;
    }
    // The buffer was filled from its beginning, so its position is the number of bytes. The item
    // needs it before the header is written.
    unsigned long long const size = entry_.buffer->tell();
    item.setSize(size);
    item.setCompressSize(size);
    writeHeader();
    entry_.buffer->seek(0, ZU_SEEK_BEGIN);
    zuStreamCopyTo(entry_.buffer, target_, size);
}

// Writes the header again over the old one. It is told the old size of the headers, since a longer
// or shorter one would run into the data or leave a gap in front of them. Afterwards the target
// stands at the end of the data again, where the padding goes.
void TarCreateArchive::correctSize(unsigned long long size)
{
    unsigned long long const end = target_->tell();
    entry_.item->setSize(size);
    entry_.item->setCompressSize(size);
    target_->seek(*entry_.start, ZU_SEEK_BEGIN);
    entry_.item->writeHeader(target_, type_, entryCount_, entry_.headerSize);
    target_->seek(end, ZU_SEEK_BEGIN);
}

// Answers false when the target refuses; dropEntry then gives up the whole archive.
bool TarCreateArchive::takeBack(Entry& entry)
try {
    // Without a start nothing of the entry is in the target, and only the tree is cleared. In a
    // pipe, the announced length is filled with zeros: after a header of 512 bytes for 1000 bytes
    // of data, of which 300 were written, 1024 - 300 = 724 zeros follow.
    if (entry.start && !isSequential()) {
        target_->setSize(*entry.start);
        target_->seek(*entry.start, ZU_SEEK_BEGIN);
    } else if (entry.headerSize != 0) {
        // A header that went into a pipe can't be taken back. The next entry has to begin where it says.
        writeZeros(*entry.start + entry.headerSize + TarArchiveItem::paddedSize(entry.item->getSize()) -
                   target_->tell());
    }
    removeFromTree(entry.item);
    return true;
} catch (ZuException const&) {
    return false;
}

// Ends the open entry without keeping it. The archive goes on if the status allows that and the
// entry could be taken back; otherwise it is aborted.
void TarCreateArchive::dropEntry(unsigned int status)
{
    input_.end();
    // From here on no entry is open, whatever the calls below do.
    Entry entry = std::exchange(entry_, {});
    if (entry.item && entry.context)
        entry.context->notifyProgressEnd(this, &*entry.item, ZU_PROGRESS_ADD_ITEM, nullptr, status);
    if (!canArchiveGoOn(status) || (entry.item && !takeBack(entry)))
        abort(entry.context);
}

ZuArchiveItem* TarCreateArchive::addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                              ZuPtr<ZuStream>& out, ZuItemOptions* options)
{
    return addItemBeginEx(context, stat, folder, out, options, ZuWriterAdd::usual);
}

ZuArchiveItem* TarCreateArchive::addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                                ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags)
{
    return openEntry(nullptr, stat, folder, out, options, addFlags, context, false);
}

// For an item of another format the source is null, and the entry is made from stat alone.
ZuArchiveItem* TarCreateArchive::copyItemBegin(ZuArchiveContext* context, ZuArchiveItem* item, ZuStat& stat,
                                               ZuArchiveFolder* folder, ZuPtr<ZuStream>& out, ZuItemOptions* options)
{
    return openEntry(interfaceOf<TarArchiveItem>(item), stat, folder, out, options, ZuWriterAdd::copied, context,
                     false);
}

ZuArchiveItem* TarCreateArchive::openEntry(TarArchiveItem* source, ZuStat& stat, ZuArchiveFolder* folder,
                                           ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags,
                                           ZuArchiveContext* context, bool buffered)
{
    requireOutput();
    // Only one entry can be open, so one that the caller left open is finished and kept.
    addItemEnd(context, true);
    out = nullptr;
    if (!options)
        options = itemOptions_;
    ZuArchiveItem* added = nullptr;
    guardEntry([&] {
        added = beginEntry(source, &stat, folder, options, addFlags, context);
        // A folder gets its header at once and no stream: out stays null, as it does for folders
        // that only the tree gets.
        if (entry_.item && isFolder(*entry_.item))
            writeHeader();
        else if (entry_.item)
            out = input_.open(openData(options, ZU_PROGRESS_STORE, buffered));
    });
    return added;
}

// Does nothing when no entry is open, so the other methods can call it before they begin one.
ZuArchiveItem* TarCreateArchive::addItemEnd(ZuArchiveContext*, bool keep)
{
    // Holds the item past finishEntry, which empties entry_.
    ZuPtr<TarArchiveItem> const item = entry_.item;
    if (!item)
        return nullptr;
    if (!keep) {
        dropEntry(ZuStatus::notKept);
        return nullptr;
    }
    guardEntry([&] {
        // finishEntry measures the data by the position of the target, so the input has to be
        // finished before.
        input_.finish();
        finishEntry();
    });
    return item;
}

ZuArchiveItem* TarCreateArchive::addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                         ZuStream* data, ZuItemOptions* options)
{
    return addItemEx(context, stat, folder, nullptr, data, options, ZuWriterAdd::usual);
}

// Adds an entry with all its data in one call. The path only tells that they come from a file of
// the disk; up to 1 MiB, such a file goes through the buffer if the target is sequential.
ZuArchiveItem* TarCreateArchive::addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                           wchar_t const* path, ZuStream* data, ZuItemOptions* options,
                                           unsigned int addFlags)
{
    ZuStat own = stat;
    // Without data, the header must not announce any. The caller's stat keeps its size.
    if (!data && !own.isFolder())
        own.setSize(0);
    // Somebody may write to a file of the disk while it is read, and what went into a pipe can't be corrected.
    bool const buffered = path && own.getSize() <= memoryLimit;
    ZuPtr<ZuStream> out;
    ZuArchiveItem* const added = openEntry(nullptr, own, folder, out, options, addFlags, context, buffered);
    if (data && out) {
        // A pipe gets as much of a file that grows meanwhile as the header says.
        bool const isFixed = isSequential() && !entry_.buffer;
        // If a file has become shorter than the header in a pipe says, finishEntry notices and
        // throws.
        guardEntry([&] { data->copyTo(out, isFixed ? entry_.item->getSize() : zuCopyAll, nullptr, nullptr); });
    }
    addItemEnd(context, true);
    return added;
}

// Marks the caller's stat as a folder, which makes openEntry write just a header.
ZuArchiveItem* TarCreateArchive::addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                           ZuItemOptions* options)
{
    stat.setFolder(true);
    ZuPtr<ZuStream> none;
    ZuArchiveItem* const added = addItemBeginEx(context, stat, folder, none, options, ZuWriterAdd::usual);
    addItemEnd(context, true);
    return added;
}

ZuArchiveItem* TarCreateArchive::copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                          ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options)
{
    requireOutput();
    if (!source || !item)
        throw ZuException(ZuStatus::invalidArgument);
    addItemEnd(context, true);
    if (!options)
        options = itemOptions_;
    ZU_ARCHIVE_TYPE const type = innerArchiveType(source->getArchiveType());
    bool const isTar = type >= ZU_ARCHIVE_TAR && type <= ZU_ARCHIVE_TAR_7;
    // An encrypted TAR archive has such items, too, but its own reader.
    auto* const tarItem = interfaceOf<TarArchiveItem>(item);
    // The branch for TAR archives below reads through tarItem, so it can't be null there.
    if (isTar && !tarItem)
        throw ZuException(ZuStatus::invalidArgument);
    ZuStat described;
    // An item of another format is described by its own stat, with the caller's laid over it. A
    // TAR item brings its fields along itself, and stat may stay null.
    if (!tarItem) {
        item->getStat(described, 0, nullptr);
        if (stat)
            described.copy(*stat);
        stat = &described;
    }
    ZuArchiveItem* copy = nullptr;
    guardEntry([&] {
        copy = beginEntry(tarItem, stat, folder, options, ZuWriterAdd::copied, context);
        if (!entry_.item)
            return;
        if (!entry_.item->holdsData() && !hasLinkInData(*entry_.item))
            writeHeader();
        else if (isTar)
            copyStored(*source, *tarItem, options);
        else
            copyData(*source, *item, options);
        finishEntry();
    });
    return copy;
}

void TarCreateArchive::copyStored(ZuExtractArchive& source, TarArchiveItem& item, ZuItemOptions* options)
{
    ZuPtr<ZuStream> const data = source.extractStream(entry_.context, &item, ZuExtractFlag::verify);
    // Checked before openData writes a header, so that a missing source leaves nothing in the
    // target.
    if (!data)
        throw ZuException(ZuStatus::missingObject);
    unsigned long long copied = 0;
    data->copyTo(openData(options, ZU_PROGRESS_COPY_STORED, false), item.getSize(), &copied, nullptr);
    // In a target that can seek, finishEntry would take the lower number for the new size and the
    // loss would go unnoticed.
    if (copied < item.getSize())
        throw ZuException(TarStatus::missingData);
}

// Only its own reader knows how the data of another format are checked. Into a pipe they go when all was well.
void TarCreateArchive::copyData(ZuExtractArchive& source, ZuArchiveItem& item, ZuItemOptions* options)
{
    // The reader and the check below share one context, so one is made if the caller gave none.
    ZuPtr<ArchiveContext> const context = entry_.context ? entry_.context : ArchiveContext::create(session_);
    ZuPtr<ZuStream> const out = openData(options, ZU_PROGRESS_STORE, true);
    bool const canGoBack = out->getStat(nullptr) & ZuStreamState::canSeek;
    ZuPtr<ZuStream> const data =
        canGoBack ? source.extractStream(context, &item, extractDecoded) : openForPipe(context, source, item);
    if (!data)
        throw ZuException(ZuStatus::missingObject);
    // Compared with the size in the source, since that of the new entry is 0 for a link.
    if (copyVerified(context, source, item, data, out) < item.getSize())
        throw ZuException(TarStatus::missingData);
}
