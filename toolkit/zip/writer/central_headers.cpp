#include "zip/writer/central_directory.h"

#include <Brimcore/foundation/multi_stream.h>

namespace {

constexpr unsigned int batchSize = 0x10000;
constexpr unsigned int withStreams = ZuItemFlag::any | ZuItemFlag::alternateStreams;

// Gathers headers, so that the output sees large pieces.
class HeaderBatch {
public:
    explicit HeaderBatch(ZuStream* stream) : stream_(stream) { bytes_.reserve(batchSize); }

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

} // namespace

// Moves on to the next volume where this one has no room, and leaves the output at the place that was taken.
unsigned long long ZipCreateArchive::takeRoomInVolume(unsigned int size, unsigned int behind)
{
    auto* const volumes = interfaceOf<ZuMultiStream>(static_cast<ZuStream*>(stream_));
    // In tiny volumes the two can't stand together.
    if (volumes && size + 1ULL + behind <= volumes->getSegmentSize())
        size += behind;
    if (!stream_->reserve(size, 1))
        throw ZuException(ZuStatus::shortWrite);
    return stream_->seek(-static_cast<long long>(size), ZU_SEEK_CURRENT);
}

void ZipCreateArchive::writeCentralHeaders(Directory& directory, ArchiveContext* context)
{
    bool const coded = directory.isCoded();
    // A header lies in one volume.
    bool const volumes = !coded && (headerFlags_ & ZipHeaderFlag::reserve);
    if (coded)
        directory.size = centralExtraData_.write(directory.stream);
    unsigned long long count = 0, countInSegment = 0;
    unsigned int segment = directory.end.getDirectorySegment();
    HeaderBatch batch(directory.stream);

    ZuPtr<ZuIterator> const items = rootFolder_->itemIterator(withStreams, true, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const entry = items->next()) {
        auto* const item = interfaceOf<ZipArchiveItem>(entry);
        if (!item)
            continue;
        ZipArchiveItem::HeaderInfo info;
        unsigned int const size =
            item->getCentralHeaderSize(info, archiveOptions_->getExtraData(), headerFlags_, nameCodePage_);
        unsigned long long offset = directory.size;
        if (volumes) {
            batch.flush();
            // Readers want a header in the last volume, beside the end records.
            unsigned int const behind = count + 1 == itemCount_ ? directory.end.getLongestForm() : 0;
            offset = takeRoomInVolume(size, behind);
            if (count == 0) {
                directory.end.setDirectoryOffset(offset);
                directory.end.setDirectorySegment(segment = stream_->getSegment());
            }
        } else if (!coded) {
            offset += directory.end.getDirectoryOffset();
        }
        unsigned int const itsSegment = coded ? 0 : stream_->getSegment();
        item->writeCentralHeader(batch.extend(size), info);
        item->setStreamPosition(offset, itsSegment, 0x1000);
        countInSegment = std::exchange(segment, itsSegment) == itsSegment ? countInSegment + 1 : 1;
        ++count;
        directory.size += size;
        if (context && context->notifyProgress(this, nullptr, ZU_PROGRESS_SAVE_DIRECTORY, nullptr, count, itemCount_) ==
                           ZuStatus::cancelled)
            throw ZuException(ZuStatus::cancelled);
    }
    batch.flush();
    directory.end.setItemCount(count);
    directory.end.setSegmentItemCount(coded ? count : countInSegment);
}
