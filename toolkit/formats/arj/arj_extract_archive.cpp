/*
 * Lists the entries of an ARJ archive across its volumes and opens streams for their data.
 * findFirstEntry() gets past the archive's header, then each readEntry() yields one entry, with
 * its file's data if it is a hard link and its parts from later volumes joined. headers_ holds the
 * header read last, whose flags decide whether a part or a volume follows, so the order of reads
 * matters.
 */
#include "formats/arj/arj_extract_archive.h"

#include "formats/arj/arj_extract_stream.h"
#include "foundation/streams/extract_item_stream.h"

#include <Brimcore/foundation/text_conversion.h>

void* ArjExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<ArjExtractArchive>(this, id);
    return part ? part : ExtractArchive::getInterface(id);
}

bool ArjExtractArchive::findFirstEntry()
{
    archiveStream_->seek(0, ZU_SEEK_BEGIN);
    long long const start = ArjExtract::findHeader(archiveStream_);
    if (start < 0 || !headers_.readHeader(archiveStream_))
        return false;
    hasNextVolume_ = headers_.getHeader().flags & ArjHeader::continued;
    // The archive's own header is damaged, and this is an entry's.
    if (headers_.getHeader().fileType != ArjHeader::archive) {
        // Going back lets readEntry() read this header again, as the entry that it is.
        loadStatus_ = EntryChainStatus::damagedHeader;
        archiveStream_->seek(start, ZU_SEEK_BEGIN);
    }
    return true;
}

void ArjExtractArchive::openNextVolume()
{
    headers_.openVolume(archiveStream_, archiveStream_->getSegment() + 1);
    // headers_ now holds the new volume's own header, so the flag tells whether yet another volume
    // follows.
    hasNextVolume_ = headers_.getHeader().flags & ArjHeader::continued;
}

ZuPtr<BaseArchiveItem> ArjExtractArchive::readEntry()
{
    // A failure in joinParts() is kept until the next call, so that the entry which it cut short
    // is still listed.
    if (volumeStatus_ != 0)
        throw ZuException(volumeStatus_);
    ZuPtr<ArjArchiveItem> const item = ArjArchiveItem::create();
    while (!item->readHeader(archiveStream_, &headers_)) {
        if (!hasNextVolume_)
            return nullptr;
        openNextVolume();
    }
    // Later the header may be that of a link which stands where a cut file should go on.
    if (std::string const& linked = headers_.getHeader().linkedFile; !linked.empty())
        followLink(*item, linked);
    try {
        joinParts(*item);
    } catch (ZuException const& failure) {
        if (failure.getStatus() == ZuStatus::cancelled)
            throw;
        volumeStatus_ = failure.getStatus();
    }
    return item;
}

void ArjExtractArchive::followLink(ArjArchiveItem& link, std::string const& path)
{
    // A link whose file isn't found keeps its own position, and extracting it answers missingData.
    auto* const file = interfaceOf<ArjArchiveItem>(
        rootFolder_->findItem(ZuString(path.data(), path.size(), zuCodePageNative), ZuItemFlag::file));
    // In the volume of another set the path may mean another file. All names of one have the same date.
    bool const isSure = loadStatus_ != ZuStatus::missingSegment;
    if (file && (isSure || file->getDate(ZU_DATE_MODIFY) == link.getDate(ZU_DATE_MODIFY)))
        link.takeDataOf(*file);
}

void ArjExtractArchive::joinParts(ArjArchiveItem& item)
{
    while (headers_.getHeader().flags & ArjHeader::continued) {
        // A copy, since the next reads overwrite headers_.
        ArjHeader const before = headers_.getHeader();
        openNextVolume();
        unsigned long long const start = archiveStream_->tell();
        ZuPtr<ArjArchiveItem> const continuation = ArjArchiveItem::create();
        if (!continuation->readHeader(archiveStream_, &headers_))
            throw ZuException(EntryChainStatus::damagedHeader);
        if (headers_.getHeader().goesOnWith(before)) {
            item.join(*continuation);
            // The loop's test now sees the header of the part just joined, so an entry in three
            // volumes is joined twice and ends with the part that lacks continued.
            continue;
        }
        // The volume of an older set, say, or one that got the name of the next: only the files cut by it are lost.
        loadStatus_ = ZuStatus::missingSegment;
        // An entry that begins here is read again by the next readEntry(). One that continues some
        // other file is passed over, and the loop goes on if that runs into a further volume.
        if (!(headers_.getHeader().flags & ArjHeader::continuation)) {
            archiveStream_->seek(start, ZU_SEEK_BEGIN);
            return;
        }
    }
}

ZuPtr<ZuStream> ArjExtractArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags)
{
    ZuPtr<ZuStream> const archive = streamFor(context);
    if (!item && flags == ZuExtractFlag::raw)
        return archive;
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (!archive)
        throw ZuException(ZuStatus::missingObject);
    archive->seek(item->getStreamOffset(0), ZU_SEEK_BEGIN, item->getStreamSegment(0));
    if (flags & ZuExtractFlag::raw)
        return ExtractArchiveItemStream::create(archive, item, flags, nullptr, nullptr, nullptr);
    // Encrypted data can be had raw, which is settled above, but not decoded.
    if (item->getFlags() & ZuItemFlag::encrypted)
        throw ZuException(ZuStatus::noPasswordGiven);
    return ExtractArchiveItemStream::create(ArjExtractStream::create(archive, item), item, flags, nullptr, nullptr,
                                            nullptr);
}

unsigned long long ArjExtractArchive::extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                                    ZuStream* target)
{
    // The data must go through first: the decoder gets its status in extractAll().
    unsigned long long const written = ExtractArchive::extractVerify(context, item, source, target);
    auto* const decoder = interfaceOf<ArjExtractStream>(source);
    if (ArchiveContext* const own = ownContext(context))
        own->notifyProgressResult(this, item, ZU_PROGRESS_CHECK_SUM, nullptr, decoder ? decoder->getStatus() : 0);
    return written;
}
