// Extracts what is in a ".Z" file, which its inner stream reads from the header on.

#pragma once

#include "codecs/whole_extract_stream.h"

class CompressLZWExtractStream final : public WholeExtractStream {
public:
    static ZuPtr<ZuCompressStream> create(ZuStream* stream);

    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_COMPRESS; }

private:
    unsigned int extractAll() override;
};
