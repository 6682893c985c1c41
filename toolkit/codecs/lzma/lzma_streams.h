#pragma once

#include "codecs/lzma/lzma_coder.h"
#include "codecs/whole_compress_stream.h"
#include "codecs/whole_extract_stream.h"

class LZMACompressStream final : public WholeCompressStream {
public:
    // An odd level compresses better, an even one faster. With option 1 the data get no end mark, so that a reader has
    // to know their size.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, unsigned short level, unsigned short options);

    LZMACompressStream() : encoder_(writeCompressed, static_cast<CompressStream*>(this)) {}

    void* getInterface(unsigned int id) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_LZMA; }

private:
    void start(unsigned long long size) override;
    void compressData(std::span<unsigned char const> data) override { require(encoder_.encode(data)); }
    void finishData() override { require(encoder_.finish()); }
    void require(LzmaResult result);

    LzmaEncoder encoder_;
};

class LZMAExtractStream final : public WholeExtractStream {
public:
    // Without a size, which is all ones then, the data have to end with a mark.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, unsigned long long size);

    explicit LZMAExtractStream(unsigned long long size) : size_(size) {}

    void* getInterface(unsigned int id) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_LZMA; }

private:
    unsigned int extractAll() override;

    unsigned long long const size_;
};
