#pragma once

#include <Brimcore/foundation/stream.h>

#include <string>

// Reads and writes the text itself, which must live as long.
inline ZuPtr<ZuStream> streamOver(std::string& text)
{
    return zuCreateMemoryStream(reinterpret_cast<unsigned char*>(text.data()), text.size());
}

inline std::string readText(ZuStream* stream, unsigned int size)
{
    std::string text(size, 0);
    text.resize(readFully(stream, text.data(), size));
    return text;
}

// A wrong place in it shows.
inline std::string numberedText(std::size_t size)
{
    std::string text;
    for (unsigned int i = 0; text.size() < size; ++i)
        text += std::to_string(i) + ',';
    text.resize(size);
    return text;
}

// The status of the exception that the call throws; 0 when there is none.
template <class Call>
unsigned int statusOf(Call call)
{
    try {
        call();
    } catch (ZuException const& e) {
        return e.getStatus();
    }
    return 0;
}
