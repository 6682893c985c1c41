// Messages and keys as text: a line that says what follows, some lines about it, and Base64 up to the next such line.

#include "openpgp/reader/message_reader.h"

#include "foundation/text_streams/decode_stream.h"

#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>

namespace {

constexpr unsigned int bufferSize = 4096;
constexpr unsigned int lineSize = 1024;

constexpr std::string_view firstLines[] = {
    "-----BEGIN PGP MESSAGE-----",
    "-----BEGIN PGP PUBLIC KEY BLOCK-----",
    "-----BEGIN PGP PRIVATE KEY BLOCK-----",
};

void skipFirstLine(LineStream& lines, bool firstCharRead)
{
    char line[lineSize];
    unsigned int length = 0;
    while ((length = lines.read(line, lineSize)) == 0) {
        if (lines.getStat(nullptr) & ZuStreamState::atEnd)
            throw ZuException(ZuStatus::invalidArgument);
    }
    bool const isKnown = std::ranges::any_of(firstLines, [&](std::string_view text) {
        return std::string_view(line, length) == text.substr(firstCharRead ? 1 : 0);
    });
    if (!isKnown)
        throw ZuException(ZuStatus::invalidArgument);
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

} // namespace

// The checksum behind the data isn't looked at: newer programs leave it out.
ZuPtr<ZuStream> PGPExtractArchive::decodeStream(ZuStream* stream, bool firstCharRead)
{
    if (!stream)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<LineStream> const lines =
        LineStream::create(stream, LineStream::trimsEnds | LineStream::holdsBackBase64, bufferSize);
    skipFirstLine(*lines, firstCharRead);
    std::string const comment = readComment(*lines);
    if (!comment.empty())
        rootFolder_->setComment(wideFromNative(comment).c_str());
    return DecodeStream::create(lines, ZU_ENCODE_RADIX64, bufferSize);
}
