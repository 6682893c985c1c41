/*
 * Extracts an archive front to back from a stream, following the local headers as they arrive
 * instead of starting from the directory. The main loop searches for the next signature and acts
 * on it: a local header leads to one entry's extraction, a directory header serves to report hard
 * links, and an end record brings the comment and the entry count that shows whether anything was
 * lost. All steps share one stream position, so none may read beyond its own record or data, or
 * the search misses what follows.
 */
#include "archive/extract/extraction_pass.h"
#include "foundation/values/byte_order.h"
#include "zip/reader/zip_extract_archive.h"

namespace {

constexpr unsigned int passesDescriptors = ZipGeneralFlag::descriptor;

// Goes on until four bytes with a record's "PK" in front stand in the window. False at the end of the stream.
bool findSignature(ZuStream* stream, std::uint32_t& signature)
{
    // The window slides by one byte. Bytes 00 50 4B 03 load as 0x034B5000, whose low half is
    // 0x5000; the next byte 04 makes it 0x04034B50, and the search ends.
    while ((signature & 0xFFFF) != 0x4B50) {
        unsigned char next = 0;
        if (readFully(stream, &next, 1) != 1)
            return false;
        signature = signature >> 8 | static_cast<std::uint32_t>(next) << 24;
    }
    return true;
}

bool readSignature(ZuStream* stream, std::uint32_t& signature)
{
    std::array<unsigned char, 4> bytes;
    if (readFully(stream, bytes.data(), bytes.size()) != bytes.size())
        return false;
    signature = loadLittleEndian<std::uint32_t>(bytes.data());
    return findSignature(stream, signature);
}

bool skip(ZuStream* stream, unsigned long long size)
{
    // The bytes go nowhere; only their count tells whether the stream held enough of them.
    unsigned long long skipped = 0;
    zuStreamCopyTo(stream, nullptr, size, &skipped, nullptr);
    return skipped == size;
}

// Some tools list the folder in which they were started, too.
bool isStartFolder(ZipArchiveItem& item)
{
    // A missing name counts as an empty one, and an empty path passes the test as "./" does, while
    // "./a" doesn't.
    std::wstring_view const path = item.getName() ? item.getName() : L"";
    return (item.getFlags() & ZuItemFlag::folder) && path.find_first_not_of(L"./") == path.npos;
}

// Where the mark of a descriptor got lost, the header says that there are no data, and they look like rubbish between
// two entries.
bool hidesData(ZipArchiveItem& item, ZuStream* stream)
{
    if (item.getCompressSize() != 0 || item.getCompressMethodID() == ZU_METHOD_STORE ||
        (item.getFlags() & ZuItemFlag::folder))
        return false;
    std::array<unsigned char, 2> next;
    unsigned int const count = readFully(stream, next.data(), next.size());
    // This is only a peek: going back by the count really read restores the position, also when
    // fewer than two bytes were left.
    stream->seek(-static_cast<long long>(count), ZU_SEEK_CURRENT, zuCurrentSegment);
    return count == next.size() && loadLittleEndian<std::uint16_t>(next.data()) != 0x4B50;
}

} // namespace

// A hard link passes for an empty file until the directory tells what it is. By then that file is there.
void ZipExtractArchive::reportLostLink(ZuArchiveContext* context, ZipArchiveItem& entry)
{
    ArchiveContext* const own = ownContext(context);
    if (own && entry.isLink() == ZU_LINK_HARD)
        throwIfCancelled(own->notifyProgressResult(this, &entry, ZU_PROGRESS_LINK_MISSING, nullptr, linkMissing));
}

// A transfer that broke off between two entries looks like the end of the archive.
void ZipExtractArchive::reportLostEntries(ZuArchiveContext* context)
{
    if (ArchiveContext* const own = ownContext(context))
        throwIfCancelled(
            own->notifyProgressResult(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, ZuStatus::damagedDirectory));
}

