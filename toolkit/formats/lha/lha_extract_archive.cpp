/*
 * Walks through an LHA archive entry by entry, over several volumes if need be, and extracts or
 * checks single entries. readEntry reads a header and skips the data, so that the stream stands at
 * the next header; where a volume ends without an end mark, goToNextVolume finds the place to go
 * on. extractStream returns to the position that the item has kept and puts a decoder over its
 * compressed bytes. extractVerify compares the CRC-16 of what comes out with the one in the
 * header.
 */
#include "formats/lha/lha_extract_archive.h"

#include "formats/lha/lha_extract_stream.h"
#include "foundation/streams/extract_item_stream.h"
#include "foundation/streams/hash_stream.h"
#include "foundation/streams/sub_stream.h"

void* LhaExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<LhaExtractArchive>(this, id);
    return part ? part : ExtractArchive::getInterface(id);
}

bool LhaExtractArchive::loadDirectory(ZuArchiveContext* context)
{
    return EntryChainReader::loadDirectory(context) && itemCount(ZuItemFlag::any, true) != 0;
}

bool LhaExtractArchive::findFirstEntry()
{
    // An empty file is no reason to ask for the next volume.
    unsigned long long const start = archiveStream_->tell();
    bool const isEmpty = archiveStream_->seek(0, ZU_SEEK_END) == start;
    // Entries are read from the current position, so it has to be restored.
    archiveStream_->seek(start, ZU_SEEK_BEGIN);
    return !isEmpty;
}

ZuPtr<BaseArchiveItem> LhaExtractArchive::readEntry()
{
    ZuPtr<LhaArchiveItem> const item = LhaArchiveItem::create();
    unsigned long long dataEnd = archiveStream_->tell();
    // The same item can be used again, because readHeader answers false before it has set
    // anything.
    while (!item->readHeader(archiveStream_)) {
        // An end mark has at least one byte, which moves the stream on. At the end of a volume
        // nothing is read, and the position stays.
        bool const isEndMark = archiveStream_->tell() > dataEnd;
        if (isEndMark)
            return nullptr;
        dataEnd = goToNextVolume(dataEnd);
    }
    if (item->isDoubtful())
        loadStatus_ = EntryChainStatus::damagedHeader;
    skipData(archiveStream_, item->getCompressSize());
    return item;
}

unsigned long long LhaExtractArchive::goToNextVolume(unsigned long long dataEnd)
{
    unsigned long long const volumeEnd = archiveStream_->seek(0, ZU_SEEK_END);
    unsigned int const next = archiveStream_->getSegment() + 1;
    archiveStream_->seek(0, ZU_SEEK_BEGIN, next);
    // Some streams of a single segment take every number for its own.
    if (archiveStream_->getSegment() != next)
        throw ZuException(ZuStatus::missingSegment);
    // If the data end at 1500 and the volume at 1000, the next header is at 500 in the following
    // volume.
    return archiveStream_->seek(dataEnd - volumeEnd, ZU_SEEK_BEGIN);
}

ZuPtr<ZuStream> LhaExtractArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags)
{
    ZuPtr<ZuStream> const archive = streamFor(context);
    // Raw access without an item means the archive itself.
    if (!item && flags == ZuExtractFlag::raw)
        return archive;
    if (item && (item->getFlags() & ZuItemFlag::folder))
        return {};
    auto* const entry = interfaceOf<LhaArchiveItem>(item);
    if (!entry)
        throw ZuException(ZuStatus::invalidArgument);
    if (!archive)
        throw ZuException(ZuStatus::missingObject);
    archive->seek(entry->getStreamOffset(0), ZU_SEEK_BEGIN, entry->getStreamSegment(0));
    // LHarc sets no limit to its input, so the end of the entry's data has to come from here.
    ZuPtr<ZuStream> data = SubStream::create(archive, entry->getCompressSize());
    if (!(flags & ZuExtractFlag::raw))
        data = LhaExtractStream::create(data, entry);
    return ExtractArchiveItemStream::create(data, entry, flags, nullptr, nullptr, nullptr);
}

unsigned long long LhaExtractArchive::extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                                    ZuStream* target)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    auto* const itemStream = interfaceOf<ExtractArchiveItemStream>(source);
    ZuPtr<ZuStream> const out = prepareExtractTarget(target, itemStream ? itemStream->getExtractFlags() : 0);
    ZuPtr<HashStream> const hash = HashStream::create(nullptr, out, ZU_HASH_CRC16);
    unsigned long long written = 0;
    // Without a source nothing is written, and the checksum of no data is compared.
    if (source)
        source->copyTo(hash, item->getSize(), nullptr, &written);
    unsigned int const checkSum = hash->getCheckSum(ZU_HASH_CRC16);
    if (out)
        out->close();
    // A wrong checksum doesn't change the answer, which is the number of bytes written; the
    // context alone hears of it.
    if (ArchiveContext* const own = ownContext(context))
        own->notifyProgressResult(this, item, ZU_PROGRESS_CHECK_SUM, nullptr,
                                  checkSum == item->getCheckSum() ? 0 : +ZuStatus::wrongCheckValue);
    return written;
}
