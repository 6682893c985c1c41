// Keys and passwords that leave nothing behind in memory.

#pragma once

#include <string.h>

#include <string>

namespace Daxel {

// Also for what can't be a zstring, such as an answer of the host. The length stays.
template <class String>
void wipe(String& text)
{
    explicit_bzero(text.data(), text.size() * sizeof *text.data());
}

// Wiped when it goes. Nothing wipes the buffer that a growing string outgrows, so give it its value in one piece.
template <class String, class Character>
class zstring : public String {
public:
    zstring() = default;

    // Takes over the value and wipes it in the source.
    explicit zstring(String& source) : String(source) { wipe(source); }

    ~zstring() { wipe(*this); }
};

using SecretString = zstring<std::string, char>;

} // namespace Daxel
