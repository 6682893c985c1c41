/*
 * Rewrites the line ends of bytes on their way from or to a parent stream. Reading and writing
 * share translate, which turns one piece at a time into buffer_: read hands that out over as many
 * calls as it takes, write passes it on at once. While total_ is 0, detectText may find that the
 * data aren't text; mode_ then becomes ZU_EOL_NONE for good, and later bytes bypass buffer_.
 * total_ counts source bytes when reading, but translated ones when writing.
 */
#include "foundation/text_streams/eol_translation_stream.h"

#include "foundation/streams/caller_buffer.h"
#include "foundation/streams/hash_stream.h"
#include "foundation/values/text_bytes.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

// translate doesn't check its room. buffer_ holds twice this many bytes, so read and write must
// not hand it a longer piece.
constexpr unsigned int pieceSize = 32768;
constexpr unsigned int largestWrite = 0x3FFFFFFE;

// Unknown modes become ZU_EOL_NONE. A mode that has been through here comes out the same again,
// which clone needs when it passes mode_ to the constructor.
ZU_EOL normalised(ZU_EOL mode)
{
    switch (mode) {
    case ZU_EOL_CRLF:
    case ZU_EOL_CR:
    case ZU_EOL_LF:
    case ZU_EOL_REMOVE:
        return mode;
    case ZU_EOL_CR_2:
        return ZU_EOL_CR;
    default:
        return ZU_EOL_NONE;
    }
}

// ZU_EOL_REMOVE gets the empty string, so translate joins the lines. ZU_EOL_NONE doesn't get this
// far, as translate copies such data before it asks.
std::string_view lineEnd(ZU_EOL mode)
{
    switch (mode) {
    case ZU_EOL_CRLF:
        return "\r\n";
    case ZU_EOL_CR:
        return "\r";
    case ZU_EOL_LF:
        return "\n";
    default:
        return "";
    }
}

} // namespace

ZuPtr<EOLTranslationStream> EOLTranslationStream::create(ZuStream* parent, ZU_EOL mode, unsigned int detectLength)
{
    if (!parent)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<EOLTranslationStream>(parent, mode, detectLength);
}

EOLTranslationStream::EOLTranslationStream(ZuStream* parent, ZU_EOL mode, unsigned int detectLength)
    : FilteredStream(parent), detectLength_(detectLength), mode_(normalised(mode))
{
    // Every byte may become two.
    buffer_.allocate(2 * pieceSize);
}

void* EOLTranslationStream::getInterface(unsigned int id)
{
    return partOf<ZuStream, FilteredStream, EOLTranslationStream>(this, id);
}

void EOLTranslationStream::detectText(unsigned char const* data, unsigned int size)
{
    if (!isText(data, std::min(size, detectLength_)))
        mode_ = ZU_EOL_NONE;
}

unsigned int EOLTranslationStream::translate(unsigned char const* data, unsigned int size)
{
    unsigned char* to = buffer_.bytes();
    if (mode_ == ZU_EOL_NONE) {
        std::memcpy(to, data, size);
        return size;
    }
    std::string_view const eol = lineEnd(mode_);
    for (unsigned char const* const end = data + size; data != end;) {
        unsigned char const* const lineStop =
            std::find_if(data, end, [](unsigned char byte) { return byte == '\r' || byte == '\n'; });
        // A byte between a carriage return and this line end parts the two. With ZU_EOL_LF,
        // "a\r\nb\n" becomes "a\nb\n": the first line feed finds the flag set and adds nothing,
        // then b clears it, so the second one counts.
        lastWasCr_ &= lineStop == data;
        to = std::copy(data, lineStop, to);
        data = lineStop;
        if (data == end)
            break;
        // The line feed behind a carriage return belongs to the same line end, also when it comes with the next piece.
        if (*data == '\r' || !lastWasCr_)
            to = std::copy(eol.begin(), eol.end(), to);
        lastWasCr_ = *data++ == '\r';
    }
    return to - buffer_.bytes();
}

