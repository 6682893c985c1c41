#include "codecs/lzma/lzma_streams.h"

#include <Brimcore/codecs/codec_library.h>

#include <algorithm>

namespace {

unsigned int statusOfLZMA(std::int32_t result, unsigned int refused)
{
    switch (result) {
    case 0:
        return 0;
    case 2:
        return refused;
    case 3:
        return ZuStatus::damagedData;
    case 7:
        return ZuStatus::truncatedData;
    case 8:
        return ZuStatus::outOfMemory;
    default:
        return ZuStatus::codecFailed;
    }
}

// A larger dictionary than the data would only take memory.
std::uint32_t dictionaryFor(unsigned long long size)
{
    constexpr unsigned long long smallest = 4096, largest = 16 << 20, step = 512;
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
    void* const part = partOf<ZuCompressStreamCopyFrom, LZMACompressStream>(this, id);
    return part ? part : CompressStream::getInterface(id);
}

unsigned int LZMACompressStream::write(void const*, unsigned int)
{
    throw ZuException(ZuStatus::cannotWrite);
}

void LZMACompressStream::copyFrom(ZuStream* source, unsigned long long size, unsigned long long* bytesRead,
                                  unsigned long long* bytesWritten)
{
    requireOpen();
    if (!source)
        throw ZuException(ZuStatus::invalidArgument);
    source_ = source;
    inputDone_ = false;
    CompressStream* const parameter = this;
    std::int32_t const result =
        zuLZMA(readSource, writeCompressed, parameter, parameter, level_, options_, dictionaryFor(size));
    if (unsigned int const status = statusOfLZMA(result, ZuStatus::codecFailed))
        keepFailure([&] { throw ZuException(status); });
    throwKeptFailure();
    if (bytesRead)
        *bytesRead = normalBytes_;
    if (bytesWritten)
        *bytesWritten = compressBytes_;
}

std::uint32_t LZMACompressStream::readSource(void* buffer, std::uint32_t size, void* compressStream)
{
    auto& self = *static_cast<LZMACompressStream*>(static_cast<CompressStream*>(compressStream));
    std::uint32_t count = 0;
    if (!self.inputDone_)
        self.keepFailure([&] { count = self.source_->read(buffer, size); });
    self.inputDone_ = count == 0;
    self.normalBytes_ += count;
    return count;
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
    CompressStream* const parameter = this;
    return statusOfLZMA(zuLZMAExtract(readCompressed, writeExtracted, parameter, parameter, size_),
                        ZuStatus::damagedData);
}
