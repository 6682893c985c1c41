/*
 * Decodes WavPack data and hands the rebuilt file to the target of copyTo; read throws. copyTo
 * writes out pending_, a view into output_, and calls produce only when nothing is pending, so
 * output_ can be overwritten then. produce opens the decoder when there is none and goes on
 * through header, samples, padding and trailer. The library fetches its input through the
 * callbacks in reader, which lead to readBytes; open and copyTo call throwKeptFailure after the
 * library has returned.
 */
#include "codecs/wavpack/wavpack_extract_stream.h"

#include <algorithm>
#include <array>
#include <string>

namespace {

constexpr unsigned int framesAtOnce = 4096;

WavPackExtractStream& streamOf(void* id)
{
    return *static_cast<WavPackExtractStream*>(id);
}

} // namespace

// Not a stream that can seek: the library takes the data front to back then.
WavpackStreamReader WavPackExtractStream::reader = {
    .read_bytes = [](void* id, void* data, std::int32_t size) { return streamOf(id).readBytes(data, size); },
    .get_pos = [](void* id) { return static_cast<std::uint32_t>(streamOf(id).compressBytes_); },
    .set_pos_abs = [](void*, std::uint32_t) { return -1; },
    .set_pos_rel = [](void*, std::int32_t, int) { return -1; },
    .push_back_byte =
        [](void* id, int byte) {
            // Holds one byte, with -1 for none. The mask keeps a stored byte between 0 and 255,
            // and a second one is refused until the first has been read.
            int& pushedBack = streamOf(id).pushedBack_;
            return pushedBack >= 0 ? -1 : pushedBack = byte & 0xFF;
        },
    .get_length = [](void* id) { return static_cast<std::uint32_t>(streamOf(id).length_); },
    .can_seek = [](void*) { return 0; },
    .write_bytes = [](void*, void*, std::int32_t) { return 0; },
};

ZuPtr<WavPackExtractStream> WavPackExtractStream::create(ZuStream* stream, unsigned long long length)
{
    if (!stream)
        return {};
    ZuPtr<WavPackExtractStream> const result = makeObject<WavPackExtractStream>(length);
    result->reset(stream, noLevel, 0);
    return result;
}

void* WavPackExtractStream::getInterface(unsigned int id)
{
    void* const part = partOf<WavPackExtractStream>(this, id);
    return part ? part : CompressStream::getInterface(id);
}

void WavPackExtractStream::algorithmStart()
{
    // Without a decoder, the next produce opens the data anew.
    decoder_.reset();
    sampleBytes_ = 0;
    samplesDone_ = false;
    pending_ = {};
    pushedBack_ = -1;
    CompressStream::algorithmStart();
}

std::int32_t WavPackExtractStream::readBytes(void* data, std::int32_t size)
{
    auto* const bytes = static_cast<std::uint8_t*>(data);
    std::int32_t total = 0;
    // A request for 0 bytes leaves the pushed-back byte in place; otherwise that byte goes out
    // ahead of new data and is cleared.
    if (size > 0 && pushedBack_ >= 0)
        bytes[total++] = static_cast<std::uint8_t>(std::exchange(pushedBack_, -1));
    // The library takes less than it asked for as the end.
    CompressStream* const parameter = this;
    while (total < size) {
        std::uint32_t const count = readCompressed(bytes + total, size - total, parameter);
        if (count == 0)
            break;
        total += static_cast<std::int32_t>(count);
    }
    return total;
}

void WavPackExtractStream::open()
{
    std::array<char, 1025> message = {};
    decoder_.reset(WavpackOpenFileInputEx(&reader, this, nullptr, message.data(), OPEN_WRAPPER, 0));
    // Comes before the check of decoder_, so that a kept failure is reported as itself and not as
    // damaged data.
    throwKeptFailure();
    if (!decoder_) {
        std::string_view const text = message.data();
        throw ZuException(ZuStatus::damagedData, std::wstring(text.begin(), text.end()).c_str());
    }
    channels_ = WavpackGetNumChannels(decoder_.get());
    sampleSize_ = WavpackGetBytesPerSample(decoder_.get());
    // One entry per channel and frame: two channels need 8192.
    samples_.resize(std::size_t{channels_} * framesAtOnce);
}

