#include "codecs/inflate/inflate_decoder.h"

#include <algorithm>

namespace {

using Stop = InflateDecoder::Stop;

} // namespace

void InflateDecoder::start(bool isDeflate64)
{
    bits_ = {};
    damage_ = Damage::none;
    phase_ = Phase::blockStart;
    isDeflate64_ = isDeflate64;
    halfDone_ = false;
    decodedBefore_ = 0;
    half_ = position_ = taken_ = 0;
}

Stop InflateDecoder::decode(std::span<std::uint8_t const>& input)
{
    if (halfDone_) {
        decodedBefore_ += position_ - half_;
        half_ = position_ = taken_ = halfEnd() % windowSize;
    }
    bits_.next = input.data();
    bits_.end = input.data() + input.size();
    Progress stop;
    while (!stop)
        stop = position_ == halfEnd() ? Stop::halfDone : advance();
    halfDone_ = stop == Stop::halfDone;
    // Whatever was left of an earlier input began a code that is used up by now, so all of this comes from the present
    // one.
    if (stop == Stop::halfDone || stop == Stop::finished)
        bits_.giveBack();
    input = {bits_.next, bits_.end};
    return *stop;
}

std::span<std::uint8_t const> InflateDecoder::takeOutput(std::size_t limit)
{
    std::span const output(window_.data() + taken_, std::min<std::size_t>(limit, position_ - taken_));
    taken_ += output.size();
    return output;
}

InflateDecoder::Progress InflateDecoder::advance()
{
    switch (phase_) {
    case Phase::blockStart:
        return startBlock();
    case Phase::storedSize:
        return readStoredSize();
    case Phase::storedBytes:
        return copyStored();
    case Phase::codeCounts:
        return readCodeCounts();
    case Phase::packingSizes:
        return readPackingSizes();
    case Phase::codeSizes:
        return readCodeSizes();
    case Phase::symbols:
        return decodeSymbols();
    case Phase::distance:
        return decodeDistance();
    case Phase::repetition:
        return repeat();
    case Phase::finished:
        return Stop::finished;
    case Phase::damaged:
        break;
    }
    return Stop::damaged;
}

Stop InflateDecoder::fail(Damage damage)
{
    damage_ = damage;
    phase_ = Phase::damaged;
    return Stop::damaged;
}

InflateDecoder::Progress InflateDecoder::startBlock()
{
    if (!bits_.has(3))
        return Stop::needsInput;
    isLastBlock_ = bits_.take(1);
    switch (bits_.take(2)) {
    case 0:
        bits_.dropRestOfByte();
        phase_ = Phase::storedSize;
        return {};
    case 1:
        codes_ = fixedCodes(isDeflate64_);
        phase_ = Phase::symbols;
        return {};
    case 2:
        phase_ = Phase::codeCounts;
        return {};
    default:
        return fail(Damage::blockType);
    }
}

InflateDecoder::Progress InflateDecoder::endBlock()
{
    phase_ = isLastBlock_ ? Phase::finished : Phase::blockStart;
    return {};
}

InflateDecoder::Progress InflateDecoder::readStoredSize()
{
    if (!bits_.has(32))
        return Stop::needsInput;
    length_ = bits_.take(16);
    if (bits_.take(16) != (length_ ^ 0xFFFF))
        return fail(Damage::sizes);
    bits_.giveBack();
    phase_ = Phase::storedBytes;
    return {};
}

InflateDecoder::Progress InflateDecoder::copyStored()
{
    std::size_t const size = std::min<std::size_t>({length_, halfEnd() - position_, bits_.bytesLeft()});
    std::copy_n(bits_.next, size, window_.data() + position_);
    bits_.next += size;
    position_ += size;
    length_ -= size;
    if (length_ == 0)
        return endBlock();
    if (bits_.bytesLeft() == 0)
        return Stop::needsInput;
    return {};
}

bool InflateDecoder::Codes::fill(std::span<std::uint8_t const> literalSizes,
                                 std::span<std::uint8_t const> distanceSizes, bool isDeflate64)
{
    return fillCodeTable(literalTable.entries, literalTable.indexBits, literalSizes,
                         isDeflate64 ? deflate64Literals : deflateLiterals) &&
           fillCodeTable(distanceTable.entries, distanceTable.indexBits, distanceSizes, distances);
}

InflateDecoder::Codes const& InflateDecoder::fixedCodes(bool isDeflate64)
{
    // Small files use them, and would take less time than filling the tables.
    static std::array<Codes, 2> const codes = [] {
        std::array<std::uint8_t, literalSymbols> literalSizes;
        std::uint8_t* size = literalSizes.data();
        size = std::fill_n(size, 144, 8);
        size = std::fill_n(size, 112, 9);
        size = std::fill_n(size, 24, 7);
        std::fill_n(size, 8, 8);
        std::array<std::uint8_t, distanceSymbols> distanceSizes;
        distanceSizes.fill(5);
        std::array<Codes, 2> codes;
        codes[false].fill(literalSizes, distanceSizes, false);
        codes[true].fill(literalSizes, distanceSizes, true);
        return codes;
    }();
    return codes[isDeflate64];
}

