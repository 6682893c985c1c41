// Copies entries of other archives into a new ZIP archive, by the cheapest of five ways that gives what the options ask
// for. Mostly an entry stays as it is: then its header and data go over byte for byte or, where the old header doesn't
// fit any more, the data behind a new one. An entry that gets another encryption is decrypted, but stays compressed.
// One that is to be compressed anew is decoded and goes through the codec. So does an item of another format, for which
// its own reader has to answer. Whatever is decoded on the way is checked, too: new check values would cover up its
// damage.

#include "archive/item_failure.h"
#include "archive/writer/verified_copy.h"
#include "codecs/zip_cipher/cipher_stream.h"
#include "foundation/files/copy_file_range.h"
#include "foundation/values/byte_order.h"
#include "zip/reader/windowed_stream.h"
#include "zip/reader/zip_extract_archive.h"
#include "zip/records/comment_text.h"
#include "zip/writer/zip_create_archive.h"

#include <Brimcore/foundation/text_conversion.h>
#include <Brimcore/zip/extra_field.h>
#include <Brimcore/zip/zip_extract_archive.h>

#include <algorithm>
#include <fcntl.h>

namespace {

constexpr unsigned int rawData = ZuExtractFlag::raw;
constexpr unsigned int decodedData = ZipExtractFlag::decompress;
constexpr unsigned long long limit32 = 0xFFFFFFFF;

constexpr unsigned short noLocalFields = 0x8000;

// An entry's local header as it stands in the archive that it is copied from.
class OldHeader {
public:
    // Leaves the archive at the entry's data.
    OldHeader(ZuStream* archive, ZipArchiveItem& item)
    {
        archive->seek(item.getStreamOffset(0), ZU_SEEK_BEGIN, item.getStreamSegment(0));
        read(archive, 0, fixedSize);
        if (number<std::uint32_t>(0) != zipLocalSignature)
            throw ZuException(ZuStatus::damagedLocalHeader);
        nameSize_ = number<std::uint16_t>(26);
        read(archive, fixedSize, nameSize_ + number<std::uint16_t>(extraSizeAt));
    }

    std::span<unsigned char const> bytes() const { return {bytes_.data(), size_}; }
    std::span<unsigned char const> extraFields() const { return bytes().subspan(fixedSize + nameSize_); }

    // Whether it is, byte for byte, what writeLocalHeaderExtra would write for the item. False when in doubt.
    bool fits(ZipArchiveItem& item, unsigned int codePage) const
    {
        return hasValuesOf(item) && staysUnchanged(item, codePage) && hasPathOf(item);
    }

    // Whether a copy of what the directory describes would be shorter than the data here.
    bool hasMoreDataThan(ZipArchiveItem& item) const
    {
        constexpr unsigned short elsewhere = ZipGeneralFlag::descriptor | ZipGeneralFlag::masked;
        auto const size = number<std::uint32_t>(18);
        return !(number<std::uint16_t>(6) & elsewhere) && size != limit32 && size > item.getCompressSize();
    }

    // The item may have got another date or owner since then.
    void dropOutdatedFields(ZipArchiveItem& item)
    {
        if (!item.hasOtherInfoZIPData(extraFields()))
            return;
        unsigned int const start = fixedSize + nameSize_;
        for (unsigned short const id : ZipExtraField::ofInfoZip)
            size_ = start + zuDelExtraField(bytes_.data() + start, id, size_ - start, 2);
        storeLittleEndian<std::uint16_t>(bytes_.data() + extraSizeAt, size_ - start);
    }

private:
    static constexpr unsigned int fixedSize = 30, extraSizeAt = 28;

    template <class T>
    T number(unsigned int offset) const
    {
        return loadLittleEndian<T>(bytes_.data() + offset);
    }

    void read(ZuStream* archive, unsigned int offset, unsigned int size)
    {
        if (bytes_.size() < offset + size)
            bytes_.resize(offset + size);
        if (size != 0 && readFully(archive, bytes_.data() + offset, size) != size)
            throw ZuException(ZuStatus::damagedLocalHeader);
        size_ = offset + size;
    }

    bool hasValuesOf(ZipArchiveItem& item) const;
    bool staysUnchanged(ZipArchiveItem& item, unsigned int codePage) const;
    bool hasPathOf(ZipArchiveItem& item) const;

