/*
 * Stores what an exception tells besides its status, without letting a failure to store it take
 * the place of the error being reported.
 */
#include <Brimcore/foundation/exception.h>

#include <Brimcore/foundation/text_conversion.h>

ZuException::ZuException(unsigned int status, wchar_t const* text) noexcept : status_(status)
{
    if (!text)
        return;
    // An exception leaving a noexcept constructor would end the program, so without memory for the
    // text the status travels alone and hasText_ says so.
    try {
        text_ = text;
        hasText_ = 1;
    } catch (...) {
        hasText_ = 0;
    }
}

void ZuException::setSource(char const* file, long line) noexcept
{
    try {
        sourceFile_ = ZuString(file, -1, zuCodePageNative);
        sourceLine_ = line;
    } catch (...) {
        // The position only helps whoever reads it: losing it must not replace the failure.
        sourceLine_ = 0;
    }
}

ZuFileException::ZuFileException(unsigned int status, wchar_t const* fileName, unsigned int systemError)
    : ZuException(status), systemError_(systemError)
{
    text_ = fileName;
}
