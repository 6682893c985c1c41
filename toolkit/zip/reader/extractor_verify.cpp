#include "foundation/streams/extract_item_stream.h"
#include "foundation/streams/hash_stream.h"
#include "foundation/text_streams/eol_translation_stream.h"
#include "zip/crypto/winzip_decrypt_stream.h"
#include "zip/item/signature_fields.h"
#include "zip/reader/record_length_stream.h"
#include "zip/reader/zip_extract_archive.h"
#include "zip/signature/concurrent_hash.h"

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

} // namespace

bool ZipExtractArchive::endsAtDescriptor(ZipArchiveItem& item) const
{
    return (item.getGeneralFlags() & ZipGeneralFlag::descriptor) && (archiveFlags_ & ZuArchiveFlag::sequential);
}

// Without a directory nobody knows the size of what a descriptor follows.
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

unsigned long long ZipExtractArchive::extractVerify(ZuArchiveContext* context, ZuArchiveItem* entry, ZuStream* source,
                                                    ZuStream* target)
{
    if (innerArchive_)
        return innerArchive_->extractVerify(context, entry, source, target);
    auto* const item = interfaceOf<ZipArchiveItem>(entry);
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    auto* const itemStream = interfaceOf<ExtractArchiveItemStream>(source);
    ZuStream* const archive = itemStream ? itemStream->getFirstHeldStream() : nullptr;
    // Decrypted or as it is, this is the data that the decoder reads.
    ZuStream* const stored = itemStream ? itemStream->getSecondHeldStream() : nullptr;
    ZuPtr<ZuStream> const out =
        itemStream ? translateLineEnds(target, *item, itemStream->getExtractFlags()) : ZuPtr<ZuStream>(target);
    ZuPtr<HashStream> const hashes = HashStream::create(session_, out, ZU_HASH_CRC32);
    bool const isSigned = (item->getFlags() & ZuItemFlag::authenticated) && addSignedHashes(session_, *item, *hashes);

    // Where no checksum tells whether the size is right, the length of the data does.
    bool const toTheEnd = hasOpenEnd(*item) || !item->isCRC32Valid();
    unsigned long long written = 0;
    try {
        if (source)
            source->copyTo(hashes, toTheEnd ? zuCopyAll : item->getSize(), nullptr, &written);
        // A decoder may be done before its input is; check values stand behind that. Some writers count padding for
        // empty files that they don't write.
        bool const nothingToCome = written == 0 && !toTheEnd && !dynamic_cast<TransformStreamWithHash*>(stored);
        if (stored && stored->isOpen() && !nothingToCome)
            zuStreamCopyTo(stored, nullptr, zuCopyAll);
    } catch (...) {
        if (out)
            out->close();
        throw;
    }
    if (out)
        out->close();
    ArchiveContext* const own = ownContext(context);
    if (own)
        reportChecks(*own, *item, hashes, written, archive, stored);
    if (isSigned)
        signatureEngine_->verifyItemDS(own, this, item, hashes);
    return written;
}

void ZipExtractArchive::reportChecks(ArchiveContext& context, ZipArchiveItem& item, HashStream* hashes,
                                     unsigned long long size, ZuStream* archiveStream, ZuStream* decryptStream)
{
    unsigned int result = 0;
    if (auto* const winZip = interfaceOf<WinZipDecryptStream>(decryptStream))
        result = winZip->getAuthenticationStatus();
    // The header may hold something else meanwhile: with traditional encryption some writers put the time there.
    if (endsAtDescriptor(item) && archiveStream &&
        item.readDataDescriptor(archiveStream, item.hasZip64Descriptor()) == 0)
        result = (archiveFlags_ & ZuArchiveFlag::sequential) ? ZuStatus::missingData : ZuStatus::wrongCheckValue;
    bool const isRight = !item.isCRC32Valid() || hashes->getCheckSum(ZU_HASH_CRC32) == item.getCheckSum();
    if (result == 0 && !(isRight && hasRightSize(item, size)))
        result = ZuStatus::wrongCheckValue;
    context.notifyProgressResult(this, &item, ZU_PROGRESS_CHECK_SUM, nullptr, result);
    if (auto* const keyed = dynamic_cast<TransformStreamWithHash*>(decryptStream))
        context.notifyProgressResult(this, &item, ZU_PROGRESS_AUTHENTICATION, nullptr,
                                     keyed->isValid() ? 0 : ZuStatus::wrongCheckValue);
}
