// Reads the central directory of a ZIP archive. The end records say where it begins, but many archives have moved since
// that was written, say behind a program. So it is looked for right in front of the end records, and how far it has
// moved corrects the places of all entries. A directory may be compressed and encrypted, too: then a few bytes can
// stand for gigabytes of entries, and each is only believed while the archive is large enough to hold it. Damage is
// thrown at the very end, so that all entries that could be read are listed.

#include "codecs/codec_table.h"
#include "foundation/streams/buffered_stream.h"
#include "foundation/streams/hash_stream.h"
#include "foundation/streams/sub_stream.h"
#include "foundation/values/byte_order.h"
#include "zip/reader/windowed_stream.h"
#include "zip/reader/zip_extract_archive.h"

#include <Brimcore/archive/items/alternate_streams.h>

#include <algorithm>
#include <optional>

namespace {

constexpr unsigned int bufferSize = 32768;
// The first offset or size that takes more than 32 bits.
constexpr unsigned long long cutAt = 1ULL << 32;
// How far behind its place a directory is searched for.
constexpr unsigned long long farthestStart = 1 << 20;

// A digest that isn't known here is left out: then nothing can be compared with it.
void addHash(HashStream& stream, unsigned short algorithm)
try {
    stream.createHash(algorithm);
} catch (ZuException const&) {
}

std::optional<std::uint32_t> readSignature(ZuStream* stream)
{
    std::array<unsigned char, 4> bytes;
    unsigned int const count = readFully(stream, bytes.data(), bytes.size());
    if (count == 0)
        return {};
    if (count < bytes.size())
        throw ZuException(ZuStatus::damagedDirectory);
    return loadLittleEndian<std::uint32_t>(bytes.data());
}

// Looks ahead without taking anything: what stands behind the last header is read by others.
bool hasNextHeader(BufferedStream& stream)
{
    constexpr unsigned int signatureSize = 4;

    auto const next = stream.lookAhead(signatureSize);
    return next.size() >= signatureSize && loadLittleEndian<std::uint32_t>(next.data()) == zipCentralSignature;
}

// Keeps the header that is read through it behind its signature.
class RecordedHeader : public FilteredStream {
public:
    using FilteredStream::FilteredStream;

    unsigned int read(void* buffer, unsigned int size) override
    {
        unsigned int const count = openParent().read(buffer, size);
        auto const* const from = static_cast<unsigned char const*>(buffer);
        bytes.insert(bytes.end(), from, from + count);
        return count;
    }
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }

    std::vector<unsigned char> bytes = {'P', 'K', 1, 2};
};

} // namespace

struct ZipExtractArchive::Loading {
    ArchiveContext* context;
    unsigned long long count = 0;
    unsigned int linkCount = 0;
    // A program in front of the archive that its offsets don't know of.
    unsigned long long shift = 0;
    // Whether the archive keeps only the low 32 bits of its offsets and sizes, and all its entries then.
    bool isCut = false;
    std::vector<ZuPtr<ZipArchiveItem>> cutItems = {};
    unsigned int lowestSegment = ~0U;
    unsigned long long lowestOffset = ~0ULL;
    // Entries that have no place in the tree.
    unsigned int unlisted = 0;
    bool hasAltStreams = false;
    // The bytes of the archive that stand before its end records, in the volumes from countedFrom on.
    unsigned long long archiveSize;
    unsigned int countedFrom;
    // How many of these bytes the local headers of the entries so far take at least.
    unsigned long long localHeaders = 0;
};

