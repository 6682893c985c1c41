/*
 * Sets up a ZIP archive at its start and finishes it at its end. initialize merges the flags,
 * writes a self-extracting program if there is one and settles how the directory will be
 * encrypted. save then builds a chain of streams on the output, sends the central headers through
 * it, closes it, signs, and writes the end records. What the steps of save share travels in one
 * Directory, while the settings chosen at the start are kept in archiveOptions_ and read again
 * when the directory is opened. A failure on the way aborts the archive and is thrown on.
 */
#include "codecs/codec_table.h"
#include "zip/reader/zip_extract_archive.h"
#include "zip/sfx/zip_sfx_options.h"
#include "zip/writer/central_directory.h"

#include <Brimcore/foundation/text_conversion.h>

namespace {

constexpr unsigned int codecBufferSize = 0x8000;

namespace Option {
// Bits of the archive options' flags, which can be combined: 0x14 refuses an empty archive and
// writes names in UTF-8. The bit for streaming, 0x80, isn't the archive flag of the same name,
// which is 0x200.
constexpr unsigned int refuseEmpty = 0x04, utf8Names = 0x10, streamed = 0x80;
} // namespace Option

} // namespace

void ZipCreateArchive::initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                  ZuArchiveOptions* options, unsigned int flags)
{
    // The option has to become an archive flag before the base class takes the flags over. options
    // may be null here; further down archiveOptions_ is used without a check, so the base must
    // have set it.
    if (options && (options->getFlags() & Option::streamed))
        flags |= ZipArchiveFlag::streamed;
    CreateArchive::initialize(session, context, stream, options, flags);
    // Asks archiveFlags_ and not the option, so a caller who passes the flag itself gets a
    // sequential archive too. save won't cut the output of such an archive to its length.
    if (archiveFlags_ & ZipArchiveFlag::streamed)
        archiveFlags_ |= ZuArchiveFlag::sequential;
    signatureEngine_ = makeObject<ZipDS>(session_);
    signatureEngine_->signInit(context, archiveOptions_);
    // Each volume is finished before the next begins, and no header may reach from one into the other.
    bool const segmented = dynamic_cast<SegmentFiles*>(stream);
    headerFlags_ = segmented ? ZipHeaderFlag::reserve : 0;
    if (segmented)
        archiveFlags_ |= ZuArchiveFlag::sequential;
    if (ZuPtr<ZuSfxEngine> const engine = archiveOptions_->getSfxEngine())
        writeProgram(*engine);
    itemCount_ = 0;
    nameCodePage_ = (archiveOptions_->getFlags() & Option::utf8Names) ? zuCodePageUtf8 : zuCodePageDos;
    setupDirectoryEncryption(context);
}

void ZipCreateArchive::writeProgram(ZuSfxEngine& engine)
{
    engine.save(stream_);
    if (ZuPtr<ZuSfxOptions> const settings = archiveOptions_->getSfxOptions())
        saveProgramSettings(engine, *settings);
    // Taken after program and settings, so it covers both: 60000 bytes of program and 500 of
    // settings in a fresh output give 60500.
    rootFolder_->setSfxSize(stream_->tell());
}

void ZipCreateArchive::saveProgramSettings(ZuSfxEngine& engine, ZuSfxOptions& settings)
{
    auto* const program = interfaceOf<ZuZipSfxEngine>(&engine);
    auto* const ofZip = interfaceOf<ZipSfxOptions>(&settings);
    // The check needs both sides to be of the ZIP kind. Settings of another kind are saved
    // unchecked.
    if (program && ofZip)
        ofZip->validate(program);
    settings.save(stream_);
}

