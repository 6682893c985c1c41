// The two interfaces of the codec library over an encoder: callbacks with a work area, and steps on a record.
// The encoder has room for a piece of input. Once that is full, compress goes on until it answers false, and finish
// does the same for the end of the data; when they answer true, output may have to be taken first.

#pragma once

#include <Brimcore/codecs/codec_library.h>

#include <algorithm>
#include <span>

template <class Encoder>
void addToEncoder(Encoder& encoder, std::size_t count)
{
    encoder.addInput(count);
    if (encoder.room().empty())
        while (encoder.compress()) {
        }
}

template <class Encoder>
void compressAll(Encoder& encoder, zu_read_func* read, void* parameter)
{
    // A short answer isn't the end yet: pipes and sockets deliver what they have.
    while (std::uint32_t const count = read(encoder.room().data(), encoder.room().size(), parameter))
        addToEncoder(encoder, count);
}

template <class Encoder>
void compress(Encoder& encoder, std::span<std::uint8_t const> data)
{
    while (!data.empty()) {
        std::size_t const count = std::min(data.size(), encoder.room().size());
        std::copy_n(data.data(), count, encoder.room().data());
        addToEncoder(encoder, count);
        data = data.subspan(count);
    }
}

template <class Encoder>
void finish(Encoder& encoder)
{
    while (encoder.finish()) {
    }
    encoder.output().handOverRest();
}

template <class Encoder>
class EncoderSteps {
public:
    template <class... Settings>
    explicit EncoderSteps(Settings... settings) : encoder_(settings..., nullptr, nullptr)
    {
    }

    // Answers 1 when the compressed data are complete, and 0 while more input or more room is needed.
    std::int32_t step(zu_stream& stream, bool isInputComplete);

private:
    bool deliver(zu_stream& stream);
    void takeInput(zu_stream& stream);

    Encoder encoder_;
    std::size_t delivered_ = 0;
    bool isCompressing_ = false;
    bool isComplete_ = false;
};

// Answers whether the caller had room for all.
template <class Encoder>
bool EncoderSteps<Encoder>::deliver(zu_stream& stream)
{
    auto const waiting = encoder_.output().waiting().subspan(delivered_);
    std::size_t const count = std::min<std::size_t>(waiting.size(), stream.avail_out);
    stream.next_out = std::copy_n(waiting.data(), count, stream.next_out);
    stream.avail_out -= count;
    stream.total_out += count;
    delivered_ += count;
    if (count < waiting.size())
        return false;
    encoder_.output().take();
    delivered_ = 0;
    return true;
}

template <class Encoder>
void EncoderSteps<Encoder>::takeInput(zu_stream& stream)
{
    std::size_t const count = std::min<std::size_t>(stream.avail_in, encoder_.room().size());
    std::copy_n(stream.next_in, count, encoder_.room().data());
    encoder_.addInput(count);
    stream.next_in += count;
    stream.avail_in -= count;
    stream.total_in += count;
    isCompressing_ = encoder_.room().empty();
}

template <class Encoder>
std::int32_t EncoderSteps<Encoder>::step(zu_stream& stream, bool isInputComplete)
{
    while (deliver(stream)) {
        if (isComplete_)
            return 1;
        if (isCompressing_) {
            isCompressing_ = encoder_.compress();
            // Some encoders don't keep the rest of their window waiting when no input is at hand.
            if constexpr (Encoder::compressesEarly)
                isCompressing_ |= stream.avail_in == 0 && encoder_.hasData();
        } else if (stream.avail_in > 0) {
            takeInput(stream);
        } else if (isInputComplete) {
            isComplete_ = !encoder_.finish();
        } else {
            return 0;
        }
    }
    return 0;
}
