// The caller's side of the codec library.

#pragma once

#include <Brimcore/codecs/codec_library.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

// Input that comes in pieces of some size at most, and what the codec made of it.
struct Source {
    std::string_view rest;
    std::size_t piece;
    std::string output = {};
    std::vector<std::size_t> writes = {};
};

inline std::uint32_t readPiece(void* buffer, std::uint32_t size, void* source)
{
    auto& [rest, piece, output, writes] = *static_cast<Source*>(source);
    std::size_t const count = rest.copy(static_cast<char*>(buffer), std::min<std::size_t>(size, piece));
    rest.remove_prefix(count);
    return count;
}

inline std::uint32_t append(void const* data, std::uint32_t size, void* source)
{
    auto& [rest, piece, output, writes] = *static_cast<Source*>(source);
    output.append(static_cast<char const*>(data), size);
    writes.push_back(size);
    return size;
}

struct Decoded {
    std::string data;
    int result;
    std::vector<std::size_t> writes;
};

// Calls the decoder with its callbacks, a work area and their parameter.
template <class Decoder>
Decoded decoded(std::string_view compressed, std::size_t piece, std::uint32_t workAreaSize, Decoder decoder)
{
    // Rubbish from before must not get into the output.
    std::vector<char> workArea(workAreaSize, 'x');
    Source source{compressed, piece};
    int const result = decoder(readPiece, append, workArea.data(), &source);
    return {source.output, result, source.writes};
}

inline zu_stream recordWithAllocator()
{
    zu_stream stream = {};
    stream.zalloc = [](void*, std::uint32_t items, std::uint32_t size) { return std::calloc(items, size); };
    stream.zfree = [](void*, void* block) { std::free(block); };
    return stream;
}