    std::vector<unsigned char> bytes_ = std::vector<unsigned char>(256);
    unsigned int size_ = 0;
    unsigned int nameSize_ = 0;
};

bool isAscii(wchar_t character)
{
    return character >= 0 && character < 0x80;
}

std::wstring_view viewOf(wchar_t const* text)
{
    return text ? text : std::wstring_view();
}

bool OldHeader::hasValuesOf(ZipArchiveItem& item) const
{
    return number<std::uint16_t>(4) == item.getVersionToExtract() &&
           number<std::uint16_t>(6) == item.getGeneralFlags() &&
           number<std::uint16_t>(8) == item.getCompressMethodID() &&
           number<std::uint32_t>(10) == item.getRawDosDateTime() && number<std::uint32_t>(14) == item.getCheckSum() &&
           number<std::uint32_t>(18) == item.getCompressSize() && number<std::uint32_t>(22) == item.getSize();
}

// The writer dates what has no date, marks encodings as it should be, and leaves out fields that only fit the old
// archive.
bool OldHeader::staysUnchanged(ZipArchiveItem& item, unsigned int codePage) const
{
    constexpr unsigned short special = ZipGeneralFlag::encrypted | ZipGeneralFlag::strong | ZipGeneralFlag::descriptor;

    bool const marked = item.getGeneralFlags() & ZipGeneralFlag::utf8;
    std::span<unsigned char const> const fields = extraFields();
    return !(item.getGeneralFlags() & special) && !item.isWinZipAES() && !item.getMainItem() &&
           item.getCompressSize() < limit32 && item.getSize() < limit32 &&
           item.BaseArchiveItem::getDate(ZU_DATE_MODIFY) != ZuDate() &&
           (marked ? !fields.empty() : codePage != zuCodePageUtf8) &&
           viewOf(item.getComment()).size() <= zipLongestText &&
           std::ranges::all_of(viewOf(item.getComment()), isAscii) &&
           std::ranges::all_of(ZipExtraField::ofHeader, [&](unsigned short id) {
               return zuGetExtraFieldSize(fields.data(), &id, fields.size(), 2) == fields.size();
           });
}

// Only ASCII looks the same whatever the encoding.
bool OldHeader::hasPathOf(ZipArchiveItem& item) const
{
    std::span<unsigned char const> rest = bytes().subspan(fixedSize, nameSize_);
    auto const takeFromEnd = [&](std::wstring_view text) {
        auto const isSame = [](wchar_t a, unsigned char b) { return isAscii(a) && a == b; };
        if (text.size() > rest.size() || !std::ranges::equal(text, rest.last(text.size()), isSame))
            return false;
        rest = rest.first(rest.size() - text.size());
        return true;
    };
    if (!takeFromEnd(viewOf(item.getName())))
        return false;
    ZuArchiveFolder* folder = item.getParentFolder();
    while (auto* const entry = interfaceOf<ZuArchiveFolderItem>(folder)) {
        if (!takeFromEnd(L"/") || !takeFromEnd(viewOf(entry->getName())))
            return false;
        folder = entry->getParentFolder();
    }
    return rest.empty();
}

// Large data go from file to file inside the system. Answers how much came; the rest has to be read and written.
unsigned long long copyInSystem(ZuStream* archive, ZuStream* output, ProgressStream& progress, unsigned long long size)
{
    constexpr unsigned long long worthIt = 1 << 20, piece = 8 << 20;

    auto* const from = interfaceOf<FileStream>(archive);
    auto* const to = interfaceOf<FileStream>(output);
    if (!from || !to || size < worthIt)
        return 0;
    unsigned long long copied = 0;
    while (copied < size) {
        unsigned long long const count = copyFileRange(*from, *to, std::min(size - copied, piece));
        if (count == 0)
            break;
        progress.passed(count);
        copied += count;
        // The disk begins while the rest is copied, so that whoever waits for it at the end waits less.
        ::sync_file_range(to->getDescriptor(), to->tell() - count, count, SYNC_FILE_RANGE_WRITE);
    }
    return copied;
}

// The item's data as they are. The archive stands at their beginning, and so does stored, another way to read them.
void copyStored(ZuStream* archive, ZuStream* stored, ZuStream* output, ProgressStream& progress, ZipArchiveItem& item,
                unsigned long long size)
{
    progress.reset(output, &item, ZU_PROGRESS_COPY_STORED, size, nullptr);
    unsigned long long const passed = copyInSystem(archive, output, progress, size);
    unsigned long long copied = 0;
    if (passed < size)
        (passed == 0 ? stored : archive)->copyTo(&progress, size - passed, nullptr, &copied);
    progress.close();
    // A cut entry must not take the place of a whole one.
    if (passed + copied != size)
        throw ZuException(ZuStatus::missingData);
}

// A gzip file tells its size modulo 4 GiB, which may hide some of them when so much fits into its data.
bool isSizeAmbiguous(ZuExtractArchive& source, ZuArchiveItem& item)
{
    constexpr unsigned long long bestRatio = 1032;
    return source.getArchiveType() == ZU_ARCHIVE_GZIP && item.getCompressSize() > limit32 / bestRatio;
}

unsigned long long copyVerified(ArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& item,
                                ZuStream* target)
{
    return copyVerified(context, source, item, source.extractStream(context, &item, decodedData), target);
}

} // namespace

