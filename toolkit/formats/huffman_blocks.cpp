/*
 * Decodes data made of Huffman coded blocks into a repetition window. Each block begins with its
 * number of symbols and its code tables, which startBlock reads; decode then turns symbols into
 * bytes or repetitions. blockSize_ and the tables outlast a call, so decode can stop inside a
 * block and go on there next time.
 */
#include "formats/huffman_blocks.h"

#include <new>

namespace {

void require(bool isSound)
{
    if (!isSound)
        throw ZuException(ZuStatus::damagedData);
}

} // namespace

std::unique_ptr<RepetitionWindow> newRepetitionWindow(std::uint8_t before)
{
    auto* const window = new (std::nothrow) RepetitionWindow(repetitionReach, before);
    if (!window)
        throw ZuException(ZuStatus::outOfMemory);
    return std::unique_ptr<RepetitionWindow>(window);
}

// Stops at the wanted size or at the window's block end, whichever is nearer. The limit is tested
// only between symbols, so a repetition may run beyond it, and the window needs room for that.
void HuffmanBlocks::decode(RepetitionWindow& window, unsigned long long wanted)
{
    constexpr unsigned firstLength = 256, shortest = 3;

    std::uint8_t* next = window.next();
    std::uint8_t const* const end = next + std::min<unsigned long long>(wanted, window.blockEnd() - next);
    // A copy, which can stay in registers while bytes are written.
    HighBits bits = input_.bits;
    while (next < end) {
        if (blockSize_ == 0 || bits.bytesLeft() < 8) [[unlikely]] {
            // startBlock and fill work on the member's bits, so the copy has to be written back
            // before them and fetched again afterwards.
            input_.bits = bits;
            if (blockSize_ == 0)
                startBlock();
            input_.fill();
            bits = input_.bits;
        } else {
            bits.fillFromWord();
        }
        --blockSize_;
        unsigned const symbol = byteCodes_.take(bits);
        if (symbol < firstLength) {
            *next++ = symbol;
            continue;
        }
        unsigned const distanceBits = distanceCodes_.take(bits);
        // The code gives the number of bits in distance - 1, whose highest bit is implied: 0 and 1
        // mean distances 1 and 2, and 5 reads 4 more bits for 17 to 32.
        unsigned const distance =
            1 + (distanceBits < 2 ? distanceBits : (1U << (distanceBits - 1)) + bits.take(distanceBits - 1));
        require(distance <= distances_.furthest);
        unsigned const length = symbol - firstLength + shortest;
        copyRepetition(next, next - distance, distance, length);
        next += length;
    }
    input_.bits = bits;
    window.advanceTo(next);
}

void HuffmanBlocks::startBlock()
{
    constexpr unsigned lengthCountBits = 5, noGap = ~0U;

    input_.fill();
    blockSize_ = input_.bits.take(16);
    // The field has no room for the largest size.
    if (blockSize_ == 0)
        blockSize_ = 1 << 16;
    // The order counts: readCodeLengths decodes with the table built here.
    readCodes(lengthCodes_, lengthSymbols, lengthCountBits, 3);
    readCodeLengths();
    readCodes(distanceCodes_, distances_.symbolCount, distances_.countBits, noGap);
}

template <class Table>
unsigned HuffmanBlocks::readCount(Table& table, unsigned symbolCount, unsigned countBits)
{
    input_.fill();
    unsigned const count = input_.bits.take(countBits);
    if (count == 0) {
        // A count of 0 means that a single symbol makes up the whole table. Its number follows,
        // and callers have no lengths to read.
        unsigned const only = input_.bits.take(countBits);
        require(only < symbolCount);
        table.setOnly(only);
    }
    require(count <= symbolCount);
    return count;
}

template <class Table>
void HuffmanBlocks::readCodes(Table& table, unsigned symbolCount, unsigned countBits, unsigned gapAfter)
{
    constexpr unsigned openEnd = 7;

    unsigned const count = readCount(table, symbolCount, countBits);
    if (count == 0)
        return;
    HighBits& bits = input_.bits;
    // Used for both small tables, so no symbolCount may exceed this size. Symbols without a length
    // stay at 0.
    std::array<std::uint8_t, lengthSymbols + 3> lengths{};
    for (unsigned i = 0; i < count;) {
        input_.fill();
        unsigned length = bits.take(3);
        // From 7 on, each 1 bit adds one and a 0 bit ends: 7 and then 1, 1, 0 make 9. The limit
        // also stops an endless row of ones.
        while (length >= openEnd && bits.take(1) != 0)
            require(++length <= Table::longestCode);
        lengths[i++] = length;
        // Two bits tell how many symbols to pass over: with 2, the next length belongs to symbol
        // 5.
        if (i == gapAfter)
            i += bits.take(2);
    }
    table.build(std::span(lengths).first(symbolCount));
}

void HuffmanBlocks::readCodeLengths()
{
    constexpr unsigned countBits = 9;

    unsigned const count = readCount(byteCodes_, byteSymbols, countBits);
    if (count == 0)
        return;
    HighBits& bits = input_.bits;
    std::array<std::uint8_t, byteSymbols> lengths{};
    for (unsigned i = 0; i < count;) {
        input_.fill();
        unsigned const symbol = lengthCodes_.take(bits);
        if (symbol > 2) {
            lengths[i++] = symbol - 2;
            continue;
        }
        // Symbol 0 is one unused code, 1 a run of 3 to 18, and 2 a run of 20 to 531. Higher
        // symbols are lengths plus 2.
        unsigned const zeros = symbol == 0 ? 1 : symbol == 1 ? bits.take(4) + 3 : bits.take(9) + 20;
        // A run may pass count, but not the end of the table.
        require(zeros <= byteSymbols - i);
        i += zeros;
    }
    byteCodes_.build(lengths);
}
