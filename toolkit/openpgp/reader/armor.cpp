// Messages and keys as text: a line that says what follows, some lines about it, and Base64 up to the next such line.

#include "openpgp/reader/message_reader.h"

#include "foundation/text_streams/decode_stream.h"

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

ZuPtr<ZuStream> decodeLines(LineStream* lines)
{
    return DecodeStream::create(lines, ZU_ENCODE_RADIX64, bufferSize);
}

// People append exported keys, and what revokes them, to a file that holds some already. Each part has an armor of its
// own; their packets belong together.
class ArmoredKeys : public FilteredStream {
public:
    explicit ArmoredKeys(LineStream* lines) : FilteredStream(decodeLines(lines)), lines_(lines) {}

    unsigned int read(void* buffer, unsigned int size) override
    {
        unsigned int count = 0;
        do
            count = openParent().read(buffer, size);
        while (count == 0 && beginNext());
        return count;
    }
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }

private:
    bool beginNext()
    {
        char line[lineSize];
        while (!(lines_->getStat(nullptr) & ZuStreamState::atEnd)) {
            unsigned int const length = lines_->read(line, lineSize);
            if (std::ranges::find(keyLines, std::string_view(line, length)) == std::end(keyLines))
                continue;
            readComment(*lines_);
            parent_ = decodeLines(lines_);
            return true;
        }
        return false;
    }

    ZuPtr<LineStream> lines_;
};

} // namespace

// The checksum behind the data isn't looked at: newer programs leave it out.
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
    return hasKeys ? ZuPtr<ZuStream>(makeObject<ArmoredKeys>(+lines)) : decodeLines(lines);
}
