/*
 * Searches a block for a 4-byte value by comparing bytes as text. Both public functions share find
 * and differ only in the end from which they search.
 */
#include "foundation/values/signature_search.h"

#include <bit>
#include <string_view>

namespace {

enum class Which { first, last };

unsigned char const* find(Which which, unsigned char const* data, unsigned int length, unsigned int signature,
                          bool littleEndian)
{
    // Gives the value the byte order of the data. On a little-endian machine 0x01020304 lies in
    // memory as 04 03 02 01, and is swapped if 01 02 03 04 is wanted.
    if (littleEndian != (std::endian::native == std::endian::little))
        signature = __builtin_bswap32(signature);
    std::string_view const wanted(reinterpret_cast<char const*>(&signature), sizeof signature);
    // Null data is searched as an empty text, which has no match.
    std::string_view const text(reinterpret_cast<char const*>(data), data ? length : 0);
    std::size_t const position = which == Which::first ? text.find(wanted) : text.rfind(wanted);
    return position == text.npos ? nullptr : data + position;
}

} // namespace

unsigned char const* BufferUtil::findSignature(unsigned char const* data, unsigned int length, unsigned int signature,
                                               bool littleEndian)
{
    return find(Which::first, data, length, signature, littleEndian);
}

unsigned char const* BufferUtil::findLastSignature(unsigned char const* data, unsigned int length,
                                                   unsigned int signature, bool littleEndian)
{
    return find(Which::last, data, length, signature, littleEndian);
}