// The end records stand right behind the directory, whatever was put in front of the archive since its offsets were
// written.
void ZipExtractArchive::seekDirectory()
{
    unsigned int const segment = end_.getDirectorySegment();
    unsigned long long const offset = end_.getDirectoryOffset();
    unsigned long long const start = end_.getRecordOffset() - end_.getDirectorySize();
    if (segment == end_.getSegment() && end_.getDirectorySize() <= end_.getRecordOffset() && start > offset) {
        archiveStream_->seek(start, ZU_SEEK_BEGIN, segment);
        std::array<unsigned char, 4> signature;
        bool const found = readFully(archiveStream_, signature.data(), signature.size()) == signature.size() &&
                           loadLittleEndian<std::uint32_t>(signature.data()) == zipCentralSignature;
        if (found || end_.getCoding().isCoded()) {
            archiveStream_->seek(start, ZU_SEEK_BEGIN, segment);
            return;
        }
    }
    archiveStream_->seek(offset, ZU_SEEK_BEGIN, segment);
}

ZuPtr<ZuStream> ZipExtractArchive::getCentralDirStream(ArchiveContext* context, ZuPtr<ZuStream>* decrypting)
{
    if (!(archiveFlags_ & ZuArchiveFlag::sequential))
        seekDirectory();
    ZipDirectoryCoding const& coding = end_.getCoding();
    if (!coding.isCoded())
        return BufferedStream::create(archiveStream_, bufferSize);
    ZuPtr<ZuStream> stream = SubStream::create(archiveStream_, coding.compressSize);
    if (coding.encryptMethod != 0)
        stream = getStrongDecryptStream(context, stream, nullptr);
    if (decrypting)
        *decrypting = stream;
    auto const method = static_cast<ZU_COMPRESS_METHOD>(coding.compressMethod);
    if (method != ZU_METHOD_STORE && !(codecOf(method).capabilities & Codec::directory))
        throw ZuException(ZuStatus::unknownMethod);
    return makeDecoder(stream, method, coding.normalSize, 0);
}

// The record in front of the headers of a coded directory.
void ZipExtractArchive::readArchiveExtraData(ZuStream* stream, Loading& loading)
{
    // The record holds certificates, which take several times their size in memory.
    constexpr unsigned int longest = 64 << 20;

    std::array<unsigned char, 4> size;
    if (readFully(stream, size.data(), size.size()) != size.size())
        throw ZuException(ZuStatus::damagedDirectory);
    auto const length = loadLittleEndian<std::uint32_t>(size.data());
    if (length > longest || !mayDecodeTo(length, loading))
        throw ZuException(ZuStatus::damagedDirectory);
    if (length == 0)
        return;
    if (extraData_.read(stream, length) != length)
        throw ZuException(ZuStatus::damagedDirectory);
    signatureEngine_->parseCentral(&extraData_);
}

// Answers the signature there. Behind a program whose length the offsets don't count, the first header is looked for.
std::optional<std::uint32_t> ZipExtractArchive::findFirstHeader(ZuStream* stream, Loading& loading)
{
    auto signature = readSignature(stream);
    if (end_.getCoding().isCoded()) {
        if (signature != ZipCentralExtraData::signature)
            return signature;
        readArchiveExtraData(stream, loading);
        return readSignature(stream);
    }
    while (signature && *signature != zipCentralSignature && *signature != ZipCentralDirEnd::signature &&
           *signature != ZipCentralDirEnd::signature64) {
        unsigned char next = 0;
        if (++loading.shift >= farthestStart || stream->read(&next, 1) != 1)
            throw ZuException(ZuStatus::damagedDirectory);
        signature = *signature >> 8 | static_cast<std::uint32_t>(next) << 24;
    }
    return signature;
}

