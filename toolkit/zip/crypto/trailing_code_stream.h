// Encrypted data that reach up to an authentication code of known size, where only the parent's end tells how long they
// are. The data end as usual; what is read after that is the code.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <vector>

class TrailingCodeStream : public FilteredStream {
public:
    TrailingCodeStream(ZuStream* parent, unsigned int codeSize);

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }
    // Only tells the position.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned int getStat(ZuStat* stat) override;

private:
    enum class Part { data, end, code };

    unsigned int readData(unsigned char* to, unsigned int size);
    unsigned int readCode(unsigned char* to, unsigned int size);

    // The newest bytes: any of them may belong to the code.
    std::vector<unsigned char> held_;
    unsigned int oldest_ = 0;
    Part part_ = Part::data;
    unsigned long long position_ = 0;
};
