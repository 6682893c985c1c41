// Writes bytes as lines of 7-bit text.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <Brimcore/crypto/hash.h>
#include <Brimcore/foundation/text_encoding.h>

#include <array>
#include <string_view>

class EncodeStream : public FilteredStream {
public:
    // With a buffer size the parent gets blocks of that size in place of lines.
    static ZuPtr<EncodeStream> create(ZuStream* parent, ZU_ENCODE_TYPE type, ZU_EOL eol, unsigned int bufferSize);

    EncodeStream(ZuStream* parent, ZU_ENCODE_TYPE type, ZU_EOL eol, unsigned int bufferSize);

    unsigned int read(void*, unsigned int) override { throw ZuException(ZuStatus::cannotRead); }
    unsigned int write(void const* buffer, unsigned int size) override;
    // Tells how many bytes were written, or starts anew at the beginning of the parent.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    // Writes the last line and what the text form puts behind it.
    void close() override;
    unsigned int getStat(ZuStat* stat) override;
    ZuPtr<ZuStream> clone() override { return {}; }

private:
    ~EncodeStream() override;

    void encodeBytes(unsigned char const* data, unsigned int size);
    void encodeGroup(unsigned char const* group, unsigned int count);
    void finishBytes();

    void encodeText(unsigned char const* data, unsigned int size);
    void finishText();
    bool isPlain(unsigned char byte) const;
    bool endsInBlank() const;
    void append(char character) { line_[fill_++] = character; }
    void appendEscaped(unsigned char byte);
    void softBreak();
    void hardBreak();

    void beginLine();
    void writeLine();

    ZU_ENCODE_TYPE const type_;
    std::string_view const eol_;
    std::string_view const alphabet_;
    bool const isBuffered_;
    unsigned long long total_ = 0;

    std::array<char, 80> line_;
    unsigned int fill_ = 0;
    unsigned int lineBytes_ = 0;

    // Bytes that wait for the rest of their group of three.
    std::array<unsigned char, 3> pending_;
    unsigned int pendingCount_ = 0;
    bool lastWasCr_ = false;
    ZuPtr<ZuHash> checksum_;
};