// Everything may have decoded without complaint and still be wrong. Answers the status of what is found.
unsigned int ZipExtractArchive::checkCodedDirectory(ArchiveContext* context, HashStream* decoded, ZuStream* decrypting)
{
    ZipDirectoryCoding& coding = end_.getCoding();
    zuStreamCopyTo(decoded, nullptr, zuCopyAll);
    if (decoded->tell() != coding.normalSize)
        return ZuStatus::damagedArchive;
    unsigned int status = 0;
    ZuPtr<ZuHash> const hash = decoded->getHash(coding.hashAlgorithm);
    if (hash && coding.hash.size() != 0) {
        ZuBuffer value;
        hash->getHashValue(value);
        status = std::ranges::equal(value.span(), coding.hash.span()) ? 0 : ZuStatus::damagedDirectory;
    }
    if (auto* const keyed = dynamic_cast<TransformStreamWithHash*>(decrypting)) {
        // The decoder may be done before its input is.
        zuStreamCopyTo(keyed, nullptr, zuCopyAll);
        bool const isValid = keyed->isValid();
        if (!isValid)
            status = ZuStatus::damagedDirectory;
        if (context)
            context->notifyProgressResult(this, nullptr, ZU_PROGRESS_AUTHENTICATION, nullptr,
                                          isValid ? 0 : ZuStatus::wrongCheckValue);
    }
    return status;
}

void ZipExtractArchive::loadCentralDirectory(ArchiveContext* context, ZuDate* date)
{
    bool const coded = end_.getCoding().isCoded();
    ZuPtr<ZuStream> decrypting;
    ZuPtr<ZuStream> const source = getCentralDirStream(context, &decrypting);
    ZuPtr<HashStream> const stream = HashStream::create(session_, source, ZU_HASH_NONE);
    if (coded)
        addHash(*stream, end_.getCoding().hashAlgorithm);
    Loading loading{.context = context, .archiveSize = end_.getRecordOffset(), .countedFrom = end_.getSegment()};
    unsigned long long const expected = end_.getDirectoryOffset();
    bool const plain = !coded && !(archiveFlags_ & ZuArchiveFlag::sequential);
    if (plain && archiveStream_->getSegment() == end_.getDirectorySegment())
        loading.shift = stream->tell() - expected;

    auto signature = findFirstHeader(stream, loading);
    loading.isCut = loading.shift != 0 && loading.shift % cutAt == 0;
    auto const isSigned = [this] { return signatureEngine_->getState() & ZipSignatureState::directorySigned; };
    auto const isOver = [&] { return !coded && isSigned() && !hasNextHeader(*interfaceOf<BufferedStream>(&*source)); };
    while (signature == zipCentralSignature) {
        loadItem(*stream, loading);
        signature = isOver() ? std::nullopt : readSignature(stream);
    }

    unsigned int const status = coded ? checkCodedDirectory(context, stream, decrypting) : 0;
    if (isSigned())
        verifyDirectory(context, *stream, source, date);
    if (loading.hasAltStreams)
        loadAltStreams();
    findProgramInFront(loading);
    completeCutItems(loading);
    if ((signatureEngine_->getState() & ZipSignatureState::hasInfoZipFields) &&
        (archiveStream_->getStat(nullptr) & ZuStreamState::canSeek))
        resolveInfoZIPItems();
    establishLink(loading.linkCount);
    // Written anew, cut sizes would pass for whole ones.
    if (status != 0 || loading.count < end_.getItemCount() || loading.isCut)
        throw ZuException(status != 0 ? status : ZuStatus::damagedDirectory);
    if (loading.unlisted != 0)
        throw ZuException(ZuStatus::invalidTarget);
}

// Earlier volumes are only looked at when they make the difference.
bool ZipExtractArchive::hasBytes(Loading& loading, unsigned long long size)
{
    if (size <= loading.archiveSize)
        return true;
    unsigned long long const position = archiveStream_->tell();
    unsigned int const segment = archiveStream_->getSegment();
    while (loading.archiveSize < size && loading.countedFrom != 0)
        loading.archiveSize += archiveStream_->seek(0, ZU_SEEK_END, --loading.countedFrom);
    archiveStream_->seek(position, ZU_SEEK_BEGIN, segment);
    return size <= loading.archiveSize;
}

// A few bytes can stand for gigabytes when the directory is compressed.
bool ZipExtractArchive::mayDecodeTo(unsigned long long size, Loading& loading)
{
    constexpr unsigned long long anyArchive = 1 << 20;
    constexpr unsigned int usualGrowth = 16;

    return size <= anyArchive || hasBytes(loading, (size - anyArchive) / usualGrowth);
}

