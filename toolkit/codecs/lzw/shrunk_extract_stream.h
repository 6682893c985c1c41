// Extracts data of ZIP's method 1 from its inner stream.

#pragma once

#include "codecs/whole_extract_stream.h"

class ShrunkExtractStream final : public WholeExtractStream {
public:
    static ZuPtr<ZuCompressStream> create(ZuStream* stream);

    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_SHRINK; }

private:
    unsigned int extractAll() override;
};
