// Extracts imploded data: ZIP's method 6, and method 10, which can be read in pieces too.

#pragma once

#include "codecs/whole_extract_stream.h"

class KVDImplodeExtractStream final : public WholeExtractStream {
public:
    // zipFlags are the general flags of the entry: method 6 keeps its settings there.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, ZU_COMPRESS_METHOD method, unsigned short zipFlags);

    KVDImplodeExtractStream(ZU_COMPRESS_METHOD method, unsigned short zipFlags) : method_(method), zipFlags_(zipFlags)
    {
    }

    unsigned int read(void* buffer, unsigned int size) override;
    // Once read was called, this goes on behind what it gave, and keeps to the size.
    void copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                unsigned long long* bytesWritten) override;
    unsigned int getStat(ZuStat* stat) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return method_; }

private:
    void algorithmEnd() override;
    unsigned int extractAll() override;

    ZU_COMPRESS_METHOD const method_;
    unsigned short const zipFlags_;
    // Made by the first read.
    ZuPtr<ZuCompressStream> readStream_;
};