// The key comes from the context if it holds one, otherwise from the encryption set in the
// options. With traditional encryption or none, and no key given, the directory stays unencrypted.
void ZipCreateArchive::setupDirectoryEncryption(ZuArchiveContext* context)
{
    ZuPtr<ZuObject> const given = context ? context->getObject(ContextObject::centralMethod) : ZuPtr<ZuObject>();
    takeCentralMethod(given);
    unsigned int keyBits = 0, flags = 0;
    ZU_ENCRYPT_METHOD const algorithm = archiveOptions_->getEncryptMethod(&keyBits, &flags);
    if (!centralMethod_) {
        if (algorithm <= ZU_ENCRYPT_TRADITIONAL)
            return;
        if (!ownContext(context))
            throw ZuException(ZuStatus::noPasswordListener);
        // Carries no item, which tells setupStrongEncryption that it is the directory's encryption
        // that is wanted.
        ZuPtr<ZipCreateItemData> const scratch = makeObject<ZipCreateItemData>();
        if (!setupStrongEncryption(ownContext(context), algorithm, keyBits, flags, nullptr, *scratch)) {
            // Neither password nor certificate was given, so the archive goes on without
            // encryption. The options must say so, or openDirectory would try to encrypt again.
            archiveOptions_->setEncryptMethod(ZU_ENCRYPT_NONE, 0, 0);
            archiveOptions_->setCompressMethodID(ZU_METHOD_STORE, 0, 0);
            return;
        }
    }
    // Reached with a key from the context or after a successful setup; either must have left
    // centralMethod_ set.
    ZuPtr<ZuCryptoAlg> const used = centralMethod_->getAlgorithm();
    // The options take the values of the key in use, which may differ from those the caller set.
    // Of its flags the low 16 bits are kept: 0x10003 becomes 0x0003.
    archiveOptions_->setEncryptMethod(static_cast<ZU_ENCRYPT_METHOD>(used->id()), used->length(),
                                      centralMethod_->getFlags() & 0xFFFF);
    headerFlags_ |= ZipHeaderFlag::masked;
}

void ZipCreateArchive::setComment(wchar_t const* comment)
{
    // A trial on a temporary record: a comment that is too long throws here, before the archive
    // has kept it.
    ZipCentralDirEnd().setComment(comment);
    CreateArchive::setComment(comment);
}

void ZipCreateArchive::setCentralExtraData(unsigned char const* data, unsigned int size)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    centralExtraData_.load(data, size, 0);
}

void ZipCreateArchive::setCertificateStore(unsigned short id, ZuCertificateStore* store)
{
    if (!store)
        throw ZuException(ZuStatus::invalidArgument);
    // For these two ids the store held so far is dropped first. Any other id goes straight to
    // addStore.
    if (id == ZipExtraField::signers)
        signatureEngine_->setSigningStore(nullptr);
    else if (id == ZipExtraField::recipients)
        signatureEngine_->setRecipientStore(nullptr);
    // The certificates go into a store of the archive's own: the caller may go on changing this one.
    signatureEngine_->addStore(id, store);
}

unsigned int ZipCreateArchive::getEvidenceRecordCount()
{
    return interfaceOf<ZuZipEvidenceRecord>(static_cast<ZipDS*>(signatureEngine_)) ? 1 : 0;
}

ZuPtr<ZuZipEvidenceRecord> ZipCreateArchive::getEvidenceRecord(unsigned int index)
{
    // Null also for index 0 when the engine has no evidence record, in step with a count of 0.
    return index == 0 ? interfaceOf<ZuZipEvidenceRecord>(static_cast<ZipDS*>(signatureEngine_)) : nullptr;
}

