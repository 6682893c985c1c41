// Gives text the line ends of one convention. Data that don't look like text pass unchanged.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <Brimcore/foundation/text_encoding.h>

class EOLTranslationStream : public FilteredStream {
public:
    // detectLength: so many of the first bytes are looked at; 0 takes everything for text.
    static ZuPtr<EOLTranslationStream> create(ZuStream* parent, ZU_EOL mode, unsigned int detectLength);
    EOLTranslationStream(ZuStream* parent, ZU_EOL mode, unsigned int detectLength);

    void* getInterface(unsigned int id) override;
    ZU_EOL getMode() const { return mode_; }

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned int getSegment() override { return 0; }
    unsigned int getStat(ZuStat* stat) override;
    ZuPtr<ZuStream> clone() override;

private:
    void detectText(unsigned char const* data, unsigned int size);
    // Answers the length of the translated bytes in buffer_.
    unsigned int translate(unsigned char const* data, unsigned int size);

    unsigned int detectLength_;
    ZU_EOL mode_;
    bool lastWasCr_ = false;
    ZuBuffer buffer_;
    unsigned long long total_ = 0;
    unsigned int buffered_ = 0;
    unsigned int bufferPosition_ = 0;
};
