#include "foundation/values/byte_order.h"
#include "zip/writer/zip_create_archive.h"

namespace {

constexpr unsigned int codecBufferSize = 32768;
constexpr unsigned short zip64Version = 45;
// Smaller items wait in memory until their header is known, so that the output is written in one go.
constexpr unsigned long long smallItem = 1 << 20;

// Ends the work of a codec that makes the data larger. Nothing failed, so listeners hear of no failure.
class DataOutgrown : public ZuException {
public:
    DataOutgrown() : ZuException(0) {}
};

class GrowthLimit : public FilteredStream {
public:
    GrowthLimit(ZuStream* parent, unsigned long long limit) : FilteredStream(parent), left_(limit) {}

    unsigned int read(void*, unsigned int) override { throw ZuException(ZuStatus::cannotRead); }
    unsigned int write(void const* data, unsigned int size) override
    {
        if (size > left_)
            throw DataOutgrown();
        left_ -= size;
        return openParent().write(data, size);
    }

private:
    unsigned long long left_;
};

unsigned int cipherBlock(ZipCreateItemData const& data)
{
    return data.cipher ? data.cipher->outputBlockSize() : 0;
}

// Strong encryption has asked for a version of its own, which only the lowest minimum keeps.
void setVersion(ZipArchiveItem& item, bool zip64)
{
    item.setVersion(10);
    if (zip64 && item.getVersionToExtract() < zip64Version)
        item.setVersion(zip64Version);
}

// Whoever reads the archive front to back finds the end of LZMA data by their mark, unless the size comes before them.
ZuCompressMethod withEndMark(ZuCompressMethod method)
{
    constexpr unsigned short noEndMark = 1;

    if (method.getMethodID() == ZU_METHOD_LZMA)
        method.setOptions(method.getOptions() & ~noEndMark);
    return method;
}

} // namespace

ZipCreateArchive::Output ZipCreateArchive::chooseOutput(ZipCreateItemData const& data) const
{
    if (archiveFlags_ & ZipArchiveFlag::streamed)
        return Output::streamed;
    // Traditional encryption begins with a byte of the checksum.
    bool const small = data.sizeKnown && data.item->getSize() < smallItem;
    return small || data.traditionalEncryption || (archiveFlags_ & ZuArchiveFlag::sequential) ? Output::buffered
                                                                                              : Output::direct;
}

ZuPtr<CompressStream> ZipCreateArchive::getCompressStream(ZuStream* target, ZuCompressMethod const& method)
{
    auto const own = [](ZuPtr<ZuCompressStream> const& codec) {
        return ZuPtr<CompressStream>(interfaceOf<CompressStream>(static_cast<ZuCompressStream*>(codec)));
    };
    if (method.getMethodID() == ZU_METHOD_STORE)
        return own(CompressStream::create(target, true));
    ZuPtr<CompressStream>& cached = cachedCodec();
    if (cached && cached->getCompressMethodID() == method.getMethodID()) {
        cached->reset(target, method.getLevel(), method.getOptions());
        return cached;
    }
    // Level and options are taken as they are, as reset takes them.
    return cached = own(zuCreateCompressStreamEx(session_, target, true, method.getMethodID(), method.getLevel(),
                                                 method.getOptions(), codecBufferSize));
}

// Archives that are written in one go begin with a mark. An empty one doesn't: other tools would take it for damaged.
void ZipCreateArchive::placeItem(ZipCreateItemData& data)
{
    constexpr unsigned int singleVolume = 0x30304b50;

    data.start = {stream_->tell(), stream_->getSegment()};
    if (!(archiveFlags_ & ZuArchiveFlag::sequential) || data.start->offset != 0 || data.start->segment != 0)
        return;
    std::array<unsigned char, 4> mark;
    storeLittleEndian(mark.data(), singleVolume);
    if (stream_->write(mark.data(), mark.size()) != mark.size())
        throw ZuException(ZuStatus::shortWrite);
    data.start->offset = mark.size();
}

// The header is written when the data have passed; by then the room for their sizes is fixed.
void ZipCreateArchive::reserveLocalHeader(ZipCreateItemData& data)
{
    bool const anySize = data.noStoreFallback || !data.sizeKnown;
    unsigned int const size = data.item->getLocalHeaderSize(
        data.headerInfo, archiveOptions_->getExtraData(), data.encryptionOverhead + cipherBlock(data),
        headerFlags_ | (anySize ? ZipHeaderFlag::zip64 : 0), nameCodePage_);
    placeItem(data);
    if (!stream_->reserve(size, 1))
        throw ZuException(ZuStatus::shortWrite);
    // A stream of the host's may not have moved on with its end.
    stream_->seek(data.start->offset + size, ZU_SEEK_BEGIN);
}

// The header goes first and leaves the sizes to the descriptor.
void ZipCreateArchive::writeOpenHeader(ZipCreateItemData& data)
{
    ZipArchiveItem& item = *data.item;
    unsigned long long const size = item.getSize();
    item.setGeneralFlags(ZipGeneralFlag::descriptor, 0);
    item.setSize(0);
    item.setCompressSize(0);
    item.setCheckSum(0);
    setVersion(item, true);
    placeItem(data);
    item.writeFinalLocalHeader(stream_, item.getFinalLocalHeader(archiveOptions_->getExtraData(),
                                                                 headerFlags_ | ZipHeaderFlag::zip64, nameCodePage_));
    item.setSize(size);
}

