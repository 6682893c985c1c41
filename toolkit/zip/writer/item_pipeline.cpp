// How an item gets into a ZIP archive, from the tree to the last byte. All ways to add one take the same steps: the
// item gets its place in the tree, listeners hear of it, its data pass hash, codec and cipher (item_data.cpp), and
// listeners hear how it ended. When a step fails the item is taken back, from the tree and from the output; where that
// can't help, the archive is given up. The data come from a Feed, which can mostly deliver them twice: what compressing
// makes larger is stored instead. A caller may also write the data of one item itself; the next call that adds
// something completes it.

#include "archive/item_failure.h"
#include "archive/writer/tree_entries.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"
#include "foundation/values/byte_order.h"
#include "zip/segments/zip_multi_stream.h"
#include "zip/writer/zip_create_archive.h"

#include <Brimcore/foundation/text_conversion.h>

namespace {

void addFinderInformation(ZipArchiveItem* item, wchar_t const* path, ZuStream* source)
{
    std::array<unsigned char, 34> field;
    unsigned char* const data = storeLittleEndian<std::uint16_t>(field.data(), 1);
    unsigned int const size = field.size() - 2;
    auto* const file = interfaceOf<FileStream>(source);
    if (file ? g_pFileSystem->getMacCmnFinderData(file->getDescriptor(), data, size)
             : g_pFileSystem->getMacCmnFinderData(path, data, size, 0))
        item->addExtraField(ZipExtraField::finder, field.data(), field.size());
}

} // namespace

ZipCreateArchive::~ZipCreateArchive()
{
    if (cachedCompressStream_)
        cachedCompressStream_->letGo();
}

void* ZipCreateArchive::getInterface(unsigned int id)
{
    if (void* const part = partOf<ZipCreateArchive, ZuCreateArchiveAltStream, ZuZipEvidenceRecordList>(this, id))
        return part;
    if (id == zuInterfaceNumber<ZuZipEvidenceRecord>)
        return signatureEngine_ ? signatureEngine_->getInterface(id) : nullptr;
    return CreateArchive::getInterface(id);
}

void ZipCreateArchive::requireOutput()
{
    if (!stream_)
        throw ZuException(ZuStatus::noOutput);
}

void ZipCreateArchive::requireFreeOutput()
{
    if (isSaved_)
        throw ZuException(ZuStatus::noOutput);
    requireOutput();
    addItemEnd(nullptr, true);
}

bool ZipCreateArchive::isOutput(ZuExtraStat::Info const& file)
{
    auto const lock = lockShared();
    auto* const volumes = interfaceOf<ZipMultiStream>(static_cast<ZuStream*>(stream_));
    return CreateArchive::isOutput(file) || (volumes && volumes->hasWritten(file));
}

void ZipCreateArchive::beginItem(ZipCreateItemData& data)
{
    if (!data.context)
        return;
    data.reported = true;
    throwIfCancelled(
        data.context->notifyProgressBegin(this, &*data.item, ZU_PROGRESS_ADD_ITEM, nullptr, data.item->getSize()));
}

void ZipCreateArchive::endItem(ZipCreateItemData& data, unsigned int result)
{
    if (std::exchange(data.reported, false))
        data.context->notifyProgressEnd(this, &*data.item, ZU_PROGRESS_ADD_ITEM, nullptr, result);
}

void ZipCreateArchive::itemFailed(ZipCreateItemData& data, unsigned int status)
{
    endItem(data, status);
    if (!canArchiveGoOn(status))
        abort(data.context);
    else
        rollbackItem(data);
}

ZuArchiveItem* ZipCreateArchive::insertItem(ZipArchiveItem* source, ZuStat* stat, ZuArchiveFolder* folder,
                                            ZuItemOptions* options, unsigned int addFlags, ZipCreateItemData& data)
{
    if (!source && !stat)
        throw ZuException(ZuStatus::invalidArgument);
    data.clear();
    ArchiveFolder* parent = interfaceOf<ArchiveFolder>(folder);
    if (!parent)
        parent = rootFolder_;
    if (isTreeOnly(source, stat, options)) {
        auto const lock = lockShared();
        return addTreeFolder(*parent, stat ? stat->getName().str() : source->getName());
    }

    data.item = source ? ZipArchiveItem::create(*source) : ZipArchiveItem::create();
    data.item->setFlags(addFlags & ZuItemFlag::present, ZuItemFlag::anyState);
    if (stat) {
        bool const full = source || (archiveOptions_->getExtraData() & ZuExtraData::fromDisk);
        data.item->setStat(*stat, full ? 0 : +ZuStatMode::dosOnly);
        data.sizeKnown = source || stat->knows(ZuStatField::size);
        // Who gives a copy another name needn't know how large it is.
        if (source)
            data.item->setSize(source->getSize());
    }
    // A copied file keeps its coding until its data are looked at. A stream that belongs to nothing becomes a file.
    if (!source || (data.item->getFlags() & ZuItemFlag::folder))
        data.item->setOptions(options);
    else if (data.item->getAltStreamKind() == 0)
        data.item->setGeneralFlags(0, ZipGeneralFlag::alternateStream);
    data.item->resetFlags();
    // The tree looks at the flag, and so does a reader that takes it over.
    if (data.item->isLink() != ZU_LINK_NONE)
        data.item->setFlags(ZuItemFlag::link, 0);
    auto const lock = lockShared();
    ZuArchiveItem* const entry = parent->addItem(data.item, insertFlags_);
    if (!entry) {
        data.clear();
        throw ZuException(ZuStatus::invalidTarget);
    }
    countItem(data);
    if (data.item->getFlags() & ZuItemFlag::link)
        ++linkCount_;
    return entry;
}

