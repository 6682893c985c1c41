/*
 * Holds the settings for writing an archive and sees to it that the setters leave usable values.
 * Bad input is met in different ways: setFileWipe and setHashAlg throw, setFormatOption and
 * setTempPath fall back to a default, and the thread setters replace 0 and cap what is too large.
 * New options come either from reset or from another options object, which is read through the
 * interfaces it offers.
 */
#include "archive/options/archive_options.h"

#include "foundation/files/file_system.h"

#include <algorithm>

namespace {

constexpr unsigned short defaultEncryptionFlags = 0x101;
constexpr unsigned int defaultThreads = 8;
constexpr unsigned int maxThreads = 16;
constexpr unsigned int smallestThreadBuffer = 32768;
constexpr unsigned int largestThreadBuffer = 0x40000000;

// The algorithms setHashAlg accepts; a new one has to be added here too or it is refused.
constexpr ZU_HASH_ALG hashAlgorithms[] = {ZU_HASH_NONE,   ZU_HASH_CRC32,  ZU_HASH_MD5,   ZU_HASH_SHA1,
                                          ZU_HASH_SHA256, ZU_HASH_SHA384, ZU_HASH_SHA512};

} // namespace

ZuPtr<ZuArchiveOptions> zuCreateArchiveOptions(ZU_ARCHIVE_TYPE type)
{
    return ArchiveOptions::create(type);
}

ZuPtr<ArchiveOptions> ArchiveOptions::create(ZU_ARCHIVE_TYPE type)
{
    auto options = makeObject<ArchiveOptions>();
    options->reset(type);
    return options;
}

// Copies through the public interface, so the source may be another implementation. The object
// isn't reset first: what the source can't tell keeps the initial values of the members.
ZuPtr<ArchiveOptions> ArchiveOptions::create(ZuArchiveOptions* source)
{
    if (!source)
        throw ZuException(ZuStatus::invalidArgument);
    auto options = makeObject<ArchiveOptions>();
    options->archiveDate_ = source->getArchiveDate();
    options->setAuthMethod(source->getAuthMethod());
    options->setExtraData(source->getExtraData());
    options->flags_ = source->getFlags();
    options->fileWipe_ = source->getFileWipe();
    options->formatOption_ = source->getFormatOption();
    options->itemLimit_ = source->getItemLimit();
    options->itemSizeLimit_ = source->getItemSizeLimit();
    options->segmentSize_ = source->getSegmentSize();
    options->setSfxEngine(source->getSfxEngine(), source->getSfxOptions());
    // Taken as it is, without the folder check of setTempPath.
    options->tempPath_ = source->getTempPath();
    options->signatures_.copy(*source);
    // An older implementation may lack the later interfaces. Without this one the copy stays at
    // store, no encryption set and CRC32.
    if (auto* const directory = interfaceOf<ZuArchiveOptionsCD>(source)) {
        unsigned short level = 0;
        unsigned short methodOptions = 0;
        ZU_COMPRESS_METHOD const method = directory->getCompressMethodID(&level, &methodOptions);
        options->setCompressMethodID(method, level, methodOptions);
        unsigned int keyBits = 0;
        unsigned int encryptFlags = 0;
        ZU_ENCRYPT_METHOD const encryption = directory->getEncryptMethod(&keyBits, &encryptFlags);
        options->setEncryptMethod(encryption, keyBits, encryptFlags);
        options->hashAlgorithm_ = directory->getHashAlg();
    }
    if (auto* const stamped = interfaceOf<ZuArchiveOptions2>(source))
        options->timestampUrl_ = stamped->getTimestampURL();
    if (auto* const threaded = interfaceOf<ZuArchiveOptions3>(source)) {
        // Through the setters, so that limits from a foreign implementation are capped as well.
        options->setThreadLimit(threaded->getThreadLimit());
        options->setThreadBufferSize(threaded->getThreadBufferSize());
    }
    return options;
}

