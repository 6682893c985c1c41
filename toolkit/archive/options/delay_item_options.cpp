/*
 * Item options that put off copying. Compression, encryption and flags are held here, while
 * recipients and signatures are read from options shared with others. The first change to those
 * goes to a private copy made by ownCopy, so the shared object stays as it was.
 */
#include "archive/options/delay_item_options.h"

#include "archive/factory/format_table.h"

void* DelayItemOptions::getInterface(unsigned int id)
{
    return partOf<ZuItemOptions, ZuSignatureList, ZuPersistMemory>(this, id);
}

// Drops the private copy, and with it any recipients or signatures added since the last call. Null
// leaves nothing to read from.
void DelayItemOptions::share(ZuItemOptions* options)
{
    shared_ = options;
    copy_ = nullptr;
}

ItemOptions& DelayItemOptions::ownCopy()
{
    // The copy's compression isn't used, so any type will do.
    if (!copy_)
        copy_ = shared_ ? ItemOptions::create(shared_) : ItemOptions::create(ZU_ARCHIVE_DETECT);
    // Made once; later calls return the same copy, so changes add up.
    return *copy_;
}

void DelayItemOptions::reset(ZU_ARCHIVE_TYPE type)
{
    // The type matters only here: it picks the usual method of the format, with level and options
    // 0.
    compressMethod_.setMethod(formatOf(type).usualMethod, 0, 0);
    encryption_ = {};
    optionFlags_ = usualFlags;
    share(nullptr);
}

ZU_COMPRESS_METHOD DelayItemOptions::getCompressMethodID(unsigned short* level, unsigned short* options)
{
    if (level)
        *level = compressMethod_.getLevel();
    if (options)
        *options = compressMethod_.getOptions();
    return compressMethod_.getMethodID();
}

void DelayItemOptions::setCompressMethod(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options)
{
    compressMethod_.setMethod(method, level, options);
}

ZU_ENCRYPT_METHOD DelayItemOptions::getEncryptMethod(unsigned int* keyBits, unsigned int* flags)
{
    return encryption_.get(keyBits, flags);
}

void DelayItemOptions::setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags)
{
    // Differs from the default that ArchiveOptions passes to the same function.
    constexpr unsigned short passwordOnly = 1;
    encryption_.set(method, keyBits, flags, passwordOnly);
}

ZuPtr<ZuCertificateStore> DelayItemOptions::getRecipientList()
{
    // Without shared options or a copy there is nothing to ask, and the answer is a null pointer.
    return held() ? held()->getRecipientList() : ZuPtr<ZuCertificateStore>();
}

void DelayItemOptions::addRecipient(ZuCertificate* certificate, unsigned int flags)
{
    // Checked before ownCopy, so a refused call makes no copy.
    if (!certificate)
        throw ZuException(ZuStatus::invalidArgument);
    ownCopy().addRecipient(certificate, flags);
}

unsigned int DelayItemOptions::addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm,
                                            unsigned char const* data, unsigned int size)
{
    // The authentication method is set along with the signature, both in the private copy; other
    // users of the shared options see neither.
    ownCopy().setAuthMethod(ZuAuthMethod::signItem);
    return ownCopy().addSignature(certificate, hashAlgorithm, data, size);
}

ZuPtr<ZuCertificate> DelayItemOptions::getSignature(unsigned int index, unsigned short* hashAlgorithm,
                                                    unsigned short* kind)
{
    return held() ? held()->getSignature(index, hashAlgorithm, kind) : ZuPtr<ZuCertificate>();
}

// getInterface offers ZuPersistMemory, yet sizeMax, load and save all throw: these options can't
// be stored as a record.
unsigned int DelayItemOptions::sizeMax(unsigned int) const
{
    throw ZuException(ZuStatus::notImplemented);
}

unsigned int DelayItemOptions::load(void const*, unsigned int, unsigned int)
{
    throw ZuException(ZuStatus::notImplemented);
}

unsigned int DelayItemOptions::save(void*, unsigned int, unsigned int) const
{
    throw ZuException(ZuStatus::notImplemented);
}
