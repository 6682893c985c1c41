// What the decoders share that work on a record of the codec library.

#pragma once

#include <Brimcore/codecs/codec_library.h>

#include <algorithm>
#include <span>

// Answers whether the caller had room for all.
template <class Decoder>
bool deliver(Decoder& decoder, zu_stream& stream)
{
    // A decoder may keep the beginning of its next block apart.
    while (stream.avail_out > 0 && decoder.hasOutput()) {
        auto const output = decoder.takeOutput(stream.avail_out);
        stream.next_out = std::copy_n(output.data(), output.size(), stream.next_out);
        stream.avail_out -= output.size();
        stream.total_out += output.size();
    }
    return !decoder.hasOutput();
}

template <class Decoder>
typename Decoder::Stop decode(Decoder& decoder, zu_stream& stream)
{
    std::span<std::uint8_t const> input(stream.next_in, stream.avail_in);
    auto const stop = decoder.decode(input);
    stream.total_in += stream.avail_in - input.size();
    stream.next_in = input.data();
    stream.avail_in = input.size();
    return stop;
}
