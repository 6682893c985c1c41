// Expands ZIP's method 16: a short header, the dictionary, and the symbols.

#pragma once

#include "codecs/compress_stream.h"

class ZOS_CMPSCExtractStream final : public CompressStream {
public:
    // Empty without a stream. The size, that of the expanded data, isn't needed: the symbols end with the stream.
    static ZuPtr<ZOS_CMPSCExtractStream> create(ZuStream* stream, unsigned long long size);

    ZOS_CMPSCExtractStream() : CompressStream(false) {}

    void* getInterface(unsigned int id) override;
    // The first one reads the header, and finds out whether it can be used.
    unsigned int read(void* buffer, unsigned int size) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_CMPSC; }

private:
    void algorithmStart() override;

    void start();
    void readDictionary(unsigned int stored, bool isDeflated, unsigned int size);
    void fill(void* buffer, unsigned int size);
    static std::uint32_t readSymbols(void* buffer, std::uint32_t size, void* compressStream);

    ZuBuffer work_;
    ZuBuffer dictionary_;
};
