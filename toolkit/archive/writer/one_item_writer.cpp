/*
 * Takes an item and its data into an archive that has no room for a second one. addItem and
 * copyItem follow the same course as a caller who writes piece by piece: addItemBeginEx gives the
 * stream, the data go into it, and addItemEnd completes the item. While data are copied, guardItem
 * turns a failure into a report to the listeners and an abort. item_ tells whether the place is
 * taken.
 */
#include "archive/writer/one_item_writer.h"

#include "archive/writer/verified_copy.h"

#include <Brimcore/foundation/file_names.h>

void OneItemWriter::initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                               ZuArchiveOptions* options, unsigned int flags)
{
    // Set whatever the caller passes, since CreateArchiveFile goes by it when it chooses the
    // stored name.
    CreateArchive::initialize(session, context, stream, options, flags | ZuArchiveFlag::singleItem);
}

void OneItemWriter::requireOutput() const
{
    if (!stream_)
        throw ZuException(ZuStatus::notOpen);
}

void OneItemWriter::requireEmpty() const
{
    // Checked first, so that a writer without a stream answers notOpen even when it has an item.
    requireOutput();
    if (item_)
        throw ZuException(ZuStatus::invalidTarget);
}

void OneItemWriter::insertItem(ZuStat& stat, unsigned int addFlags)
{
    ZuString const path = stat.getName();
    // Only the last part is kept: "docs/a.txt" is stored as "a.txt". path is a copy, so the name
    // found in it stays valid while that of stat is replaced.
    stat.setName(path.empty() ? L"" : zuFileNameFindName(path));
    item_ = newItem();
    // Of addFlags only the present bit gets through; the other state bits are cleared.
    item_->setFlags(addFlags & ZuItemFlag::present, ZuItemFlag::anyState);
    item_->setStat(stat, 0);
    rootFolder_->insertItem(item_, 0);
}

void OneItemWriter::beginItem(ZuArchiveContext* context)
{
    // Nothing is told when nestedOuter_ is set. endItem has the same condition, which keeps
    // beginnings and ends in pairs.
    if (ArchiveContext* const own = nestedOuter_ ? nullptr : ownContext(context))
        throwIfCancelled(own->notifyProgressBegin(this, item_, ZU_PROGRESS_ADD_ITEM, nullptr, item_->getSize()));
}

void OneItemWriter::endItem(ZuArchiveContext* context, unsigned int result)
{
    if (ArchiveContext* const own = nestedOuter_ ? nullptr : ownContext(context))
        own->notifyProgressEnd(this, item_, ZU_PROGRESS_ADD_ITEM, nullptr, result);
}

void OneItemWriter::giveUp(ZuArchiveContext* context, unsigned int status)
{
    // The listeners hear the status before the archive is aborted.
    endItem(context, status);
    abort(context);
}

ZuArchiveItem* OneItemWriter::addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                           ZuPtr<ZuStream>& out, ZuItemOptions* options)
{
    return addItemBeginEx(context, stat, folder, out, options, ZuWriterAdd::usual);
}

ZuArchiveItem* OneItemWriter::addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuStream* data,
                                      ZuItemOptions* options)
{
    return addItemEx(context, stat, folder, nullptr, data, options, ZuWriterAdd::usual);
}

ZuArchiveItem* OneItemWriter::addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                        wchar_t const*, ZuStream* data, ZuItemOptions* options, unsigned int addFlags)
{
    ZuPtr<ZuStream> out;
    addItemBeginEx(context, stat, folder, out, options, addFlags);
    // Without data the item is completed empty. Only the copying is guarded here, not the calls
    // around it.
    if (data)
        guardItem(context, [&] { data->copyTo(out, zuCopyAll, nullptr, nullptr); });
    return addItemEnd(context, true);
}

ZuArchiveItem* OneItemWriter::copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                       ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options)
{
    requireOutput();
    if (!source || !item)
        throw ZuException(ZuStatus::invalidArgument);
    // Comes before requireEmpty: a folder is passed over with null even when the archive already
    // has its item.
    if (item->getFlags() & ZuItemFlag::folder)
        return nullptr;
    requireEmpty();
    ZuStat described;
    item->getStat(described, 0, nullptr);
    if (stat)
        described.copy(*stat);
    // The short way, without decoding. The base class always answers false, which leads to the
    // copy below.
    if (copyStored(context, *source, *item, described, options))
        return item_;
    // Only its own reader knows how the data of another format are checked.
    ZuPtr<ArchiveContext> own = ownContext(context);
    // Opening and checking the source need a context even if the caller gave none.
    if (!own)
        own = ArchiveContext::create(session_);
    // Opened before the item is begun, so a source without data throws while this archive is still
    // empty.
    ZuPtr<ZuStream> const data = openForPipe(own, *source, *item);
    if (!data)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<ZuStream> out;
    addItemBeginEx(context, described, folder, out, options, ZuWriterAdd::copied);
    guardItem(context, [&] { copyVerified(own, *source, *item, data, out); });
    return addItemEnd(context, true);
}

ZuArchiveItem* OneItemWriter::addFolder(ZuArchiveContext*, ZuStat&, ZuArchiveFolder*, ZuItemOptions*)
{
    requireOutput();
    // Null rather than an exception, so that whoever adds a tree can leave the folder out and go
    // on.
    return nullptr;
}
