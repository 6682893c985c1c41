// Messages and keys as text: a line that says what follows, some lines about it, and Base64 up to the next such line.

#include "openpgp/reader/message_reader.h"

#include "foundation/text_streams/decode_stream.h"

#include <Brimcore/crypto/hash.h>
#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>

namespace {

constexpr unsigned int bufferSize = 4096;
constexpr unsigned int lineSize = 1024;

constexpr std::string_view messageLine = "-----BEGIN PGP MESSAGE-----";
constexpr std::string_view keyLines[] = {
    "-----BEGIN PGP PUBLIC KEY BLOCK-----",
    "-----BEGIN PGP PRIVATE KEY BLOCK-----",
};

// Whether keys follow.
bool skipFirstLine(LineStream& lines, bool firstCharRead)
{
    char line[lineSize];
    unsigned int length = 0;
    while ((length = lines.read(line, lineSize)) == 0) {
        if (lines.getStat(nullptr) & ZuStreamState::atEnd)
            throw ZuException(ZuStatus::invalidArgument);
    }
    auto const isLine = [&](std::string_view text) {
        return std::string_view(line, length) == text.substr(firstCharRead ? 1 : 0);
    };
    bool const hasKeys = std::ranges::any_of(keyLines, isLine);
    if (!hasKeys && !isLine(messageLine))
        throw ZuException(ZuStatus::invalidArgument);
    return hasKeys;
}

// The comment may go over several lines, and break within a character.
std::string readComment(LineStream& lines)
{
    constexpr std::string_view commentKey = "Comment: ";
    std::string comment;
    char line[lineSize];
    while (unsigned int const length = lines.read(line, lineSize)) {
        std::string_view const text(line, length);
        if (text.starts_with(commentKey))
            comment += text.substr(commentKey.size());
    }
    return comment;
}

// Gives the Base64 of one block, line by line, and keeps the line that ends it.
class BlockLines : public FilteredStream {
public:
    explicit BlockLines(LineStream* lines) : FilteredStream(lines), lines_(lines) {}

    unsigned int read(void* buffer, unsigned int size) override
    {
        if (isOver_)
            return 0;
        // Long lines come in pieces, and these may begin with any character.
        bool isNew = lines_->hadLineEnd(), afterGap = false;
        unsigned int length = 0;
        while ((length = lines_->read(buffer, size)) == 0 && !(lines_->getStat(nullptr) & ZuStreamState::atEnd))
            isNew = afterGap = true;
        std::string_view const line(static_cast<char const*>(buffer), length);
        isOver_ = length == 0 || (isNew && (line.starts_with('=') || line.starts_with("-----")));
        if (isOver_) {
            lastLine_ = line;
            return 0;
        }
        // Where the last line is missing, the text that follows mostly stands behind a gap.
        bool const isText = afterGap && (length % 4 != 0 || line.find(' ') != line.npos);
        hasMore_ |= isText;
        return isText ? 0 : length;
    }
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }

    // Goes on to the last line. False when more than that was left.
    bool finish()
    {
        char line[lineSize];
        while (!isOver_)
            hasMore_ |= read(line, lineSize) != 0;
        return !hasMore_;
    }
    // Empty when the text just ends.
    std::string const& getLastLine() const { return lastLine_; }

private:
    ZuPtr<LineStream> lines_;
    std::string lastLine_;
    bool isOver_ = false;
    bool hasMore_ = false;
};

// A message, or all blocks with keys: people append exported keys, and what revokes them, to a file that holds some
// already. Each part has an armor of its own; their packets belong together.
class ArmoredPackets : public FilteredStream {
public:
    ArmoredPackets(LineStream* lines, bool hasKeys) : FilteredStream(nullptr), lines_(lines), hasKeys_(hasKeys)
    {
        beginBlock();
    }

    unsigned int read(void* buffer, unsigned int size) override
    {
        while (!isOver_) {
            if (unsigned int const count = openParent().read(buffer, size)) {
                checksum_->calculate(buffer, count);
                return count;
            }
            // Whoever reads on after a failure must not take it for the end.
            isDamaged_ = isDamaged_ || !isBlockIntact();
            if (isDamaged_)
                throw ZuException(ZuStatus::wrongCheckValue);
            isOver_ = !(hasKeys_ && beginNext());
        }
        return 0;
    }
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }

private:
    void beginBlock()
    {
        block_ = makeObject<BlockLines>(+lines_);
        parent_ = DecodeStream::create(block_, ZU_ENCODE_BASE64, bufferSize);
        checksum_ = zuCreateHash(nullptr, ZU_HASH_CRC24);
    }

    // A character that is none of Base64 ends the data, too, and would hide what follows. Newer programs write no
    // checksum.
    bool isBlockIntact()
    {
        constexpr std::size_t checksumLength = 5;
        bool const isWhole = block_->finish();
        std::string const& last = block_->getLastLine();
        if (!last.starts_with('=') || last.size() != checksumLength)
            return isWhole || last.empty();
        ZuBuffer written, found;
        zuBase64Decode(written, last.data() + 1, checksumLength - 1);
        checksum_->getHashValue(found);
        return std::ranges::equal(written.span(), found.span());
    }

    bool beginNext()
    {
        char line[lineSize];
        std::string_view text = block_->getLastLine();
        while (std::ranges::find(keyLines, text) == std::end(keyLines)) {
            if (lines_->getStat(nullptr) & ZuStreamState::atEnd)
                return false;
            text = {line, lines_->read(line, lineSize)};
        }
        lines_->holdBackBase64Again();
        readComment(*lines_);
        beginBlock();
        return true;
    }

    ZuPtr<LineStream> const lines_;
    bool const hasKeys_;
    ZuPtr<BlockLines> block_;
    ZuPtr<ZuHash> checksum_;
    bool isDamaged_ = false;
    bool isOver_ = false;
};

} // namespace

ZuPtr<ZuStream> PGPExtractArchive::decodeStream(ZuStream* stream, bool firstCharRead)
{
    if (!stream)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<LineStream> const lines =
        LineStream::create(stream, LineStream::trimsEnds | LineStream::holdsBackBase64, bufferSize);
    bool const hasKeys = skipFirstLine(*lines, firstCharRead);
    std::string const comment = readComment(*lines);
    if (!comment.empty() && rootFolder_->getComment().empty())
        rootFolder_->setComment(wideFromNative(comment).c_str());
    return makeObject<ArmoredPackets>(+lines, hasKeys);
}