// The directory passes codec and cipher like the data of an item.
void ZipCreateArchive::openDirectory(Directory& directory, ArchiveContext* context)
{
    directory.stream = stream_;
    // Without items there is nothing to protect: the directory goes to the output as it is, with
    // no cipher, codec, hash or signature.
    if (itemCount_ == 0) {
        signatureEngine_->setSigningStore(nullptr);
        signatureEngine_->setRecipientStore(nullptr);
        return;
    }
    unsigned int keyBits = 0, flags = 0;
    ZU_ENCRYPT_METHOD const algorithm = archiveOptions_->getEncryptMethod(&keyBits, &flags);
    // The chain is built from the output backwards, each stream wrapping the one before. The
    // cipher therefore comes first here, though the data reach it last, already compressed.
    if (algorithm > ZU_ENCRYPT_TRADITIONAL &&
        setupStrongEncryption(context, algorithm, keyBits, flags, nullptr, *directory.encryption))
        directory.stream = directory.encryptStream = getStrongEncryptStream(stream_, *directory.encryption);
    unsigned short level = 0, options = 0;
    ZU_COMPRESS_METHOD method = archiveOptions_->getCompressMethodID(&level, &options);
    if (method != ZU_METHOD_STORE) {
        // Not every codec for items may be used for the directory. Deflate steps in, and level and
        // options are replaced as well, since they were meant for the other codec.
        if (!(codecOf(method).capabilities & Codec::directory)) {
            method = ZU_METHOD_DEFLATE;
            level = 9;
            options = 0;
        }
        if (method == ZU_METHOD_LZMA)
            options = 1;
        directory.stream = directory.compressStream =
            zuCreateCompressStreamEx(session_, directory.stream, true, method, level, options, codecBufferSize);
    }
    signatureEngine_->signCentralInit(context, this, archiveOptions_, directory.announcement);
    // closeDirectory reads the hash of a coded directory and signDirectory that of a signed one,
    // so either needs the stream.
    if (directory.isCoded() || directory.isSigned())
        hashDirectory(directory);
}

void ZipCreateArchive::hashDirectory(Directory& directory)
{
    unsigned short const ownAlgorithm = archiveOptions_->getHashAlg();
    auto const hashWith = [&](unsigned short algorithm) {
        directory.hashStream = HashStream::create(session_, directory.stream, algorithm);
        directory.hashAlgorithm = algorithm;
    };
    try {
        // The hash stands at the head of the chain and sees the headers before codec and cipher.
        // directory.stream changes only after this block, so a second attempt wraps the same
        // stream as the first.
        hashWith(directory.isSigned() ? signatureEngine_->getSignatureMethod().hashAlgorithm : ownAlgorithm);
    } catch (ZuException const&) {
        // Without the hash that was asked for there will be no signature, but an archive.
        if (!directory.isSigned())
            throw;
        hashWith(ownAlgorithm);
    }
    directory.stream = directory.hashStream;
}

void ZipCreateArchive::closeDirectory(Directory& directory)
{
    ZipCentralDirEnd& end = directory.end;
    unsigned long long size = directory.size;
    if (!directory.isCoded()) {
        end.setDirectorySize(size);
        return;
    }
    ZipDirectoryCoding& coding = end.getCoding();
    coding.normalSize = size;
    if (directory.compressStream) {
        // The codec is closed before the cipher because its last bytes still have to pass through
        // it. Its count is final only then.
        directory.compressStream->close();
        size = directory.compressStream->getCompressBytes();
        coding.compressMethod = directory.compressStream->getCompressMethodID();
    }
    if (directory.encryptStream) {
        directory.encryptStream->close();
        ZuCryptoMethod& method = *directory.encryption->cryptoMethod;
        ZuPtr<ZuCryptoAlg> const algorithm = method.getAlgorithm();
        size = storedSize(size, *directory.encryption);
        coding.encryptMethod = algorithm->id();
        coding.keyBits = algorithm->length();
        coding.encryptFlags = method.getFlags();
        end.setVersionNeeded(method.versionToExtract());
    }
    if (ZuPtr<ZuHash> const hash = directory.hashStream->getHash(directory.hashAlgorithm)) {
        coding.hashAlgorithm = hash->getAlgorithmID();
        hash->getHashValue(coding.hash);
    }
    // The size without a signature. If 10000 bytes of headers are stored as 3000, normalSize is
    // 10000 and this is 3000; a signature of 200 bytes later raises only the size in the end
    // record, to 3200.
    coding.compressSize = size;
    end.setDirectorySize(size);
}

