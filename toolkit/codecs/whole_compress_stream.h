// What compressors share that set themselves up for the size of their data. Hosts give them all data at once; within
// the toolkit they also take them as they come, once they have heard what to expect.

#pragma once

#include "codecs/push_compress_stream.h"

class WholeCompressStream : public PushCompressStream, public ZuCompressStreamCopyFrom {
public:
    void* getInterface(unsigned int id) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    void expectData(unsigned long long size) override;

    // The size is a hint: the source is read to its end.
    void copyFrom(ZuStream* source, unsigned long long size, unsigned long long* bytesRead,
                  unsigned long long* bytesWritten) override;

protected:
    // May write already. What fails then is left to the data that follow.
    virtual void start(unsigned long long size) = 0;

private:
    // There is nothing to end before data are expected.
    void algorithmStart() override {}
};
