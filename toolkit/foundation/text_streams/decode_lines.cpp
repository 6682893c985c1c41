#include "foundation/text_streams/decode_stream.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace {

bool endsData(std::string_view line, ZU_ENCODE_TYPE type)
{
    if (type == ZU_ENCODE_UU_BASE64 && line.starts_with("===="))
        return true;
    // In XXencode and Base64 a line of data may begin with the same letters.
    return line.starts_with("end") && (line.size() == 3 || line[3] == ' ' || line[3] == '\t');
}

unsigned char hexDigit(unsigned char digit)
{
    if (digit >= '0' && digit <= '9')
        return digit - '0';
    digit |= 0x20;
    return digit >= 'a' && digit <= 'f' ? digit - 'a' + 10 : 0;
}

} // namespace

unsigned int DecodeStream::readCountedLines(unsigned char* target, unsigned int size)
{
    unsigned int count = takeDecoded(target, size);
    while (count < size && !ended_) {
        if (lineBytesLeft_ == 0) {
            ended_ = !beginCountedLine();
            continue;
        }
        if (unsigned int const whole = takeWholeGroups(target + count, std::min(size - count, lineBytesLeft_))) {
            count += whole;
            lineBytesLeft_ -= whole;
            continue;
        }
        if (position_ < length_) {
            unsigned char const value = values_[input_.bytes()[position_++]];
            isDamaged_ |= value == foreign;
            if (value > 63)
                continue;
            addValue(value);
        } else {
            // Some encoders leave out the characters that only fill up the last group.
            finishGroup();
            isDamaged_ |= decodedCount_ < lineBytesLeft_;
            lineBytesLeft_ = decodedCount_;
        }
        decodedCount_ = std::min(decodedCount_, lineBytesLeft_);
        lineBytesLeft_ -= decodedCount_;
        count += takeDecoded(target + count, size - count);
    }
    return count;
}

bool DecodeStream::beginCountedLine()
{
    std::string_view line;
    do {
        length_ = parent_->read(input_, input_.size());
        line = {reinterpret_cast<char const*>(input_.bytes()), length_};
        endSeen_ = endsData(line, type_);
        if (line.empty() || endSeen_)
            return false;
    } while (line.starts_with("begin "));
    position_ = 0;
    groupCount_ = 0;
    if (type_ == ZU_ENCODE_UU_BASE64) {
        beginBase64Line(line);
        return true;
    }
    unsigned int const bytes = values_[input_.bytes()[position_++]];
    if (bytes > 63 || bytes / 3 * 4 + 1 > length_)
        return false;
    lineBytesLeft_ = bytes;
    endSeen_ = bytes == 0;
    return bytes > 0;
}

// Such lines come with and without a count of their bytes. The first one tells for all of them: a line that has lost a
// character must not pass for one of the other kind.
void DecodeStream::beginBase64Line(std::string_view line)
{
    unsigned int const count = values_[input_.bytes()[0]];
    bool const fitsCount = count > 0 && count <= 63 && line.size() == 1 + (count + 2) / 3 * 4;
    if (!hasBase64Counts_)
        hasBase64Counts_ = fitsCount;
    if (*hasBase64Counts_) {
        position_ = 1;
        lineBytesLeft_ = fitsCount ? count : 0;
        isDamaged_ |= !fitsCount;
    } else {
        std::size_t const characters = line.find_last_not_of('=') + 1;
        lineBytesLeft_ = characters * 3 / 4;
        isDamaged_ |= line.size() % 4 != 0;
    }
}

unsigned int DecodeStream::readQuoted(unsigned char* target, unsigned int size)
{
    unsigned int count = 0;
    while (count < size && (position_ < length_ || readQuotedPart()))
        if (position_ < length_)
            target[count++] = nextQuoted();
    return count;
}

// A line, or as much of a long one as there is room for. The end of the line before comes first.
bool DecodeStream::readQuotedPart()
{
    if (ended_)
        return false;
    unsigned char* const input = input_.bytes();
    std::copy_n(input + length_, heldBack_, input);
    length_ = position_ = 0;
    if (lineEndDue_)
        input[length_++] = '\n';
    length_ += std::exchange(heldBack_, 0);
    unsigned int const room = input_.size() - length_;
    unsigned int const count = lines_->read(input + length_, room);
    bool const isLineOver = lines_->hadLineEnd();
    ended_ = count == 0 && !isLineOver;
    // The words of a header are one line, whose end doesn't belong to them.
    if (ended_ && lineEndDue_ && type_ == ZU_ENCODE_QUOTED_WORD)
        length_ = 0;
    length_ += count;
    bool const isCut = count == room && !isLineOver;
    if (isCut) {
        // An escape has three characters.
        std::string_view const end(reinterpret_cast<char*>(input) + length_ - 2, 2);
        if (std::size_t const escape = end.find('='); escape != end.npos)
            heldBack_ = 2 - escape;
        length_ -= heldBack_;
    }
    bool const goesOn = count > 0 && !isCut && input[length_ - 1] == '=';
    if (goesOn)
        --length_;
    lineEndDue_ = isLineOver && !goesOn;
    return true;
}

unsigned char DecodeStream::nextQuoted()
{
    auto const nextDigit = [&] { return position_ < length_ ? hexDigit(input_.bytes()[position_++]) : 0; };
    unsigned char const character = input_.bytes()[position_++];
    if (character == '=') {
        unsigned char const high = nextDigit();
        return high << 4 | nextDigit();
    }
    return character == '_' && type_ == ZU_ENCODE_QUOTED_WORD ? ' ' : character;
}
