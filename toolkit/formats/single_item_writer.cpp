/*
 * Writes an archive of a single item as head, packed data and tail. Data given to the stream from
 * addItemBeginEx pass through progress and translation to the check sum and then the encoder;
 * addItemEnd closes these and writes the tail. item_ marks the place as taken, and start_
 * remembers where the item began so that it can be taken back. Copies move the packed data as they
 * are when the formats allow it, and are packed anew otherwise. A failure inside guardItem gives
 * up the whole archive, and later calls that need an output throw.
 */
#include "formats/single_item_writer.h"

#include "archive/writer/verified_copy.h"

#include <Brimcore/foundation/file_names.h>

#include <sys/stat.h>

namespace {

constexpr unsigned int states = 0x7, allStates = 0xF;
// The result reported for an item that was taken back, since 0 would tell of success.
constexpr unsigned int notKept = 3;
// Of an item's usage mask.
constexpr unsigned int knowsCheckSum = 0x10000;
constexpr unsigned int decoded = ZuExtractFlag::verify | 0x2;

ZuString lastComponent(ZuString const& path)
{
    return path.empty() ? ZuString() : ZuString(zuFileNameFindName(path));
}

} // namespace

void SingleItemWriter::initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                  ZuArchiveOptions* options, unsigned int flags)
{
    CreateArchive::initialize(session, context, stream, options, flags | ZuArchiveFlag::singleItem);
}

void SingleItemWriter::requireOutput() const
{
    if (!stream_)
        throw ZuException(ZuStatus::notOpen);
}

// Refuses a second item. The place becomes free again only when addItemEnd takes the first one
// back.
void SingleItemWriter::requireEmpty() const
{
    requireOutput();
    if (item_)
        throw ZuException(ZuStatus::invalidTarget);
}

void SingleItemWriter::insertItem(ZuStat& stat, unsigned int addFlags)
{
    stat.setName(lastComponent(stat.getName()));
    item_ = newItem();
    // Three bits are let through: 0x1D becomes 0x5.
    item_->setFlags(addFlags & states, allStates);
    item_->setStat(stat, 0);
    rootFolder_->insertItem(item_, 0);
    // Taken before the head is written, so that takeBackItem cuts off the head as well.
    start_ = stream_->tell();
}

void SingleItemWriter::beginItem(ZuArchiveContext* context)
{
    ArchiveContext* const own = nestedOuter_ ? nullptr : ownContext(context);
    // Of the listener's answers only a cancellation counts here. A nested writer reports nothing.
    if (own &&
        own->notifyProgressBegin(this, item_, ZU_PROGRESS_ADD_ITEM, nullptr, item_->getSize()) == ZuStatus::cancelled)
        throw ZuException(ZuStatus::cancelled);
    writeHead(*item_);
}

void SingleItemWriter::endItem(ZuArchiveContext* context, unsigned int result)
{
    if (ArchiveContext* const own = nestedOuter_ ? nullptr : ownContext(context))
        own->notifyProgressEnd(this, item_, ZU_PROGRESS_ADD_ITEM, nullptr, result);
}

// Runs one step of the writing. On an exception it reports the item's end, deletes the archive and
// throws the same exception on, so afterwards neither encoder_ nor stream_ can be used.
template <class Action>
void SingleItemWriter::guardItem(ZuArchiveContext* context, Action const& action)
{
    auto const giveUp = [&](unsigned int status) {
        endItem(context, status);
        abort(context);
    };
    try {
        action();
    } catch (ZuException const& failure) {
        giveUp(failure.getStatus());
        throw;
    } catch (...) {
        giveUp(ZuStatus::foreignException);
        throw;
    }
}

ZuArchiveItem* SingleItemWriter::addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                              ZuPtr<ZuStream>& out, ZuItemOptions* options)
{
    return addItemBeginEx(context, stat, folder, out, options, ZuWriterAdd::usual);
}

ZuArchiveItem* SingleItemWriter::addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder*,
                                                ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags)
{
    requireEmpty();
    if (!options)
        options = itemOptions_;
    insertItem(stat, addFlags);
    guardItem(context, [&] {
        // The head must be in the output before the encoder can write behind it.
        beginItem(context);
        ZuPtr<ZuCompressStream> const encoder = newEncoder(options->getCompressMethod().getLevel());
        encoder_ = interfaceOf<CompressStream>(static_cast<ZuCompressStream*>(encoder));
        // The chain is built from its end to its front. The check sum sits before the encoder, so
        // it covers the unpacked bytes.
        hash_ = HashStream::create(nullptr, encoder_, checkSum_);
        progress_ = ProgressStream::create(context, this);
        progress_->reset(getTranslateStream(context, hash_, options), item_, ZU_PROGRESS_COMPRESS, item_->getSize(),
                         nullptr);
        out = progress_;
    });
    return item_;
}

