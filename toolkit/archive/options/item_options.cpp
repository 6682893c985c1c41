/*
 * Keeps the settings with which items are added to or taken from an archive. The objects are made
 * by create, either with the defaults that reset gives for an archive type or as a copy of other
 * options read through their interface. The setters for enumerated modes check their range and
 * throw before they change anything, so a refused value leaves the former one in place. Recipients
 * need a store to be set first, and reset takes it away again.
 */
#include "archive/options/item_options.h"

#include "archive/factory/format_table.h"
#include "foundation/files/file_system.h"

namespace {

constexpr unsigned short strongEncryptionFlags = 0x4101;

// Both ends are allowed. The enumerations arrive as int, so a negative value from a careless cast
// is caught too.
void requireRange(int value, int last)
{
    if (value < 0 || value > last)
        throw ZuException(ZuStatus::invalidArgument);
}

void endWithSlash(ZuString& folder)
{
    if (!folder.endsWith(L'/'))
        folder.append(L"/");
}

// Empty where the folder is gone: a program that was started there still has other files to work on.
ZuString currentFolder()
try {
    ZuString folder;
    // Only a file error is turned into an empty result; other exceptions go on to the caller.
    g_pFileSystem->getCurrentFolder(folder);
    endWithSlash(folder);
    return folder;
} catch (ZuFileException const&) {
    return {};
}

} // namespace

ZuPtr<ZuItemOptions> zuCreateItemOptions(ZU_ARCHIVE_TYPE type)
{
    return ItemOptions::create(type);
}

ZuPtr<ItemOptions> ItemOptions::create(ZU_ARCHIVE_TYPE type)
{
    auto options = makeObject<ItemOptions>();
    // The defaults depend on the type, so an object isn't ready before this call.
    options->reset(type);
    return options;
}

ZuPtr<ItemOptions> ItemOptions::create(ZuItemOptions* other)
{
    if (!other)
        throw ZuException(ZuStatus::invalidArgument);
    auto options = makeObject<ItemOptions>();
    unsigned int keyBits = 0;
    unsigned int encryptFlags = 0;
    // Read in one call, since the method, key length and flags belong together and are checked
    // together when they are set.
    ZU_ENCRYPT_METHOD const encryption = other->getEncryptMethod(&keyBits, &encryptFlags);
    // Going through the setters applies their checks to the other object as well, so a value out
    // of range throws here and no half-filled copy gets out.
    options->setAuthMethod(other->getAuthMethod());
    options->setAttributeMask(other->getAttributeMask());
    options->setAttributeAdd(other->getAttributeAdd());
    options->setContentType(other->getContentType());
    options->setEncryptMethod(encryption, keyBits, encryptFlags);
    options->setOptionFlags(other->getOptionFlags());
    options->setEOLMode(other->getEOLMode());
    options->setNameConvert(other->getNameConvert());
    options->setOverwrite(other->getOverwrite());
    options->setProcessMode(other->getProcessMode());
    options->setSaveActions(other->getSaveActions());
    options->setPathStorage(other->getPathStorage());
    options->setTimeMask(other->getTimeMask());
    options->setCompressMethod(other->getCompressMethod());
    options->setCompressProfile(other->getCompressProfile());
    // The other holds a full path already.
    options->relativePath_ = other->getRelativePath();
    options->setRecipientList(other->getRecipientList());
    options->signatures_.copy(*other);
    return options;
}

void* ItemOptions::getInterface(unsigned int id)
{
    return partOf<ZuItemOptions, ItemOptions, ZuPersistMemory, ZuSignatureList>(this, id);
}

ZU_COMPRESS_METHOD ItemOptions::getCompressMethodID(unsigned short* level, unsigned short* options)
{
    // Either pointer may be null when the caller wants only the method.
    if (level)
        *level = compressMethod_.getLevel();
    if (options)
        *options = compressMethod_.getOptions();
    return compressMethod_.getMethodID();
}

void ItemOptions::setCompressMethod(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options)
{
    compressMethod_.setMethod(method, level, options);
}