bool WavPackExtractStream::takeWrapper()
{
    std::uint32_t const size = WavpackGetWrapperBytes(decoder_.get());
    if (size == 0)
        return false;
    std::uint8_t const* const wrapper = WavpackGetWrapperData(decoder_.get());
    // Copied first, because the wrapper's memory belongs to the library and goes away with
    // WavpackFreeWrapper.
    output_.assign(wrapper, wrapper + size);
    WavpackFreeWrapper(decoder_.get());
    pending_ = output_;
    return true;
}

bool WavPackExtractStream::takeSamples()
{
    std::uint32_t const frames = WavpackUnpackSamples(decoder_.get(), samples_.data(), framesAtOnce);
    output_.resize(std::size_t{frames} * channels_ * sampleSize_);
    std::uint8_t* to = output_.data();
    for (std::int32_t const sample : std::span(samples_).first(std::size_t{frames} * channels_)) {
        // Samples of one byte are unsigned in files.
        std::uint32_t value = sampleSize_ == 1 ? sample + 128 : sample;
        // Lowest byte first: 0x1234 in two bytes becomes 0x34, 0x12. In one byte, -128 has become
        // 0 and 127 has become 255.
        for (unsigned int i = 0; i < sampleSize_; ++i, value >>= 8)
            *to++ = static_cast<std::uint8_t>(value);
    }
    pending_ = output_;
    sampleBytes_ += output_.size();
    return frames > 0;
}

// normalBytes_ can be compared with length_ here because produce runs only when all earlier output
// has been delivered and counted.
bool WavPackExtractStream::addPadding()
{
    unsigned char const format = WavpackGetFileFormat(decoder_.get());
    unsigned int const unit = format == WP_FORMAT_WAV ? 2 : format == WP_FORMAT_W64 ? 8 : 1;
    // Some programs leave it out where nothing follows, and then the file is that much shorter.
    if (normalBytes_ == length_)
        return false;
    // With a unit of 8, 20 bytes of samples get (8 - 4) % 8 = 4 zeros; for 24 bytes the outer
    // remainder turns 8 into 0.
    output_.assign((unit - sampleBytes_ % unit) % unit, 0);
    pending_ = output_;
    return !output_.empty();
}

bool WavPackExtractStream::produce()
{
    if (!decoder_) {
        open();
        if (takeWrapper())
            return true;
    }
    if (!samplesDone_) {
        if (takeSamples())
            return true;
        // Set before the padding is added, so that the next call goes on to the trailer.
        samplesDone_ = true;
        if (addPadding())
            return true;
    }
    if (takeWrapper())
        return true;
    // The library finds the rest of the trailer while it looks for further samples.
    WavpackUnpackSamples(decoder_.get(), samples_.data(), 1);
    return takeWrapper();
}

unsigned int WavPackExtractStream::read(void*, unsigned int)
{
    throw ZuException(ZuStatus::cannotRead);
}

void WavPackExtractStream::copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                                  unsigned long long* bytesWritten)
{
    requireOpen();
    unsigned long long const before = compressBytes_;
    unsigned long long written = 0;
    while (written < size && (!pending_.empty() || produce())) {
        throwKeptFailure();
        auto const wanted = static_cast<unsigned int>(std::min<unsigned long long>(pending_.size(), size - written));
        // A target may take less than wanted: the rest stays pending for the next round, and only
        // 0 is a failure.
        unsigned int const taken = target ? target->write(pending_.data(), wanted) : wanted;
        if (taken == 0)
            throw ZuException(ZuStatus::shortWrite);
        pending_ = pending_.subspan(taken);
        written += taken;
        normalBytes_ += taken;
    }
    throwKeptFailure();
    // The loop stops short of size only when produce has nothing left. If size is exactly what
    // remained, it takes a further call to set isOver_.
    isOver_ |= written < size;
    if (bytesRead)
        *bytesRead = compressBytes_ - before;
    if (bytesWritten)
        *bytesWritten = written;
}

unsigned int WavPackExtractStream::getStat(ZuStat* stat)
{
    return (CompressStream::getStat(stat) & ~ZuStreamState::readable) | ZuStreamState::readAccess;
}
