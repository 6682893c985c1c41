/*
 * Writes bytes as 7-bit text to a parent stream. Forms with an alphabet turn three bytes into four
 * characters, the others go through encodeText, and both collect a line in line_ that writeLine
 * completes and sends on. One or two bytes that don't fill a group wait in pending_ for the next
 * write. Only close writes them and the last line, and nothing can be written after it.
 */
#include "foundation/text_streams/encode_stream.h"

#include "foundation/streams/buffered_stream.h"
#include "foundation/streams/caller_buffer.h"
#include "foundation/text_streams/alphabets.h"

#include <algorithm>

namespace {

// One character for the count and 60 for 45 bytes. The 76 characters of the other lines hold 57
// bytes.
constexpr unsigned int countedLineLength = 1 + 60;
constexpr unsigned int lineLength = 76;

// Quoted forms have CRLF whatever the caller wants. Wrapped text and lines with a count can't do
// without a line end, so they get one if none is chosen. For the rest, none means one unbroken
// text.
std::string_view lineEnd(ZU_ENCODE_TYPE type, ZU_EOL eol)
{
    bool const isQuoted = type == ZU_ENCODE_QUOTED || type == ZU_ENCODE_QUOTED_WORD;
    if (isQuoted || (type == ZU_ENCODE_WRAPPED && eol == ZU_EOL_NONE))
        eol = ZU_EOL_CRLF;
    else if (countsBytes(type) && eol == ZU_EOL_NONE)
        eol = ZU_EOL_CR;
    switch (eol) {
    case ZU_EOL_CRLF:
        return "\r\n";
    case ZU_EOL_CR:
    case ZU_EOL_CR_2:
        return "\r";
    case ZU_EOL_LF:
        return "\n";
    default:
        return "";
    }
}

ZuPtr<ZuStream> throughBuffer(ZuStream* parent, unsigned int size)
{
    return size == 0 ? ZuPtr<ZuStream>(parent) : ZuPtr<ZuStream>(BufferedStream::create(parent, size));
}

} // namespace

ZuPtr<EncodeStream> EncodeStream::create(ZuStream* parent, ZU_ENCODE_TYPE type, ZU_EOL eol, unsigned int bufferSize)
{
    // BinHex lies within the range but can't be written here, so it is left out by name.
    bool const isKnown = type >= ZU_ENCODE_UU_SPACE && type <= ZU_ENCODE_RADIX64 && type != ZU_ENCODE_BINHEX;
    if (!parent || !isKnown)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<EncodeStream>(parent, type, eol, bufferSize);
}

EncodeStream::EncodeStream(ZuStream* parent, ZU_ENCODE_TYPE type, ZU_EOL eol, unsigned int bufferSize)
    : FilteredStream(throughBuffer(parent, bufferSize)), type_(type), eol_(lineEnd(type, eol)),
      alphabet_(alphabetOf(type)), isBuffered_(bufferSize != 0)
{
    if (type == ZU_ENCODE_RADIX64)
        checksum_ = zuCreateHash(nullptr, ZU_HASH_CRC24);
    beginLine();
}

EncodeStream::~EncodeStream()
{
    // An exception that leaves a destructor ends the program. After an earlier close this does
    // nothing.
    try {
        close();
    } catch (...) {
        // Whoever wants to know calls close.
    }
}

unsigned int EncodeStream::write(void const* buffer, unsigned int size)
{
    if (!parent_)
        throw ZuException(ZuStatus::missingObject);
    requireBuffer(buffer, size);
    auto const* const data = static_cast<unsigned char const*>(buffer);
    if (alphabet_.empty())
        encodeText(data, size);
    else
        encodeBytes(data, size);
    total_ += size;
    return size;
}

void EncodeStream::encodeBytes(unsigned char const* data, unsigned int size)
{
    if (checksum_)
        checksum_->calculate(data, size);
    // Completes the group left by the last write. With 2 bytes pending and 5 new ones, the first
    // completes it, three are encoded directly and one waits again.
    for (; pendingCount_ > 0 && size > 0; --size) {
        pending_[pendingCount_++] = *data++;
        if (pendingCount_ == 3) {
            pendingCount_ = 0;
            encodeGroup(pending_.data(), 3);
        }
    }
    for (; size >= 3; size -= 3, data += 3)
        encodeGroup(data, 3);
    // If the group above is still open, size is 0 by now and nothing is copied.
    std::copy_n(data, size, pending_.begin() + pendingCount_);
    pendingCount_ += size;
}

