#include "crypto/encrypted_data/password_cache.h"
#include "foundation/streams/extract_item_stream.h"
#include "foundation/streams/hash_stream.h"
#include "foundation/text_streams/eol_translation_stream.h"
#include "zip/crypto/object_vector.h"
#include "zip/crypto/winzip_decrypt_stream.h"
#include "zip/item/signature_fields.h"
#include "zip/reader/record_length_stream.h"
#include "zip/reader/zip_extract_archive.h"
#include "zip/signature/concurrent_hash.h"

#include <algorithm>

namespace {

constexpr unsigned int textTestLength = 0x2000;

// Data of another host's files whose records each begin with their length.
bool hasRecordLengths(ZipArchiveItem& item)
{
    constexpr unsigned short lengthPrefixed = 0x2;
    unsigned int const host = item.getVersionCreatedBy() >> 8;
    return (item.getInternalAttributes() & lengthPrefixed) && (host == 11 || host == 18);
}

ZuPtr<ZuStream> translateLineEnds(ZuStream* target, ZipArchiveItem& item, unsigned int flags)
{
    auto const mode = static_cast<ZU_EOL>((flags >> ZuExtractFlag::eolShift) & 0xF);
    if (mode == ZU_EOL_NONE)
        return target;
    if (hasRecordLengths(item))
        return makeObject<ZipRecordLenStream>(target, mode);
    bool const isText = item.getFlags() & ZuItemFlag::text;
    ZuPtr<ZuStream> const translated = EOLTranslationStream::create(target, mode, isText ? 0 : textTestLength);
    return translated ? translated : ZuPtr<ZuStream>(target);
}

// False when nobody signed the item.
bool addSignedHashes(ZuSession* session, ZipArchiveItem& item, HashStream& hashes)
{
    bool isSigned = false;
    for (SignatureFields fields({item.getExtraData(), item.getExtraSize()}); fields.next();) {
        isSigned = true;
        CAVMethod record;
        if (fields.load(record) && zuIsValidHashAlg(session, record.hashAlgorithm))
            hashes.addHash(ConcurrentHash::create(session, record.hashAlgorithm));
    }
    return isSigned;
}

// Where the data will begin in their target; nothing when it can't go back there.
std::optional<unsigned long long> startIn(ZuStream* target)
{
    constexpr unsigned int needed = ZuStreamState::canSeek | ZuStreamState::resizable;

    // Without an open target the data are only counted.
    if (!target || !target->isOpen())
        return 0;
    return (target->getStat(nullptr) & needed) == needed ? std::optional(target->tell()) : std::nullopt;
}

void goBack(ZuStream* target, unsigned long long start)
{
    if (auto* const hashes = interfaceOf<HashStream>(target); hashes && !hashes->isOpen()) {
        hashes->reset();
    } else if (target && target->isOpen()) {
        target->setSize(start);
        target->seek(start, ZU_SEEK_BEGIN);
    }
}

// An item's data on their way to the target. More than may come is refused: a small archive could fill any disk.
class ItemData : public HashStream {
public:
    ItemData(ZuSession* session, ZuStream* target, unsigned long long most) : HashStream(session, target), most_(most)
    {
        createHash(ZU_HASH_CRC32);
    }

    unsigned int write(void const* buffer, unsigned int size) override
    {
        unsigned int const fitting = std::min<unsigned long long>(size, most_ - size_);
        size_ += HashStream::write(buffer, fitting);
        isTooLong_ = fitting < size;
        if (isTooLong_)
            throw ZuException(ZuStatus::wrongCheckValue);
        return size;
    }

    unsigned long long size() const { return size_; }
    bool isTooLong() const { return isTooLong_; }

private:
    unsigned long long const most_;
    unsigned long long size_ = 0;
    bool isTooLong_ = false;
};

} // namespace

