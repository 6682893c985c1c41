// All that the toolkit knows of a compression method stands on its line of the table.

#pragma once

#include <Brimcore/codecs/compress_method.h>
#include <Brimcore/codecs/compress_stream.h>

#include <cstdint>
#include <vector>

// What a stream is wanted for. An entry of a ZIP archive tells its decoder what the data themselves don't say.
struct CodecRequest {
    ZuStream* stream;
    ZU_COMPRESS_METHOD method;
    unsigned short level = 0;
    unsigned short options = 0;
    unsigned int bufferSize = 0;
    unsigned long long size = ~0ULL;
    unsigned short generalFlags = 0;
};

struct Codec {
    // Of the capabilities, whether an archive's directory may be compressed so.
    static constexpr unsigned int directory = 4;

    ZU_COMPRESS_METHOD method;
    wchar_t const* name;
    // Ten times the version of ZIP that can extract it.
    unsigned short version = 0;
    // Methods without any aren't offered for new archives.
    unsigned int capabilities = 0;
    // Null for what the toolkit can't do.
    ZuPtr<ZuCompressStream> (*compress)(CodecRequest const& request) = nullptr;
    ZuPtr<ZuCompressStream> (*extract)(CodecRequest const& request) = nullptr;
    // The data don't tell where they end, so only entries of archives can be extracted.
    bool needsSize = false;
    // The size of the memory that the codec works in, where callers bring it.
    std::uint32_t (*compressArea)() = nullptr;
    std::uint32_t (*extractArea)() = nullptr;
};

// For methods that nobody has listed, one that can do nothing.
Codec const& codecOf(ZU_COMPRESS_METHOD method);

// Those that new archives may use, with their usual settings. They last as long as the process.
std::vector<ZuCompressMethod const*> offeredMethods();

// Adds a line while the library is loaded. Answers true, so that it can initialise a variable.
bool registerCodec(Codec const& codec);