InflateDecoder::Progress InflateDecoder::readCodeCounts()
{
    if (!bits_.has(14))
        return Stop::needsInput;
    literalCount_ = bits_.take(5) + 257;
    distanceCount_ = bits_.take(5) + 1;
    packingCount_ = bits_.take(4) + 4;
    sizesRead_ = 0;
    phase_ = Phase::packingSizes;
    return {};
}

InflateDecoder::Progress InflateDecoder::readPackingSizes()
{
    // The seldom used ones come last, where they can be left out.
    static constexpr std::uint8_t order[sizeSymbols] = {16, 17, 18, 0, 8,  7, 9,  6, 10, 5,
                                                        11, 4,  12, 3, 13, 2, 14, 1, 15};
    if (sizesRead_ == 0)
        std::fill_n(sizes_.begin(), sizeSymbols, 0);
    for (; sizesRead_ < packingCount_; ++sizesRead_) {
        if (!bits_.has(3))
            return Stop::needsInput;
        sizes_[order[sizesRead_]] = bits_.take(3);
    }
    if (!fillCodeTable(packingTable_.entries, packingTable_.indexBits, std::span(sizes_).first(sizeSymbols),
                       packedSizes))
        return fail(Damage::sizes);
    sizesRead_ = 0;
    phase_ = Phase::codeSizes;
    return {};
}

// The entry for the next bits. More input is needed if its size is beyond the bits that are there.
template <class Table>
CodeEntry InflateDecoder::nextEntry(Table const& table)
{
    if (bits_.count < 32)
        bits_.fill();
    // Bits that are still to come read as 0. That finds the right entry or one that needs more bits than there are.
    return table.find(bits_.bits);
}

InflateDecoder::Progress InflateDecoder::readCodeSizes()
{
    unsigned const wanted = literalCount_ + distanceCount_;
    while (sizesRead_ < wanted) {
        CodeEntry const entry = nextEntry(packingTable_);
        if (entry.size() > bits_.count)
            return Stop::needsInput;
        if (entry.size() == 0)
            return fail(Damage::code);
        unsigned const value = entry.valueIn(bits_.bits);
        bits_.drop(entry.size());
        if (entry.is(CodeEntry::literal)) {
            sizes_[sizesRead_++] = value;
            continue;
        }
        bool const repeatsLast = entry.is(CodeEntry::rare);
        if (value > wanted - sizesRead_ || (repeatsLast && sizesRead_ == 0))
            return fail(Damage::sizes);
        std::fill_n(sizes_.begin() + sizesRead_, value, repeatsLast ? sizes_[sizesRead_ - 1] : 0);
        sizesRead_ += value;
    }
    std::span const sizes(sizes_);
    if (!codes_.fill(sizes.first(literalCount_), sizes.subspan(literalCount_, distanceCount_), isDeflate64_))
        return fail(Damage::sizes);
    phase_ = Phase::symbols;
    return {};
}

InflateDecoder::Progress InflateDecoder::decodeSymbols()
{
    decodeCommonSymbols();
    if (phase_ != Phase::symbols || position_ == halfEnd())
        return {};
    return decodeSymbol();
}

InflateDecoder::Progress InflateDecoder::decodeSymbol()
{
    CodeEntry const entry = nextEntry(codes_.literalTable);
    if (entry.size() > bits_.count)
        return Stop::needsInput;
    if (entry.size() == 0)
        return fail(Damage::code);
    unsigned const value = entry.valueIn(bits_.bits);
    bits_.drop(entry.size());
    if (entry.is(CodeEntry::literal)) {
        window_[position_++] = value;
        return {};
    }
    if (value == 0)
        return endBlock();
    length_ = value;
    phase_ = Phase::distance;
    // Length 3 has a code of its own. Written with the longest one of deflate64, it marks a new start.
    if (value == 3 && entry.size() != entry.codeSize())
        return restart();
    return {};
}

// Behind the mark come whole bytes again, and repetitions see the half as if it had been full: with what the one before
// has in the rest, or zeros.
InflateDecoder::Progress InflateDecoder::restart()
{
    std::uint8_t* const rest = &window_[position_];
    std::size_t const size = halfEnd() - position_;
    if (decodedBefore_ == 0)
        std::fill_n(rest, size, 0);
    else
        std::copy_n(&window_[(position_ + farthest) % windowSize], size, rest);
    bits_.dropRestOfByte();
    return Stop::halfDone;
}

InflateDecoder::Progress InflateDecoder::decodeDistance()
{
    CodeEntry const entry = nextEntry(codes_.distanceTable);
    if (entry.size() > bits_.count)
        return Stop::needsInput;
    if (entry.size() == 0)
        return fail(Damage::code);
    distance_ = entry.valueIn(bits_.bits);
    bits_.drop(entry.size());
    phase_ = Phase::repetition;
    return {};
}

