/*
 * Connects the LZMA coders to the compress stream classes. Compressing, the base class hands over
 * the data piece by piece, and require() turns a bad result into an exception that is kept.
 * Extracting is one call that pulls all input and pushes all output through callbacks, and its
 * result becomes a status.
 */
#include "codecs/lzma/lzma_streams.h"

#include <algorithm>

namespace {

// What a refusal means depends on the direction: an encoder refuses its settings, but a decoder
// the properties that it found in the data. So the caller supplies that status.
unsigned int statusOf(LzmaResult result, unsigned int refused)
{
    switch (result) {
    case LzmaResult::success:
        return 0;
    case LzmaResult::refused:
        return refused;
    case LzmaResult::failed:
        return ZuStatus::damagedData;
    case LzmaResult::noHead:
        return ZuStatus::truncatedData;
    case LzmaResult::noMemory:
        return ZuStatus::outOfMemory;
    }
    return ZuStatus::codecFailed;
}

// A larger dictionary than the data would only take memory.
std::uint32_t dictionaryFor(unsigned long long size)
{
    constexpr unsigned long long smallest = 4096, largest = 16 << 20, step = 512;
    // Rounds up to a multiple of 512: 10000 bytes give 10240. Taking the minimum first keeps the
    // sum from overflowing for huge sizes. Results below 4096 are raised by LzmaEncoder::start().
    return size == 0 ? smallest : (std::min(size, largest) + step - 1) / step * step;
}

} // namespace

ZuPtr<ZuCompressStream> LZMACompressStream::create(ZuStream* stream, unsigned short level, unsigned short options)
{
    ZuPtr<LZMACompressStream> const result = makeObject<LZMACompressStream>();
    result->reset(stream, level, options);
    return result;
}

void* LZMACompressStream::getInterface(unsigned int id)
{
    void* const part = partOf<LZMACompressStream>(this, id);
    return part ? part : WholeCompressStream::getInterface(id);
}

void LZMACompressStream::require(LzmaResult result)
{
    if (unsigned int const status = statusOf(result, ZuStatus::codecFailed))
        keepFailure([&] { throw ZuException(status); });
}

void LZMACompressStream::start(unsigned long long size)
{
    require(encoder_.start(level_, options_, dictionaryFor(size)));
}

ZuPtr<ZuCompressStream> LZMAExtractStream::create(ZuStream* stream, unsigned long long size)
{
    ZuPtr<LZMAExtractStream> const result = makeObject<LZMAExtractStream>(size);
    result->reset(stream, noLevel, 0);
    return result;
}

void* LZMAExtractStream::getInterface(unsigned int id)
{
    void* const part = partOf<LZMAExtractStream>(this, id);
    return part ? part : CompressStream::getInterface(id);
}

unsigned int LZMAExtractStream::extractAll()
{
    // Converted before it becomes a void*, where the type is lost: the address of a base can
    // differ from this.
    CompressStream* const parameter = this;
    return statusOf(LzmaDecoder(writeExtracted, parameter).decode(readCompressed, parameter, size_),
                    ZuStatus::damagedData);
}
