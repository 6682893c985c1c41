#include "codecs/ppmd/ppmd_streams.h"

#include <algorithm>
#include <memory>

namespace {

struct Parameters {
    std::int32_t order;
    std::uint32_t megabytes;
    std::int32_t restoration;
};

struct StopMemory {
    void operator()(MEM_CTX* memory) const { StopSubAllocator(memory); }
};
using Memory = std::unique_ptr<MEM_CTX, StopMemory>;

// The order lies in the low 4 bits, the memory in 8, the method of restoration in the highest.
std::uint32_t pack(Parameters const& parameters)
{
    return (parameters.order - 1) | (parameters.megabytes - 1) << 4 | parameters.restoration << 12;
}

Parameters unpack(std::uint32_t word)
{
    Parameters const parameters = {static_cast<std::int32_t>(word & 0xF) + 1, (word >> 4 & 0xFF) + 1,
                                   static_cast<std::int32_t>(word >> 12)};
    if (parameters.order < 2 || parameters.restoration > MR_FREEZE)
        throw ZuException(ZuStatus::damagedData);
    return parameters;
}

void store(unsigned long long* target, unsigned long long count)
{
    if (target)
        *target = count;
}

} // namespace

bool MyPPMDStream::refill()
{
    before_ += next_;
    next_ = 0;
    end_ = stream_.read(buffer_.data(), buffer_.size());
    return end_ > 0;
}

std::int32_t MyPPMDStream::read(void* buffer, std::int32_t size)
{
    std::int32_t count = 0;
    for (std::int32_t byte; count < size && (byte = get()) >= 0; ++count)
        static_cast<std::uint8_t*>(buffer)[count] = static_cast<std::uint8_t>(byte);
    return count;
}

void MyPPMDStream::flush()
{
    if (stream_.write(buffer_.data(), next_) < next_)
        throw ZuException(ZuStatus::shortWrite);
    before_ += next_;
    next_ = 0;
}

ZuPtr<ZuCompressStream> PPMdCompressStream::create(ZuStream* stream, unsigned short level, unsigned short options)
{
    ZuPtr<PPMdCompressStream> const result = makeObject<PPMdCompressStream>();
    result->reset(stream, level, options);
    return result;
}

void* PPMdCompressStream::getInterface(unsigned int id)
{
    void* const part = partOf<ZuCompressStreamCopyFrom, PPMdCompressStream>(this, id);
    return part ? part : CompressStream::getInterface(id);
}

unsigned int PPMdCompressStream::write(void const*, unsigned int)
{
    throw ZuException(ZuStatus::cannotWrite);
}

void PPMdCompressStream::copyFrom(ZuStream* source, unsigned long long, unsigned long long* bytesRead,
                                  unsigned long long* bytesWritten)
{
    constexpr std::uint32_t usualMegabytes = 16, mostMegabytes = 256;

    if (!source || !stream_)
        throw ZuException(ZuStatus::invalidArgument);
    Parameters const parameters = {std::clamp<std::int32_t>(level_, 2, 16),
                                   options_ == 0 ? usualMegabytes : std::min<std::uint32_t>(options_, mostMegabytes),
                                   MR_RESTART};
    keepFailure([&] {
        MyPPMDStream plain(*source), compressed(*stream_);
        std::uint32_t const word = pack(parameters);
        compressed.put(word & 0xFF);
        compressed.put(word >> 8);
        Memory const memory(StartSubAllocator(parameters.megabytes));
        EncodeFile(memory.get(), &compressed, &plain, parameters.order, MR_RESTART);
        compressed.flush();
        store(bytesRead, normalBytes_ = plain.getCount());
        store(bytesWritten, compressBytes_ = compressed.getCount());
    });
    throwKeptFailure();
}

ZuPtr<ZuCompressStream> PPMdExtractStream::create(ZuStream* stream)
{
    ZuPtr<PPMdExtractStream> const result = makeObject<PPMdExtractStream>();
    result->reset(stream, noLevel, 0);
    return result;
}

void* PPMdExtractStream::getInterface(unsigned int id)
{
    void* const part = partOf<PPMdExtractStream>(this, id);
    return part ? part : CompressStream::getInterface(id);
}

unsigned int PPMdExtractStream::read(void*, unsigned int)
{
    throw ZuException(ZuStatus::cannotRead);
}

void PPMdExtractStream::copyTo(ZuStream* target, unsigned long long, unsigned long long* bytesRead,
                               unsigned long long* bytesWritten)
{
    if (!target || !stream_)
        throw ZuException(ZuStatus::invalidArgument);
    keepFailure([&] {
        MyPPMDStream compressed(*stream_), plain(*target);
        std::uint8_t word[2];
        // An item of no bytes needs no parameters.
        if (compressed.read(word, sizeof(word)) < 2)
            return;
        Parameters const parameters = unpack(word[0] | word[1] << 8);
        Memory const memory(StartSubAllocator(parameters.megabytes));
        DecodeFile(memory.get(), &plain, &compressed, parameters.order, static_cast<MR_METHOD>(parameters.restoration));
        plain.flush();
        store(bytesRead, compressBytes_ = compressed.getCount());
        store(bytesWritten, normalBytes_ = plain.getCount());
    });
    throwKeptFailure();
    isOver_ = true;
}

unsigned int PPMdExtractStream::getStat(ZuStat* stat)
{
    return (CompressStream::getStat(stat) & ~ZuStreamState::readable) | ZuStreamState::readAccess;
}
