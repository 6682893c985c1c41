#include "foundation/values/byte_order.h"
#include "zip/item/zip_archive_item.h"

#include <Brimcore/zip/extra_field.h>

namespace {

constexpr int sizeWidth = 2;

// WinZip's field: a version, the maker's mark, the strength and the method below the encryption.
struct WinZipField {
    unsigned short version = 0;
    unsigned short maker = 0;
    unsigned char strength = 0;
    unsigned short method = 0;

    explicit WinZipField(std::span<unsigned char const> data)
    {
        if (data.size() != 7)
            return;
        version = loadLittleEndian<std::uint16_t>(data.data());
        maker = loadLittleEndian<std::uint16_t>(data.data() + 2);
        strength = data[4];
        method = loadLittleEndian<std::uint16_t>(data.data() + 5);
        valid = true;
    }
    bool valid = false;
};

struct Encryption {
    unsigned int method = 0;
    unsigned int keyBits = 0;
    unsigned int flags = 0;
};

Encryption winZipEncryption(std::span<unsigned char const> data)
{
    switch (WinZipField(data).strength) {
    case 1:
        return {ZU_ENCRYPT_AES_128, 128, 1};
    case 2:
        return {ZU_ENCRYPT_AES_192, 192, 1};
    case 3:
        return {ZU_ENCRYPT_AES_256, 256, 1};
    default:
        return {};
    }
}

Encryption strongEncryption(std::span<unsigned char const> data)
{
    constexpr unsigned int unknown = 0xFFFF;

    if (!data.data())
        return {unknown, 0, 0};
    if (data.size() < 8 || loadLittleEndian<std::uint16_t>(data.data()) >= 3)
        throw ZuException(ZuStatus::damagedDirectory);
    return {loadLittleEndian<std::uint16_t>(data.data() + 2), loadLittleEndian<std::uint16_t>(data.data() + 4),
            loadLittleEndian<std::uint16_t>(data.data() + 6)};
}

} // namespace

unsigned char const* ZipArchiveItem::getExtraData()
{
    return getExtraSize() == 0 ? nullptr : extraData_.bytes();
}

unsigned int ZipArchiveItem::getExtraSize()
{
    resolvePending();
    return extraLength_;
}

unsigned char const* ZipArchiveItem::parseExtraField(unsigned char const* block, unsigned short& id,
                                                     unsigned short& size, unsigned int& remaining)
{
    unsigned int wideSize = 0;
    unsigned char const* const data = zuParseExtraField(block, id, wideSize, remaining, sizeWidth);
    size = wideSize;
    return data;
}

std::span<unsigned char const> ZipArchiveItem::findExtraField(unsigned short id) const
{
    unsigned int size = 0;
    unsigned char const* const data = zuGetExtraFieldData(id, size, extraData_.bytes(), extraLength_, sizeWidth);
    return data ? std::span(data, size) : std::span<unsigned char const>();
}

void ZipArchiveItem::setExtra(std::span<unsigned char const> extra)
{
    extraData_.assign(extra.empty() ? nullptr : extra.data(), extra.size());
    extraLength_ = extra.size();
}

void ZipArchiveItem::adoptExtra(unsigned char* block, unsigned int length)
{
    if (!block)
        throw ZuException(ZuStatus::extraFieldsTooLarge);
    extraData_.assign(block, length, false);
    extraLength_ = length;
}

// Some fields come and go with the record that is being written.
void ZipArchiveItem::markChanged(unsigned short fieldId)
{
    if (fieldId != ZipExtraField::zip64 && fieldId != ZipExtraField::signers &&
        fieldId != ZipExtraField::directorySigner)
        flags_ |= ZipItemFlag::changed;
}

void ZipArchiveItem::addExtraField(unsigned short id, unsigned char const* data, unsigned int size)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    resolvePending();
    unsigned int length = 0;
    unsigned char* const block = zuAddExtraField(extraData_.bytes(), extraLength_, id, size, data, length, sizeWidth);
    adoptExtra(block, length);
    markChanged(id);
}

