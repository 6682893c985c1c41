#include "zip/reader/zip_local_extract_archive.h"

#include "archive/tree/archive_folder_item.h"
#include "foundation/streams/memory_stream.h"
#include "foundation/values/byte_order.h"
#include "zip/segments/zip_multi_stream.h"

#include <cstring>

namespace {

// A header of any length has room in it.
constexpr unsigned int bufferSize = 1 << 18;
constexpr unsigned int signatureSize = 4;

// Takes everything up to the next header or descriptor and its signature; 0 at the end.
std::uint32_t nextRecord(BufferedStream& stream)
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
        bool const isRecord =
            signature == zipLocalSignature || signature == zipCentralSignature || signature == zipDescriptorSignature;
        stream.skip(start - ahead.data() + (isRecord ? signatureSize : 1));
        if (isRecord)
            return signature;
    }
}

// The part of a header without texts; lengths is where the lengths of the texts stand in it.
struct HeaderForm {
    unsigned int size, lengths, textCount;
};
constexpr HeaderForm localForm{26, 22, 2}, centralForm{42, 24, 3};

// The header behind its signature, which stays in the stream. Empty when the archive ends in it.
std::span<unsigned char const> headerAhead(BufferedStream& stream, HeaderForm const& form)
{
    std::span<unsigned char const> header = stream.lookAhead(form.size);
    if (header.size() < form.size)
        return {};
    unsigned int size = form.size;
    for (unsigned int i = 0; i < form.textCount; ++i)
        size += loadLittleEndian<std::uint16_t>(header.data() + form.lengths + 2 * i);
    header = stream.lookAhead(size);
    return header.size() < size ? std::span<unsigned char const>() : header.first(size);
}

} // namespace

void* ZipLocalExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<ZipLocalExtractArchive>(this, id);
    return part ? part : ZipExtractArchive::getInterface(id);
}

// Where the header tells no size the data end at their descriptor, also in a stream that can seek.
bool ZipLocalExtractArchive::endsAtDescriptor(ZipArchiveItem& item) const
{
    bool const isOpen = (item.getGeneralFlags() & ZipGeneralFlag::descriptor) && item.getCompressSize() == 0;
    return isOpen || ZipExtractArchive::endsAtDescriptor(item);
}

bool ZipLocalExtractArchive::loadDirectory(ZuArchiveContext* context)
{
    ArchiveContext* const own = ownContext(context);
    unsigned int status = 0;
    try {
        if (own)
            throwIfCancelled(own->notifyProgressBegin(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, 0));
        loadVolumes(own);
        // Only central headers tell whether these are all items.
        if (confirmed_ != itemCounter_ || hasLostItems_)
            status = ZuStatus::damagedDirectory;
    } catch (ZuException const& failure) {
        status = failure.getStatus();
    } catch (...) {
        status = ZuStatus::foreignException;
    }
    if (own)
        own->notifyProgressEnd(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, status);
    if (status == ZuStatus::cancelled)
        throw ZuException(status);
    openItems_.clear();
    loadStatus_ = status;
    rootFolder_->setSegmentCount(archiveStream_->getSegmentCount());
    return itemCount(ZuItemFlag::any, false) != 0;
}

// Reads volume by volume: no header lies in two of them.
void ZipLocalExtractArchive::loadVolumes(ArchiveContext* context)
{
    auto* const volumes = interfaceOf<ZipMultiStream>(static_cast<ZuStream*>(archiveStream_));
    if (volumes)
        volumes->findWithoutEnd();
    MultiStream::StayInSegment const stay(volumes);
    auto const isLast = [&](unsigned int segment) {
        return !volumes || (!(volumes->getFlags() & MultiStream::openEnd) && segment + 1 >= volumes->getSegmentCount());
    };
    for (unsigned int segment = 0;; ++segment) {
        if (volumes)
            volumes->seek(0, ZU_SEEK_BEGIN, segment);
        ZuPtr<BufferedStream> const stream = BufferedStream::create(archiveStream_, bufferSize);
        loadRecords(context, *stream);
        earlierVolumes_ += stream->tell();
        if (isLast(segment))
            return;
    }
}

// An entry's data may look like a header, with the next entry in its texts. So the search goes on in front of them.
void ZipLocalExtractArchive::loadRecords(ArchiveContext* context, BufferedStream& stream)
{
    while (std::uint32_t const signature = nextRecord(stream)) {
        if (signature == zipDescriptorSignature) {
            readDescriptor(stream);
            continue;
        }
        bool const isLocal = signature == zipLocalSignature;
        HeaderForm const& form = isLocal ? localForm : centralForm;
        std::span<unsigned char const> const bytes = headerAhead(stream, form);
        if (bytes.empty())
            continue;
        countHeader(bytes.size(), stream);
        ZuPtr<ZuStream> const header = MemoryStream::create(const_cast<unsigned char*>(bytes.data()), bytes.size());
        if (isLocal)
            loadLocal(context, header, stream);
        else
            loadCentral(header, stream);
        if (!(creationFlags_ & skipsData))
            stream.skip(form.size);
    }
}