unsigned int EOLTranslationStream::read(void* buffer, unsigned int size)
{
    requireBuffer(buffer, size);
    auto* const target = static_cast<unsigned char*>(buffer);
    unsigned int delivered = 0;
    while (delivered < size) {
        if (bufferPosition_ == buffered_ && mode_ == ZU_EOL_NONE) {
            unsigned int const count = parent_->read(target + delivered, size - delivered);
            if (count == 0)
                break;
            total_ += count;
            delivered += count;
            continue;
        }
        if (bufferPosition_ == buffered_) {
            unsigned char piece[pieceSize];
            unsigned int const count = parent_->read(piece, pieceSize);
            if (count == 0)
                break;
            if (total_ == 0)
                detectText(piece, count);
            total_ += count;
            // With ZU_EOL_REMOVE a piece of nothing but line ends gives 0 bytes. The loop then
            // reads on, since only an empty read from the parent is the end.
            buffered_ = translate(piece, count);
            bufferPosition_ = 0;
        }
        unsigned int const count = std::min(size - delivered, buffered_ - bufferPosition_);
        std::memcpy(target + delivered, buffer_.bytes() + bufferPosition_, count);
        bufferPosition_ += count;
        delivered += count;
    }
    return delivered;
}

unsigned int EOLTranslationStream::write(void const* buffer, unsigned int size)
{
    openParent();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    if (size > largestWrite)
        throw ZuException(ZuStatus::writeTooLarge);
    auto const* data = static_cast<unsigned char const*>(buffer);
    if (total_ == 0 && detectLength_ != 0 && mode_ != ZU_EOL_NONE) {
        detectText(data, size);
        if (auto* const hashing = interfaceOf<HashStream>(static_cast<ZuStream*>(parent_)))
            hashing->setContentType(mode_ == ZU_EOL_NONE ? ZU_CONTENT_BINARY : ZU_CONTENT_TEXT);
    }
    if (mode_ == ZU_EOL_NONE) {
        writeAll(data, size);
        total_ += size;
        return size;
    }
    for (unsigned int left = size; left > 0;) {
        unsigned int const piece = std::min(left, pieceSize);
        unsigned int const translated = translate(data, piece);
        writeAll(buffer_, translated);
        total_ += translated;
        data += piece;
        left -= piece;
    }
    // The caller's count, not the translated one: with ZU_EOL_CRLF the 3 bytes "a\nb" go out as 4,
    // and the answer is 3.
    return size;
}

unsigned long long EOLTranslationStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    ZuStream& parent = openParent();
    bool const isHere = segment == 0 || segment == zuCurrentSegment;
    if (!isHere || offset != 0 || origin > ZU_SEEK_CURRENT)
        throw ZuException(ZuStatus::cannotSeek);
    if (origin == ZU_SEEK_CURRENT)
        return total_;
    parent.seek(startPosition_, ZU_SEEK_BEGIN, startSegment_);
    buffered_ = bufferPosition_ = 0;
    // Left set, the flag would swallow a line feed that opens the data.
    lastWasCr_ = false;
    return total_ = 0;
}

unsigned int EOLTranslationStream::getStat(ZuStat* stat)
{
    unsigned int lost = ZuStreamState::canSeek | ZuStreamState::segmented;
    // The parent may have come to its end while translated bytes still wait in buffer_.
    if (bufferPosition_ < buffered_)
        lost |= ZuStreamState::atEnd;
    return openParent().getStat(stat) & ~lost;
}

ZuPtr<ZuStream> EOLTranslationStream::clone()
{
    ZuStream& parent = openParent();
    ZuPtr<ZuStream> const parentCopy = parent.clone();
    if (!parentCopy)
        return {};
    parentCopy->seek(startPosition_, ZU_SEEK_BEGIN, startSegment_);
    // The new stream is built while its parent stands at the start, and only then does that parent
    // move to the present position. The copy gets the mode as detected, and a total_ above 0 keeps
    // it from judging the data again midway.
    ZuPtr<EOLTranslationStream> const copy = makeObject<EOLTranslationStream>(parentCopy, mode_, detectLength_);
    parentCopy->seek(parent.tell(), ZU_SEEK_BEGIN, parent.getSegment());
    // What was read ahead is only here.
    copy->buffer_ = buffer_;
    copy->buffered_ = buffered_;
    copy->bufferPosition_ = bufferPosition_;
    copy->lastWasCr_ = lastWasCr_;
    copy->total_ = total_;
    return copy;
}