struct ZipExtractArchive::Reading {
    // The target itself, or what gives it other line ends.
    ZuPtr<ZuStream> out;
    ZuPtr<ItemData> data;
    bool isSigned = false;
    unsigned int result = 0;
    // How the authentication code was found that strong encryption may have; nothing without one.
    std::optional<unsigned int> authentication = {};
    // What the target or the decoder threw.
    std::exception_ptr failure = {};

    bool isDamaged() const
    {
        return failure ? result >= ZuStatus::codecNotStarted && result <= ZuStatus::truncatedData : result != 0;
    }
};

bool ZipExtractArchive::endsAtDescriptor(ZipArchiveItem& item) const
{
    return (item.getGeneralFlags() & ZipGeneralFlag::descriptor) && (archiveFlags_ & ZuArchiveFlag::sequential);
}

// Whether nobody knows how long the item's data are: read front to back, the size stands behind them.
bool ZipExtractArchive::hasOpenEnd(ZipArchiveItem& item) const
{
    bool const follows = item.getGeneralFlags() & ZipGeneralFlag::descriptor;
    bool const masked = (item.getGeneralFlags() & ZipGeneralFlag::masked) && item.getCompressSize() != 0;
    bool const noSize = item.getSize() == 0 && item.getCompressMethodID() != ZU_METHOD_STORE;
    return endsAtDescriptor(item) || (noSize && (follows || masked));
}

// Old tools keep the low 32 bits of a larger size. Others leave it to a descriptor, which nobody reads when there is a
// directory.
bool ZipExtractArchive::hasRightSize(ZipArchiveItem& item, unsigned long long size) const
{
    if (item.getSize() == 0 && hasOpenEnd(item) && !endsAtDescriptor(item))
        return true;
    return item.hasZip64Descriptor() ? size == item.getSize()
                                     : static_cast<std::uint32_t>(size) == static_cast<std::uint32_t>(item.getSize());
}

// What hasRightSize accepts, as far as so many bytes can come from deflated data.
unsigned long long ZipExtractArchive::mostBytes(ZipArchiveItem& item) const
{
    constexpr unsigned long long bestRatio = 1032, cut = 1ULL << 32;

    if (hasOpenEnd(item))
        return ~0ULL;
    unsigned long long const size = item.getSize();
    if (item.hasZip64Descriptor() || item.getCompressMethodID() != ZU_METHOD_DEFLATE)
        return size;
    unsigned long long const most = item.getCompressSize() * bestRatio;
    return most > size ? size + (most - size) / cut * cut : size;
}

unsigned long long ZipExtractArchive::extractVerify(ZuArchiveContext* context, ZuArchiveItem* entry, ZuStream* source,
                                                    ZuStream* target)
{
    if (innerArchive_)
        return innerArchive_->extractVerify(context, entry, source, target);
    auto* const item = interfaceOf<ZipArchiveItem>(entry);
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    ArchiveContext* const own = ownContext(context);
    auto* const itemStream = interfaceOf<ExtractArchiveItemStream>(source);
    bool const mayRepeat =
        own && itemStream && item->isWeaklyEncrypted() && !(archiveFlags_ & ZuArchiveFlag::sequential);
    std::optional<unsigned long long> const start = mayRepeat ? startIn(target) : std::nullopt;

    Reading reading = readItem(*item, source, target);
    if (start && reading.isDamaged())
        tryOtherPasswords(*own, *item, itemStream->getExtractFlags(), target, *start, reading);
    if (reading.out)
        reading.out->close();
    if (reading.failure)
        std::rethrow_exception(reading.failure);
    if (own) {
        own->notifyProgressResult(this, item, ZU_PROGRESS_CHECK_SUM, nullptr, reading.result);
        if (reading.authentication)
            own->notifyProgressResult(this, item, ZU_PROGRESS_AUTHENTICATION, nullptr, *reading.authentication);
    }
    if (reading.isSigned)
        signatureEngine_->verifyItemDS(own, this, item, reading.data);
    return reading.data->size();
}

