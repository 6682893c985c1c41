// Around a message as text stand lines that say what it is, and the archive's comment.

#include "openpgp/writer/message_writer.h"

#include <Brimcore/foundation/text_conversion.h>

namespace {

// One blank for each line end or tab.
std::string inOneLine(std::string_view text)
{
    std::string line;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text.substr(i).starts_with("\r\n"))
            ++i;
        line += std::string_view("\t\n\r").find(text[i]) == text.npos ? text[i] : ' ';
    }
    line.resize(line.find_last_not_of(' ') + 1);
    return line;
}

// Readers join the lines again, but trim their ends: a line never ends in a blank.
std::string commentLines(std::string const& comment)
{
    constexpr std::size_t lineLength = 65;

    std::string lines;
    std::string const text = inOneLine(comment);
    for (std::string_view rest = text; !rest.empty();) {
        std::size_t end = rest.size();
        if (end > lineLength) {
            end = rest.find_last_not_of(' ', lineLength - 1) + 1;
            // So many blanks in a row fit into no line.
            if (end == 0) {
                rest.remove_prefix(rest.find_first_not_of(' ') - 1);
                continue;
            }
        }
        lines.append("Comment: ").append(rest.substr(0, end)).append("\n");
        rest.remove_prefix(end);
    }
    return lines;
}

std::span<unsigned char const> bytesOf(std::string_view text)
{
    return {reinterpret_cast<unsigned char const*>(text.data()), text.size()};
}

} // namespace

void PGPCreateArchive::writeArmorHeader()
{
    std::string const comment = nativeFromWide(rootFolder_->getComment().view());
    writeInside(
        bytesOf("-----BEGIN PGP MESSAGE-----\nVersion: Zelmor Brimcore 10.0 (Mac)\n" + commentLines(comment) + "\n"));
}

void PGPCreateArchive::writeArmorEnd()
{
    writeInside(bytesOf("-----END PGP MESSAGE-----\n"));
}
