/*
 * Writes one block of tokens in one of three forms: as stored bytes, with the fixed Huffman codes,
 * or with codes built from the block's own symbol counts. writeBlock counts the bytes that the
 * tokens stand for. Small blocks take the fixed codes at once; for larger ones codes are built,
 * and an estimate with them can still lead to storing. Both compressed forms end in writeTokens,
 * behind the header bits, whose order the format fixes.
 */
#include "codecs/deflate/block_writer.h"

#include "codecs/deflate/code_lengths.h"

#include <numeric>

namespace {

enum BlockType { storedData = 0, fixedCodes = 1, ownCodes = 2 };

// Up to this size, codes of its own would cost a block more than they save.
constexpr unsigned mostBytesForFixedCodes = 299;

constexpr unsigned longestCode = 15;

struct Codes {
    std::array<HuffmanCode, symbolCount> symbols;
    std::array<HuffmanCode, distanceSymbolCount> distances;
};

Codes makeFixedCodes()
{
    Codes codes;
    for (unsigned symbol = 0; symbol < symbolCount; ++symbol)
        codes.symbols[symbol].length = symbol < 144 ? 8 : symbol < 256 ? 9 : symbol < 280 ? 7 : 8;
    codes.distances.fill({0, 5});
    assignCodeBits(codes.symbols);
    assignCodeBits(codes.distances);
    return codes;
}

// Up to the last that occurs, the first atLeast in any case.
std::span<std::uint16_t const> usedPart(std::span<std::uint16_t const> counts, std::size_t atLeast)
{
    while (counts.size() > atLeast && counts.back() == 0)
        counts = counts.first(counts.size() - 1);
    return counts;
}

// Makes the best codes for one block; the answer tells the decoder about them.
CodeLengths makeCodes(TokenBuffer const& tokens, Codes& codes)
{
    // CodeLengths::write puts these sizes less 257 and less 1 into 5 bits each, so a shorter part
    // would wrap below zero.
    auto const symbolCounts = usedPart(tokens.symbols, firstLengthSymbol);
    auto const distanceCounts = usedPart(tokens.distances, 1);
    buildHuffmanCodes(symbolCounts, longestCode, codes.symbols);
    buildHuffmanCodes(distanceCounts, longestCode, codes.distances);
    return {std::span(codes.symbols).first(symbolCounts.size()),
            std::span(codes.distances).first(distanceCounts.size())};
}

unsigned estimatedBits(TokenBuffer const& tokens, Codes const& codes, CodeLengths const& lengths)
{
    constexpr unsigned firstWithExtraBits = firstLengthSymbol + 7;
    unsigned bits = lengths.estimatedBits();
    for (unsigned symbol = 0; symbol < symbolCount; ++symbol) {
        // Symbol 265 gives (265 - 257) / 4 - 1 = 1 extra bit. For the first length symbols the
        // unsigned result would wrap, hence their own case.
        unsigned const extra = symbol < firstWithExtraBits ? 0 : (symbol - firstLengthSymbol) / 4 - 1;
        bits += tokens.symbols[symbol] * (codes.symbols[symbol].length + extra);
    }
    for (unsigned symbol = 0; symbol < distanceSymbolCount; ++symbol) {
        unsigned const extra = symbol < 3 ? 0 : symbol / 2 - 1;
        bits += tokens.distances[symbol] * (codes.distances[symbol].length + extra);
    }
    return bits;
}

void writeStored(std::span<std::uint8_t const> data, BitOutput& output)
{
    output.writer.put(storedData, 2);
    output.alignToByte();
    output.writer.put(data.size(), 16);
    // For 300 bytes, 0x012C, this is 0xFED3. The mask drops the upper bits that ~ sets, which have
    // no place in a field of 16 bits.
    output.writer.put(~data.size() & 0xFFFF, 16);
    output.putBytes(data);
}

void writeTokens(TokenBuffer const& tokens, Codes const& codes, BitOutput& output)
{
    // The code and the extra bits of each length that occurs, in one piece.
    struct Piece {
        std::uint32_t bits;
        std::uint32_t length;
    };
    std::array<Piece, longestRelativeLength + 1> lengths;
    // Steps from one symbol's lengths to those of the next: first = 8 gives symbol 265 with 1
    // extra bit, which fills entries 8 and 9. Entries of symbols that don't occur stay
    // uninitialised and must not be read.
    for (unsigned first = 0, count; first < lengths.size(); first += count) {
        auto const [symbol, extraBits] = splitLength(first);
        count = 1u << extraBits;
        if (tokens.symbols[symbol] == 0)
            continue;
        HuffmanCode const code = codes.symbols[symbol];
        for (unsigned extra = 0; extra < count; ++extra)
            lengths[first + extra] = {code.bits | extra << code.length, code.length + extraBits};
    }
    // It has a symbol of its own, though the one before could express it.
    HuffmanCode const longest = codes.symbols[longestLengthSymbol];
    // Has to follow the loop, which may have filled this entry as symbol 284 with extra bits of
    // 31.
    lengths[longestRelativeLength] = {longest.bits, longest.length};

    // The bits go through this copy until the last line puts it back; meanwhile output.writer is
    // out of date.
    BitWriter writer = output.writer;
    auto const putCode = [&](HuffmanCode code) { writer.put(code.bits, code.length); };
    tokens.visit(
        [&] {
            if (output.isFull(writer))
                writer = output.handOver(writer);
        },
        [&](std::uint8_t literal) { putCode(codes.symbols[literal]); },
        [&](unsigned relativeLength, unsigned relativeDistance) {
            Piece const length = lengths[std::min(relativeLength, longestRelativeLength)];
            writer.put(length.bits, length.length);
            // A deflate64 match of 300 bytes goes out as the shared symbol and then 297, the whole
            // relative length rather than what exceeds 255.
            if (tokens.hasLongMatches() && relativeLength >= longestRelativeLength)
                writer.put(relativeLength, 16);
            auto const [symbol, extraBits] = splitDistance(relativeDistance);
            HuffmanCode const code = codes.distances[symbol];
            // For a relative distance of 100, splitDistance answers symbol 13 with 5 extra bits,
            // and the low 5 bits of 100 are 4.
            unsigned const extra = relativeDistance & ((1u << extraBits) - 1);
            writer.put(code.bits | extra << code.length, code.length + extraBits);
        });
    putCode(codes.symbols[endOfBlock]);
    output.writer = writer;
}

} // namespace