ZuArchiveItem* ZipCreateArchive::copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                          ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options)
{
    requireFreeOutput();
    if (!source || !item)
        throw ZuException(ZuStatus::invalidArgument);
    if (!options)
        options = itemOptions_;
    if (source->getArchiveType() != ZU_ARCHIVE_ZIP) {
        ZuStat itemStat;
        item->getStat(itemStat, 0, nullptr);
        if (stat)
            itemStat.copy(*stat);
        return addForeignItem(context, *source, *item, itemStat, folder, options);
    }
    auto* const sourceItem = interfaceOf<ZipArchiveItem>(item);
    if (!sourceItem || !interfaceOf<ZuZipExtractArchive>(source))
        throw ZuException(ZuStatus::invalidArgument);

    ZuPtr<ZipCreateItemData> const data = makeObject<ZipCreateItemData>();
    ZuArchiveItem* entry = nullptr;
    ZuPtr<ZipArchiveItem> copy;
    guardItem(*data, [&] {
        entry = insertItem(sourceItem, stat, folder, options, ZuWriterAdd::copied, *data);
        copy = data->item;
        if (!copy)
            return;
        data->context = ownContext(context);
        beginItem(*data);
        writeCopy(source, sourceItem, options, *data);
        endItem(*data, 0);
    });
    for (std::size_t i = 0; ZipArchiveItem* const stream = copy ? sourceItem->getAltStream(i) : nullptr; ++i)
        copyAltStream(context, source, *stream, *copy, options);
    return entry;
}

// Only its own reader knows how the data of another format are checked.
ZuArchiveItem* ZipCreateArchive::addForeignItem(ZuArchiveContext* context, ZuExtractArchive& source,
                                                ZuArchiveItem& sourceItem, ZuStat& stat, ZuArchiveFolder* folder,
                                                ZuItemOptions* options)
{
    ZuPtr<ZipCreateItemData> const data = makeObject<ZipCreateItemData>();
    ZuArchiveItem* entry = nullptr;
    guardItem(*data, [&] {
        entry = insertItem(nullptr, &stat, folder, options, ZuWriterAdd::copied, *data);
        if (!data->item)
            return;
        if (isSizeAmbiguous(source, sourceItem))
            data->sizeKnown = false;
        data->context = ownContext(context);
        requireContext(*data);
        ZuPtr<ZuStream> first = source.extractStream(data->context, &sourceItem, decodedData);
        Feed feed;
        if (first && (data->item->getFlags() & ZuItemFlag::file))
            feed = [&](ZuStream* target) {
                ZuPtr<ZuStream> const again =
                    first ? std::exchange(first, {}) : source.extractStream(data->context, &sourceItem, decodedData);
                copyVerified(data->context, source, sourceItem, again, target);
            };
        // Other archives can't be gone back in, or only by decoding all that comes before.
        bool const canRepeat = !(source.getArchiveFlags() & (ZuArchiveFlag::solid | ZuArchiveFlag::sequential));
        saveItem(feed ? getCompressMethod(stat, options) : ZuCompressMethod(), feed, canRepeat, options, *data);
    });
    return entry;
}

ZuPtr<ZuStream> ZipCreateArchive::windowsOver(ZuStream* archive)
{
    if (archive != copiedArchive_) {
        copyWindows_ = inWindows(archive);
        copiedArchive_ = archive;
    }
    return copyWindows_;
}

void ZipCreateArchive::writeCopy(ZuExtractArchive* source, ZipArchiveItem* sourceItem, ZuItemOptions* options,
                                 ZipCreateItemData& data)
