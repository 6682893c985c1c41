/*
 * Writes the central directory, one header for each ZIP entry in the tree, alternate streams
 * included. Fields that concern the whole archive stand in front of a coded directory, or else in
 * the first header. Headers are gathered in a batch and written in large pieces; in volumes each
 * is placed singly, so that none is cut. On the way the directory's size, start and item counts
 * are collected for the end records, which are written after this.
 */
#include "foundation/values/byte_order.h"
#include "zip/writer/central_directory.h"

#include <Brimcore/foundation/multi_stream.h>

namespace {

constexpr unsigned int batchSize = 0x10000;
constexpr unsigned int withStreams = ZuItemFlag::any | ZuItemFlag::alternateStreams;

// Gathers headers, so that the output sees large pieces.
class HeaderBatch {
public:
    // The stream is borrowed and must outlive the batch. Nothing is written on destruction, so
    // whoever fills a batch has to flush it at the end.
    explicit HeaderBatch(ZuStream* stream) : stream_(stream) { bytes_.reserve(batchSize); }

    // Answers where the next size bytes go; the pointer holds until the next call. With 65000
    // bytes gathered, 600 more would exceed 65536, so the old ones are written first. A header
    // larger than a batch gets one to itself.
    unsigned char* extend(unsigned int size)
    {
        if (!bytes_.empty() && bytes_.size() + size > batchSize)
            flush();
        bytes_.resize(bytes_.size() + size);
        return bytes_.data() + bytes_.size() - size;
    }

    void flush()
    {
        if (!bytes_.empty() && stream_->write(bytes_.data(), bytes_.size()) != bytes_.size())
            throw ZuException(ZuStatus::shortWrite);
        bytes_.clear();
    }

private:
    ZuStream* stream_;
    std::vector<unsigned char> bytes_;
};

// The store as an extra field holds it. One that can't be saved is left out: the archive is worth more.
std::vector<unsigned char> fieldOf(ZuCertificateStore* store)
{
    constexpr unsigned char certificates[] = {1, 0};

    // No store gives an empty field, which both callers leave out.
    if (!store)
        return {};
    std::vector<unsigned char> field(std::begin(certificates), std::end(certificates));
    try {
        // sizeMax is just an upper bound. Room is made for it, and the field is cut to what save
        // really wrote: with a bound of 1000 and 900 bytes saved, 902 remain with the two in
        // front.
        field.resize(field.size() + store->sizeMax(0));
        unsigned char* const data = field.data() + std::size(certificates);
        field.resize(data - field.data() + store->save(data, field.size() - std::size(certificates), 0));
        return field;
    } catch (ZuException const&) {
        return {};
    }
}

void appendField(ZipArchiveItem::HeaderInfo& info, unsigned short id, std::span<unsigned char const> data)
{
    constexpr unsigned int longest = 0xFFFF;

    if (data.empty())
        return;
    std::array<unsigned char, 4> header;
    // The inner call stores the id and answers the place behind it, where the size goes.
    storeLittleEndian<std::uint16_t>(storeLittleEndian(header.data(), id), data.size());
    unsigned int const size = header.size() + data.size();
    // The length of all extra fields has to fit into 16 bits, and zip64Length isn't part of
    // info.extra yet. With 65000 bytes there, 600 more and their 4-byte header make 65604, which
    // is refused.
    if (info.zip64Length + info.extra.size() + size > longest)
        throw ZuException(ZuStatus::extraFieldsTooLarge);
    info.extra.insert(info.extra.end(), header.begin(), header.end());
    info.extra.insert(info.extra.end(), data.begin(), data.end());
    // The caller reserves totalSize bytes for the header, so it must grow along with the fields.
    info.totalSize += size;
}

} // namespace

// Moves on to the next volume where this one has no room, and leaves the output at the place that was taken.
unsigned long long ZipCreateArchive::takeRoomInVolume(unsigned int size, unsigned int behind)
{
    // Null for an output that isn't split; then behind plays no part.
    auto* const volumes = interfaceOf<ZuMultiStream>(static_cast<ZuStream*>(stream_));
    // What follows shall stand in the same volume, where that isn't too small for both.
    if (volumes && size + 1ULL + behind <= volumes->getSegmentSize())
        size += behind;
    if (!stream_->reserve(size, 1))
        throw ZuException(ZuStatus::shortWrite);
    // Goes back over the whole reservation, including what was added for the records behind, so
    // that the header lands at its start.
    return stream_->seek(-static_cast<long long>(size), ZU_SEEK_CURRENT);
}