void writeBlock(TokenBuffer const& tokens, bool isLast, std::uint8_t const* dataEnd, BitOutput& output)
{
    static Codes const fixed = makeFixedCodes();

    if (output.isFull(output.writer))
        output.writer = output.handOver(output.writer);
    output.writer.put(isLast, 1);

    unsigned const literals = std::accumulate(tokens.symbols.begin(), tokens.symbols.begin() + endOfBlock, 0u);
    unsigned const size = literals + tokens.matchedBytes();
    if (size <= mostBytesForFixedCodes) {
        output.writer.put(fixedCodes, 2);
        writeTokens(tokens, fixed, output);
        return;
    }

    Codes codes;
    CodeLengths const lengths = makeCodes(tokens, codes);
    unsigned const matches = std::accumulate(tokens.distances.begin(), tokens.distances.end(), 0u);
    bool const hasManyMatches = matches >= 2 && tokens.matchedBytes() >= literals / 32;
    // Without dataEnd there are no bytes to copy, so the block stays compressed. With it, 10'000
    // bytes with few matches are stored once the estimate reaches 10'032 bytes.
    if (dataEnd && !hasManyMatches && estimatedBits(tokens, codes, lengths) / 8 >= size + 32) {
        writeStored({dataEnd - size, size}, output);
        return;
    }
    output.writer.put(ownCodes, 2);
    lengths.write(output);
    writeTokens(tokens, codes, output);
}
