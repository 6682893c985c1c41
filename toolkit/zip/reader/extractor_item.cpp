#include "codecs/codec_table.h"
#include "foundation/streams/extract_item_stream.h"
#include "foundation/streams/sub_stream.h"
#include "zip/reader/data_sub_stream.h"
#include "zip/reader/zip_extract_archive.h"
#include "zip/segments/zip_multi_stream.h"

namespace {

constexpr unsigned long long unknownSize = ~0ULL;

ZipArchiveItem& zipItem(ZuArchiveItem* item)
{
    auto* const zip = interfaceOf<ZipArchiveItem>(item);
    if (!zip)
        throw ZuException(ZuStatus::invalidArgument);
    return *zip;
}

} // namespace

ZuPtr<ZuStream> ZipExtractArchive::makeDecoder(ZuStream* source, ZU_COMPRESS_METHOD method, unsigned long long size,
                                               unsigned short generalFlags)
{
    if (method == ZU_METHOD_STORE)
        return source;
    auto* const extract = codecOf(method).extract;
    if (!extract)
        throw ZuException(ZuStatus::unknownMethod);
    return extract({.stream = source, .method = method, .size = size, .generalFlags = generalFlags});
}

ZuPtr<ZuStream> ZipExtractArchive::getDecompressStream(ZuStream* source, ZipArchiveItem& item)
{
    bool const sizeFollows = item.getSize() == 0 && hasOpenEnd(item);
    return makeDecoder(source, item.getCompressMethodID(), sizeFollows ? unknownSize : item.getSize(),
                       item.getGeneralFlags());
}

ZuPtr<ZuStream> ZipExtractArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* entry, unsigned int flags)
{
    constexpr unsigned int raw = ZuExtractFlag::raw;

    if (innerArchive_)
        return innerArchive_->extractStream(context, entry, flags);
    ZuPtr<ArchiveContext> own = ownContext(context);
    if (!own)
        own = ArchiveContext::create(session_);
    ZuPtr<ZuStream> const archive = streamFor(own);
    // Whoever opened the archive may be gone when a volume is missing.
    auto* const volumes = interfaceOf<ZipMultiStream>(static_cast<ZuStream*>(archive));
    if (ZuPtr<ZuSplitArchiveListener> const listener = volumes ? own->getSplitListener() : nullptr)
        volumes->setListener(listener);
    if (!entry && flags == raw)
        return archive;
    if (entry && (entry->getFlags() & ZuItemFlag::folder))
        return {};
    ZipArchiveItem& item = zipItem(entry);
    unsigned int const version = item.getVersionToExtract() & 0xFF;
    if (!(flags & raw) && version > newestZipVersion) {
        own->notifyProgressResult(this, entry, ZU_PROGRESS_VERSION_NEEDED, nullptr, version);
        return {};
    }

    bool const sequential = archiveFlags_ & ZuArchiveFlag::sequential;
    if (!sequential)
        item.skipLocalHeader(archive, true);
    ZuPtr<ZuStream> data;
    if (endsAtDescriptor(item)) {
        bool const zip64 = item.hasZip64Descriptor() || item.getCompressSize() == 0xFFFFFFFF;
        // Archives and disk images, stored as they are, hold headers behind zeros.
        bool const isPlain = item.getCompressMethodID() == ZU_METHOD_STORE && !item.isEncrypted();
        data = ZipDataSubStream::create(archive, zip64, !isPlain);
    } else {
        data = SubStream::create(archive, item.getCompressSize());
    }

    ZuPtr<ZuStream> source = data, decrypting;
    if (!(flags & raw)) {
        if (!(flags & (ZipExtractFlag::decrypt | ZipExtractFlag::decompress)))
            source = nullptr;
        else if (item.isEncrypted())
            source = decrypting = getDecryptStream(own, data, &item);
        if (flags & ZipExtractFlag::decompress)
            source = getDecompressStream(source, item);
    }
    return ExtractArchiveItemStream::create(source, entry, flags, archive, decrypting ? decrypting : data, nullptr);
}

unsigned long long ZipExtractArchive::extractToStream(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* target,
                                                      unsigned int flags)
{
    return innerArchive_ ? innerArchive_->extractToStream(context, item, target, flags)
                         : ExtractArchive::extractToStream(context, item, target, flags);
}

ZuPtr<ZuStream> ZipExtractArchive::getArchiveStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int which)
{
    constexpr unsigned int localHeader = 0, centralHeader = 0x1000, endRecords = 0x2000, signature = 0x3000;

    if (innerArchive_)
        return innerArchive_->getArchiveStream(context, item, which);
    ZuPtr<ZuStream> const archive = &*archiveStream_;
    switch (which) {
    case localHeader:
        archive->seek(item ? item->getStreamOffset(0) : 0, ZU_SEEK_BEGIN, item ? item->getStreamSegment(0) : 0);
        return archive;
    case centralHeader: {
        ZuPtr<ZuStream> const directory = getCentralDirStream(ownContext(context));
        if (item && end_.getCoding().isCoded())
            zuStreamCopyTo(directory, nullptr, item->getStreamOffset(centralHeader));
        else if (item)
            directory->seek(item->getStreamOffset(centralHeader), ZU_SEEK_BEGIN, item->getStreamSegment(centralHeader));
        return directory;
    }
    case signature: {
        unsigned int segment = 0;
        if (unsigned long long const position = signatureEngine_->getRecordPosition(&segment)) {
            archive->seek(position, ZU_SEEK_BEGIN, segment);
            return archive;
        }
        [[fallthrough]];
    }
    case endRecords:
        if (end_.getRecordOffset() == 0 && end_.getRecordSegment() == 0 && itemCount(ZuItemFlag::any, false) != 0)
            return {};
        archive->seek(end_.getRecordOffset(), ZU_SEEK_BEGIN, end_.getRecordSegment());
        return archive;
    default:
        return {};
    }
}