// Readers look for the signature between the directory and the end records, as a part of the directory.
void ZipCreateArchive::signDirectory(Directory& directory, ArchiveContext* context)
{
    if (!directory.isSigned())
        return;
    // Must follow closeDirectory: the hash has then seen all headers, and the signature, written
    // straight to stream_, lands behind the last coded byte.
    unsigned int const size = signatureEngine_->signCentral(context, this, directory.hashStream, stream_);
    directory.end.setDirectorySize(directory.end.getDirectorySize() + size);
}

ZuPtr<ZuExtractArchive> ZipCreateArchive::save(ZuArchiveContext* context)
{
    // Completes an item still being written, so it has to come before itemCount_ is looked at and
    // the directory's offset is taken.
    requireFreeOutput();
    cachedCompressStream_ = nullptr;
    cachedBuffer_ = nullptr;
    if ((archiveOptions_->getFlags() & Option::refuseEmpty) && itemCount_ == 0) {
        // Stands outside the try block, so the archive is aborted once and listeners hear of no
        // end without a beginning.
        abort(context);
        throw ZuException(ZuStatus::emptyArchive);
    }
    ArchiveContext* const own = ownContext(context);
    try {
        if (own)
            throwIfCancelled(own->notifyProgressBegin(this, nullptr, ZU_PROGRESS_SAVE_DIRECTORY, nullptr, itemCount_));
        Directory directory;
        directory.encryption = makeObject<ZipCreateItemData>();
        // Offset and volume are noted before the chain is opened, because a cipher writes its own
        // data in front of the headers.
        directory.end.setDirectoryOffset(stream_->tell());
        directory.end.setDirectorySegment(stream_->getSegment());
        directory.end.setComment(getComment());
        openDirectory(directory, own);
        writeCentralHeaders(directory, own);
        closeDirectory(directory);
        signDirectory(directory, own);
        directory.end.write(stream_, headerFlags_ & ZipHeaderFlag::reserve);
        // Volumes count from 0: end records in volume 2 make 3 volumes. The reader made below is
        // given this tree.
        rootFolder_->setSegmentCount(directory.end.getSegment() + 1);
        // What a failed item left behind the end would hide the records.
        if (!(archiveFlags_ & ZuArchiveFlag::sequential))
            stream_->setSize(stream_->tell());
        ZuPtr<ZuExtractArchive> const archive = reopen(context, directory.end);
        if (own)
            own->notifyProgressEnd(this, nullptr, ZU_PROGRESS_SAVE_DIRECTORY, nullptr, 0);
        signatureEngine_->clearSignatureCertCache();
        // Set last, so a failure while reopening still aborts the archive, although its records
        // are already written.
        isSaved_ = true;
        return archive;
    } catch (ZuException const& failure) {
        directoryFailed(context, failure.getStatus());
        throw;
    } catch (...) {
        directoryFailed(context, ZuStatus::foreignException);
        throw;
    }
}

void ZipCreateArchive::directoryFailed(ZuArchiveContext* context, unsigned int status)
{
    if (ArchiveContext* const own = ownContext(context))
        own->notifyProgressEnd(this, nullptr, ZU_PROGRESS_SAVE_DIRECTORY, nullptr, status);
    signatureEngine_->clearSignatureCertCache();
    abort(context);
}

// The reader takes over the tree, so the directory needn't be read again.
ZuPtr<ZuExtractArchive> ZipCreateArchive::reopen(ZuArchiveContext* context, ZipCentralDirEnd const& end)
{
    ZuPtr<ZuStream> const stream = makeExtractStream(context, nullptr);
    // No stream to read from is no failure: save then succeeds and returns null, which callers
    // have to expect.
    if (!stream)
        return {};
    ZuPtr<ZipExtractArchive> const archive = ZipExtractArchive::create();
    archive->initialize(session_, archiveOptions_, itemOptions_, stream, rootFolder_);
    archive->adoptDirectory(end, centralExtraData_, centralMethod_, signatureEngine_, linkCount_);
    return archive;
}
