#include "codecs/decoder_buffer.h"
#include "foundation/streams/buffer_window_stream.h"
#include "foundation/streams/buffered_stream.h"
#include "zip/reader/zip_extract_archive.h"
#include "zip/segments/zip_multi_stream.h"

namespace {

constexpr unsigned int sequentialBuffer = 4096;

// After other failures the entries read so far can still be used.
bool endsTheLoading(unsigned int status)
{
    return status == ZuStatus::cancelled || (status >= 6 && status <= 11) || status == ZuStatus::foreignException ||
           (status >= 500 && status <= 511) || status == ZuStatus::unknownMethod;
}

} // namespace

ZipExtractArchive::~ZipExtractArchive()
{
    if (localHeaders_)
        localHeaders_->close();
}

void* ZipExtractArchive::getInterface(unsigned int id)
{
    if (void* const part =
            partOf<ZipExtractArchive, ZuZipExtractArchive, ZuSignatureList, ZuZipEvidenceRecordList>(this, id))
        return part;
    if (id == zuInterfaceNumber<ZuZipEvidenceRecord>)
        return signatureEngine_ ? signatureEngine_->getInterface(id) : nullptr;
    if (void* const part = end_.getInterface(id))
        return part;
    if (void* const part = partOf<ZuZipCentralExtraData>(&extraData_, id))
        return part;
    return ExtractArchive::getInterface(id);
}

ZuPtr<ZuIterator> ZipExtractArchive::itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort,
                                                  unsigned int exclude)
{
    return innerArchive_ ? innerArchive_->itemIterator(flags, recurse, sort, exclude)
                         : ExtractArchive::itemIterator(flags, recurse, sort, exclude);
}

unsigned int ZipExtractArchive::itemCount(unsigned int flags, bool recurse)
{
    return innerArchive_ ? innerArchive_->itemCount(flags, recurse) : ExtractArchive::itemCount(flags, recurse);
}

ZuArchiveItem* ZipExtractArchive::getItem(unsigned int index, unsigned int flags)
{
    return innerArchive_ ? innerArchive_->getItem(index, flags) : ExtractArchive::getItem(index, flags);
}

ZuArchiveItem* ZipExtractArchive::findItem(wchar_t const* path, unsigned int flags)
{
    return innerArchive_ ? innerArchive_->findItem(path, flags) : ExtractArchive::findItem(path, flags);
}

unsigned int ZipExtractArchive::getArchiveFlags()
{
    if (innerArchive_)
        return innerArchive_->getArchiveFlags();
    unsigned int const flags = ExtractArchive::getArchiveFlags();
    if (!archiveStream_ || archiveStream_->getSegmentCount() < 2)
        return flags;
    auto* const volumes = interfaceOf<ZipMultiStream>(static_cast<ZuStream*>(archiveStream_));
    bool const isSpanned = volumes && (volumes->getFlags() & ZipMultiStream::spanned);
    return flags | ZuArchiveFlag::segmented | (isSpanned ? ZuArchiveFlag::spanned : 0);
}

// An archive that only wraps another one may have a comment of its own, which goes first.
wchar_t const* ZipExtractArchive::getComment()
{
    wchar_t const* const comment = ExtractArchive::getComment();
    return innerArchive_ && ZuString::length(comment) == 0 ? innerArchive_->getComment() : comment;
}

unsigned long long ZipExtractArchive::getCompressSize()
{
    return innerArchive_ ? innerArchive_->getCompressSize() : ExtractArchive::getCompressSize();
}

unsigned long long ZipExtractArchive::getSize()
{
    return innerArchive_ ? innerArchive_->getSize() : ExtractArchive::getSize();
}

// The outer reader's copies of the archive's stream don't help those who read the inner one.
bool ZipExtractArchive::lock(ZuArchiveContext* context, ZU_EXTRACT_LT type)
{
    return innerArchive_ ? innerArchive_->lock(context, type) : ExtractArchive::lock(context, type);
}

bool ZipExtractArchive::unlock(ZuArchiveContext* context, ZU_EXTRACT_LT type)
{
    return innerArchive_ ? innerArchive_->unlock(context, type) : ExtractArchive::unlock(context, type);
}

unsigned int ZipExtractArchive::queryLockCount(ZU_EXTRACT_LT type)
{
    return innerArchive_ ? innerArchive_->queryLockCount(type) : ExtractArchive::queryLockCount(type);
}

ZU_ENCRYPT_METHOD ZipExtractArchive::getDirectoryEncryption(unsigned int* keyBits, unsigned int* flags)
{
    return innerArchive_ ? innerArchive_->getDirectoryEncryption(keyBits, flags)
                         : static_cast<ZU_ENCRYPT_METHOD>(end_.getEncryptMethod(keyBits, flags));
}

ZuCryptoMethod* ZipExtractArchive::getCentralMethod() const
{
    return innerArchive_ ? innerArchive_->getCentralMethod() : +centralMethod_;
}