// The bytes of the group beyond count have to be 0.
void EncodeStream::encodeGroup(unsigned char const* group, unsigned int count)
{
    // The bytes 77, 97 and 110 form 24 bits, which are cut into the values 19, 22, 5 and 46, or
    // "TWFu" in Base64.
    unsigned int const bits = group[0] << 16 | group[1] << 8 | group[2];
    char* const to = line_.data() + fill_;
    for (int i = 0; i < 4; ++i)
        to[i] = alphabet_[bits >> (18 - 6 * i) & 63];
    // The other forms fill up with the character for 0, which is there already.
    bool const isBase64 = alphabet_[0] == 'A';
    // A number of bytes needs one character more than that, and the rest is padding: the single
    // byte 77 becomes "TQ==".
    if (isBase64)
        std::fill(to + 1 + count, to + 4, '=');
    fill_ += 4;
    lineBytes_ += count;
    // Groups of 4 reach both limits exactly, 61 from a start of 1 and 76 from 0.
    if (fill_ >= (countsBytes(type_) ? countedLineLength : lineLength))
        writeLine();
}

void EncodeStream::finishBytes()
{
    if (pendingCount_ > 0) {
        std::fill(pending_.begin() + pendingCount_, pending_.end(), 0);
        encodeGroup(pending_.data(), std::exchange(pendingCount_, 0));
    }
    if (lineBytes_ > 0)
        writeLine();
    // A line of no bytes ends the data. In Base64 that is left to who writes the lines around them.
    if (countsBytes(type_) && type_ != ZU_ENCODE_UU_BASE64)
        writeLine();
    // Goes directly to encodeGroup, since encodeBytes would change the checksum while writing it.
    if (checksum_) {
        ZuBuffer value;
        checksum_->getHashValue(value);
        append('=');
        encodeGroup(value.bytes(), value.size());
        writeLine();
    }
}

void EncodeStream::beginLine()
{
    // The first place is kept free for the count, which is known only when the line is complete.
    fill_ = countsBytes(type_) ? 1 : 0;
    lineBytes_ = 0;
}

void EncodeStream::writeLine()
{
    if (countsBytes(type_))
        line_[0] = alphabet_[lineBytes_];
    std::copy(eol_.begin(), eol_.end(), line_.begin() + fill_);
    unsigned int const size = fill_ + eol_.size();
    // Starts the next line before writing, so that a failed write doesn't leave the old one to be
    // sent again. The size has to be taken before, as this resets fill_.
    beginLine();
    writeAll(line_.data(), size);
}

unsigned long long EncodeStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    ZuStream& parent = openParent();
    // Apart from asking for the position, only going back to the start is possible. That drops
    // pending bytes and the unfinished line and starts the checksum anew.
    if (offset != 0 || origin > ZU_SEEK_CURRENT)
        throw ZuException(ZuStatus::cannotSeek);
    if (origin == ZU_SEEK_CURRENT)
        return total_;
    parent.seek(0, ZU_SEEK_BEGIN, segment);
    beginLine();
    pendingCount_ = 0;
    lastWasCr_ = false;
    if (checksum_)
        checksum_->reset();
    return total_ = 0;
}

void EncodeStream::close()
{
    if (!parent_)
        return;
    try {
        if (alphabet_.empty())
            finishText();
        else
            finishBytes();
        // Closes only the buffer that the constructor put in between. A parent used directly is
        // just released.
        if (isBuffered_)
            parent_->close();
    } catch (...) {
        // Without this the destructor would call close again and repeat the writing that failed.
        parent_ = nullptr;
        throw;
    }
    parent_ = nullptr;
}

unsigned int EncodeStream::getStat(ZuStat* stat)
{
    using namespace ZuStreamState;
    return openParent().getStat(stat) & ~(readable | canSeek | segmented | shared | readAccess);
}
