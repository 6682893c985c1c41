#include "foundation/text_streams/encode_stream.h"

#include <utility>

namespace {

// A "=" behind the text continues its line in the next one.
constexpr unsigned int longestText = 75;

bool isBlank(unsigned char byte)
{
    return byte == ' ' || byte == '\t';
}

} // namespace

void EncodeStream::encodeText(unsigned char const* data, unsigned int size)
{
    for (unsigned char const* const end = data + size; data != end; ++data) {
        bool const wasCr = std::exchange(lastWasCr_, *data == '\r');
        if (*data == '\r' || *data == '\n') {
            if (*data == '\r' || !wasCr)
                hardBreak();
            continue;
        }
        if (isPlain(*data)) {
            if (isBlank(*data) && fill_ >= longestText - 1)
                softBreak();
            append(*data);
        } else {
            if (fill_ >= longestText - 3)
                softBreak();
            appendEscaped(*data);
        }
        if (fill_ >= longestText)
            softBreak();
    }
}

bool EncodeStream::isPlain(unsigned char byte) const
{
    if (type_ == ZU_ENCODE_WRAPPED)
        return true;
    // In the words of mail headers these have a meaning of their own.
    if (type_ == ZU_ENCODE_QUOTED_WORD && (isBlank(byte) || byte == '?' || byte == '_'))
        return false;
    return isBlank(byte) || (byte > 32 && byte < 127 && byte != '=');
}

void EncodeStream::appendEscaped(unsigned char byte)
{
    constexpr char digits[] = "0123456789ABCDEF";
    append('=');
    append(digits[byte >> 4]);
    append(digits[byte & 15]);
}

bool EncodeStream::endsInBlank() const
{
    return fill_ > 0 && isBlank(line_[fill_ - 1]);
}

void EncodeStream::softBreak()
{
    append('=');
    writeLine();
}

void EncodeStream::hardBreak()
{
    // Blanks at the end of a line get lost on the way.
    if (type_ == ZU_ENCODE_QUOTED && endsInBlank())
        appendEscaped(line_[--fill_]);
    writeLine();
}

void EncodeStream::finishText()
{
    if (fill_ == 0)
        return;
    // The last line ends softly, or the reader would find a line end that the text doesn't have.
    if (type_ == ZU_ENCODE_QUOTED)
        softBreak();
    else
        writeLine();
}