try {
    copyEntry(source, sourceItem, options, data);
    if (sourceItem->getFlags() & ZuItemFlag::authenticated)
        keepCertificates(*source);
} catch (ZuException const& failure) {
    if (!signsEverything() || !canArchiveGoOn(failure.getStatus()))
        throw;
    // Without the item, not every item would be signed.
    endItem(data, failure.getStatus());
    throw ZuException(ZuStatus::notSigned);
}

void ZipCreateArchive::copyEntry(ZuExtractArchive* source, ZipArchiveItem* sourceItem, ZuItemOptions* options,
                                 ZipCreateItemData& data)
{
    data.original = sourceItem;
    unsigned short const wanted = getCopyOptions(*options) | (data.encryptCopy ? ZuItemOption::encryptCopies : 0);
    if ((wanted & ZuItemOption::signCopies) && !(wanted & ZuItemOption::keepSignatures))
        data.item->delExtraField(ZipExtraField::signature);
    CopyWay const way = chooseCopyWay(*source, *sourceItem, wanted, data);
    // What is coded anew is signed on its way through the codec.
    if ((wanted & ZuItemOption::signCopies) && way != CopyWay::codedAnew)
        signCopy(*source, *sourceItem, *options, data);
    switch (way) {
    case CopyWay::headerOnly:
        copyFolder(*source, *sourceItem, !(wanted & noLocalFields), data);
        break;
    case CopyWay::empty:
        copyEmpty(data);
        break;
    case CopyWay::asStored:
        copyAsStored(source, sourceItem, !(wanted & noLocalFields), data);
        break;
    case CopyWay::encryptedAnew:
        encryptAgain(source, sourceItem, options, data);
        break;
    case CopyWay::codedAnew:
        encodeAgain(source, sourceItem, options, data);
        break;
    }
}

// Some writers leave the size to the descriptor behind the data, so that a size of 0 in the directory proves nothing.
// Such an entry stays as it is, unless its data turn out to be only what encryption makes of nothing: other tools would
// go on to ask for the old password.
ZipCreateArchive::CopyWay ZipCreateArchive::chooseCopyWay(ZuExtractArchive& source, ZipArchiveItem& sourceItem,
                                                          unsigned short wanted, ZipCreateItemData& data)
{
    if (data.item->getFlags() & ZuItemFlag::folder)
        return CopyWay::headerOnly;
    if (!(wanted & (ZuItemOption::encryptCopies | ZuItemOption::compressCopies)))
        return CopyWay::asStored;
    if (sourceItem.getSize() != 0)
        return (wanted & ZuItemOption::compressCopies) ? CopyWay::codedAnew : CopyWay::encryptedAnew;
    return sourceItem.isEncrypted() && checkData(source, sourceItem, data) == 0 ? CopyWay::empty : CopyWay::asStored;
}

// Some tools compress the nothing in a folder, which takes two bytes. Content that others put there is left out.
void ZipCreateArchive::copyFolder(ZuExtractArchive& source, ZipArchiveItem& sourceItem, bool keepsLocalFields,
                                  ZipCreateItemData& data)
{
    ZipArchiveItem& item = *data.item;
    std::optional<OldHeader> header;
    if (keepsLocalFields) {
        header.emplace(windowsOver(source.extractStream(data.context, nullptr, rawData)), sourceItem);
        header->dropOutdatedFields(item);
    }
    item.setSize(0);
    item.setCompressSize(0);
    item.setCheckSum(0);
    withOutput(data, [&] {
        placeItem(data);
        item.writeLocalHeaderExtra(stream_, header ? header->extraFields() : std::span<unsigned char const>(),
                                   headerFlags_, nameCodePage_);
    });
}

void ZipCreateArchive::copyEmpty(ZipCreateItemData& data)
{
    data.item->dropCoding();
    data.item->setCompressSize(0);
    writeItem(data);
}

void ZipCreateArchive::copyAsStored(ZuExtractArchive* source, ZipArchiveItem* sourceItem, bool keepsLocalFields,
                                    ZipCreateItemData& data)
{
    // Encrypted data would tell nothing without the password.
    if (!sourceItem->isEncrypted())
        requireWholeEntry(*source, *sourceItem, data);
    if (!keepsLocalFields) {
        copyRaw(source, sourceItem, {}, data);
        return;
    }
    ZipArchiveItem& item = *data.item;
    ZuPtr<ZuStream> const archive = source->extractStream(data.context, nullptr, rawData);
    ZuPtr<ZuStream> const entries = windowsOver(archive);
    OldHeader header(entries, *sourceItem);
    header.dropOutdatedFields(item);
    if (headerFlags_ != 0 || !header.fits(item, nameCodePage_)) {
        copyRaw(source, sourceItem, header.extraFields(), data);
        return;
    }
    withOutput(data, [&] {
        placeItem(data);
        item.setStreamPosition(data.start->offset, data.start->segment, 0);
        if (stream_->write(header.bytes().data(), header.bytes().size()) != header.bytes().size())
            throw ZuException(ZuStatus::shortWrite);
        if (archive != entries)
            archive->seek(entries->tell(), ZU_SEEK_BEGIN);
        copyStored(archive, entries, stream_, *ProgressStream::create(data.context, this), item,
                   sourceItem->getCompressSize());
    });
}

