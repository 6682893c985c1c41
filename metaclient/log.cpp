#include "log.h"

#include "settings.h"

#include <cstdarg>
#include <cstdio>
#include <fcntl.h>
#include <string_view>
#include <unistd.h>

namespace DaxelMeta {

namespace {

constexpr int failuresUntilSilence = 5;

// The number of a closed console goes to the next file that the host opens, and the log would go into that.
bool const hasConsole = fcntl(STDOUT_FILENO, F_GETFD) >= 0;

constexpr std::string_view mask = "***";

// Where the JSON value ends that begins at the given place, also when the text is cut off there.
std::size_t endOfValue(std::string_view text, std::size_t begin)
{
    if (begin < text.size() && text[begin] == '"') {
        for (std::size_t i = begin + 1; i < text.size(); ++i) {
            if (text[i] == '"')
                return i + 1;
            if (text[i] == '\\')
                ++i;
        }
        return text.size();
    }
    return std::min(text.find_first_of(",}] \r\n", begin), text.size());
}

// Only values that begin as told.
void maskValuesOf(std::string_view quotedName, std::string& text, std::string_view beginning = {})
{
    for (std::size_t at = text.find(quotedName); at != text.npos; at = text.find(quotedName, at)) {
        at = text.find_first_not_of(" \t\r\n:", at + quotedName.size());
        if (at == text.npos)
            return;
        if (std::string_view(text).substr(at).starts_with(beginning))
            text.replace(at, endOfValue(text, at) - at, mask);
    }
}

void maskWordsAfter(std::string_view words, std::string& text)
{
    for (std::size_t at = text.find(words); at != text.npos; at = text.find(words, at)) {
        at += words.size();
        text.replace(at, std::min(text.find_first_of(" \r\n", at), text.size()) - at, mask);
    }
}

} // namespace

int netErrorCounter = 0;

void logLine(int level, char const* format, ...)
{
    if (!hasConsole || dmLogLevel < level)
        return;
    std::va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);
    std::string line(std::vsnprintf(nullptr, 0, format, arguments), '\0');
    std::vsnprintf(line.data(), line.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    std::printf("%s\n", maskSecrets(line).c_str());
}

std::string maskSecrets(std::string const& text)
{
    std::string masked = text;
    maskValuesOf("\"access_token\"", masked);
    maskValuesOf("\"recovery_code\"", masked);
    maskWordsAfter("tokenexpire/", masked);
    maskWordsAfter("Authorization: V2 ", masked);
    // On the encrypted private key, and whoever has the key of its SID gets it, passwords can be tried.
    maskValuesOf("\"prikey\"", masked);
    maskValuesOf("\"shash\"", masked);
    maskValuesOf("\"id\"", masked, "\"V2-");
    maskWordsAfter("/V2-", masked);
    return masked;
}

void logNetworkProblem(std::string const& text)
{
    ++netErrorCounter;
    if (netErrorCounter < failuresUntilSilence)
        logLine(2, "%s", text.c_str());
    else if (netErrorCounter == failuresUntilSilence)
        logLine(2, "Too many network problems - further warnings are suppressed until the network functions again.");
}

} // namespace DaxelMeta