InflateDecoder::Progress InflateDecoder::repeat()
{
    if (distance_ > decodedBefore_ + position_ - half_)
        return fail(Damage::code);
    unsigned const source = (position_ - distance_) % windowSize;
    unsigned const size = std::min({length_, halfEnd() - position_, windowSize - source});
    copyRepetition(&window_[position_], &window_[source], distance_, size);
    position_ += size;
    length_ -= size;
    if (length_ == 0)
        phase_ = Phase::symbols;
    return {};
}

// The tight loop for what nearly all data consist of. It leaves to the careful functions whatever is rare, comes near
// the end of the input or crosses the end of the window.
//
// Each symbol is found by the bits that the one before has left, and finding it takes the most time. So the next entry
// is always looked up before the last one is carried out, and the bits are filled up behind a look-up, while its answer
// is still on the way.
void InflateDecoder::decodeCommonSymbols()
{
    // A filling brings 64 bits, of which it counts 56 or more. A round begins behind a distance, or behind two
    // literals, which take less: that is enough for a length, and for looking up its distance.
    constexpr unsigned brought = 64, counted = 56, longestLength = longestCode + 5, longestDistance = longestCode + 14;
    static_assert(2 * decltype(codes_.literalTable)::indexBits <= longestDistance);
    static_assert(longestDistance + longestLength <= counted);
    static_assert(longestDistance + longestLength + decltype(codes_.distanceTable)::indexBits <= brought);
    // Two fillings, and one before the first round.
    constexpr unsigned inputPerRound = 24;
    constexpr unsigned literalsPerRound = 3;
    // Only a new start in deflate64 ends a half early. Behind it, repetitions could reach too far.
    bool const isStart = decodedBefore_ == 0 && half_ == 0;
    if (bits_.bytesLeft() < inputPerRound || position_ + literalsPerRound > halfEnd() ||
        (!isStart && decodedBefore_ < farthest))
        return;

    FastBitReader in(bits_); // the compiler can keep it in registers
    std::uint8_t const* const inputLimit = bits_.end - inputPerRound;
    std::uint8_t* const window = window_.data();
    std::uint8_t* to = window + position_;
    std::uint8_t* const end = window + halfEnd();
    std::uint8_t* const literalLimit = end - literalsPerRound;
    // At first there is nothing before the window. Later, what would lie there is at its end.
    std::size_t const sourceMask = isStart ? ~std::size_t{0} : windowSize - 1;

    in.fill();
    CodeEntry entry = codes_.literalTable.findShort(in.bits);
#ifdef __x86_64__
    // The processor foresees branches by their place in a line of 64 bytes. Left to the linker, that place would change
    // the speed by up to a twentieth; from here they lie best, as bench/inflate.cpp shows.
    asm(".p2align 6\n.skip 40, 0x90");
#endif
    do {
        std::uint64_t code = in.bits;
        in.drop(entry.word);
        if (entry.is(CodeEntry::literal)) {
            std::uint8_t literal = entry.value();
            entry = codes_.literalTable.findShort(in.bits);
            in.fill();
            code = in.bits;
            in.drop(entry.word);
            *to++ = literal;
            if (entry.is(CodeEntry::literal)) {
                literal = entry.value();
                entry = codes_.literalTable.findShort(in.bits);
                code = in.bits;
                in.drop(entry.word);
                *to++ = literal;
                if (entry.is(CodeEntry::literal)) {
                    literal = entry.value();
                    entry = codes_.literalTable.findShort(in.bits);
                    *to++ = literal;
                    continue;
                }
            }
        }
        if (entry.is(CodeEntry::secondTable | CodeEntry::rare)) [[unlikely]] {
            in.restore(code, entry.word);
            if (entry.is(CodeEntry::rare))
                break;
            entry = codes_.literalTable.findLong(entry, in.bits);
            if (entry.is(CodeEntry::rare))
                break;
            in.drop(entry.word);
            if (entry.is(CodeEntry::literal)) {
                *to++ = entry.value();
                in.fill();
                entry = codes_.literalTable.findShort(in.bits);
                continue;
            }
        }
        CodeEntry const lengthEntry = entry;
        entry = codes_.distanceTable.findShort(in.bits);
        in.fill();
        unsigned const length = lengthEntry.valueIn(code);
        if (entry.is(CodeEntry::secondTable | CodeEntry::rare)) [[unlikely]] {
            if (entry.is(CodeEntry::secondTable))
                entry = codes_.distanceTable.findLong(entry, in.bits);
            if (entry.is(CodeEntry::rare)) {
                length_ = length;
                phase_ = Phase::distance;
                break;
            }
        }
        unsigned const distance = entry.valueIn(in.bits);
        in.drop(entry.word);
        entry = codes_.literalTable.findShort(in.bits);
        std::size_t const source = (to - window - distance) & sourceMask;
        std::uint8_t* const next = to + length;
        if (source > windowSize - length || next > end) [[unlikely]] {
            length_ = length;
            distance_ = distance;
            phase_ = Phase::repetition;
            break;
        }
        copyRepetition(to, window + source, distance, length);
        to = next;
    } while (in.next < inputLimit && to <= literalLimit);

    in.copyTo(bits_);
    position_ = to - window;
}