ZuArchiveItem* SingleItemWriter::addItemEnd(ZuArchiveContext* context, bool keep)
{
    // save calls this in any case: an item still open is finished there, while one that is
    // complete, or was copied as stored, has no encoder and is left alone.
    if (!encoder_)
        return nullptr;
    guardItem(context, [&] {
        // Closed first, so that whatever the streams in front still hold can reach the check sum
        // and the encoder before their results are read.
        progress_->close();
        if (keep) {
            encoder_->close();
            item_->setSize(encoder_->getNormalBytes());
            item_->setCompressSize(encoder_->getCompressBytes());
            setCheckSum(*item_, hash_->getCheckSum(checkSum_));
            // Comes last because sizes and check sum are known only after the encoder was closed.
            writeTail(*item_);
        } else {
            takeBackItem();
        }
    });
    releaseEncoder();
    endItem(context, keep ? 0 : notKept);
    // Cleared only now, since endItem still names the item to the listener.
    if (!keep)
        item_ = nullptr;
    return item_;
}

void SingleItemWriter::takeBackItem()
{
    encoder_->letGo();
    // Cuts off head and data: an item begun at 0 leaves an empty stream. A failure throws inside
    // guardItem, which then gives up the archive.
    if (!stream_->setSize(start_))
        throw ZuException(ZuStatus::cannotResize);
    // Changing the size needn't move the position, and the next item has to begin here.
    stream_->seek(start_, ZU_SEEK_BEGIN);
    rootFolder_->removeItem(item_);
}

// Also runs after takeBackItem, so letGo must bear a second call. The streams are dropped from the
// front to the back, each before the one it writes to.
void SingleItemWriter::releaseEncoder()
{
    if (encoder_)
        encoder_->letGo();
    progress_ = nullptr;
    hash_ = nullptr;
    encoder_ = nullptr;
}

ZuArchiveItem* SingleItemWriter::addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                         ZuStream* data, ZuItemOptions* options)
{
    return addItemEx(context, stat, folder, nullptr, data, options, ZuWriterAdd::usual);
}

ZuArchiveItem* SingleItemWriter::addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                           wchar_t const*, ZuStream* data, ZuItemOptions* options,
                                           unsigned int addFlags)
{
    ZuPtr<ZuStream> out;
    addItemBeginEx(context, stat, folder, out, options, addFlags);
    // Only the copying is guarded here. addItemBeginEx and addItemEnd guard themselves, and a
    // second guard around them would report one failure twice.
    if (data)
        guardItem(context, [&] { data->copyTo(out, zuCopyAll, nullptr, nullptr); });
    return addItemEnd(context, true);
}

ZuArchiveItem* SingleItemWriter::addFolder(ZuArchiveContext*, ZuStat&, ZuArchiveFolder*, ZuItemOptions*)
{
    // There is no place for a folder; null tells the caller that nothing was added.
    requireOutput();
    return nullptr;
}

ZuArchiveItem* SingleItemWriter::copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                          ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options)
{
    requireOutput();
    if (!source || !item)
        throw ZuException(ZuStatus::invalidArgument);
    if (item->getFlags() & ZuItemFlag::folder)
        return nullptr;
    // Checked after the folder test, so a folder is passed over even when the item is already
    // there.
    requireEmpty();
    if (!options)
        options = itemOptions_;
    ZuStat described;
    item->getStat(described, 0, nullptr);
    if (stat)
        described.copy(*stat);
    if (isStoredAlike(*source, *item, *options)) {
        insertItem(described, ZuWriterAdd::copied);
        // There is no encoder on this way, so addItemEnd isn't used, and endItem has to be called
        // here.
        guardItem(context, [&] { copyStored(context, *source, *item); });
        endItem(context, 0);
        return item_;
    }
    // Only its own reader knows how the data of another format are checked.
    ZuPtr<ArchiveContext> own = ownContext(context);
    // Extraction and verification share this context. The caller's own goes to addItemBeginEx, so
    // one made here gets no progress of the writing.
    if (!own)
        own = ArchiveContext::create(session_);
    // Fetched before the item is begun: when the source can't be opened, the output is still
    // untouched.
    ZuPtr<ZuStream> const data = source->extractStream(own, item, decoded);
    if (!data)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<ZuStream> out;
    addItemBeginEx(context, described, folder, out, options, ZuWriterAdd::copied);
    guardItem(context, [&] { copyVerified(own, *source, *item, data, out); });
    return addItemEnd(context, true);
}