// Each entry has a local header, too, which also shows its name unless the directory is encrypted.
void ZipExtractArchive::checkGrowth(ZuStream* stream, ZipArchiveItem& item, Loading& loading)
{
    constexpr unsigned int headerSize = 30;

    ZipDirectoryCoding const& coding = end_.getCoding();
    loading.localHeaders += headerSize + (coding.encryptMethod != 0 ? 1 : ZuString::length(item.getName()));
    unsigned long long const directorySize = std::min(coding.compressSize, loading.archiveSize);
    if (!hasBytes(loading, loading.localHeaders + directorySize) || !mayDecodeTo(stream->tell(), loading))
        throw ZuException(ZuStatus::damagedDirectory);
}

void ZipExtractArchive::loadItem(HashStream& headers, Loading& loading)
{
    bool const coded = end_.getCoding().isCoded();
    ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
    if (loading.count == 0 && !coded) {
        ZuPtr<RecordedHeader> const first = makeObject<RecordedHeader>(&headers);
        item->readCentralHeader(first, true);
        if (signatureEngine_->parseItem(item) & ZipSignatureState::directorySigned)
            hashHeadersFrom(first->bytes, headers);
    } else {
        item->readCentralHeader(&headers, true);
        signatureEngine_->parseItem(item);
    }
    if (coded)
        checkGrowth(&headers, *item, loading);
    unsigned int const segment = item->getStreamSegment(0);
    if (loading.isCut)
        loading.cutItems.push_back(item);
    else if (loading.shift != 0 && segment == end_.getDirectorySegment())
        item->setStreamPosition(item->getStreamOffset(0) + loading.shift, segment, 0);
    unsigned long long const offset = item->getStreamOffset(0);
    if (segment < loading.lowestSegment || (segment == loading.lowestSegment && offset < loading.lowestOffset)) {
        loading.lowestSegment = segment;
        loading.lowestOffset = offset;
    }
    loading.hasAltStreams |= (item->getGeneralFlags() & ZipGeneralFlag::alternateStream) != 0;

    ZuArchiveItem* const entry = rootFolder_->addItem(item, ZuAddItem::number | ZuAddItem::skipEmpty);
    if (!hasBytes(loading, leastSizeWithFolders()))
        throw ZuException(ZuStatus::damagedDirectory);
    ++loading.count;
    if (entry && (entry->getFlags() & ZuItemFlag::link))
        ++loading.linkCount;
    loading.unlisted += !reportListed(loading.context, *item, entry, loading.count, end_.getItemCount());
}

bool ZipExtractArchive::reportListed(ArchiveContext* context, ZipArchiveItem& item, ZuArchiveItem* entry,
                                     unsigned long long done, unsigned long long total)
{
    bool const isListed = entry || ArchiveFolder::namesNothing(item.getName());
    bool const renamed = entry && (entry->getFlags() & ZuItemFlag::renamed);
    unsigned int const result = !isListed ? ZuStatus::invalidTarget : renamed ? ZuStatus::missingName : 0;
    if (context && result != 0)
        throwIfCancelled(context->notifyProgressResult(this, &item, ZU_PROGRESS_NAME_CHANGED, item.getName(), result));
    if (context)
        throwIfCancelled(
            context->notifyProgress(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, item.getName(), done, total));
    return isListed;
}

// Alternate streams stand beside their file, under names that tell what they belong to. Here they move to it.
void ZipExtractArchive::loadAltStreams()
{
    ZuPtr<ZuIterator> const items = ExtractArchive::itemIterator(ZuItemFlag::file, true, ZU_SORT_NONE, 0);
    std::vector<ZuPtr<ZipArchiveItem>> streams;
    while (ZuArchiveItem* const entry = items->next()) {
        auto* const item = interfaceOf<ZipArchiveItem>(entry);
        if (item && (item->getGeneralFlags() & ZipGeneralFlag::alternateStream))
            streams.push_back(item);
    }
    for (ZuPtr<ZipArchiveItem> const& item : streams) {
        ZuString base, name;
        unsigned int kind = 0;
        auto* const folder = interfaceOf<ArchiveFolder>(item->getParentFolder());
        if (!folder || !zuAltStreamParseName(item->getName(), base, kind, name))
            continue;
        auto* const main = interfaceOf<ZipArchiveItem>(folder->findItem(base, ZuItemFlag::any));
        if (!main || main == item || main->findItem(name, ZuItemFlag::file))
            continue;
        folder->removeItem(item);
        item->setName(name);
        main->addAltStream(item, kind);
    }
}