// Where names are masked, the number stands for the name.
void ZipCreateArchive::countItem(ZipCreateItemData& data)
{
    auto const lock = lockShared();
    ++itemCount_;
    data.counted = true;
    if (headerFlags_ & ZipHeaderFlag::masked)
        data.item->setStreamPosition(itemCount_, 0, ZuItemPosition::directoryEntry);
}

void ZipCreateArchive::rollbackItem(ZipCreateItemData& data)
{
    if (!data.item)
        return;
    takeBackData(data);
    if (data.counted)
        --itemCount_;
    if (ZipArchiveItem* const owner = data.item->getMainItem()) {
        owner->removeAltStream(data.item);
    } else {
        removeFromTree(data.item);
    }
    data.clear();
}

ZuCompressMethod ZipCreateArchive::getCompressMethod(ZuStat const& stat, ZuItemOptions* options)
{
    if (ZuPtr<ZuCompressProfile> const profile = options->getCompressProfile())
        return profile->getCompressMethod(stat);
    ZuCompressMethod const method = options->getCompressMethod();
    // Copies keep the method that they had, and those of other formats may have no number in ZIP.
    return method.getMethodID() == ZU_METHOD_END ? itemOptions_->getCompressMethod() : method;
}

ZipCreateArchive::Feed ZipCreateArchive::feedOf(ZuStream* source)
{
    // A stream that can't go back needn't know its position, either.
    ZipCreateItemData::Place start{};
    if (canRepeat(*source))
        start = {source->tell(), source->getSegment()};
    return [source, start, first = true](ZuStream* target) mutable {
        if (!std::exchange(first, false))
            source->seek(start.offset, ZU_SEEK_BEGIN, start.segment);
        source->copyTo(target, zuCopyAll, nullptr, nullptr);
    };
}

bool ZipCreateArchive::canRepeat(ZuStream& source)
{
    unsigned int const state = source.getStat(nullptr);
    return (state & ZuStreamState::canSeek) || ((state & ZuStreamState::canRewind) && source.tell() == 0);
}

ZuArchiveItem* ZipCreateArchive::addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                         ZuStream* data, ZuItemOptions* options)
{
    return addItemEx(context, stat, folder, nullptr, data, options, ZuWriterAdd::usual);
}

ZuArchiveItem* ZipCreateArchive::addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                           wchar_t const* path, ZuStream* source, ZuItemOptions* options,
                                           unsigned int addFlags)
{
    requireFreeOutput();
    if (!options)
        options = itemOptions_;
    ZuPtr<ZipCreateItemData> const data = makeObject<ZipCreateItemData>();
    ZuArchiveItem* entry = nullptr;
    guardItem(*data, [&] {
        entry = insertItem(nullptr, &stat, folder, options, addFlags, *data);
        data->context = ownContext(context);
        if (!data->item)
            throw ZuException(ZuStatus::wrongState);
        if (path)
            addFinderInformation(data->item, path, source);
        bool const hasData = source && (data->item->getFlags() & ZuItemFlag::file);
        saveItem(hasData ? getCompressMethod(stat, options) : ZuCompressMethod(), hasData ? feedOf(source) : Feed(),
                 hasData && canRepeat(*source), options, *data);
    });
    return entry;
}

void ZipCreateArchive::setupEmptyItem(ZuItemOptions* options, ZipCreateItemData& data)
{
    data.item->dropCoding();
    if (data.context)
        data.context->notifyProgressResult(this, &*data.item, ZU_PROGRESS_STORE, nullptr, 0);
    data.item->setSize(0);
    if (data.item->getFlags() & ZuItemFlag::folder)
        return;
    setupHash(nullptr, options, data);
    saveHash(data);
}

// Other tools look for the target of a symbolic link where a file has its data.
ZipCreateArchive::Feed ZipCreateArchive::feedOfLink(ZipCreateItemData& data)
{
    ZuString path;
    data.item->getLinkInfo(path);
    std::string const target = nativeFromWide(path.view());
    data.item->setSize(target.size());
    data.sizeKnown = true;
    return [target](ZuStream* output) { output->write(target.data(), target.size()); };
}

