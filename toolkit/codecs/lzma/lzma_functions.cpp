/*
 * Offers the LZMA coders as two plain functions that work from a read callback to a write callback
 * and answer with the number of an LzmaResult. Each call has a coder of its own, which is released
 * on return.
 */
#include "codecs/lzma/lzma_coder.h"

std::int32_t zuLZMA(zu_read_func* read, zu_write_func* write, void* readParameter, void* writeParameter,
                    std::uint32_t level, std::uint32_t option, std::uint32_t dictionarySize)
{
    LzmaEncoder encoder(write, writeParameter);
    std::array<std::uint8_t, 32 * 1024> input;
    LzmaResult result = encoder.start(level, option, dictionarySize);
    while (result == LzmaResult::success) {
        std::uint32_t const size = read(input.data(), input.size(), readParameter);
        // The end of the input. Empty input gets here in the first round and still yields a head
        // and a finished stream.
        if (size == 0)
            return static_cast<std::int32_t>(encoder.finish());
        result = encoder.encode(std::span(input).first(size));
    }
    return static_cast<std::int32_t>(result);
}

std::int32_t zuLZMAExtract(zu_read_func* read, zu_write_func* write, void* readParameter, void* writeParameter,
                           std::uint64_t size)
{
    return static_cast<std::int32_t>(LzmaDecoder(write, writeParameter).decode(read, readParameter, size));
}
