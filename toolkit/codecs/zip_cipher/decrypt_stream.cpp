/*
 * Decrypts traditional ZIP encryption. create derives the keys from the password, runs them over
 * the header and compares its last byte; read then decrypts in the caller's own buffer.
 */
#include "codecs/zip_cipher/decrypt_stream.h"

#include <Brimcore/codecs/zip_cipher.h>
#include <Brimcore/foundation/text_functions.h>

#include <cstring>

ZuPtr<ZuStream> ZelmorDecryptStream::create(ZuStream* parent, void const* password, unsigned int length,
                                            std::uint8_t expectedCheck, ZuBuffer& header, unsigned int bufferSize)
{
    if (!parent || !password || length == 0)
        throw ZuException(ZuStatus::invalidArgument);
    // An empty header is filled from the parent and stays with the caller, who can pass it in
    // again to try another password without reading.
    if (header.size() == 0)
        header = readExactly(parent, zipCipherHeaderSize, ZuStatus::wrongPassword);
    if (header.size() != zipCipherHeaderSize)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZelmorDecryptStream> const stream = makeObject<ZelmorDecryptStream>(parent, bufferSize);
    ZipCipherKeys& keys = stream->savedKeys_;
    zucrypt_reset(static_cast<std::uint8_t const*>(password), length, keys.data());
    std::array<std::uint8_t, zipCipherHeaderSize> plain;
    // Decrypting the header also moves savedKeys_ on, to where they must be when the data begin.
    zudecrypt(header.bytes(), plain.data(), plain.size(), keys.data());
    std::uint8_t const check = plain.back();
    zuCleanseMemory(plain.data(), plain.size());
    stream->keys_ = keys;
    // A wrong check byte gives an empty pointer, not an exception.
    return check == expectedCheck ? ZuPtr<ZuStream>(stream) : ZuPtr<ZuStream>();
}

unsigned int ZelmorDecryptStream::read(void* buffer, unsigned int size)
{
    ZuStream& parent = openParent();
    if (!buffer || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    auto* const to = static_cast<std::uint8_t*>(buffer);
    unsigned int const count = readFully(&parent, to, size);
    // Covers only the bytes that arrived: the keys have to advance by exactly as many as are
    // delivered.
    zudecrypt(to, to, count, keys_.data());
    count_ += count;
    return count;
}

unsigned int ZelmorDecryptStream::getStat(ZuStat* stat)
{
    // canRewind is not among these, as seek can still return to the start.
    constexpr unsigned int lost = ZuStreamState::writable | ZuStreamState::canSeek | ZuStreamState::segmented |
                                  ZuStreamState::resizable | ZuStreamState::shared;
    return openParent().getStat(stat) & ~lost;
}