// A wrong password that seemed to be right has made noise of the data.
void ZipExtractArchive::tryOtherPasswords(ArchiveContext& context, ZipArchiveItem& item, unsigned int flags,
                                          ZuStream* target, unsigned long long start, Reading& reading)
{
    ZuPtr<PasswordCache> const passwords = sharedObject<PasswordCache>(&context, ContextObject::passwordCache);
    while (reading.isDamaged()) {
        passwords->addMistake(&item);
        ZuPtr<ZuStream> data;
        try {
            data = extractStream(&context, &item, flags);
        } catch (ZuException const& failure) {
            // The data may be damaged, and the first password the right one.
            passwords->forgetMistakes(&item);
            throwIfCancelled(failure.getStatus());
            return;
        }
        goBack(target, start);
        reading = readItem(item, data, target);
    }
}

ZipExtractArchive::Reading ZipExtractArchive::readItem(ZipArchiveItem& item, ZuStream* source, ZuStream* target)
{
    auto* const itemStream = interfaceOf<ExtractArchiveItemStream>(source);
    ZuStream* const archive = itemStream ? itemStream->getFirstHeldStream() : nullptr;
    // Decrypted or as it is, this is the data that the decoder reads.
    ZuStream* const stored = itemStream ? itemStream->getSecondHeldStream() : nullptr;
    auto* const keyed = dynamic_cast<TransformStreamWithHash*>(stored);
    Reading reading;
    reading.out = itemStream ? translateLineEnds(target, item, itemStream->getExtractFlags()) : ZuPtr<ZuStream>(target);
    reading.data = makeObject<ItemData>(session_, reading.out, mostBytes(item));
    reading.isSigned = (item.getFlags() & ZuItemFlag::authenticated) && addSignedHashes(session_, item, *reading.data);

    // Where no checksum tells whether the size is right, the length of the data does.
    bool const toTheEnd = hasOpenEnd(item) || !item.isCRC32Valid();
    try {
        if (source)
            source->copyTo(reading.data, toTheEnd ? zuCopyAll : item.getSize(), nullptr, nullptr);
        // A decoder may be done before its input is; check values stand behind that. Some writers count padding for
        // empty files that they don't write.
        bool const nothingToCome = reading.data->size() == 0 && !toTheEnd && !keyed;
        if (stored && stored->isOpen() && !nothingToCome)
            zuStreamCopyTo(stored, nullptr, zuCopyAll);
        reading.result = checkData(item, *reading.data, reading.data->size(), archive, stored);
    } catch (ZuException const& failure) {
        reading.result = failure.getStatus();
        if (!reading.data->isTooLong())
            reading.failure = std::current_exception();
    } catch (...) {
        reading.result = ZuStatus::foreignException;
        reading.failure = std::current_exception();
    }
    if (keyed)
        reading.authentication = keyed->isValid() ? 0 : ZuStatus::wrongCheckValue;
    return reading;
}

unsigned int ZipExtractArchive::checkData(ZipArchiveItem& item, HashStream& hashes, unsigned long long size,
                                          ZuStream* archiveStream, ZuStream* decryptStream)
{
    unsigned int result = 0;
    if (auto* const winZip = interfaceOf<WinZipDecryptStream>(decryptStream))
        result = winZip->getAuthenticationStatus();
    // The header may hold something else meanwhile: with traditional encryption some writers put the time there.
    if (endsAtDescriptor(item) && archiveStream &&
        item.readDataDescriptor(archiveStream, item.hasZip64Descriptor()) == 0)
        result = (archiveFlags_ & ZuArchiveFlag::sequential) ? ZuStatus::missingData : ZuStatus::wrongCheckValue;
    bool const isRight = !item.isCRC32Valid() || hashes.getCheckSum(ZU_HASH_CRC32) == item.getCheckSum();
    return result != 0 || (isRight && hasRightSize(item, size)) ? result : +ZuStatus::wrongCheckValue;
}
