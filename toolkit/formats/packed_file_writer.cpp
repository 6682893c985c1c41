/*
 * Writes an archive of one item, either by compressing new data or by copying data that are stored
 * alike already. What the caller writes to the stream from addItemBeginEx passes the progress, the
 * hash and the encoder; addItemEnd closes that chain, records sizes and checksum and writes the
 * tail. copyStored goes around the encoder. save ends an item that is still open and returns a
 * reader for the result.
 */
#include "formats/packed_file_writer.h"

#include "archive/progress_stream.h"

#include <sys/stat.h>

// The position is taken before the head is written, so that takeBackItem can cut off the head
// together with the data.
void PackedFileWriter::beginStored(ZuArchiveContext* context)
{
    start_ = stream_->tell();
    beginItem(context);
    writeHead(*item_);
}

ZuArchiveItem* PackedFileWriter::addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder*,
                                                ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags)
{
    requireEmpty();
    if (!options)
        options = itemOptions_;
    insertItem(stat, addFlags);
    guardItem(context, [&] {
        beginStored(context);
        ZuPtr<ZuCompressStream> const encoder = newEncoder(options->getCompressMethod().getLevel());
        encoder_ = interfaceOf<CompressStream>(static_cast<ZuCompressStream*>(encoder));
        // The hash stands in front of the encoder and so sees the data before they are compressed.
        hash_ = HashStream::create(nullptr, encoder_, checkSum_);
        ZuPtr<ProgressStream> const progress = ProgressStream::create(context, this);
        // Text encodings don't compress.
        bool const isStored = encoder_->getCompressMethodID() == ZU_METHOD_STORE;
        progress->reset(getTranslateStream(context, hash_, options), item_,
                        isStored ? ZU_PROGRESS_STORE : ZU_PROGRESS_COMPRESS, item_->getSize(), nullptr);
        out = input_.open(progress);
    });
    return item_;
}

ZuArchiveItem* PackedFileWriter::addItemEnd(ZuArchiveContext* context, bool keep)
{
    // save calls this in any case. After a copied item or one already ended there is no encoder,
    // and the call changes nothing.
    if (!encoder_)
        return nullptr;
    guardItem(context, [&] {
        if (keep) {
            // The order counts: the input is finished before the encoder is closed, and sizes and
            // checksum are read only then, so that writeTail finds the final values in the item.
            input_.finish();
            encoder_->close();
            item_->setSize(encoder_->getNormalBytes());
            item_->setCompressSize(encoder_->getCompressBytes());
            setCheckSum(*item_, hash_->getCheckSum(checkSum_));
            writeTail(*item_);
        } else {
            takeBackItem();
        }
    });
    releaseEncoder();
    endItem(context, keep ? 0 : +ZuStatus::notKept);
    // takeBackItem has removed the item from the folder, so it must not be handed out any more.
    if (!keep)
        item_ = nullptr;
    return item_;
}

void PackedFileWriter::takeBackItem()
{
    encoder_->letGo();
    // Changing the size needn't move the position, hence the seek. When the stream can't be
    // resized, this throws before the item leaves the folder.
    if (!stream_->setSize(start_))
        throw ZuException(ZuStatus::cannotResize);
    stream_->seek(start_, ZU_SEEK_BEGIN);
    rootFolder_->removeItem(item_);
}

void PackedFileWriter::releaseEncoder()
{
    // abort may come when no item is under way, so there may be no encoder.
    if (encoder_)
        encoder_->letGo();
    input_.end();
    hash_ = nullptr;
    encoder_ = nullptr;
}

// An encrypted entry is decoded: until then nobody knows whether the password was right.
bool PackedFileWriter::isStoredAlike(ZuExtractArchive& source, ZuArchiveItem& item, ZuItemOptions& options)
{
    constexpr unsigned int changesCopies = 0xF800;

    if (source.getArchiveType() == getArchiveType())
        return !(options.getOptionFlags() & changesCopies);
    // A checksum of 0 passes for an unknown one, except with an empty item: the CRC-32 of no data
    // is 0.
    bool const hasCheckSum = item.getCheckSum() != 0 || item.getSize() == 0;
    return source.getArchiveType() == ZU_ARCHIVE_ZIP && !(options.getOptionFlags() & ZuItemOption::compressCopies) &&
           item.getCompressMethodID() == newItem()->getCompressMethodID() &&
           !(item.getFlags() & ZuItemFlag::encrypted) && hasCheckSum;
}

