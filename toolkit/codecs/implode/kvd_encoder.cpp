// Imploding for ZIP's method 10. The codes are fixed, so all that can be chosen is which repetitions to use. For a
// block, all positions in reach are sorted by their first two bytes, and the search for a repetition only walks through
// those that begin like the data at hand. A short repetition gives way to a literal when the next position has a
// clearly longer one. The same data always give the same bytes, so the order of the search and its limits must stay as
// they are.

#include "codecs/implode/kvd_encoder.h"

#include "codecs/deflate/huffman_codes.h"

#include <algorithm>

// Each with the bit before it that tells literals from repetitions.
struct KvdSymbols {
    std::array<HuffmanCode, 256> literals;
    // The codes of lengths have their extra bits in them already.
    std::array<HuffmanCode, kvd::endMark + 1> lengths;
    std::array<HuffmanCode, 64> distances;
};

namespace {

template <std::size_t count>
std::array<HuffmanCode, count> codesOf(std::array<std::uint8_t, count> const& sizes)
{
    std::array<HuffmanCode, count> codes;
    std::ranges::transform(sizes, codes.begin(), [](unsigned size) { return HuffmanCode{0, std::uint16_t(size)}; });
    assignCodeBits(codes);
    for (HuffmanCode& code : codes)
        code.bits ^= (1u << code.length) - 1;
    return codes;
}

KvdSymbols makeSymbols(bool isText)
{
    KvdSymbols symbols = {.literals = {}, .lengths = {}, .distances = codesOf(kvd::distanceSizes)};
    auto const textLiterals = codesOf(kvd::textLiteralSizes);
    for (unsigned byte = 0; byte < 256; ++byte) {
        HuffmanCode const literal = isText ? textLiterals[byte] : HuffmanCode{std::uint16_t(byte), 8};
        symbols.literals[byte] = {std::uint16_t(literal.bits << 1), std::uint16_t(literal.length + 1)};
    }
    auto const lengthCodes = codesOf(kvd::lengthSizes);
    for (unsigned i = 0; i < lengthCodes.size(); ++i) {
        auto const [bits, size] = lengthCodes[i];
        unsigned const extraBits = kvd::lengthExtraBits(i);
        for (unsigned extra = 0; extra < 1u << extraBits; ++extra)
            symbols.lengths[kvd::lengthBase(i) + extra] = {std::uint16_t(extra << (size + 1) | bits << 1 | 1),
                                                           std::uint16_t(1 + size + extraBits)};
    }
    return symbols;
}

KvdSymbols const& symbolsFor(bool isText)
{
    static std::array<KvdSymbols, 2> const symbols = {makeSymbols(false), makeSymbols(true)};
    return symbols[isText];
}

} // namespace

KvdEncoder::KvdEncoder(bool isText, unsigned dictionaryBits, zu_write_func* write, void* parameter)
    : symbols_(symbolsFor(isText)), dictionaryBits_(dictionaryBits), dictionarySize_(64u << dictionaryBits),
      output_(std::span(outputBuffer_).first(outputSize), write, parameter)
{
    output_.writer.put(isText | dictionaryBits << 8, 16);
}

bool KvdEncoder::compress()
{
    if (!compressUntil(end_ - longest))
        return true;
    makeRoom();
    return false;
}

bool KvdEncoder::finish()
{
    if (!compressUntil(end_))
        return true;
    auto const [bits, size] = symbols_.lengths[kvd::endMark];
    output_.writer.put(bits, size);
    output_.alignToByte();
    return false;
}

// Answers false when the output has to be taken first.
bool KvdEncoder::compressUntil(unsigned end)
{
    if (!isGrouped_)
        groupPositions(end);
    while (position_ < end) {
        if (output_.isFull(output_.writer)) {
            if (!output_.hasCallback())
                return false;
            output_.writer = output_.handOver(output_.writer);
        }
        putNext(end);
    }
    return true;
}

