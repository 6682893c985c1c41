// Reads bytes that were written as 7-bit text.

#pragma once

#include "foundation/text_streams/line_stream.h"

#include <Brimcore/crypto/hash.h>
#include <Brimcore/foundation/text_encoding.h>

#include <array>
#include <optional>
#include <string_view>

class DecodeStream : public FilteredStream {
public:
    static ZuPtr<DecodeStream> create(ZuStream* parent, ZU_ENCODE_TYPE type, unsigned int bufferSize);

    DecodeStream(ZuStream* parent, ZU_ENCODE_TYPE type, unsigned int bufferSize);

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }
    // Only tells how many bytes were read.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    // Whether lines that count their bytes were all there, with nothing else among them, up to a proper end.
    bool isWhole() const { return endSeen_ && !isDamaged_; }
    // Throws 1002 when everything was read and the checksum behind it is another one.
    void close() override;
    unsigned int getStat(ZuStat* stat) override;
    ZuPtr<ZuStream> clone() override { return {}; }

private:
    unsigned int readCharacters(unsigned char* target, unsigned int size);
    unsigned int readCountedLines(unsigned char* target, unsigned int size);
    bool beginCountedLine();
    void beginBase64Line(std::string_view line);
    unsigned int readQuoted(unsigned char* target, unsigned int size);
    bool readQuotedPart();
    unsigned char nextQuoted();

    void fillValues();
    // The usual case: groups that input and target have room for. Stops at the first other character.
    unsigned int takeWholeGroups(unsigned char* target, unsigned int size);
    // Collects 6 bits; four times that much are three bytes.
    void addValue(unsigned char value);
    // The bytes that an unfinished group has in full.
    void finishGroup();
    unsigned int takeDecoded(unsigned char* target, unsigned int size);
    bool isChecksumRight();

    // Stand in the table for characters without a value: skipped ones are passed over, foreign ones end the data.
    static constexpr unsigned char skipped = 0xFE;
    static constexpr unsigned char foreign = 0xFF;

    ZU_ENCODE_TYPE const type_;
    std::array<unsigned char, 256> values_;
    // For the types that are read by lines this is the parent, else null.
    LineStream* lines_ = nullptr;

    ZuBuffer input_;
    unsigned int position_ = 0;
    unsigned int length_ = 0;
    bool ended_ = false;
    // The parent may end before or behind the data.
    bool isOver_ = false;
    unsigned long long total_ = 0;

    unsigned int group_ = 0;
    unsigned int groupCount_ = 0;
    std::array<unsigned char, 3> decoded_;
    unsigned int decodedCount_ = 0;

    unsigned int lineBytesLeft_ = 0;
    std::optional<bool> hasBase64Counts_;
    bool endSeen_ = false;
    bool isDamaged_ = false;
    bool lineEndDue_ = false;
    // Characters of a cut escape, which stand behind the length of the input.
    unsigned int heldBack_ = 0;
    ZuPtr<ZuHash> checksum_;
};