void ZipCreateArchive::saveItem(ZuCompressMethod method, Feed feed, bool canRepeat, ZuItemOptions* options,
                                ZipCreateItemData& data)
{
    if (data.item->isLink() == ZU_LINK_SYMBOLIC) {
        feed = feedOfLink(data);
        method = ZuCompressMethod(ZU_METHOD_STORE);
        canRepeat = true;
    }
    beginItem(data);
    data.item->setOptions(options);
    if (!feed) {
        setupEmptyItem(options, data);
        writeItem(data);
    } else {
        data.noStoreFallback =
            !canRepeat || (options->getOptionFlags() & keepCompressed) || (archiveFlags_ & ZipArchiveFlag::streamed);
        setEncryptMethod(options, data);
        writeData(std::move(method), feed, options, data);
    }
    endItem(data, 0);
}

ZuArchiveItem* ZipCreateArchive::addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                              ZuPtr<ZuStream>& out, ZuItemOptions* options)
{
    return addItemBeginEx(context, stat, folder, out, options, ZuWriterAdd::usual);
}

ZuArchiveItem* ZipCreateArchive::addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                                ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags)
{
    constexpr unsigned long long anyTotal = 0xFFFFFFFF;
    constexpr unsigned int inOneGo = ZuArchiveFlag::sequential | ZipArchiveFlag::streamed;

    requireFreeOutput();
    if (!options)
        options = itemOptions_;
    if (!pendingItem_)
        pendingItem_ = makeObject<ZipCreateItemData>();
    out = nullptr;
    ZipCreateItemData& data = *pendingItem_;
    ZuArchiveItem* entry = nullptr;
    guardItem(data, [&] {
        entry = insertItem(nullptr, &stat, folder, options, addFlags, data);
        if (!data.item)
            return;
        data.context = ownContext(context);
        beginItem(data);
        data.item->setOptions(options);
        data.noStoreFallback = true;
        data.sizeKnown = false;
        Feed const linkTarget = data.item->isLink() == ZU_LINK_SYMBOLIC ? feedOfLink(data) : Feed();
        setEncryptMethod(options, data);
        pendingOutput_ = chooseOutput(data);
        openItem(linkTarget ? ZuCompressMethod(ZU_METHOD_STORE) : getCompressMethod(stat, options), pendingOutput_,
                 zuCopyAll, data);
        // Room is kept for any size, and that is what listeners hear: a total of 0 would look like the end.
        ZuPtr<ZuStream> input = openInput(options, (archiveFlags_ & inOneGo) ? data.item->getSize() : anyTotal, data);
        if (linkTarget) {
            linkTarget(input);
            input->close();
            // What the caller has for a link would stand behind its target.
            input = HashStream::create(session_, nullptr, ZU_HASH_NONE);
        }
        out = data.input.open(input);
    });
    return entry;
}

ZuArchiveItem* ZipCreateArchive::addItemEnd(ZuArchiveContext*, bool keep)
{
    if (!pendingItem_ || !pendingItem_->item)
        return nullptr;
    requireOutput();
    // Holds the data: when the archive is given up, pendingItem_ is gone.
    ZuPtr<ZipCreateItemData> const data = pendingItem_;
    ZuPtr<ZipArchiveItem> const item = data->item;
    if (!keep) {
        // The progress of the data ends before that of the item.
        data->input.end();
        endItem(*data, ZuStatus::notKept);
        rollbackItem(*data);
        return nullptr;
    }
    guardItem(*data, [&] {
        data->input.finish();
        closeStreams(*data);
        finishItem(pendingOutput_, *data);
        endItem(*data, 0);
    });
    data->clear();
    return item;
}

ZuArchiveItem* ZipCreateArchive::addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                           ZuItemOptions* options)
{
    requireFreeOutput();
    if (!options)
        options = itemOptions_;
    stat.setFolder(true);
    ZuPtr<ZipCreateItemData> const data = makeObject<ZipCreateItemData>();
    ZuArchiveItem* entry = nullptr;
    guardItem(*data, [&] {
        entry = insertItem(nullptr, &stat, folder, options, ZuWriterAdd::usual, *data);
        if (!data->item)
            return;
        data->context = ownContext(context);
        beginItem(*data);
        data->item->setOptions(options);
        setupEmptyItem(options, *data);
        writeItem(*data);
        endItem(*data, 0);
    });
    return entry;
}

void ZipCreateArchive::writeItem(ZipCreateItemData& data)
{
    measureLocalHeader(data);
    writeMeasuredItem(data);
}

void ZipCreateArchive::measureLocalHeader(ZipCreateItemData& data)
{
    // The header holds the item's path, which comes from the tree.
    auto const lock = lockShared();
    data.headerInfo = data.item->getFinalLocalHeader(archiveOptions_->getExtraData(), headerFlags_, nameCodePage_);
}

void ZipCreateArchive::writeMeasuredItem(ZipCreateItemData& data)
{
    placeItem(data);
    data.item->writeFinalLocalHeader(stream_, data.headerInfo);
    if (data.buffer)
        copyBuffer(data);
}

unsigned int ZipCreateArchive::abort(ZuArchiveContext*)
{
    if (cachedCompressStream_)
        cachedCompressStream_->letGo();
    cachedCompressStream_ = nullptr;
    if (pendingItem_)
        pendingItem_->clear();
    pendingItem_ = nullptr;
    unsigned int const result = deleteArchive();
    stream_ = nullptr;
    return result;
}
