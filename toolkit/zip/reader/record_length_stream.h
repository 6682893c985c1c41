// Text from hosts that keep files as records: each begins with its length. Here they become lines.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <Brimcore/foundation/text_encoding.h>

#include <array>

class ZipRecordLenStream : public FilteredStream {
public:
    ZipRecordLenStream(ZuStream* parent, ZU_EOL mode);

    // Only for writing. Hosts know this status for it.
    unsigned int read(void*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }
    unsigned int write(void const* buffer, unsigned int size) override;
    ZuPtr<ZuStream> clone() override { return {}; }

private:
    void writeLineEnd();

    ZU_EOL mode_;
    std::array<unsigned char, 4> lengthField_;
    unsigned int lengthBytes_ = 0;
    unsigned int recordLeft_ = 0;
};