void ZipCreateArchive::copyRaw(ZuExtractArchive* source, ZipArchiveItem* sourceItem,
                               std::span<unsigned char const> localFields, ZipCreateItemData& data)
{
    ZipArchiveItem& item = *data.item;
    if (item.getSize() == 0 && item.getCompressSize() == 0)
        item.setEncryptMethod(ZU_ENCRYPT_NONE, 0, 0);
    ZuPtr<ZuStream> const archive = source->extractStream(data.context, nullptr, rawData);
    ZuPtr<ZuStream> const stored = source->extractStream(data.context, sourceItem, rawData);
    if (!stored)
        throw ZuException(ZuStatus::missingData);
    withOutput(data, [&] {
        placeItem(data);
        item.writeLocalHeaderExtra(stream_, localFields, headerFlags_, nameCodePage_);
        copyStored(archive, stored, stream_, *ProgressStream::create(data.context, this), item,
                   sourceItem->getCompressSize());
        // Traditionally encrypted data keep their descriptor: its flag says against what the password is checked.
        if (item.getGeneralFlags() & ZipGeneralFlag::descriptor)
            item.writeDataDescriptor(stream_, std::max(item.getSize(), item.getCompressSize()) >= limit32,
                                     headerFlags_);
    });
}

// Where each item must be signed, one that has a signature needs no other. But only its data tell whether it holds.
unsigned short ZipCreateArchive::getCopyOptions(ZuItemOptions& options) const
{
    unsigned short const wanted = options.getOptionFlags();
    return signsEverything() ? wanted | ZuItemOption::signCopies | ZuItemOption::keepSignatures : wanted;
}

// Reads the data only to sign them; damaged ones are refused.
void ZipCreateArchive::signCopy(ZuExtractArchive& source, ZipArchiveItem& sourceItem, ZuItemOptions& options,
                                ZipCreateItemData& data)
{
    if (data.item->getFlags() & ZuItemFlag::folder)
        return;
    setupHash(nullptr, &options, data);
    if (!data.signRequests.empty() &&
        (sourceItem.getSize() != 0 || (sourceItem.getFlags() & ZuItemFlag::authenticated))) {
        requireContext(data);
        ZuPtr<ProgressStream> const progress = ProgressStream::create(data.context, this);
        progress->reset(data.hashStream, data.item, ZU_PROGRESS_HASH, sourceItem.getSize(), nullptr);
        copyVerified(data.context, source, sourceItem, progress);
    }
    saveSignatures(data);
}

// Readers of the new archive need the certificates of those who signed its entries.
void ZipCreateArchive::keepCertificates(ZuExtractArchive& source)
{
    auto* const reader = interfaceOf<ZuZipExtractArchive>(&source);
    ZuPtr<ZuCertificateStore> const store = reader ? reader->getCertificateStore() : ZuPtr<ZuCertificateStore>();
    if (!store)
        return;
    auto const lock = lockShared();
    if (std::ranges::find(certificateStores_, store) == certificateStores_.end())
        certificateStores_.push_back(store);
}

// Data that stay compressed are copied as far as the directory says. Where the header in front of them tells of more,
// one of the two is damaged, and only the data tell which.
void ZipCreateArchive::requireWholeEntry(ZuExtractArchive& source, ZipArchiveItem& sourceItem, ZipCreateItemData& data)
{
    // Such an archive can't be gone back in.
    if (source.getArchiveFlags() & ZuArchiveFlag::sequential)
        return;
    ZuPtr<ZuStream> const entries = windowsOver(source.extractStream(data.context, nullptr, rawData));
    if (OldHeader(entries, sourceItem).hasMoreDataThan(sourceItem))
        checkData(source, sourceItem, data);
}

