/*
 * Holds an archive's stream and its tree of items, and copies the data of items to streams that
 * the caller supplies. initialize sets session, options, stream and tree; initializeStream and
 * initializeWayBack set the stream alone. Lookups and counts go to the tree, while extractToStream
 * handles one item and extractArchive walks through all of them, led by the answers of a callback.
 * Both get the data from extractStream, refuse a file that has none, and go through extractVerify
 * when the flags ask for it.
 */
#include "archive/extract_archive.h"

#include "archive/archive_parts.h"
#include "archive/create_archive.h"
#include "archive/extract/extraction_pass.h"
#include "archive/options/archive_options.h"
#include "archive/progress_stream.h"
#include "archive/tree/base_archive_item.h"
#include "foundation/files/file_stream.h"
#include "foundation/streams/extract_item_stream.h"
#include "foundation/streams/sub_stream.h"
#include "foundation/text_streams/eol_translation_stream.h"

#include <Brimcore/archive/items/item_links.h>

namespace {

constexpr unsigned int textTestLength = 0x2000;

bool verifies(unsigned int flags)
{
    // Compared with the whole mask, so that a part of its bits wouldn't be enough if it has
    // several.
    return (flags & ZuExtractFlag::verify) == ZuExtractFlag::verify;
}

// A folder has no data. A file whose data can't be had must not pass for an empty one.
ZuPtr<ZuStream> dataOf(ExtractArchive& archive, ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags)
{
    ZuPtr<ZuStream> data = archive.extractStream(context, item, flags);
    if (!data && !(item->getFlags() & ZuItemFlag::folder))
        throw ZuException(ZuStatus::missingObject);
    return data;
}

} // namespace

ExtractArchive::~ExtractArchive()
{
    // The writer that it came from may still show the tree.
    if (rootFolder_ && rootFolder_->getOwner() == this)
        rootFolder_->setOwner(nullptr);
}

void* ExtractArchive::getInterface(unsigned int id)
{
    ArchiveParts const parts{archiveOptions_, itemOptions_, session_, rootFolder_, archiveStream_};
    return parts.find<ZuExtractArchive, ExtractArchive>(this, id);
}

ZuPtr<ZuIterator> ExtractArchive::itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort,
                                               unsigned int exclude)
{
    return rootFolder_->itemIterator(flags, recurse, sort, exclude);
}

unsigned int ExtractArchive::itemCount(unsigned int flags, bool recurse)
{
    return rootFolder_->itemCount(flags, recurse);
}

ZuArchiveItem* ExtractArchive::getItem(unsigned int index, unsigned int flags)
{
    return rootFolder_->getItem(index, flags);
}

ZuArchiveItem* ExtractArchive::findItem(wchar_t const* path, unsigned int flags)
{
    return rootFolder_->findItem(path, flags);
}

unsigned int ExtractArchive::getArchiveFlags()
{
    // Whether there is a program is asked of the tree each time, and the bit in archiveFlags_ is
    // ignored, so the answer follows a change of the program's size.
    bool const hasProgram = rootFolder_->getSfxSize() != 0;
    return (archiveFlags_ & ~ZuArchiveFlag::selfExtractor) | (hasProgram ? ZuArchiveFlag::selfExtractor : 0);
}

unsigned long long ExtractArchive::getCompressSize()
{
    unsigned long long const sum = sumOfItems(&*rootFolder_, &ZuArchiveItem::getCompressSize);
    // Only a solid archive whose items add up to 0 is answered with the size of the whole stream;
    // any other sum goes out as it is.
    if (sum != 0 || !(getArchiveFlags() & ZuArchiveFlag::solid) || !archiveStream_)
        return sum;
    ZuStat stat(nullptr, ZuStatField::size);
    archiveStream_->getStat(&stat);
    return stat.getSize();
}

unsigned long long ExtractArchive::getSize()
{
    return sumOfItems(&*rootFolder_, &ZuArchiveItem::getSize);
}

unsigned int ExtractArchive::getStat(ZuStat* stat)
{
    if (archiveStream_)
        return archiveStream_->getStat(stat);
    // Without a stream no field is valid, and the empty mask tells the caller so.
    if (stat)
        stat->setUsageMask(0);
    return 0;
}

void ExtractArchive::closeStream()
{
    if (archiveStream_)
        archiveStream_->close();
    // With the reference gone, getStat and getCompressSize take their ways for an archive without
    // a stream.
    archiveStream_ = nullptr;
}