void ZipExtractArchive::findProgramInFront(Loading const& loading)
{
    // Split archives begin with a marker.
    constexpr unsigned long long markerSize = 4;

    if (loading.lowestOffset == ~0ULL) {
        unsigned long long const start = end_.getDirectoryOffset();
        rootFolder_->setSfxSize(start > markerSize ? start : 0);
        return;
    }
    unsigned long long size = loading.lowestOffset;
    if (loading.lowestSegment != 0 && !(archiveFlags_ & ZuArchiveFlag::sequential)) {
        for (unsigned int segment = 0; segment < loading.lowestSegment; ++segment)
            size += archiveStream_->seek(0, ZU_SEEK_END, segment);
    }
    rootFolder_->setSfxSize(size > markerSize ? size : 0);
}

// macOS makes such archives. Their entries stand one behind the other, in the order of the directory.
void ZipExtractArchive::completeCutItems(Loading const& loading)
{
    auto const isHeader = [this](unsigned long long offset) {
        archiveStream_->seek(offset, ZU_SEEK_BEGIN, zuCurrentSegment);
        return readSignature(archiveStream_) == zipLocalSignature;
    };
    unsigned long long const directory = end_.getDirectoryOffset() + loading.shift;
    ZipArchiveItem* last = nullptr;
    unsigned long long lastEnd = 0;
    auto const lastReaches = [&](unsigned long long next) {
        if (!last || next < lastEnd + cutAt)
            return;
        unsigned long long const compressed = last->getCompressSize() + (next - lastEnd) / cutAt * cutAt;
        last->setCompressSize(compressed);
        // What is so large afterwards has hardly been compressed, and grows by less than a thousandth.
        unsigned long long size = last->getSize();
        while (size < compressed - compressed / 1000)
            size += cutAt;
        last->setSize(size);
    };
    for (ZuPtr<ZipArchiveItem> const& item : loading.cutItems) {
        unsigned long long offset = lastEnd / cutAt * cutAt + item->getStreamOffset(0);
        while (offset < directory && (offset < lastEnd || !isHeader(offset)))
            offset += cutAt;
        if (offset >= directory)
            return;
        lastReaches(offset);
        item->setStreamPosition(offset, item->getStreamSegment(0), 0);
        last = item;
        lastEnd = offset + item->getCompressSize();
    }
    lastReaches(directory);
}

// What Info-ZIP knows of a file stands in its local header. Most callers never ask, so it is read on demand where the
// archive can be read by a second stream.
void ZipExtractArchive::resolveInfoZIPItems()
{
    ZuPtr<ZuStream> const ownStream = archiveStream_->clone();
    if (ownStream)
        localHeaders_ = makeObject<LocalHeaderSource>(inWindows(ownStream));
    ZU_ITEM_SORT const order = ownStream ? ZU_SORT_NONE : ZU_SORT_POSITION;
    ZuPtr<ZuIterator> const items = ExtractArchive::itemIterator(ZuItemFlag::any, true, order, 0);
    while (ZuArchiveItem* const entry = items->next()) {
        auto* const item = interfaceOf<ZipArchiveItem>(entry);
        if (!item || !item->hasInfoZIPFields())
            continue;
        if (ownStream)
            item->resolveInfoZIPUnixLater(localHeaders_);
        else
            item->resolveInfoZIPUnix(archiveStream_);
    }
}