// Answers how much the item holds.
unsigned long long ZipCreateArchive::checkData(ZuExtractArchive& source, ZipArchiveItem& sourceItem,
                                               ZipCreateItemData& data)
{
    requireContext(data);
    return copyVerified(data.context, source, sourceItem, HashStream::create(session_, nullptr, ZU_HASH_CRC32));
}

// The encryption of other tools hides the method, and often the checksum. Under a new one, what a wrong password made
// of the data would be lost.
void ZipCreateArchive::dropEncryption(ZuExtractArchive* source, ZipArchiveItem* sourceItem, ZipCreateItemData& data)
{
    ZipArchiveItem& item = *data.item;
    if (sourceItem->isWeaklyEncrypted()) {
        ZuPtr<HashStream> const hash = HashStream::create(session_, nullptr, ZU_HASH_CRC32);
        copyVerified(data.context, *source, *sourceItem, hash);
        item.setCheckSum(hash->getCheckSum(ZU_HASH_CRC32));
        item.setCompressMethodID(sourceItem->getCompressMethodID());
        item.delExtraField(ZipExtraField::winZipAes);
    }
    item.delExtraField(ZipExtraField::strongEncryption);
    item.setGeneralFlags(0, ZipGeneralFlag::descriptor);
}

void ZipCreateArchive::encryptAgain(ZuExtractArchive* source, ZipArchiveItem* sourceItem, ZuItemOptions* options,
                                    ZipCreateItemData& data)
{
    requireContext(data);
    requireWholeEntry(*source, *sourceItem, data);
    dropEncryption(source, sourceItem, data);
    setEncryptMethod(options, data);
    openBuffer(data);
    ZuPtr<ZuStream> target = data.buffer;
    if (data.item->isStrongEncrypted())
        target = data.encryptStream = getStrongEncryptStream(target, data);
    ZuPtr<ZuStream> const compressed = source->extractStream(data.context, sourceItem, ZipExtractFlag::decrypt);
    if (!compressed)
        throw ZuException(ZuStatus::missingData);
    unsigned long long size = 0;
    compressed->copyTo(target, zuCopyAll, nullptr, &size);
    // The other schemes tell by themselves when data are missing.
    bool const isCounted = !sourceItem->isStrongEncrypted() && !sourceItem->isWinZipAES();
    if (isCounted && size + (sourceItem->isEncrypted() ? zipCipherHeaderSize : 0) != sourceItem->getCompressSize())
        throw ZuException(ZuStatus::missingData);
    if (data.encryptStream)
        data.encryptStream->close();
    data.item->setCompressSize(storedSize(size, data));
    data.item->setVersion(10);
    writeItem(data);
}

void ZipCreateArchive::encodeAgain(ZuExtractArchive* source, ZipArchiveItem* sourceItem, ZuItemOptions* options,
                                   ZipCreateItemData& data)
{
    requireContext(data);
    ZuStat stat;
    sourceItem->getStat(stat, 0, nullptr);
    ZuCompressMethod const method = getCompressMethod(stat, options);
    data.item->delExtraField(ZipExtraField::winZipAes);
    data.item->delExtraField(ZipExtraField::strongEncryption);
    data.item->setGeneralFlags(0, ZipGeneralFlag::descriptor);
    data.item->forgetOldHeaderDate();
    // Encryption raises the version that readers need, from the one that the method asks for.
    data.item->setCompressMethod(method);
    data.noStoreFallback = (options->getOptionFlags() & keepCompressed) || (archiveFlags_ & ZipArchiveFlag::streamed);
    // With other line ends they are data that nobody has signed yet.
    if (options->getEOLMode() != ZU_EOL_NONE && options->getContentType() != ZU_CONTENT_BINARY)
        data.item->delExtraField(ZipExtraField::signature);
    setEncryptMethod(options, data);
    // The reader tries further passwords, but a codec can't go back for them.
    if (sourceItem->isWeaklyEncrypted()) {
        ZuPtr<ProgressStream> const progress = ProgressStream::create(data.context, this);
        progress->reset(nullptr, data.item, ZU_PROGRESS_HASH, sourceItem->getSize(), nullptr);
        copyVerified(data.context, *source, *sourceItem, progress);
    }
    writeData(
        method, [&](ZuStream* target) { copyVerified(data.context, *source, *sourceItem, target); }, options, data);
}

// The checks of a reader are told to a context.
void ZipCreateArchive::requireContext(ZipCreateItemData& data)
{
    if (!data.context)
        data.context = ArchiveContext::create(session_);
}
