#include "codecs/deflate/code_lengths.h"

#include <algorithm>

namespace {

constexpr std::uint8_t extraBits[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 3, 7};

// Lengths that hardly occur come last, where they can be left out.
constexpr std::uint8_t order[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};

constexpr unsigned fewestCodes = 4;
constexpr unsigned longestCode = 7;

constexpr unsigned shortestRun = 3;
constexpr unsigned longestRepeat = 6;
constexpr unsigned mostFewZeros = 10;
constexpr unsigned mostManyZeros = 137; // the format has room for 138

} // namespace

CodeLengths::CodeLengths(std::span<HuffmanCode const> literals, std::span<HuffmanCode const> distances)
    : literalCount_(literals.size()), distanceCount_(distances.size())
{
    // One sequence: a run may go from one table into the other.
    auto const lengthAt = [&](unsigned i) {
        return i < literalCount_ ? literals[i].length : distances[i - literalCount_].length;
    };
    unsigned const count = literalCount_ + distanceCount_;
    for (unsigned start = 0, end; start < count; start = end) {
        unsigned const length = lengthAt(start);
        for (end = start + 1; end < count && lengthAt(end) == length;)
            ++end;
        if (length == 0)
            addZeros(end - start);
        else
            addRun(length, end - start);
    }
    buildHuffmanCodes(frequencies_, longestCode, codes_);
    codeCount_ = symbolCount;
    while (codeCount_ > fewestCodes && codes_[order[codeCount_ - 1]].length == 0)
        --codeCount_;
}

void CodeLengths::add(unsigned symbol, unsigned extra)
{
    ++frequencies_[symbol];
    items_[itemCount_++] = {static_cast<std::uint8_t>(symbol), static_cast<std::uint8_t>(extra)};
}

void CodeLengths::addRun(unsigned length, unsigned count)
{
    add(length);
    --count;
    if (count == shortestRun) {
        add(repeat);
        return;
    }
    // Behind a full repeat the last three are written out.
    while (count > shortestRun) {
        unsigned const repeated = std::min(count, longestRepeat);
        add(repeat, repeated - shortestRun);
        count -= repeated;
    }
    for (; count > 0; --count)
        add(length);
}

void CodeLengths::addZeros(unsigned count)
{
    while (count >= shortestRun) {
        bool const many = count > mostFewZeros;
        unsigned const covered = std::min(count, mostManyZeros);
        add(many ? manyZeros : fewZeros, covered - (many ? mostFewZeros + 1 : shortestRun));
        count -= covered;
    }
    for (; count > 0; --count)
        add(0);
}

// Three bits short of what write takes. It decides the form of a block, and so the bytes that the data compress to.
unsigned CodeLengths::estimatedBits() const
{
    unsigned bits = 14 + 3 * (codeCount_ - 1);
    for (unsigned symbol = 0; symbol < symbolCount; ++symbol)
        bits += frequencies_[symbol] * (codes_[symbol].length + extraBits[symbol]);
    return bits;
}

void CodeLengths::write(BitOutput& output) const
{
    output.writer.put(literalCount_ - firstLengthSymbol, 5);
    output.writer.put(distanceCount_ - 1, 5);
    output.writer.put(codeCount_ - fewestCodes, 4);
    for (unsigned i = 0; i < codeCount_; ++i)
        output.writer.put(codes_[order[i]].length, 3);
    for (Item const item : std::span(items_).first(itemCount_)) {
        output.writer.put(codes_[item.symbol].bits, codes_[item.symbol].length);
        output.writer.put(item.extra, extraBits[item.symbol]);
    }
}