// Headers of real archives lie side by side, and only what looks like one may lie in another. If all could, a small
// file would have gigabytes of names.
void ZipLocalExtractArchive::countHeader(std::size_t size, BufferedStream& stream)
{
    constexpr unsigned long long lookalikes = 1 << 20;

    headerBytes_ += size;
    if (headerBytes_ > earlierVolumes_ + stream.tell() + size + lookalikes)
        throw ZuException(ZuStatus::damagedLocalHeader);
}

void ZipLocalExtractArchive::loadLocal(ArchiveContext* context, ZuStream* header, BufferedStream& stream)
{
    ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
    item->setStreamPosition(stream.tell() - signatureSize, stream.getSegment(), 0);
    item->readLocalHeader(header, true);
    // Name, sizes and checksum of such an item only stand in an encrypted directory.
    if (item->getGeneralFlags() & ZipGeneralFlag::masked) {
        hasLostItems_ = true;
    } else {
        ZuArchiveItem* const entry = rootFolder_->addItem(item, ZuAddItem::number | ZuAddItem::skipEmpty);
        if (leastSizeWithFolders() > earlierVolumes_ + stream.tell())
            throw ZuException(ZuStatus::damagedLocalHeader);
        reportListed(context, *item, entry, ++itemCounter_, 0);
        // The mark of a descriptor may have been lost.
        if ((item->getGeneralFlags() & ZipGeneralFlag::descriptor) || item->getCompressSize() == 0)
            openItems_[earlierVolumes_ + stream.tell() + header->tell()] = item;
    }
    if (creationFlags_ & skipsData) {
        stream.skip(header->tell());
        zuStreamCopyTo(&stream, nullptr, item->getCompressSize());
    }
}

// Checksum and sizes are needed before anybody reads the data: a copy of the item begins with them.
void ZipLocalExtractArchive::readDescriptor(BufferedStream& stream)
{
    unsigned long long const end = earlierVolumes_ + stream.tell() - signatureSize;
    for (bool const zip64 : {false, true}) {
        auto const fields = stream.lookAhead(20);
        if (fields.size() < (zip64 ? 20 : 12))
            return;
        auto const sizeAt = [&](unsigned int offset) -> unsigned long long {
            unsigned char const* const field = fields.data() + offset;
            return zip64 ? loadLittleEndian<std::uint64_t>(field) : loadLittleEndian<std::uint32_t>(field);
        };
        unsigned long long const compressed = sizeAt(4);
        auto const found = openItems_.find(end - compressed);
        if (found == openItems_.end() || found->second->hasZip64Descriptor() != zip64)
            continue;
        ZipArchiveItem& item = *found->second;
        item.setCheckSum(loadLittleEndian<std::uint32_t>(fields.data()));
        item.setCompressSize(compressed);
        item.setSize(sizeAt(zip64 ? 12 : 8));
        if (compressed == 0)
            item.setGeneralFlags(0, ZipGeneralFlag::descriptor);
        openItems_.erase(found);
        return;
    }
}

ZuPtr<ZuStream> ZipLocalExtractArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* entry,
                                                      unsigned int flags)
{
    // A copy would have a header that knows no sizes.
    auto* const item = interfaceOf<ZipArchiveItem>(entry);
    if (item && (flags & ZuExtractFlag::raw) && endsAtDescriptor(*item))
        throw ZuException(ZuStatus::missingData);
    return ZipExtractArchive::extractStream(context, entry, flags);
}

// Takes the place of what the local header told: attributes, comment and sizes stand only here.
void ZipLocalExtractArchive::loadCentral(ZuStream* header, BufferedStream& stream)
{
    ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
    try {
        item->readCentralHeader(header, true);
    } catch (ZuException const&) {
        hasLostItems_ = true;
        return;
    }
    item->setStreamPosition(stream.tell() - signatureSize, stream.getSegment(), ZuItemPosition::directoryEntry);
    signatureEngine_->parseItem(item);
    ZuArchiveItem* const entry = rootFolder_->findItem(item->getName(), ZuItemFlag::any);
    if (!entry || entry->getStreamOffset(0) != item->getStreamOffset(0) ||
        entry->getStreamSegment(0) != item->getStreamSegment(0)) {
        hasLostItems_ = true;
        return;
    }
    ++confirmed_;
    // A folder that the tree has already gets its header, and keeps its contents.
    if (auto* const listedFolder = interfaceOf<ArchiveFolderItem>(entry)) {
        item->setName(entry->getName());
        item->setFlags(ZuItemFlag::folder, ZuItemFlag::file);
        listedFolder->convertToReal(item);
        return;
    }
    auto* const folder = interfaceOf<ArchiveFolder>(entry->getParentFolder());
    (folder ? folder : static_cast<ArchiveFolder*>(&*rootFolder_))->removeItem(entry);
    rootFolder_->addItem(item, ZuAddItem::number);
}
