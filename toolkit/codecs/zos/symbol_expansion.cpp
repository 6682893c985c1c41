// The expansion that z/Architecture processors do for ZIP method 16. The data are symbols of 9 to 13 bits, the highest
// bit first. Those up to 255 are bytes; the others stand for an entry of the dictionary, which holds the end of its
// text and names the symbol that the text begins with.

#include <Brimcore/codecs/codec_library.h>

#include <algorithm>
#include <cstring>

namespace {

// At most 255 bytes in front, the largest offset an entry can hold, and 5 of the entry's own.
constexpr std::uint32_t longestText = 260;
constexpr std::int32_t damaged = -1;
constexpr std::uint32_t entrySize = 8;

// Lies at the front of the caller's work area, with the input buffer right behind it. Of bits,
// just the low bitCount ones are still to be used; what is above them has been taken and is masked
// off.
struct Expander {
    zu_read_func* read;
    void* parameter;
    std::uint8_t const* dictionary;
    std::uint32_t capacity;
    std::uint32_t next, end;
    std::uint32_t bits;
    // What of a text the caller had no room for.
    std::uint16_t pendingEnd, pendingNext;
    std::uint8_t bitCount;
    std::uint8_t symbolBits;
    std::uint8_t pending[longestText];

    std::uint8_t* input() { return reinterpret_cast<std::uint8_t*>(this + 1); }

    bool takeSymbol(std::uint16_t& symbol)
    {
        // At most 12 bits are left when a byte is added, so no more than 20 are ever waiting. With
        // 9-bit symbols, 0x20 0xC0 gives 0x41 and leaves 7 bits. An incomplete symbol at the end
        // of the input isn't returned.
        while (bitCount < symbolBits) {
            if (next == end) {
                next = 0;
                end = read(input(), capacity, parameter);
                if (end == 0)
                    return false;
            }
            bits = bits << 8 | input()[next++];
            bitCount += 8;
        }
        bitCount -= symbolBits;
        symbol = bits >> bitCount & ((1u << symbolBits) - 1);
        return true;
    }
};
static_assert(sizeof(Expander) == 312);

} // namespace

std::uint32_t zuGetZOSCMPSCBufferSize()
{
    return sizeof(Expander) + longestText;
}

// Builds a text from its end to its beginning, since each entry names the symbol in front of its
// own bytes. The first entry's offset and count give the whole length. An entry 40 41 42 43 00 00
// 00 01 has 2 bytes, 42 43, at offset 1 and the predecessor 0x41, so the text is 41 42 43 and 3 is
// returned.
std::int32_t CMPSC_ExpandSymbol(std::uint16_t symbol, std::uint8_t const* dictionary, std::uint8_t* out)
{
    if (symbol < 256) {
        *out = static_cast<std::uint8_t>(symbol);
        return 1;
    }
    std::uint32_t length = 0;
    // Each step but the last adds a byte at least; longer chains go round in circles.
    for (std::uint32_t step = 0; step < longestText; ++step) {
        std::uint8_t const* const entry = dictionary + entrySize * symbol;
        // Below 8, the first byte is the count of an entry that begins a text and has no
        // predecessor.
        bool const isFirstText = symbol < 256 || entry[0] < 8;
        std::uint32_t const count = symbol < 256 ? 1 : isFirstText ? entry[0] : entry[0] >> 5;
        std::uint32_t const offset = isFirstText ? 0 : entry[7];
        if (count == 0 || (!isFirstText && count > 5))
            return damaged;
        if (step == 0) {
            length = offset + count;
            if (length > longestText)
                return damaged;
            // Bytes that no entry of the chain covers come out as 0.
            std::memset(out, 0, length);
        }
        // Later entries must stay within the length that the first one set, as that is what the
        // caller is told.
        if (offset + count > length)
            return damaged;
        if (symbol < 256)
            *out = static_cast<std::uint8_t>(symbol);
        else
            std::copy_n(entry + (isFirstText ? 1 : 2), count, out + offset);
        if (isFirstText)
            return static_cast<std::int32_t>(length);
        symbol = (entry[0] & 0x1F) << 8 | entry[1];
    }
    return damaged;
}

void* zuzoscmpsc_init(zu_read_func* read, std::uint32_t workSize, void* work, std::uint8_t symbolBits,
                      std::uint8_t const* dictionary, void* parameter)
{
    // The dictionary ends behind the symbols of 13 bits.
    if (!work || !read || !dictionary || workSize < zuGetZOSCMPSCBufferSize() || symbolBits == 0 || symbolBits > 13)
        return nullptr;
    auto* const expander = static_cast<Expander*>(work);
    *expander = {};
    expander->read = read;
    expander->parameter = parameter;
    expander->dictionary = dictionary;
    expander->capacity = workSize - sizeof(Expander);
    expander->symbolBits = symbolBits;
    expander->end = read(expander->input(), expander->capacity, parameter);
    return work;
}

std::int32_t zuzoscmpsc_read(void* work, std::uint8_t* out, std::uint32_t size, std::uint32_t* count)
{
    if (size == 0)
        return 0;
    if (!work || !out || !count)
        return damaged;
    Expander& expander = *static_cast<Expander*>(work);
    *count = 0;
    while (*count < size) {
        std::uint32_t const room = size - *count;
        if (std::uint32_t const pending = expander.pendingEnd - expander.pendingNext; pending > 0) {
            std::uint32_t const taken = std::min(pending, room);
            std::copy_n(expander.pending + expander.pendingNext, taken, out + *count);
            expander.pendingNext += taken;
            *count += taken;
            continue;
        }
        std::uint16_t symbol;
        // Still 0: the caller knows the end by *count being less than size.
        if (!expander.takeSymbol(symbol))
            return 0;
        // Expanding straight into out needs room for the longest text, as the length isn't known
        // yet. Otherwise the text goes to pending, and the loop hands out what fits: with room for
        // 2 of 3 bytes, the third waits for the next call.
        bool const fits = room > longestText;
        std::int32_t const length =
            CMPSC_ExpandSymbol(symbol, expander.dictionary, fits ? out + *count : expander.pending);
        if (length < 0)
            return damaged;
        if (fits) {
            *count += length;
        } else {
            expander.pendingNext = 0;
            expander.pendingEnd = length;
        }
    }
    return 0;
}
