#pragma once

#include "helpers/test_stream.h"

#include <Brimcore/codecs/compress_stream.h>

// The codec factory only asks that there is a session.
inline char anything;
inline auto* const anySession = reinterpret_cast<ZuSession*>(&anything);

// Some codecs take their data from a stream.
inline void writeText(ZuCompressStream* stream, std::string const& text)
{
    if (auto* const pulling = interfaceOf<ZuCompressStreamCopyFrom>(stream))
        pulling->copyFrom(ZuPtr<TestStream>(new TestStream(text)), text.size(), nullptr, nullptr);
    else
        stream->write(text.data(), text.size());
}