void* ArchiveOptions::getInterface(unsigned int id)
{
    return partOf<ZuArchiveOptions, ZuArchiveOptionsCD, ZuArchiveOptions2, ZuArchiveOptions3, ArchiveOptions,
                  ZuSignatureList, ZuPersistMemory>(this, id);
}

void ArchiveOptions::setFileWipe(ZU_FILE_WIPE mode)
{
    // Relies on three passes being the highest mode of the enumeration.
    if (mode > ZU_WIPE_THREE_PASSES)
        throw ZuException(ZuStatus::invalidArgument);
    fileWipe_ = mode;
}

void ArchiveOptions::setSfxEngine(ZuSfxEngine* engine, ZuSfxOptions* options)
{
    sfxEngine_ = engine;
    sfxOptions_ = options;
}

void ArchiveOptions::setTempPath(wchar_t const* folder)
{
    // Null, or a path that isn't a folder at this moment, gives the system's temporary folder
    // instead of an error.
    if (folder && g_pFileSystem->isFolder(folder))
        tempPath_ = folder;
    else
        g_pFileSystem->getTempPath(tempPath_);
}

void ArchiveOptions::setFormatOption(ZU_DISK_FMT option)
{
    // Values outside 0 to ZU_DISK_ERASE become ZU_DISK_CHECK, without an exception.
    formatOption_ = option >= 0 && option <= ZU_DISK_ERASE ? option : ZU_DISK_CHECK;
}

// The type has no influence: the same defaults go to each archive type. They repeat the member
// initialisers in the header, so change both together.
void ArchiveOptions::reset(ZU_ARCHIVE_TYPE)
{
    flags_ = 1;
    archiveDate_ = {};
    authMethod_ = 0;
    extraData_ = ZuExtraData::usual;
    fileWipe_ = ZU_WIPE_NONE;
    formatOption_ = ZU_DISK_CHECK;
    itemLimit_ = 0xFFFFFFFF;
    itemSizeLimit_ = ~0ULL;
    segmentSize_ = ~0ULL;
    clearSignatureList();
    centralMethod_ = ZuCompressMethod(ZU_METHOD_STORE);
    encryption_ = {};
    hashAlgorithm_ = ZU_HASH_CRC32;
    timestampUrl_.truncate(0);
    threadLimit_ = defaultThreads;
    threadBufferSize_ = 0x40000;
    // Null makes setTempPath ask the system for its folder.
    setTempPath(nullptr);
}

ZU_COMPRESS_METHOD ArchiveOptions::getCompressMethodID(unsigned short* level, unsigned short* options)
{
    // Either pointer may be null when the caller wants only the method.
    if (level)
        *level = centralMethod_.getLevel();
    if (options)
        *options = centralMethod_.getOptions();
    return centralMethod_.getMethodID();
}

void ArchiveOptions::setCompressMethodID(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options)
{
    centralMethod_.setMethod(method, level, options);
}

ZU_ENCRYPT_METHOD ArchiveOptions::getEncryptMethod(unsigned int* keyBits, unsigned int* flags)
{
    return encryption_.get(keyBits, flags);
}

void ArchiveOptions::setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags)
{
    // The last argument is the default for this class; DelayItemOptions passes a different one to
    // the same function.
    encryption_.set(method, keyBits, flags, defaultEncryptionFlags);
}

void ArchiveOptions::setHashAlg(ZU_HASH_ALG algorithm)
{
    if (std::ranges::find(hashAlgorithms, algorithm) == std::end(hashAlgorithms))
        throw ZuException(ZuStatus::invalidArgument);
    hashAlgorithm_ = algorithm;
}

void ArchiveOptions::setThreadLimit(unsigned int threads)
{
    // 0 asks for the default: 0 gives 8, 3 stays 3 and 40 becomes 16.
    threadLimit_ = threads == 0 ? defaultThreads : std::min(threads, maxThreads);
}

void ArchiveOptions::setThreadBufferSize(unsigned int size)
{
    // 0 gives 32768, and 0x50000000 is cut to 0x40000000, which is 1 GiB.
    threadBufferSize_ = size == 0 ? smallestThreadBuffer : std::min(size, largestThreadBuffer);
}