void ExtractArchive::initialize(ZuSession* session, ZuArchiveOptions* archiveOptions, ZuItemOptions* itemOptions,
                                ZuStream* stream, ArchiveRootFolder* rootFolder)
{
    // A stream needs its tree along with it; without a stream the tree that was passed is ignored
    // and an empty one is made.
    if (!session || (stream && !rootFolder))
        throw ZuException(ZuStatus::invalidArgument);
    session_ = session;
    archiveOptions_ = archiveOptions ? ZuPtr(archiveOptions) : zuCreateArchiveOptions(getArchiveType());
    itemOptions_ = itemOptions ? ZuPtr(itemOptions) : zuCreateItemOptions(getArchiveType());
    archiveStream_ = stream;
    // Some get their tree, and the stream once more, when they have read the file.
    if (!file_)
        file_ = FileVersion::ofStream(stream);
    rootFolder_ = stream ? ZuPtr(rootFolder) : ArchiveRootFolder::create();
    rootFolder_->assign(this);
    // With its tree, as from the writer, every entry can be read where it lies.
    if (!stream && (archiveOptions_->getFlags() & ZuArchiveOption::sequential))
        archiveFlags_ |= ZuArchiveFlag::sequential;
}

bool ExtractArchive::initializeStream(ZuStream* stream)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    archiveStream_ = stream;
    file_ = FileVersion::ofStream(stream);
    // One of the two abilities is enough to stay out of sequential mode. The flag is only ever set
    // here, so a caller who changes streams has to clear it before.
    if (!(stream->getStat(nullptr) & (ZuStreamState::canRewind | ZuStreamState::canSeek)))
        archiveFlags_ |= ZuArchiveFlag::sequential;
    return true;
}

// Makes sure that the archive can be read at any position, if need be from a temporary copy.
// archiveOptions_ has to be set by then, because the copy's folder comes from there.
bool ExtractArchive::initializeWayBack(ZuStream* stream)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    archiveFlags_ &= ~ZuArchiveFlag::sequential;
    // Stricter than initializeStream: a stream that can rewind but not seek is copied too.
    if (stream->getStat(nullptr) & ZuStreamState::canSeek)
        return ExtractArchive::initializeStream(stream);
    ZuPtr<ZuStream> const copy = FileStream::createTemp(archiveOptions_->getTempPath(), nullptr, ZuFileFlag::temporary);
    stream->copyTo(copy, zuCopyAll, nullptr, nullptr);
    // Copying leaves the position at the end, and reading has to begin at the front.
    copy->seek(0, ZU_SEEK_BEGIN);
    return ExtractArchive::initializeStream(copy);
}

ZuPtr<ZuStream> ExtractArchive::prepareExtractTarget(ZuStream* target, unsigned int flags)
{
    // The line end mode is a number in four bits of the flags, from 0 to 15, not a set of single
    // flags.
    auto const mode = static_cast<ZU_EOL>((flags >> ZuExtractFlag::eolShift) & 0xF);
    if (!target || mode == ZU_EOL_NONE)
        return target;
    return EOLTranslationStream::create(target, mode, textTestLength);
}

// Marks the items that links lead to. linkCount is the number of links in the tree and lets the
// walk end early: with 2 links among 100 items it stops after the second one.
void ExtractArchive::establishLink(unsigned int linkCount)
{
    if (linkCount == 0)
        return;
    ZuPtr<ZuIterator> const items = itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = linkCount > 0 ? items->next() : nullptr) {
        if (!(item->getFlags() & ZuItemFlag::link))
            continue;
        // A link counts even if its target isn't found, or the walk would go on for a link that
        // doesn't come.
        --linkCount;
        auto* const link = interfaceOf<ZuSHLink>(item);
        if (auto* const target = link ? interfaceOf<BaseArchiveItem>(link->getLinkedItem(1)) : nullptr)
            target->setFlags(ZuItemFlag::linkTarget, 0);
    }
}

std::unordered_map<unsigned long long, ZuArchiveItem*> ExtractArchive::itemsByOffset()
{
    std::unordered_map<unsigned long long, ZuArchiveItem*> found;
    // Folders that only stand in paths have no place in the archive.
    ZuPtr<ZuIterator> const items = itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, ZuItemFlag::virtualFolder);
    // emplace leaves an existing key alone, so of two items with the same offset the one that the
    // iterator gives first stays.
    while (ZuArchiveItem* const item = items->next())
        found.emplace(item->getStreamOffset(0), item);
    return found;
}

ZuPtr<ZuStream> ExtractArchive::streamFor(ZuArchiveContext* context)
{
    ArchiveContext* const own = ownContext(context);
    // A stream that the context has for this archive goes before the archive's own.
    ZuPtr<ZuStream> stream = own ? own->getArchiveStream(this) : nullptr;
    return stream ? stream : archiveStream_;
}

