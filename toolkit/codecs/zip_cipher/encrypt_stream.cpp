/*
 * Encrypts data on its way to the parent stream. create derives the keys from the password,
 * encrypts a header with them and writes it; the keys as the header left them go into both
 * savedKeys_ and keys_. write carries on from keys_ and moves them with each byte, so the data
 * must arrive in order.
 */
#include "codecs/zip_cipher/encrypt_stream.h"

#include "foundation/streams/caller_buffer.h"

#include <Brimcore/codecs/zip_cipher.h>
#include <Brimcore/crypto/crypto_provider.h>

#include <algorithm>

ZuPtr<ZuStream> ZelmorEncryptStream::create(ZuStream* parent, void const* password, unsigned int length,
                                            Item const& item, unsigned int bufferSize)
{
    if (zuIsFIPS())
        throw ZuException(ZuStatus::refusedInFips);
    if (!parent || !password || length == 0)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZelmorEncryptStream> const stream = makeObject<ZelmorEncryptStream>(parent, bufferSize);
    ZipCipherKeys& keys = stream->savedKeys_;
    zucrypt_reset(static_cast<std::uint8_t const*>(password), length, keys.data());
    std::array<std::uint8_t, zipCipherHeaderSize> header;
    zucrypt_init(header.data(), item.checkSum, item.dosDateTime,
                 item.checkedByTime ? 0 : item.compressSize - zipCipherHeaderSize);
    // The reader compares this byte with its own to notice a wrong password, so both must choose
    // alike: a time of 0x5A2B6C4D gives 0x6C, a checksum of 0xA1B2C3D4 gives 0xA1.
    header.back() = item.checkedByTime ? item.dosDateTime >> 8 : item.checkSum >> 24;
    zuencrypt(header.data(), header.data(), header.size(), keys.data());
    stream->writeAll(header.data(), header.size());
    stream->keys_ = keys;
    return stream;
}

unsigned int ZelmorEncryptStream::write(void const* buffer, unsigned int size)
{
    openParent();
    requireBuffer(buffer, size);
    auto const* from = static_cast<std::uint8_t const*>(buffer);
    // The caller's data are const, so the encrypted bytes go through buffer_ piece by piece: 10000
    // bytes with a buffer of 4096 make 4096, 4096 and 1808.
    for (unsigned int left = size; left > 0;) {
        unsigned int const piece = std::min(left, buffer_.size());
        zuencrypt(from, buffer_.bytes(), piece, keys_.data());
        writeAll(buffer_, piece);
        from += piece;
        left -= piece;
        count_ += piece;
    }
    return size;
}

unsigned int ZelmorEncryptStream::getStat(ZuStat* stat)
{
    constexpr unsigned int lost = ZuStreamState::readable | ZuStreamState::canSeek | ZuStreamState::segmented |
                                  ZuStreamState::resizable | ZuStreamState::shared | ZuStreamState::readAccess;
    return openParent().getStat(stat) & ~lost;
}
