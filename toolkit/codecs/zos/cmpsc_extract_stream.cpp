/*
 * Expands a ZIP item made of symbols and the dictionary they refer to. The first read calls start,
 * which checks the header, loads the dictionary and sets up the expander in work_; reads then let
 * the expander fill the caller's buffer. The expander fetches its input through readSymbols, which
 * gets the raw data from CompressStream::read. Failures in there are kept, and thrown once the
 * expander has returned. A filled work_ marks a started stream, and algorithmStart empties it so
 * that the next read expects a header again.
 */
#include "codecs/zos/cmpsc_extract_stream.h"

#include "codecs/inflate/deflate_extract_stream.h"
#include "foundation/values/byte_order.h"

#include <Brimcore/codecs/codec_library.h>

#include <array>

namespace {

constexpr unsigned int inputSize = 32768;
// For the largest symbols: smaller ones can name a predecessor of 13 bits too.
constexpr unsigned int dictionaryRoom = 8 << 13;
// Deflate never makes a dictionary longer by more.
constexpr unsigned int deflateOverhead = 1024;

} // namespace

ZuPtr<ZOS_CMPSCExtractStream> ZOS_CMPSCExtractStream::create(ZuStream* stream, unsigned long long)
{
    if (!stream)
        return {};
    ZuPtr<ZOS_CMPSCExtractStream> const result = makeObject<ZOS_CMPSCExtractStream>();
    result->reset(stream, noLevel, 0);
    return result;
}

void* ZOS_CMPSCExtractStream::getInterface(unsigned int id)
{
    void* const part = partOf<ZOS_CMPSCExtractStream>(this, id);
    return part ? part : CompressStream::getInterface(id);
}

void ZOS_CMPSCExtractStream::algorithmStart()
{
    work_.release();
    dictionary_.release();
    CompressStream::algorithmStart();
}

void ZOS_CMPSCExtractStream::fill(void* buffer, unsigned int size)
{
    // A read may return less than was asked for; 0 means that the data end too early.
    for (unsigned int total = 0, count; total < size; total += count) {
        count = CompressStream::read(static_cast<char*>(buffer) + total, size - total);
        if (count == 0)
            throw ZuException(ZuStatus::codecNotStarted);
    }
}

void ZOS_CMPSCExtractStream::readDictionary(unsigned int stored, bool isDeflated, unsigned int size)
{
    // stored comes from the data themselves, so it is bounded before a buffer of that size is
    // allocated.
    if (stored == 0 || stored > size + (isDeflated ? deflateOverhead : 0))
        throw ZuException(ZuStatus::codecNotStarted);
    dictionary_.allocate(dictionaryRoom, true);
    if (!isDeflated)
        return fill(dictionary_, stored);

    ZuBuffer packed;
    fill(packed.allocate(stored), stored);
    ZuPtr<ZuStream> const source = zuCreateMemoryStream(packed.bytes(), stored);
    ZuPtr<ZuCompressStream> const inflating = DeflateExtractStream::create(source, ZU_METHOD_DEFLATE, true);
    unsigned char more;
    bool isWhole = false;
    try {
        // The dictionary must expand to exactly size bytes and use up all the stored ones: one
        // more byte is asked for here, and tell is compared below.
        isWhole = readFully(inflating, dictionary_, size) == size && inflating->read(&more, 1) == 0;
    } catch (ZuException const&) {
        // Not deflate data.
    }
    if (!isWhole || source->tell() != stored)
        throw ZuException(ZuStatus::codecNotStarted);
}

void ZOS_CMPSCExtractStream::start()
{
    constexpr unsigned int isDictionaryInside = 0x80, isDeflated = 0x40, unknownFlags = 0x30;

    std::array<unsigned char, 6> header;
    fill(header.data(), header.size());
    // 0xCC, for example, means symbols of 12 bits and a deflated dictionary inside, of 8 << 12 =
    // 32768 bytes once expanded.
    unsigned int const symbolBits = header[1] & 0xF, flags = header[1] & 0xF0;
    if (header[0] != 1 || symbolBits < 9 || symbolBits > 13 || !(flags & isDictionaryInside) || (flags & unknownFlags))
        throw ZuException(ZuStatus::codecNotStarted);
    readDictionary(loadLittleEndian<std::uint32_t>(&header[2]), flags & isDeflated, 8 << symbolBits);

    unsigned int const workSize = zuGetZOSCMPSCBufferSize() + inputSize;
    // readSymbols casts the void pointer back to CompressStream*, so it must be made from exactly
    // that type.
    CompressStream* const parameter = this;
    if (!zuzoscmpsc_init(readSymbols, workSize, work_.allocate(workSize), symbolBits, dictionary_.bytes(), parameter))
        throw ZuException(ZuStatus::codecNotStarted);
    // zuzoscmpsc_init has already called readSymbols, whose failure looks to it like the end of
    // the data.
    throwKeptFailure();
}

unsigned int ZOS_CMPSCExtractStream::read(void* buffer, unsigned int size)
{
    if (!buffer)
        throw ZuException(ZuStatus::missingObject);
    requireOpen();
    std::uint32_t count = 0;
    // A second read must not take what follows a fault for another header, or for the rest of the data.
    keepFailure([&] {
        if (work_.size() == 0)
            start();
        if (zuzoscmpsc_read(work_, static_cast<std::uint8_t*>(buffer), size, &count) < 0)
            throw ZuException(ZuStatus::damagedData);
    });
    throwKeptFailure();
    // A short count without a failure is the end of the symbols.
    isOver_ |= count < size;
    return count;
}

std::uint32_t ZOS_CMPSCExtractStream::readSymbols(void* buffer, std::uint32_t size, void* compressStream)
{
    auto& self = *static_cast<ZOS_CMPSCExtractStream*>(static_cast<CompressStream*>(compressStream));
    std::uint32_t count = 0;
    self.keepFailure([&] { count = self.CompressStream::read(buffer, size); });
    return count;
}
