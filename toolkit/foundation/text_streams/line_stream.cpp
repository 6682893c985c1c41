/*
 * Cuts the bytes of a parent stream into lines, whatever mix of "\r", "\n" and "\r\n" ends them. A
 * read takes its line from buffer_, which refill loads again whenever it runs out, so a line may
 * span several loads. A line that shouldHoldBack picks out goes to pending_ instead, and the
 * following reads empty that before they touch buffer_ again. Since both run ahead of the caller,
 * seek and getStat correct what the parent says.
 */
#include "foundation/text_streams/line_stream.h"

#include <Brimcore/foundation/text_encoding.h>

#include <algorithm>
#include <cstring>

namespace {

bool isLineEnd(unsigned char byte)
{
    return byte == '\r' || byte == '\n';
}

bool isBase64(unsigned char byte)
{
    return (byte >= 'A' && byte <= 'Z') || (byte >= 'a' && byte <= 'z') || (byte >= '0' && byte <= '9') ||
           byte == '+' || byte == '/' || byte == '=';
}

} // namespace

ZuPtr<ZuStream> zuCreateLineStream(ZuStream* parent, unsigned int flags)
{
    constexpr unsigned int bufferSize = 4096;
    return LineStream::create(parent, flags, bufferSize);
}

ZuPtr<LineStream> LineStream::create(ZuStream* parent, unsigned int flags, unsigned int bufferSize)
{
    // An empty buffer would make each refill ask for 0 bytes, and a refill that gets 0 bytes
    // counts as the end.
    if (!parent || bufferSize == 0)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<LineStream>(parent, flags, bufferSize);
}

LineStream::LineStream(ZuStream* parent, unsigned int flags, unsigned int bufferSize)
    : FilteredStream(parent), flags_(flags), awaitsBase64_(flags & holdsBackBase64)
{
    buffer_.allocate(bufferSize);
}

bool LineStream::refill()
{
    position_ = 0;
    count_ = parent_->read(buffer_, buffer_.size());
    parentEnded_ = count_ == 0;
    return !parentEnded_;
}

unsigned int LineStream::read(void* buffer, unsigned int size)
{
    if (!buffer || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    openParent();
    auto* const line = static_cast<unsigned char*>(buffer);
    line[0] = 0;
    if (pending_.size() > 0)
        return takePending(line, size);
    for (;;) {
        unsigned int length = takeLine(line, size);
        // A full buffer has no room for the closing zero, and the line may go on, so the piece is
        // returned as it is. With a size of 4, "abcdef\n" gives "abcd" without a zero, then "ef"
        // with one.
        if (length == size)
            return length;
        // Trimming comes before the Base64 test, where a blank at the end would make the line
        // fail.
        if (flags_ & trimsEnds)
            length = trim(line, length);
        line[length] = 0;
        if (awaitsBase64_ && shouldHoldBack(line, length)) {
            pending_.assign(line, length);
            return 0;
        }
        // Without the look at parentEnded_, skipping empty lines would never stop at the end of
        // the text.
        if (length > 0 || parentEnded_ || !(flags_ & skipsEmptyLines))
            return length;
    }
}

unsigned int LineStream::takeLine(unsigned char* line, unsigned int room)
{
    unsigned int length = 0;
    hadLineEnd_ = false;
    while (length < room && (position_ < count_ || refill())) {
        unsigned char const* const from = buffer_.bytes() + position_;
        unsigned int const available = std::min(count_ - position_, room - length);
        unsigned int const part = std::find_if(from, from + available, isLineEnd) - from;
        std::memcpy(line + length, from, part);
        length += part;
        position_ += part;
        if (part < available) {
            takeLineEnd();
            hadLineEnd_ = true;
            break;
        }
    }
    return length;
}

void LineStream::takeLineEnd()
{
    bool const mayHaveTwo = buffer_.bytes()[position_++] == '\r';
    // The line feed may be the first byte of the next load. Refilling is harmless here, because
    // takeLine has already copied the line out of buffer_.
    if (mayHaveTwo && (position_ < count_ || refill()) && buffer_.bytes()[position_] == '\n')
        ++position_;
}

unsigned int LineStream::takePending(unsigned char* line, unsigned int room)
{
    unsigned int const length = std::min(pending_.size(), room);
    std::memcpy(line, pending_.bytes(), length);
    if (length < room)
        line[length] = 0;
    // The line was held back by a read that had room for it, but this read may have less. What is
    // left stays for the next one.
    if (length == pending_.size())
        pending_.release();
    else
        pending_.assign(pending_.bytes() + length, pending_.size() - length);
    return length;
}

bool LineStream::shouldHoldBack(unsigned char const* line, unsigned int length)
{
    // An empty line ends the header lines that may stand before the Base64.
    if (!std::all_of(line, line + length, isBase64))
        return false;
    // An empty line gets here too, as all_of is true for no bytes: it ends the waiting but isn't
    // held back itself.
    awaitsBase64_ = false;
    return length > 0;
}

unsigned long long LineStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    if (offset > 0)
        throw ZuException(ZuStatus::invalidArgument);
    ZuStream& parent = openParent();
    // With the parent at 4096 and 10 of 4096 loaded bytes used, the answer is 10.
    if (origin == ZU_SEEK_CURRENT)
        return parent.tell() - (count_ - position_);
    if (origin != ZU_SEEK_BEGIN)
        return 0;
    unsigned long long const position = parent.seek(offset, origin, segment);
    position_ = count_ = 0;
    parentEnded_ = false;
    return position;
}

unsigned int LineStream::getStat(ZuStat* stat)
{
    using namespace ZuStreamState;
    unsigned int const state = openParent().getStat(stat) & ~(writable | canSeek | segmented | shared | atEnd);
    bool const hasMore = !parentEnded_ || position_ < count_ || pending_.size() > 0;
    return hasMore ? state : state | atEnd;
}

unsigned int LineStream::trim(unsigned char* line, unsigned int length)
{
    while (length > 0 && (line[length - 1] == ' ' || line[length - 1] == '\t'))
        line[--length] = 0;
    return length;
}
