// Alternate streams are entries of their own. In the tree they hang on the item that they belong to, and travel with
// it.

#include "zip/reader/zip_extract_archive.h"
#include "zip/writer/zip_create_archive.h"

// Finds the entry that a new stream shall hang on. It must be a ZIP entry of this archive and have
// no main item itself, so streams don't nest; anything else is an invalid argument.
ZipArchiveItem& ZipCreateArchive::ownerOfStreams(ZuArchiveItem* item)
{
    auto* const owner = interfaceOf<ZipArchiveItem>(item);
    if (!owner || owner->getMainItem())
        throw ZuException(ZuStatus::invalidArgument);
    // The lock covers the look at the owner's archive and is released on return, so callers take
    // it again before they touch the owner.
    auto const lock = lockShared();
    if (owner->getArchive() != static_cast<ZuArchiveRootFolder*>(this))
        throw ZuException(ZuStatus::invalidArgument);
    return *owner;
}

// Gives a stream its name and the owner's date. The stream hangs nowhere yet, so only reading the
// owner needs the lock.
void ZipCreateArchive::describeAltStream(ZipArchiveItem& stream, wchar_t const* name, ZipArchiveItem& owner)
{
    stream.setName(name);
    stream.setFlags(ZuItemFlag::added, 0);
    auto const lock = lockShared();
    stream.setDate(owner.getDate(ZU_DATE_MODIFY), ZU_DATE_MODIFY);
}

// Hangs the stream on its owner and counts it under one hold of the lock. data.item must be set
// before. The count matters later: writeCentralHeaders recognizes the last header by it.
void ZipCreateArchive::attachAltStream(ZipArchiveItem& owner, unsigned int kind, ZipCreateItemData& data)
{
    auto const lock = lockShared();
    owner.addAltStream(data.item, kind);
    countItem(data);
}

ZuArchiveItem* ZipCreateArchive::addItemAltStream(ZuArchiveContext* context, ZuArchiveItem* item, wchar_t const* name,
                                                  unsigned int kind, ZuStream* source, ZuItemOptions* options,
                                                  unsigned int)
{
    requireFreeOutput();
    ZipArchiveItem& owner = ownerOfStreams(item);
    // A name is required here, though it may be empty; addExistingItemAltStream turns a null one
    // into that.
    if (!name || !source)
        throw ZuException(ZuStatus::invalidArgument);
    if (!options)
        options = itemOptions_;
    ZuPtr<ZipArchiveItem> const stream = ZipArchiveItem::create();
    describeAltStream(*stream, name, owner);
    ZuStat stat(nullptr, 0);
    source->getStat(&stat);
    stream->setSize(stat.getSize());

    ZuPtr<ZipCreateItemData> const data = makeObject<ZipCreateItemData>();
    guardItem(*data, [&] {
        data->item = stream;
        // The size may be a mere default when the source can't tell it, so whether it is known is
        // passed on separately.
        data->sizeKnown = stat.knows(ZuStatField::size);
        data->context = ownContext(context);
        // The stream is in the tree before its data are written, and attachAltStream reads
        // data->item, which is why that is set first.
        attachAltStream(owner, kind, *data);
        saveItem(options->getCompressMethod(), feedOf(source), canRepeat(*source), options, *data);
    });
    return stream;
}

// Goes one of two ways. A stream that is a ZIP entry is copied with its coding where possible; one
// from another format is decoded and added like new data.
ZuArchiveItem* ZipCreateArchive::addExistingItemAltStream(ZuArchiveContext* context, ZuExtractArchive* source,
                                                          ZuArchiveItem* sourceStream, ZuArchiveItem* item,
                                                          wchar_t const* name, unsigned int kind,
                                                          ZuItemOptions* options, unsigned int flags)
{
    constexpr unsigned int decodedData = ZipExtractFlag::decrypt | ZuExtractFlag::verify;

    requireFreeOutput();
    ZipArchiveItem& owner = ownerOfStreams(item);
    if (!source)
        throw ZuException(ZuStatus::invalidArgument);
    // An access list has no name.
    if (!name)
        name = L"";
    if (!options)
        options = itemOptions_;
    auto* const original = interfaceOf<ZipArchiveItem>(sourceStream);
    // If the source gives no stream to read, addItemAltStream refuses the null with
    // invalidArgument.
    if (!original)
        return addItemAltStream(context, item, name, kind, source->extractStream(context, sourceStream, decodedData),
                                options, flags);

    // Starts from all that the original entry says; then name, flags and date are replaced by
    // those of its new place.
    ZuPtr<ZipArchiveItem> const stream = ZipArchiveItem::create(*original);
    describeAltStream(*stream, name, owner);
    ZuPtr<ZipCreateItemData> const data = makeObject<ZipCreateItemData>();
    guardItem(*data, [&] {
        data->item = stream;
        // Somebody who has a file encrypted doesn't expect a part of it to stay readable beside it.
        data->encryptCopy = !original->isEncrypted() && encryptsNewItems(*options);
        // By now encryptCopy must be set: copyEntry, reached through the call below, adds it to
        // what the options ask for.
        attachAltStream(owner, kind, *data);
        writeAltStreamCopy(context, source, *original, options, *data);
    });
    return stream;
}

// Takes a stream along when copyItem has copied its owner. It keeps its own name, date and kind,
// and encryptCopy stays untouched, so the options alone decide about encryption.
void ZipCreateArchive::copyAltStream(ZuArchiveContext* context, ZuExtractArchive* source, ZipArchiveItem& stream,
                                     ZipArchiveItem& owner, ZuItemOptions* options)
{
    ZuPtr<ZipCreateItemData> const data = makeObject<ZipCreateItemData>();
    guardItem(*data, [&] {
        data->item = ZipArchiveItem::create(stream);
        data->item->setFlags(ZuItemFlag::unchanged, 0xF);
        attachAltStream(owner, stream.getAltStreamKind(), *data);
        writeAltStreamCopy(context, source, stream, options, *data);
    });
}

// Writes one copied stream as an entry of its own, in the same order as copyItem does for the main
// entry. If writeCopy throws, the endItem for success isn't reached.
void ZipCreateArchive::writeAltStreamCopy(ZuArchiveContext* context, ZuExtractArchive* source, ZipArchiveItem& stream,
                                          ZuItemOptions* options, ZipCreateItemData& data)
{
    data.context = ownContext(context);
    beginItem(data);
    writeCopy(source, &stream, options, data);
    endItem(data, 0);
}
