// Decodes ZIP's method 10, whose form kvd_codes.h tells. A table finds each code by the next bits of the input, as for
// deflate. Input comes in pieces that may end anywhere, so a symbol is decoded from whatever bits are there, and only
// counts when it didn't need more than that.

#include "codecs/implode/kvd_decoder.h"

#include "codecs/inflate/decoding_tables.h"

// The input has the bits of all codes inverted, and so has to be what is looked up here.
struct KvdTables {
    CodeTable<256, 10, 13> textLiterals;
    CodeTable<16, 7, 7> lengths;
    CodeTable<64, 8, 8> distances;
};

namespace {

using Stop = KvdDecoder::Stop;

template <class Table, std::size_t count, class Meaning>
void fill(Table& table, std::array<std::uint8_t, count> const& sizes, Meaning meaningOf)
{
    std::array<CodeEntry, count> meanings;
    for (unsigned symbol = 0; symbol < count; ++symbol)
        meanings[symbol] = meaningOf(symbol);
    fillCodeTable(table.entries, table.indexBits, sizes, meanings);
}

KvdTables const& tables()
{
    static KvdTables const tables = [] {
        KvdTables tables;
        auto const itself = [](unsigned symbol) { return CodeEntry{symbol << 16}; };
        fill(tables.textLiterals, kvd::textLiteralSizes, itself);
        fill(tables.distances, kvd::distanceSizes, itself);
        fill(tables.lengths, kvd::lengthSizes,
             [](unsigned code) { return CodeEntry{kvd::lengthBase(code) << 16 | kvd::lengthExtraBits(code)}; });
        return tables;
    }();
    return tables;
}

} // namespace

KvdDecoder::KvdDecoder() : tables_(tables()) {}

Stop KvdDecoder::decode(std::span<std::uint8_t const>& input)
{
    bits_.next = input.data();
    bits_.end = input.data() + input.size();
    Stop stop = dictionaryBits_ == 0 ? readHeader() : Stop::blockDone;
    if (dictionaryBits_ != 0)
        stop = isText_ ? decodeSymbols<true>() : decodeSymbols<false>();
    // What was read too much came with this input: of earlier ones only the beginning of a symbol can be left.
    if (stop == Stop::blockDone || stop == Stop::finished)
        bits_.giveBack();
    input = {bits_.next, bits_.end};
    return stop;
}

Stop KvdDecoder::readHeader()
{
    // Even empty data have four bytes.
    if (!bits_.has(32))
        return Stop::needsInput;
    unsigned const literalMode = bits_.take(8);
    unsigned const dictionaryBits = bits_.take(8);
    if (dictionaryBits < kvd::smallestDictionaryBits || dictionaryBits > kvd::largestDictionaryBits)
        return Stop::badDictionary;
    if (literalMode > 1)
        return Stop::badLiteralMode;
    dictionaryBits_ = dictionaryBits;
    isText_ = literalMode == 1;
    return Stop::blockDone;
}

// A symbol counts only once all its bits are there. Those that stand behind the input's last one may be anything; they
// can't make a symbol end before them.
template <bool isText>
Stop KvdDecoder::decodeSymbols()
{
    BitReader bits = bits_;
    unsigned const dictionaryBits = dictionaryBits_;
    std::uint8_t* next = window_.next();
    std::uint8_t const* const blockEnd = window_.blockEnd();
    Stop stop = Stop::blockDone;
    while (next < blockEnd) {
        bits.fill();
        std::uint64_t symbol = bits.bits >> 1;
        if (!(bits.bits & 1)) {
            CodeEntry const literal =
                isText ? tables_.textLiterals.find(~symbol) : CodeEntry{static_cast<unsigned>(symbol & 0xFF) << 16 | 8};
            if (1 + literal.size() > bits.count) {
                stop = Stop::needsInput;
                break;
            }
            *next++ = literal.value();
            bits.drop(1 + literal.size());
            continue;
        }
        // The extra bits aren't inverted.
        CodeEntry const lengthEntry = tables_.lengths.find(~symbol);
        unsigned const length = lengthEntry.valueIn(symbol);
        unsigned size = 1 + lengthEntry.size();
        if (length == kvd::endMark && size <= bits.count) {
            bits.drop(size);
            stop = Stop::finished;
            break;
        }
        symbol >>= lengthEntry.size();
        CodeEntry const distanceEntry = tables_.distances.find(~symbol);
        symbol >>= distanceEntry.size();
        unsigned const extraBits = kvd::distanceExtraBits(length, dictionaryBits);
        size += distanceEntry.size() + extraBits;
        if (size > bits.count) {
            stop = Stop::needsInput;
            break;
        }
        unsigned const distance = (distanceEntry.value() << extraBits | (symbol & ((1u << extraBits) - 1))) + 1;
        copyRepetition(next, next - distance, distance, length);
        next += length;
        bits.drop(size);
    }
    window_.advanceTo(next);
    bits_ = bits;
    return stop;
}