// In front of a coded directory stands what belongs to the archive as a whole.
void ZipCreateArchive::writeArchiveFields(Directory& directory)
{
    auto const add = [&](unsigned short id, std::span<unsigned char const> data) {
        if (!data.empty())
            centralExtraData_.addExtraField(id, data.data(), data.size());
    };
    add(ZipExtraField::directorySigner, directory.announcement.span());
    add(ZipExtraField::signers, fieldOf(signatureEngine_->getSigningStore()));
    if (directory.encryptStream)
        add(ZipExtraField::recipients, fieldOf(signatureEngine_->getRecipientStore()));
    // The headers' positions count from the start of the decoded directory, so they begin behind
    // these fields.
    directory.size = centralExtraData_.write(directory.stream);
    // The fields belong to this one directory, but centralExtraData_ lives on with the archive.
    for (unsigned short const id : {ZipExtraField::directorySigner, ZipExtraField::signers, ZipExtraField::recipients})
        centralExtraData_.delExtraField(id);
}

void ZipCreateArchive::writeCentralHeaders(Directory& directory, ArchiveContext* context)
{
    // Room for the directory's signature, which stands beside the end records.
    constexpr unsigned int signatureRoom = 0x4000;

    bool const coded = directory.isCoded();
    // Certificates gathered from copied archives have to join the signing store before it is saved
    // below, in front of the directory or in its first header.
    for (ZuCertificateStore* const store : certificateStores_)
        signatureEngine_->addStore(ZipExtraField::signers, store);
    // In volumes, no header may be cut in two.
    bool const volumes = !coded && (headerFlags_ & ZipHeaderFlag::reserve);
    if (coded)
        writeArchiveFields(directory);
    unsigned long long count = 0, countInSegment = 0;
    unsigned int segment = directory.end.getDirectorySegment();
    HeaderBatch batch(directory.stream);

    ZuPtr<ZuIterator> const items = rootFolder_->itemIterator(withStreams, true, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const entry = items->next()) {
        auto* const item = interfaceOf<ZipArchiveItem>(entry);
        if (!item)
            continue;
        ZipArchiveItem::HeaderInfo info;
        item->getCentralHeaderSize(info, archiveOptions_->getExtraData(), headerFlags_, nameCodePage_);
        // A plain directory has nothing in front of its headers, so the first one carries these
        // fields. They must be added before the size is taken.
        if (!coded && count == 0) {
            appendField(info, ZipExtraField::directorySigner, directory.announcement.span());
            appendField(info, ZipExtraField::signers, fieldOf(signatureEngine_->getSigningStore()));
        }
        unsigned int const size = info.totalSize;
        unsigned long long offset = directory.size;
        if (volumes) {
            // Headers still in the batch belong before the place that is reserved next, so they go
            // out first.
            batch.flush();
            // Readers want a header in the last volume, beside the end records.
            unsigned int const records = directory.end.getLongestForm() + (directory.isSigned() ? signatureRoom : 0);
            // The last header asks for the room of the end records as well, so that they end up in
            // the same volume.
            unsigned int const behind = count + 1 == itemCount_ ? records : 0;
            offset = takeRoomInVolume(size, behind);
            if (count == 0) {
                // Only now is it known in which volume the directory begins, since the first
                // header may have moved on to the next.
                directory.end.setDirectoryOffset(offset);
                directory.end.setDirectorySegment(segment = stream_->getSegment());
            }
        } else if (!coded) {
            offset += directory.end.getDirectoryOffset();
        }
        // A coded directory is read as one piece after decoding, so its headers all count as being
        // in segment 0.
        unsigned int const itsSegment = coded ? 0 : stream_->getSegment();
        item->writeCentralHeader(batch.extend(size), info);
        item->setStreamPosition(offset, itsSegment, ZuItemPosition::directoryEntry);
        // Counts the headers in the current volume and starts again at 1 when it changes: headers
        // in segments 0, 0, 1 give 1, 2, 1. What is left at the end is the number in the last
        // volume.
        countInSegment = std::exchange(segment, itsSegment) == itsSegment ? countInSegment + 1 : 1;
        ++count;
        directory.size += size;
        if (context)
            throwIfCancelled(
                context->notifyProgress(this, nullptr, ZU_PROGRESS_SAVE_DIRECTORY, nullptr, count, itemCount_));
    }
    batch.flush();
    directory.end.setItemCount(count);
    directory.end.setSegmentItemCount(coded ? count : countInSegment);
}