unsigned long long ExtractArchive::extractToStream(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* target,
                                                   unsigned int flags)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuStream> const source = dataOf(*this, context, item, flags);
    // Only a folder gets here without data, since dataOf throws for a file.
    if (!source)
        return 0;
    ZuPtr<ZuStream> writeTarget = target;
    ZuPtr<ProgressStream> progress;
    if (context && (flags & ZuExtractFlag::progress)) {
        ZuString name;
        item->getFullName(name, nullptr, true);
        // Where the reader counts the stored bytes, its reports do.
        if (auto* const counting = interfaceOf<ProgressStream>(static_cast<ZuStream*>(source))) {
            counting->setName(name);
        } else {
            progress = ProgressStream::create(context, item->getArchive());
            // The total has to match the bytes that pass through: raw data are the stored ones, so
            // their compressed size counts.
            progress->reset(target, item, ZU_PROGRESS_EXTRACT_DATA,
                            (flags & ZuExtractFlag::raw) ? item->getCompressSize() : item->getSize(), name);
            writeTarget = progress;
        }
    }
    if (verifies(flags))
        return extractVerify(context, item, source, writeTarget);
    unsigned long long written = 0;
    source->copyTo(writeTarget, zuCopyAll, nullptr, &written);
    return written;
}

unsigned long long ExtractArchive::extractVerify(ZuArchiveContext*, ZuArchiveItem* item, ZuStream* source,
                                                 ZuStream* target)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    // No flags are passed in here, so the line end mode comes from the item's stream; for another
    // kind of stream nothing is translated.
    auto* const itemStream = interfaceOf<ExtractArchiveItemStream>(source);
    ZuPtr<ZuStream> const out = prepareExtractTarget(target, itemStream ? itemStream->getExtractFlags() : 0);
    unsigned long long written = 0;
    if (source)
        source->copyTo(out, zuCopyAll, nullptr, &written);
    // If nothing is translated, out is the very stream that was passed in, so that one gets closed
    // here.
    if (out)
        out->close();
    // Without a target nothing was counted.
    if (target && !(item->getUsageMask() & ZuStatField::size)) {
        if (auto* const update = interfaceOf<ZuArchiveItemUpdate>(item))
            update->setSize(written);
    }
    return written;
}

namespace {

// One item of extractArchive between its begin and its end: answers what the callback said at the end.
unsigned int extractOne(ExtractArchive& archive, ZuArchiveContext* context, ZuArchiveItem* item,
                        ZuExtractCallback* callback, void* userData, unsigned int flags, unsigned int& count)
{
    ZuPtr<ZuStream> target;
    try {
        ZuPtr<ZuStream> source;
        // The data are fetched before the callback hears of the beginning. If that fails, it gets
        // the end with the failure's status and no beginning.
        if (!(item->getFlags() & ZuItemFlag::folder))
            source = dataOf(archive, context, item, flags);
        unsigned int const answer = callback(context, item, ExtractionPass::begins, target, 0, userData);
        throwIfCancelled(answer);
        // Any answer but 0 leaves the item out: nothing is copied or counted, and the answer is
        // handed back to the callback at the end.
        if (answer == 0) {
            if (target) {
                if (verifies(flags))
                    archive.extractVerify(context, item, source, target);
                else
                    source->copyTo(target, zuCopyAll, nullptr, nullptr);
            }
            // A failed copy jumps past this, so the count holds only items that went through,
            // folders among them.
            ++count;
        }
        return callback(context, item, ExtractionPass::ended, target, answer, userData);
    } catch (ZuException const& failure) {
        unsigned int const answer =
            callback(context, item, ExtractionPass::ended, target, failure.getStatus(), userData);
        // Cancelling ends the whole walk, but only after the callback has heard of the item's end.
        // After another failure the callback's answer decides whether the walk goes on.
        if (failure.getStatus() == ZuStatus::cancelled)
            throw;
        return answer;
    }
}

} // namespace

unsigned int ExtractArchive::extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                            unsigned int flags)
{
    if (!callback)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int count = 0;
    ZuPtr<ZuIterator> const items = itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = items->next()) {
        ZuPtr<ZuStream> stream;
        // Answer 0 takes the item and another one skips it. A stream set here isn't used, because
        // extractOne has a target of its own.
        unsigned int answer = callback(context, item, ExtractionPass::offered, stream, 0, userData);
        if (answer == 0)
            answer = extractOne(*this, context, item, callback, userData, flags, count);
        throwIfCancelled(answer);
        // This may come from the offer or from the item's end; either way the items counted so far
        // are returned.
        if (answer == ExtractionPass::endWalk)
            break;
    }
    return count;
}

ZuPtr<ZuStream> ExtractArchive::getSfxStream()
{
    unsigned int const size = rootFolder_->getSfxSize();
    if (size == 0)
        return {};
    // The program lies at the very front, so the archive stream is moved there first. It has to be
    // open whenever the size isn't 0.
    archiveStream_->seek(0, ZU_SEEK_BEGIN, 0);
    return SubStream::create(archiveStream_, size);
}