std::span<unsigned char const> ZipExtractArchive::getCentralExtraFields()
{
    return innerArchive_ ? innerArchive_->getCentralExtraFields()
                         : std::span<unsigned char const>(extraData_.getExtraData(), extraData_.getExtraSize());
}

void ZipExtractArchive::closeStream()
{
    if (innerArchive_)
        innerArchive_->closeStream();
    innerArchive_ = nullptr;
    if (localHeaders_)
        localHeaders_->close();
    ExtractArchive::closeStream();
}

void ZipExtractArchive::initialize(ZuSession* session, ZuArchiveOptions* archiveOptions, ZuItemOptions* itemOptions,
                                   ZuStream* stream, ArchiveRootFolder* rootFolder)
{
    ExtractArchive::initialize(session, archiveOptions, itemOptions, stream, rootFolder);
    signatureEngine_ = makeObject<ZipDS>(session);
}

bool ZipExtractArchive::initializeStream(ZuStream* stream)
{
    ExtractArchive::initializeStream(stream);
    if (!(stream->getStat(nullptr) & ZuStreamState::canSeek))
        archiveFlags_ |= ZuArchiveFlag::sequential;
    // The end of an entry of unknown length is only seen when it has been read.
    if (archiveFlags_ & ZuArchiveFlag::sequential)
        archiveStream_ =
            BufferWindowStream::create(BufferedStream::create(stream, sequentialBuffer), decoderBufferSize);
    return true;
}

void ZipExtractArchive::adoptDirectory(ZipCentralDirEnd const& end, ZipCentralExtraData const& extraData,
                                       ZuCryptoMethod* method, ZipDS* signatureEngine, unsigned int linkCount)
{
    establishLink(linkCount);
    end_ = end;
    extraData_ = extraData;
    centralMethod_ = method;
    signatureEngine_ = signatureEngine;
}

bool ZipExtractArchive::loadDirectoryEx(ZuArchiveContext* context, ZuDate* date)
{
    ArchiveContext* const own = ownContext(context);
    auto* const volumes = interfaceOf<ZipMultiStream>(static_cast<ZuStream*>(archiveStream_));
    if (!(volumes ? volumes->loadCentralDirEnd(end_) : end_.read(archiveStream_, true)))
        return false;
    if (unsigned int const version = end_.getVersionToExtract() & 0xFF; version > newestZipVersion) {
        if (own)
            own->notifyProgressResult(this, nullptr, ZU_PROGRESS_VERSION_NEEDED, nullptr, version);
        throw ZuException(ZuStatus::newerVersion);
    }
    rootFolder_->setComment(end_.getComment());
    rootFolder_->setSegmentCount(end_.getSegment() + 1);

    ArchiveContext* const listeners = wrapperDepth_ == 0 ? own : nullptr;
    unsigned int status = 0;
    try {
        if (listeners)
            throwIfCancelled(listeners->notifyProgressBegin(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr,
                                                            end_.getItemCount()));
        loadCentralDirectory(own, date);
        if (volumes)
            volumes->setProgramFirst(rootFolder_->getSfxSize() != 0);
        openInnerArchive(context);
        if (wrapperDepth_ == 0)
            reportZuDSStatus(context);
        if (end_.isFollowedByHeaders())
            throw ZuException(ZuStatus::damagedDirectory);
    } catch (ZuException const& failure) {
        status = failure.getStatus();
    } catch (std::bad_alloc const&) {
        status = ZuStatus::outOfMemory;
    } catch (...) {
        status = ZuStatus::foreignException;
    }
    if (listeners)
        listeners->notifyProgressEnd(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, status);
    if (endsTheLoading(status))
        throw ZuException(status);
    loadStatus_ = status == 0 && innerArchive_ ? innerArchive_->loadStatus_ : status;
    return true;
}

// An archive with time stamps holds a single entry: the archive that was stamped.
void ZipExtractArchive::openInnerArchive(ZuArchiveContext* context)
{
    constexpr unsigned int decoded = ZipExtractFlag::decrypt | ZipExtractFlag::decompress | 0x8;

    if (!(signatureEngine_->getState() & ZipSignatureState::hasField0020) || end_.getItemCount() != 1 ||
        wrapperDepth_ == deepestWrapper)
        return;
    ZuArchiveItem* const data = ExtractArchive::findItem(L"data", ZuItemFlag::file);
    if (!data || data->getCompressMethodID() != ZU_METHOD_STORE)
        return;
    ZuPtr<ZuStream> const stream = extractStream(context, data, decoded);
    ZuPtr<ZipExtractArchive> const inner = create();
    inner->wrapperDepth_ = wrapperDepth_ + 1;
    inner->initialize(session_, archiveOptions_, itemOptions_, nullptr, nullptr);
    inner->initializeStream(stream);
    // The entry may be no archive at all. Its certificates only had to be good when the time-stamp was made.
    ZuDate stamped = signatureEngine_->getEvidenceTime();
    if (inner->loadDirectoryEx(context, stamped == ZuDate() ? nullptr : &stamped))
        innerArchive_ = inner;
}