// An encrypted entry is decoded: until then nobody knows whether the password was right.
bool SingleItemWriter::isStoredAlike(ZuExtractArchive& source, ZuArchiveItem& item, ZuItemOptions& options)
{
    constexpr unsigned int changesCopies = 0xF800;

    // Within one format, any of the five bits of 0xF800 forces new packing: with 0x0800 the item
    // is decoded, with 0x0400 it is copied as it is.
    if (source.getArchiveType() == getArchiveType())
        return !(options.getOptionFlags() & changesCopies);
    // A check sum of 0 counts as unknown, except for an empty item, whose CRC-32 really is 0.
    bool const hasCheckSum = item.getCheckSum() != 0 || item.getSize() == 0;
    // The new item serves only to learn which method this format uses.
    return source.getArchiveType() == ZU_ARCHIVE_ZIP && !(options.getOptionFlags() & ZuItemOption::compressCopies) &&
           item.getCompressMethodID() == newItem()->getCompressMethodID() &&
           !(item.getFlags() & ZuItemFlag::encrypted) && hasCheckSum;
}

void SingleItemWriter::copyStored(ZuArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& sourceItem)
{
    ZuPtr<ZuStream> const stored = source.extractStream(context, &sourceItem, ZuExtractFlag::raw);
    if (!stored)
        throw ZuException(ZuStatus::missingObject);
    unsigned long long const size = sourceItem.getCompressSize();
    // Size and check sum are set before beginItem, so that writeHead finds them in the item.
    item_->setCompressSize(size);
    if (sourceItem.getUsageMask() & knowsCheckSum)
        setCheckSum(*item_, sourceItem.getCheckSum());
    beginItem(context);
    ZuPtr<ProgressStream> const progress = ProgressStream::create(context, this);
    progress->reset(stream_, item_, ZU_PROGRESS_COPY_STORED, size, nullptr);
    unsigned long long copied = 0;
    stored->copyTo(progress, zuCopyAll, nullptr, &copied);
    progress->close();
    // Another packed file comes with its end.
    if (source.getArchiveType() == getArchiveType())
        return;
    // A ZIP entry has to deliver all its packed bytes: with 480 of 500 the copy throws, and the
    // guard in copyItem gives up the archive.
    if (copied != size)
        throw ZuException(ZuStatus::missingData);
    item_->setSize(sourceItem.getSize());
    writeTail(*item_);
}

unsigned int SingleItemWriter::abort(ZuArchiveContext*)
{
    // The encoder is let go before the archive is deleted, so that it has no output to write to
    // any more.
    releaseEncoder();
    unsigned int const result = deleteArchive();
    // What is left of it elsewhere than in a file isn't written on, either.
    stream_ = nullptr;
    return result;
}

// As the usual tools do, the file gets the date and the permissions of the one in it. Devices keep theirs.
ZuStat SingleItemWriter::archiveStat()
{
    // Leaves out the set-user, set-group and sticky bits: 0104755 becomes 0100755.
    constexpr unsigned int permissions = S_IFMT | 0777;

    ZuStat stat = stat_;
    if ((archiveFlags_ & ZuArchiveFlag::noReopen) || nestedOuter_)
        return stat;
    // An item without a date leaves the archive its own.
    if (ZuDate const date = item_->getDate(ZU_DATE_MODIFY); date != ZuDate())
        stat.setModifyDate(date);
    if (unsigned int const mode = item_->getAttributes() >> 16; S_ISREG(mode))
        stat.setAttributes((item_->getAttributes() & 0xFFFF) | (mode & permissions) << 16);
    return stat;
}

ZuPtr<ZuExtractArchive> SingleItemWriter::save(ZuArchiveContext* context)
{
    requireOutput();
    // Checked first because item_ is used below and is null in an empty archive.
    if (itemCount(ZuItemFlag::any, false) == 0)
        throw ZuException(ZuStatus::emptyArchive);
    addItemEnd(context, true);
    item_->setFlags(ZuItemFlag::unchanged, allStates);
    ZuStat const stat = archiveStat();
    ZuPtr<ZuStream> const archive = makeExtractStream(context, &stat);
    if (!archive)
        return {};
    ZuPtr<ExtractArchive> const reader = newReader();
    // The reader takes over the finished tree, so the directory isn't loaded again here.
    reader->initialize(session_, archiveOptions_, itemOptions_, archive, rootFolder_);
    reader->initializeStream(archive);
    return reader;
}