bool PackedFileWriter::copyStored(ZuArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& item,
                                  ZuStat& stat, ZuItemOptions* options)
{
    // False comes before anything is inserted or written, so the item can still be added by
    // compressing it.
    if (!isStoredAlike(source, item, options ? *options : *itemOptions_))
        return false;
    insertItem(stat, ZuWriterAdd::copied);
    guardItem(context, [&] { writeStored(context, source, item); });
    endItem(context, 0);
    return true;
}

void PackedFileWriter::writeStored(ZuArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& sourceItem)
{
    ZuPtr<ZuStream> const stored = source.extractStream(context, &sourceItem, ZuExtractFlag::raw);
    if (!stored)
        throw ZuException(ZuStatus::missingObject);
    unsigned long long const size = sourceItem.getCompressSize();
    // Compressed size and checksum are set ahead of beginStored, so that writeHead finds them
    // already.
    item_->setCompressSize(size);
    if (sourceItem.getUsageMask() & ZuItemField::checkSum)
        setCheckSum(*item_, sourceItem.getCheckSum());
    beginStored(context);
    ZuPtr<ProgressStream> const progress = ProgressStream::create(context, this);
    progress->reset(stream_, item_, ZU_PROGRESS_COPY_STORED, size, nullptr);
    unsigned long long copied = 0;
    stored->copyTo(progress, zuCopyAll, nullptr, &copied);
    progress->close();
    // Another packed file comes with its end.
    if (source.getArchiveType() == getArchiveType())
        return;
    // A source of another type brings no tail. The count must match what it promised before a tail
    // is written that vouches for the data.
    if (copied != size)
        throw ZuException(ZuStatus::missingData);
    item_->setSize(sourceItem.getSize());
    writeTail(*item_);
}

unsigned int PackedFileWriter::abort(ZuArchiveContext*)
{
    releaseEncoder();
    unsigned int const result = deleteArchive();
    // Into a pipe or a stream of the caller's, too, nothing more is written.
    stream_ = nullptr;
    return result;
}

// As the usual tools do, the file gets the date and the permissions of the one in it. Devices keep theirs.
ZuStat PackedFileWriter::archiveStat()
{
    constexpr unsigned int permissions = S_IFMT | 0777;

    ZuStat stat = stat_;
    if ((archiveFlags_ & ZuArchiveFlag::noReopen) || nestedOuter_)
        return stat;
    if (ZuDate const date = item_->getDate(ZU_DATE_MODIFY); date != ZuDate())
        stat.setModifyDate(date);
    // The mode is in the upper 16 bits of the attributes. The mask drops set-user-ID and the like:
    // 0104755 becomes 0100755. Items without the mode of a regular file leave the archive's
    // attributes alone.
    if (unsigned int const mode = item_->getAttributes() >> 16; S_ISREG(mode))
        stat.setAttributes((item_->getAttributes() & 0xFFFF) | (mode & permissions) << 16);
    return stat;
}

ZuPtr<ZuExtractArchive> PackedFileWriter::save(ZuArchiveContext* context)
{
    requireOutput();
    if (itemCount(ZuItemFlag::any, false) == 0)
        throw ZuException(ZuStatus::emptyArchive);
    addItemEnd(context, true);
    item_->setFlags(ZuItemFlag::unchanged, ZuItemFlag::anyState);
    ZuStat const stat = archiveStat();
    ZuPtr<ZuStream> const archive = makeExtractStream(context, &stat);
    if (!archive)
        return {};
    ZuPtr<ExtractArchive> const reader = newReader();
    // The reader is given the writer's own folder tree, with the item just written in it, before
    // it gets the stream.
    reader->initialize(session_, archiveOptions_, itemOptions_, archive, rootFolder_);
    reader->initializeStream(archive);
    return reader;
}