void ItemOptions::setCompressMethod(ZuCompressMethod const& method)
{
    compressMethod_ = method;
}

void ItemOptions::setContentType(ZU_CONTENT_TYPE type)
{
    requireRange(type, ZU_CONTENT_DETECT);
    contentType_ = type;
}

ZU_ENCRYPT_METHOD ItemOptions::getEncryptMethod(unsigned int* keyBits, unsigned int* flags)
{
    return encryption_.get(keyBits, flags);
}

void ItemOptions::setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags)
{
    // Flags of 0 become the default for any method but ZU_ENCRYPT_NONE: AES_256 with 0 and 0 is
    // kept as 256 bits and flags 0x4101.
    encryption_.set(method, keyBits, flags, strongEncryptionFlags);
}

void ItemOptions::setEOLMode(ZU_EOL mode)
{
    requireRange(mode, ZU_EOL_REMOVE);
    eolMode_ = mode;
}

void ItemOptions::setNameConvert(ZU_NAME_CONVERT mode)
{
    requireRange(mode, ZU_NAME_OS2);
    nameConvert_ = mode;
}

void ItemOptions::setOverwrite(ZU_OVERWRITE rule)
{
    requireRange(rule, ZU_OVERWRITE_ASK_6);
    // A gap in the enumeration: 5 lies within the range above but isn't a rule, so the range test
    // alone would let it through.
    if (rule == 5)
        throw ZuException(ZuStatus::invalidArgument);
    overwrite_ = rule;
}

void ItemOptions::setProcessMode(ZU_PROCESS_MODE mode)
{
    requireRange(mode, ZU_PROCESS_UPDATE);
    processMode_ = mode;
}

void ItemOptions::setPathStorage(ZU_PATH_STORE storage)
{
    requireRange(storage, ZU_PATH_FULL);
    pathStorage_ = storage;
}

void ItemOptions::setRelativePath(wchar_t const* path)
{
    // Null and the empty text both take the path away.
    if (path && *path) {
        // Links stay as they are: the paths of added files do, too, and have to begin with this one.
        ZuString full;
        // The path is finished in a local string, so the old one stays if the file system throws.
        // The closing slash makes the base end at a folder's name: /data/a/ isn't the beginning of
        // /data/ab/x, as /data/a would be.
        g_pFileSystem->getFullPathNoResolveLinks(full, path);
        endWithSlash(full);
        relativePath_ = full;
    } else {
        relativePath_.truncate(0);
    }
}

void ItemOptions::addRecipient(ZuCertificate* certificate, unsigned int flags)
{
    if (!certificate)
        throw ZuException(ZuStatus::invalidArgument);
    // Neither the store nor a default for it is made here; setRecipientList has to come first, and
    // again after each reset.
    if (!recipients_)
        throw ZuException(ZuStatus::emptyObject);
    recipients_->add(certificate, flags, nullptr);
}

void ItemOptions::reset(ZU_ARCHIVE_TYPE type)
{
    authMethod_ = 0;
    attributeMask_ = ~0U;
    attributeAdd_ = 0;
    contentType_ = ZU_CONTENT_DETECT;
    // Back to no encryption, with key length and flags 0. The default flags come in only when a
    // method is set.
    encryption_ = {};
    optionFlags_ = 3;
    eolMode_ = ZU_EOL_NONE;
    overwrite_ = ZU_OVERWRITE_ASK;
    processMode_ = ZU_PROCESS_ALL;
    nameConvert_ = ZU_NAME_LONG;
    timeMask_ = ZU_DATE_ACCESS | ZU_DATE_MODIFY | ZU_DATE_CREATE;
    // Goes with the current folder that is set below as the base for relative paths.
    pathStorage_ = ZU_PATH_RELATIVE;
    saveActions_ = 0;
    recipients_ = nullptr;
    clearSignatureList();
    // Empty if the current folder can't be read, so reset still succeeds then.
    relativePath_ = currentFolder();
    profile_ = nullptr;
    // The one setting here that depends on the archive type; the level and options start at 0.
    compressMethod_.setMethod(formatOf(type).usualMethod, 0, 0);
}