unsigned int ZipExtractArchive::extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                               unsigned int flags)
{
    if (innerArchive_)
        return innerArchive_->extractArchive(context, callback, userData, flags);
    if (!(archiveFlags_ & ZuArchiveFlag::sequential))
        return ExtractArchive::extractArchive(context, callback, userData, flags);
    ZuPtr<ZuStream> const stream = streamFor(context);
    if (!stream)
        throw ZuException(ZuStatus::missingObject);
    ExtractionPass pass{context, callback, userData};
    // Counts local headers, also those passed over, while pass.count grows only with extracted
    // entries.
    unsigned long long entries = 0;
    bool isWhole = false;
    std::uint32_t signature = 0;
    while (readSignature(stream, signature)) {
        // A signature that no branch knows is ignored, and the search goes on behind its four
        // bytes.
        if (signature == zipLocalSignature) {
            ++entries;
            Walk const result = extractLocalItem(pass, stream, flags);
            if (result == Walk::extracted)
                ++pass.count;
            // A stopped walk returns at once and reports no loss; a truncated one leaves the loop
            // and does.
            if (result == Walk::stopped)
                return pass.count;
            if (result == Walk::truncated)
                break;
        } else if (signature == zipCentralSignature) {
            ZuPtr<ZipArchiveItem> const entry = ZipArchiveItem::create();
            entry->readCentralHeader(stream, true);
            reportLostLink(context, *entry);
        } else if (signature == ZipCentralDirEnd::signature || signature == ZipCentralDirEnd::signature64) {
            end_.readStream(stream, signature == ZipCentralDirEnd::signature64);
            rootFolder_->setComment(end_.getComment());
            rootFolder_->setSegmentCount(end_.getSegment() + 1);
            // Five headers seen against four listed still make a whole archive; three against four
            // are reported as a loss.
            isWhole = entries >= end_.getItemCount();
            break;
        }
    }
    if (!isWhole)
        reportLostEntries(context);
    return pass.count;
}

ZipExtractArchive::Walk ZipExtractArchive::extractLocalItem(ExtractionPass& pass, ZuStream* stream, unsigned int flags)
{
    constexpr unsigned int noData = 1;

    ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
    item->readLocalHeader(stream, true);
    // Taken right behind the header, this is where the data begin; the skip further down counts
    // from here.
    unsigned long long const start = stream->tell();
    if (item->getGeneralFlags() & ZipGeneralFlag::masked)
        throw ZuException(ZuStatus::maskedHeaders);
    // A start folder is passed over before it joins the tree, so the callback never hears of it.
    if (isStartFolder(*item))
        return passOver(pass.context, *item, stream, flags);
    rootFolder_->addItem(item, ZuAddItem::number);
    if (leastSizeWithFolders() > start)
        throw ZuException(ZuStatus::damagedLocalHeader);

    ZuPtr<ZuStream> target;
    unsigned int const answer = pass.ask(item, ExtractionPass::offered, target, 0);
    if (answer == ExtractionPass::endWalk)
        return Walk::stopped;
    // A refused offer needs no decoding when the size is known, so passOver decides how to reach
    // the next entry.
    if (answer != 0)
        return passOver(pass.context, *item, stream, flags);
    // The data are read even when nobody takes them: the next entry lies behind.
    unsigned int const refusal = pass.ask(item, ExtractionPass::begins, target, 0);
    unsigned int status = 0;
    unsigned long long const size = item->getCompressSize();
    bool const open = item->getGeneralFlags() & passesDescriptors;
    // A failure becomes a status here, so that the callback still gets its closing call and the
    // walk can go on.
    try {
        if (ZuPtr<ZuStream> const data = extractStream(pass.context, item, flags))
            extractVerify(pass.context, item, data, refusal == 0 ? static_cast<ZuStream*>(target) : nullptr);
        else
            status = (item->getFlags() & ZuItemFlag::folder) ? 0 : noData;
        if (!open && status == 0 && hidesData(*item, stream))
            status = ZuStatus::damagedLocalHeader;
    } catch (ZuException const& failure) {
        status = failure.getStatus();
    }
    pass.ask(item, ExtractionPass::ended, target, status == 0 ? refusal : status);
    if (open) {
        // Without a size only the decoder finds the end of the data. When it failed, nothing tells
        // where the next entry begins.
        if (status != 0)
            throw ZuException(ZuStatus::unknownEndOfData);
        return refusal == 0 ? Walk::extracted : Walk::passed;
    }
    unsigned long long const position = stream->tell();
    // With data from 100, a size of 50 and the stream at 130, 20 bytes remain to be skipped. The
    // comparison keeps the unsigned difference from wrapping.
    unsigned long long const read = position > start ? position - start : 0;
    if (read < size && !skip(stream, size - read))
        return Walk::truncated;
    return status == 0 && refusal == 0 ? Walk::extracted : Walk::passed;
}

ZipExtractArchive::Walk ZipExtractArchive::passOver(ZuArchiveContext* context, ZipArchiveItem& item, ZuStream* stream,
                                                    unsigned int flags)
{
    // A known size allows a plain skip. With a descriptor the data must be decoded, though without
    // a target, and a failure there ends the whole extraction, as nothing catches it here.
    if (!(item.getGeneralFlags() & passesDescriptors))
        return skip(stream, item.getCompressSize()) ? Walk::passed : Walk::truncated;
    ZuPtr<ZuStream> const data = extractStream(context, &item, flags);
    if (!data)
        throw ZuException(ZuStatus::unknownEndOfData);
    extractVerify(context, &item, data, nullptr);
    return Walk::passed;
}
