/*
 * Creates both cipher streams from an archive item, by asking the item's ZipCipherItem side for
 * the values that the other create overloads take.
 */
#include "codecs/zip_cipher/decrypt_stream.h"
#include "codecs/zip_cipher/encrypt_stream.h"
#include "codecs/zip_cipher/encrypted_item.h"

#include <Brimcore/archive/items/archive_item.h>

namespace {

ZipCipherItem& cipherItem(ZuArchiveItem* item)
{
    // A cast across to another base. It gives null for a null item too, so that also ends in the
    // exception.
    auto* const zip = dynamic_cast<ZipCipherItem*>(item);
    if (!zip)
        throw ZuException(ZuStatus::invalidArgument);
    return *zip;
}

} // namespace

ZuPtr<ZuStream> ZelmorEncryptStream::create(ZuStream* parent, void const* password, unsigned int length,
                                            ZuArchiveItem* item, unsigned int bufferSize)
{
    ZipCipherItem& zip = cipherItem(item);
    return create(
        parent, password, length,
        {zip.getCipherCheckSum(), zip.getCipherDosDateTime(), zip.getCipherCompressSize(), zip.hasDescriptor()},
        bufferSize);
}

ZuPtr<ZuStream> ZelmorDecryptStream::create(ZuStream* parent, void const* password, unsigned int length,
                                            ZuArchiveItem* item, ZuBuffer& header, unsigned int bufferSize)
{
    ZipCipherItem& zip = cipherItem(item);
    // The same choice as in the encrypting create, or right passwords would be refused. Narrowing
    // to 8 bits leaves bits 8 to 15 of the time.
    std::uint8_t const check = zip.hasDescriptor() ? zip.getCipherDosDateTime() >> 8 : zip.getCipherCheckSum() >> 24;
    return create(parent, password, length, check, header, bufferSize);
}
