/*
 * Fits the PPMd coder between a wrapped stream and the codec interfaces. When compressing, start
 * takes the heap, resets the model and puts the two parameter bytes; compressData then codes piece
 * after piece with that same model, and finishData codes the end and empties the buffer.
 * Extraction has no such steps: extractAll reads the parameters, takes a heap to match and decodes
 * the whole item in one go. Both directions move their bytes through MyPPMDStream, whose position
 * also gives the byte counts.
 */
#include "codecs/ppmd/ppmd_streams.h"

#include "foundation/values/byte_order.h"

#include <algorithm>
#include <utility>

namespace {

struct Parameters {
    std::int32_t order;
    std::uint32_t megabytes;
    std::int32_t restoration;
};

// The order lies in the low 4 bits, the memory in 8, the method of restoration in the highest.
std::uint32_t pack(Parameters const& parameters)
{
    // Order 8 with 16 MB gives 7 | 15 << 4, so 0xF7 below the method of restoration. Order and
    // megabytes must be at least 1, or the subtraction spills into the other fields.
    return (parameters.order - 1) | (parameters.megabytes - 1) << 4 | parameters.restoration << 12;
}

Parameters unpack(std::uint32_t word)
{
    Parameters const parameters = {static_cast<std::int32_t>(word & 0xF) + 1, (word >> 4 & 0xFF) + 1,
                                   static_cast<std::int32_t>(word >> 12)};
    // A low nibble of 0 means order 1, below the 2 that start allows. The memory needs no check,
    // as 8 bits plus 1 stay within 1 to 256.
    if (parameters.order < 2 || parameters.restoration > MR_FREEZE)
        throw ZuException(ZuStatus::damagedData);
    return parameters;
}

} // namespace

bool MyPPMDStream::refill()
{
    // next_ equals end_ here, so the whole old buffer counts as passed. At the end of the stream
    // both are left at 0, so a further get asks the stream again.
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
    void* const part = partOf<PPMdCompressStream>(this, id);
    return part ? part : WholeCompressStream::getInterface(id);
}

void PPMdCompressStream::start(unsigned long long)
{
    constexpr std::uint32_t usualMegabytes = 16, mostMegabytes = 256;

    Parameters const parameters = {std::clamp<std::int32_t>(level_, 2, 16),
                                   options_ == 0 ? usualMegabytes : std::min<std::uint32_t>(options_, mostMegabytes),
                                   MR_RESTART};
    // The old heap goes before the new one is taken, so the two don't exist side by side. If
    // taking it throws, memory_ stays null and the next start tries again, though the size is
    // recorded already.
    if (std::exchange(megabytes_, parameters.megabytes) != parameters.megabytes)
        memory_ = nullptr;
    if (!memory_)
        memory_.reset(StartSubAllocator(parameters.megabytes));
    startCoding(model_, memory_.get(), parameters.order, MR_RESTART);
    compressed_.emplace(*stream_);
    std::uint32_t const word = pack(parameters);
    compressed_->put(word & 0xFF);
    compressed_->put(word >> 8);
    compressBytes_ = normalBytes_ = 0;
}

void PPMdCompressStream::compressData(std::span<unsigned char const> data)
{
    keepFailure([&] {
        encodeBytes(model_, data, *compressed_);
        compressBytes_ = compressed_->getCount();
    });
}

void PPMdCompressStream::finishData()
{
    keepFailure([&] {
        endEncoding(model_, *compressed_);
        // MyPPMDStream doesn't write its buffer out on destruction, so without this the last bytes
        // would be lost.
        compressed_->flush();
        compressBytes_ = compressed_->getCount();
    });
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

void PPMdExtractStream::copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                               unsigned long long* bytesWritten)
{
    if (!target || !stream_)
        throw ZuException(ZuStatus::invalidArgument);
    WholeExtractStream::copyTo(target, size, bytesRead, bytesWritten);
}

unsigned int PPMdExtractStream::extractAll()
{
    keepFailure([&] {
        MyPPMDStream compressed(*stream_), plain(*target());
        std::uint8_t word[2];
        // An item of no bytes needs no parameters.
        if (compressed.read(word, sizeof(word)) < 2)
            return;
        Parameters const parameters = unpack(loadLittleEndian<std::uint16_t>(word));
        PpmdMemory const memory(StartSubAllocator(parameters.megabytes));
        DecodeFile(memory.get(), &plain, &compressed, parameters.order, static_cast<MR_METHOD>(parameters.restoration));
        plain.flush();
        compressBytes_ = compressed.getCount();
        normalBytes_ = plain.getCount();
    });
    return 0;
}
