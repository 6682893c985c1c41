#include "zip/reader/zip_local_extract_archive.h"

#include "zip/records/little_endian.h"

#include <cstring>

namespace {

constexpr unsigned int bufferSize = 32768;
constexpr unsigned int signatureSize = 4;

// Takes everything up to the next header and its signature; 0 at the end.
std::uint32_t nextHeader(BufferedStream& stream)
{
    for (;;) {
        auto const ahead = stream.lookAhead(signatureSize);
        if (ahead.size() < signatureSize)
            return 0;
        std::size_t const places = ahead.size() - signatureSize + 1;
        auto const* const start = static_cast<unsigned char const*>(std::memchr(ahead.data(), 'P', places));
        if (!start) {
            stream.skip(places);
            continue;
        }
        auto const signature = loadLittleEndian<std::uint32_t>(start);
        bool const isHeader = signature == zipLocalSignature || signature == zipCentralSignature;
        stream.skip(start - ahead.data() + (isHeader ? signatureSize : 1));
        if (isHeader)
            return signature;
    }
}

} // namespace

void* ZipLocalExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<ZipLocalExtractArchive>(this, id);
    return part ? part : ZipExtractArchive::getInterface(id);
}

// A central header tells the sizes, and so does a descriptor once it was read.
bool ZipLocalExtractArchive::endsAtDescriptor(ZipArchiveItem& item) const
{
    bool const isOpen = (item.getGeneralFlags() & ZipGeneralFlag::descriptor) && item.getCompressSize() == 0;
    return isOpen || ZipExtractArchive::endsAtDescriptor(item);
}

bool ZipLocalExtractArchive::loadDirectory(ZuArchiveContext* context)
{
    ZuPtr<BufferedStream> const stream = BufferedStream::create(archiveStream_, bufferSize);
    ArchiveContext* const own = ownContext(context);
    unsigned int status = 0;
    try {
        if (own &&
            own->notifyProgressBegin(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, 0) == ZuStatus::cancelled)
            throw ZuException(ZuStatus::cancelled);
        loadRecords(own, *stream);
    } catch (ZuException const& failure) {
        status = failure.getStatus();
    } catch (...) {
        status = ZuStatus::foreignException;
    }
    if (own)
        own->notifyProgressEnd(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, status);
    if (status == ZuStatus::cancelled)
        throw ZuException(status);
    // Without a directory nobody knows whether these are all.
    loadStatus_ = status != 0 ? status : confirmed_ < itemCounter_ ? ZuStatus::damagedDirectory : 0;
    return itemCount(ZuItemFlag::any, false) != 0;
}

void ZipLocalExtractArchive::loadRecords(ArchiveContext* context, BufferedStream& stream)
{
    while (std::uint32_t const signature = nextHeader(stream)) {
        if (signature == zipLocalSignature)
            loadLocal(context, &stream);
        else
            loadCentral(&stream);
    }
}

void ZipLocalExtractArchive::loadLocal(ArchiveContext* context, ZuStream* stream)
{
    constexpr unsigned int skipsData = 1;

    ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
    item->setStreamPosition(stream->tell() - signatureSize, stream->getSegment(), 0);
    item->readLocalHeader(stream, true);
    ZuArchiveItem* const entry = rootFolder_->addItem(item, ZuAddItem::number | ZuAddItem::skipEmpty);
    if (leastSizeWithFolders() > stream->tell())
        throw ZuException(ZuStatus::damagedLocalHeader);
    reportListed(context, *item, entry, ++itemCounter_, 0);
    if (creationFlags_ & skipsData)
        zuStreamCopyTo(stream, nullptr, item->getCompressSize());
}

// Takes the place of what the local header told: attributes, comment and sizes stand only here.
void ZipLocalExtractArchive::loadCentral(ZuStream* stream)
{
    ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
    item->readCentralHeader(stream, true);
    signatureEngine_->parseItem(item);
    ZuArchiveItem* const entry = rootFolder_->findItem(item->getName(), ZuItemFlag::any);
    if (!entry || entry->getStreamOffset(0) != item->getStreamOffset(0) ||
        entry->getStreamSegment(0) != item->getStreamSegment(0))
        return;
    auto* const folder = interfaceOf<ArchiveFolder>(entry->getParentFolder());
    (folder ? folder : static_cast<ArchiveFolder*>(&*rootFolder_))->removeItem(entry);
    rootFolder_->addItem(item, ZuAddItem::number);
    ++confirmed_;
}
