// The bytes behind BinHex text. Repeated ones are stored once with a count, and a checksum runs over all that is read.

#pragma once

#include "foundation/streams/filtered_stream.h"

class BinHexDecodeStream : public FilteredStream {
public:
    static ZuPtr<BinHexDecodeStream> create(ZuStream* parent);
    explicit BinHexDecodeStream(ZuStream* decoder) : FilteredStream(decoder) {}

    void* getInterface(unsigned int id) override;

    // Short only at the end of the data.
    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }
    ZuPtr<ZuStream> clone() override { return {}; }
    unsigned int getStat(ZuStat* stat) override;

    // The checksum of what was read since the last reset. Two zero bytes more make it the value that the format stores.
    unsigned short getCheckSum() const { return checkSum_; }
    void resetCheckSum() { checkSum_ = 0; }
    static unsigned short computeCrc16(void const* data, unsigned int length, unsigned short crc);

private:
    bool takeByte(unsigned char& byte);

    unsigned short checkSum_ = 0;
    unsigned char last_ = 0;
    // How often the last byte is still to come.
    unsigned char repeats_ = 0;
    ZuBuffer buffer_;
    unsigned int position_ = 0;
    unsigned int end_ = 0;
};
