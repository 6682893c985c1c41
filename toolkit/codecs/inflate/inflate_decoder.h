// Decodes deflate and deflate64 data, in pieces of any size. The output collects in a window that repetitions reach
// back into; who calls this decides where the input comes from and where the output goes.

#pragma once

#include "codecs/copy_repetition.h"
#include "codecs/inflate/bit_reader.h"
#include "codecs/inflate/decoding_tables.h"

#include <optional>
#include <span>

class InflateDecoder {
public:
    enum class Stop {
        needsInput, // all that was given is used up
        halfDone,   // the output has to be taken before decoding goes on
        finished,
        damaged,
    };

    // The numbers are those that the codec functions answer.
    enum class Damage { none = 0, sizes = 5, blockType = 6, code = 7 };

    void start(bool isDeflate64);

    // Goes on until something has to be done, and takes what it used off the front of input.
    Stop decode(std::span<std::uint8_t const>& input);

    // The next bytes of the output, up to limit of them.
    std::span<std::uint8_t const> takeOutput(std::size_t limit = farthest);
    bool hasOutput() const { return taken_ < position_; }

    Damage damage() const { return damage_; }

private:
    // How far a repetition reaches back. The window has two halves of this size, which fill up in turn: what a copy
    // spoils behind its end is out of reach, and the output of half a window is in one piece.
    static constexpr unsigned farthest = 65536;
    static constexpr unsigned windowSize = 2 * farthest;

    enum class Phase : std::uint8_t {
        blockStart,
        storedSize,
        storedBytes,
        codeCounts,
        packingSizes,
        codeSizes,
        symbols,
        distance,
        repetition,
        finished,
        damaged,
    };

    struct Codes {
        bool fill(std::span<std::uint8_t const> literalSizes, std::span<std::uint8_t const> distanceSizes,
                  bool isDeflate64);

        // Wide enough for nearly all symbols of real data, small enough to stay in the processor's first cache.
        CodeTable<literalSymbols, 11> literalTable;
        CodeTable<distanceSymbols, 8> distanceTable;
    };
    // What blocks without codes of their own use.
    static Codes const& fixedCodes(bool isDeflate64);

    // Each of these gets through its phase as far as input and window allow. No Stop: go on with what is now the phase.
    using Progress = std::optional<Stop>;
    Progress advance();
    Progress startBlock();
    Progress readStoredSize();
    Progress copyStored();
    Progress readCodeCounts();
    Progress readPackingSizes();
    Progress readCodeSizes();
    Progress decodeSymbols();
    Progress decodeSymbol();
    Progress decodeDistance();
    Progress repeat();

    Progress endBlock();
    Progress restart();
    Stop fail(Damage damage);
    void decodeCommonSymbols();

    unsigned halfEnd() const { return half_ + farthest; }

    template <class Table>
    CodeEntry nextEntry(Table const& table);

    BitReader bits_;
    Damage damage_;
    Phase phase_;
    bool isDeflate64_;
    bool isLastBlock_;
    bool halfDone_;

    std::uint64_t decodedBefore_; // in earlier halves
    unsigned half_;               // where the current one starts
    unsigned position_;
    unsigned taken_;
    unsigned length_; // what is left of a repetition or a stored block
    unsigned distance_;

    unsigned literalCount_;
    unsigned distanceCount_;
    unsigned packingCount_;
    unsigned sizesRead_;
    std::array<std::uint8_t, literalSymbols + distanceSymbols> sizes_;

    Codes codes_;
    CodeTable<sizeSymbols, 7, 7> packingTable_;

    std::array<std::uint8_t, windowSize + copyOverrun> window_;
};