void KvdEncoder::makeRoom()
{
    std::copy(window_.begin() + blockSize, window_.begin() + windowSize, window_.begin());
    position_ -= blockSize;
    end_ -= blockSize;
    // The first block leaves less than the largest dictionary behind.
    history_ = history_ == 0 ? std::min(blockSize - longest, dictionarySize_) : dictionarySize_;
    isGrouped_ = false;
}

namespace {

// Spreads pairs of bytes over the groups.
template <unsigned groupCount>
unsigned groupOf(std::uint8_t const* bytes)
{
    std::uint16_t const mixed = load<std::uint16_t>(bytes) * 40'503u;
    return mixed * groupCount >> 16;
}

} // namespace

void KvdEncoder::groupPositions(unsigned end)
{
    unsigned const start = position_ - history_;
    groupStarts_.fill(0);
    for (unsigned position = start; position < end; ++position)
        ++groupStarts_[groupOf<groupCount>(&window_[position])];
    std::uint16_t sum = 0;
    for (std::uint16_t& groupStart : groupStarts_)
        groupStart = sum += groupStart;
    for (unsigned position = end; position-- > start;)
        positions_[--groupStarts_[groupOf<groupCount>(&window_[position])]] = position;
    isGrouped_ = true;
}

// The longest repetition, and the nearest among equals; but of those that reach the limit the farthest, which comes
// first.
KvdEncoder::Repetition KvdEncoder::find(unsigned position)
{
    unsigned const most = std::min(longest, end_ - position);
    if (most < kvd::shortestRepetition)
        return {};
    std::uint8_t const* const wanted = &window_[position];
    std::uint16_t& groupStart = groupStarts_[groupOf<groupCount>(wanted)];
    // The position itself stands in its group, so the loops end there at the latest.
    while (positions_[groupStart] + dictionarySize_ <= position)
        ++groupStart;
    Repetition best = {kvd::shortestRepetition, 0};
    std::uint16_t const* candidate = &positions_[groupStart];
    for (; *candidate + 2u <= position; ++candidate) {
        std::uint8_t const* const source = &window_[*candidate];
        // Whatever is shorter than the best shows it there.
        if (load<std::uint16_t>(source + best.length - 2) != load<std::uint16_t>(wanted + best.length - 2))
            continue;
        unsigned const length = commonLength(source, wanted, most);
        if (length < best.length)
            continue;
        best = {length, position - *candidate};
        if (length == longest)
            break;
    }
    return best.distance > 0 ? best : Repetition();
}

bool KvdEncoder::isWorthwhile(Repetition repetition) const
{
    // A pair of bytes has fewer bits for its distance.
    return repetition.length > kvd::shortestRepetition ||
           (repetition.length == kvd::shortestRepetition && repetition.distance <= 256);
}

void KvdEncoder::putNext(unsigned end)
{
    // Longer ones are taken without a look at what the next position has to offer.
    constexpr unsigned longEnough = 8;
    constexpr unsigned nearDistance = 129;

    Repetition const repetition = next_.length > 0 ? next_ : find(position_);
    next_ = {};
    bool isUsed = isWorthwhile(repetition);
    if (isUsed && repetition.length < longEnough && position_ + 1 < end) {
        Repetition const next = find(position_ + 1);
        // One more byte doesn't pay for a literal and another distance when this one is short.
        if (next.length > repetition.length + (repetition.distance <= nearDistance)) {
            next_ = next;
            isUsed = false;
        }
    }
    if (isUsed)
        return putRepetition(repetition);
    auto const [bits, size] = symbols_.literals[window_[position_++]];
    output_.writer.put(bits, size);
}

void KvdEncoder::putRepetition(Repetition repetition)
{
    auto const [lengthBits, lengthSize] = symbols_.lengths[repetition.length];
    unsigned const extraBits = kvd::distanceExtraBits(repetition.length, dictionaryBits_);
    unsigned const distance = repetition.distance - 1;
    auto const [distanceBits, distanceSize] = symbols_.distances[distance >> extraBits];
    unsigned const extra = distance & ((1u << extraBits) - 1);
    output_.writer.put(lengthBits | (distanceBits | extra << distanceSize) << lengthSize,
                       lengthSize + distanceSize + extraBits);
    position_ += repetition.length;
}