void ZipArchiveItem::appendExtraField(unsigned short id, unsigned char const* data, unsigned int size)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    resolvePending();
    unsigned int length = 0;
    unsigned char* const block =
        zuAppendExtraField(extraData_.bytes(), extraLength_, id, size, data, length, sizeWidth);
    adoptExtra(block, length);
    markChanged(id);
}

void ZipArchiveItem::delExtraField(unsigned short id)
{
    resolvePending();
    extraLength_ = zuDelExtraField(extraData_.bytes(), id, extraLength_, sizeWidth);
    markChanged(id);
}

unsigned int ZipArchiveItem::getEncryptMethod(unsigned int* keyBits, unsigned int* flags)
{
    Encryption encryption;
    if (isWinZipAES())
        encryption = winZipEncryption(findExtraField(ZipExtraField::winZipAes));
    else if (isStrongEncrypted())
        encryption = strongEncryption(findExtraField(ZipExtraField::strongEncryption));
    else if (isEncrypted())
        encryption = {ZU_ENCRYPT_TRADITIONAL, 96, 1};
    if (keyBits)
        *keyBits = encryption.keyBits;
    if (flags)
        *flags = encryption.flags;
    return encryption.method;
}

ZU_COMPRESS_METHOD ZipArchiveItem::getCompressMethodID()
{
    WinZipField const field(isWinZipAES() ? findExtraField(ZipExtraField::winZipAes)
                                          : std::span<unsigned char const>());
    return static_cast<ZU_COMPRESS_METHOD>(field.valid ? field.method : method_);
}

bool ZipArchiveItem::isCRC32Valid() const
{
    constexpr unsigned short knownMaker = 0x4541, withoutChecksum = 2;
    if (!isWinZipAES() || checkSum_ != 0)
        return true;
    WinZipField const field(findExtraField(ZipExtraField::winZipAes));
    return field.maker != knownMaker || field.version != withoutChecksum;
}

unsigned int ZipArchiveItem::getRecipientHashData(unsigned short* hashAlgorithm, unsigned short* hashSize,
                                                  ZuBuffer& list)
{
    constexpr unsigned short withRecipients = 2;
    constexpr unsigned int countEnd = 12, hashesStart = 16;

    std::array<unsigned short, 2> hash = {};
    list.release();
    unsigned int count = 0;
    std::span<unsigned char const> const data = findExtraField(ZipExtraField::strongEncryption);
    if (isStrongEncrypted() && data.size() >= 2 && loadLittleEndian<std::uint16_t>(data.data()) == withRecipients) {
        if (data.size() < countEnd)
            throw ZuException(ZuStatus::invalidArgument);
        count = loadLittleEndian<std::uint32_t>(data.data() + 8);
        if (count != 0) {
            if (data.size() < hashesStart)
                throw ZuException(ZuStatus::invalidArgument);
            hash = {loadLittleEndian<std::uint16_t>(data.data() + 12),
                    loadLittleEndian<std::uint16_t>(data.data() + 14)};
            unsigned long long const size = static_cast<unsigned long long>(count) * hash[1];
            if (size <= data.size() - hashesStart)
                list.assign(data.data() + hashesStart, size);
        }
    }
    if (hashAlgorithm)
        *hashAlgorithm = hash[0];
    if (hashSize)
        *hashSize = hash[1];
    return count;
}

std::vector<unsigned char> ZipArchiveItem::getFinderInformation()
{
    constexpr unsigned int versionSize = 2, dataSize = 32;
    std::span<unsigned char const> const data = findExtraField(ZipExtraField::finder);
    if (data.size() < versionSize + dataSize || loadLittleEndian<std::uint16_t>(data.data()) != 1)
        return {};
    return {data.begin() + versionSize, data.begin() + versionSize + dataSize};
}