void ZipCreateArchive::openItem(ZuCompressMethod const& wanted, Output output, unsigned long long limit,
                                ZipCreateItemData& data)
{
    ZuCompressMethod const method = output == Output::streamed ? withEndMark(wanted) : wanted;
    data.item->setCompressMethod(method);
    if (output == Output::buffered)
        openBuffer(data);
    else if (output == Output::direct)
        reserveLocalHeader(data);
    else
        writeOpenHeader(data);
    ZuPtr<ZuStream> target = output == Output::buffered ? data.buffer : stream_;
    if (data.item->isStrongEncrypted())
        target = data.encryptStream = getStrongEncryptStream(target, data);
    else if (data.traditionalEncryption && output == Output::streamed)
        target = data.encryptStream = encryptTraditionally(target, data);
    if (limit != zuCopyAll)
        target = makeObject<GrowthLimit>(target, limit);
    data.compressStream = getCompressStream(target, method);
    unsigned long long const size = data.item->getSize();
    data.compressStream->expectData(size == 0 && !data.sizeKnown ? zuCopyAll : size);
}

ZuPtr<ProgressStream> ZipCreateArchive::openInput(ZuItemOptions* options, unsigned long long total,
                                                  ZipCreateItemData& data)
{
    setupHash(data.compressStream, options, data);
    bool const stored = data.compressStream->getCompressMethodID() == ZU_METHOD_STORE;
    ZuPtr<ProgressStream> progress = ProgressStream::create(data.context, this);
    progress->reset(getTranslateStream(data.context, data.hashStream, options), data.item,
                    stored ? ZU_PROGRESS_STORE : ZU_PROGRESS_COMPRESS, total, nullptr);
    return progress;
}

bool ZipCreateArchive::moveData(Feed const& feed, ZuItemOptions* options, ZipCreateItemData& data)
try {
    ZuPtr<ProgressStream> const input = openInput(options, data.item->getSize(), data);
    feed(input);
    input->close();
    closeStreams(data);
    return data.compressStream->getCompressMethodID() == ZU_METHOD_STORE || data.noStoreFallback ||
           data.compressStream->getCompressBytes() <= data.compressStream->getNormalBytes();
} catch (DataOutgrown const&) {
    return false;
}

void ZipCreateArchive::writeData(ZuCompressMethod method, Feed const& feed, ZuItemOptions* options,
                                 ZipCreateItemData& data)
{
    Output const output = chooseOutput(data);
    bool const mayStore = method.getMethodID() != ZU_METHOD_STORE && !data.noStoreFallback;
    openItem(method, output, mayStore && data.sizeKnown ? data.item->getSize() : zuCopyAll, data);
    if (!moveData(feed, options, data)) {
        takeBackData(data);
        method = ZuCompressMethod(ZU_METHOD_STORE);
        setEncryptMethod(options, data);
        openItem(method, output, zuCopyAll, data);
        moveData(feed, options, data);
    }
    finishItem(output, data);
}

void ZipCreateArchive::closeStreams(ZipCreateItemData& data)
{
    data.compressStream->close();
    if (data.encryptStream)
        data.encryptStream->close();
}

// Padding adds a whole block to what fills its blocks already.
unsigned long long ZipCreateArchive::storedSize(unsigned long long compressBytes, ZipCreateItemData const& data) const
{
    unsigned int const block = cipherBlock(data);
    if (block > 1)
        compressBytes += block - compressBytes % block;
    return compressBytes + data.encryptionOverhead;
}

void ZipCreateArchive::finishItem(Output output, ZipCreateItemData& data)
{
    ZipArchiveItem& item = *data.item;
    item.setSize(data.compressStream->getNormalBytes());
    item.setCompressSize(storedSize(data.compressStream->getCompressBytes(), data));
    setVersion(item, output == Output::streamed || (output == Output::direct && data.headerInfo.zip64Length != 0));
    saveHash(data);
    switch (output) {
    case Output::direct: {
        unsigned long long const end = stream_->tell();
        stream_->seek(data.start->offset, ZU_SEEK_BEGIN, data.start->segment);
        item.writeLocalHeader(stream_, data.headerInfo);
        stream_->seek(end, ZU_SEEK_BEGIN);
        break;
    }
    case Output::buffered:
        writeItem(data);
        break;
    case Output::streamed:
        item.writeDataDescriptor(stream_, true, headerFlags_);
        break;
    }
}

// The streams go first: an unfinished one may still write.
void ZipCreateArchive::takeBackData(ZipCreateItemData& data)
{
    data.releaseStreams();
    if (!data.start || !stream_ || (archiveFlags_ & ZuArchiveFlag::sequential))
        return;
    try {
        stream_->seek(data.start->offset, ZU_SEEK_BEGIN, data.start->segment);
        stream_->setSize(data.start->offset);
    } catch (ZuException const&) {
        // What can't be cut off stays as a gap: entries are found by their offsets.
    }
    data.start.reset();
}
