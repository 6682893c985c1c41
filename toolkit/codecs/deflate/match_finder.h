// Finds the longest earlier occurrence of the data at a position, among the latest places whose first bytes hash alike.
//
// Places with the same hash of four bytes form a chain, from the latest to the earliest. Four bytes are shared by far
// fewer places than the three of the shortest match, which is only worth its distance when it is near: for those, the
// latest place is enough.
//
// A longer match also has every four bytes of the one that is there, at their offsets, and the byte behind it. So once
// there is a match, the search goes on along the chain of whichever four of its bytes are the rarest.
//
// The tables count places from the start of the data, so they stay as they are when the window slides.

#pragma once

#include "codecs/deflate/deflate_symbols.h"

#include <cstddef>

struct Match {
    // 1 means that there is none.
    unsigned length;
    unsigned distance;
};

class MatchFinder {
public:
    // What findLonger wants to start from.
    static constexpr unsigned shortestToExtend = 4;

    // Before a position is searched from, the places up to this far behind it have to be entered, as far as the data
    // go.
    static constexpr unsigned lookAhead = 258;

    // Looks at no more than the given number of places for each position.
    MatchFinder(std::uint8_t const* window, DeflateMethod method, unsigned mostPlaces);

    // Enters the places that are missing before end. Far ahead of the search, they would take the room of others that
    // it still needs.
    void enter(unsigned end);
    // The window has moved on.
    void slide(unsigned distance);

    // Positions have to come in order.
    Match find(unsigned position, unsigned available);
    // Only a match that is longer than length; otherwise the answer has that length and no distance.
    Match findLonger(unsigned position, unsigned available, unsigned length) const;

private:
    // The more heads, the fewer places that only share a hash. There are as many as the work area has room for.
    static constexpr unsigned headBits = 15;
    static constexpr unsigned shortHeadBits = 14;
    // Nothing that far back is in reach.
    static constexpr unsigned range = 65'536;

    Match findShortest(unsigned position);
    // Goes along the chain of the four bytes at offset.
    Match search(unsigned position, unsigned longest, unsigned length, unsigned offset) const;

    std::uint16_t& link(std::size_t place) { return links_[place % range]; }
    std::uint16_t link(std::size_t place) const { return links_[place % range]; }

    std::uint8_t const* const window_;
    unsigned const farthest_;
    unsigned const longestMatch_;
    unsigned const mostPlaces_;
    // Where the window starts in the data.
    std::size_t start_;
    // These count from the start of the window.
    unsigned entered_ = 0;
    unsigned shortEntered_ = 0;
    // The latest place of each hash. For three bytes 16 bits have to do: what is too old for them looks like another
    // place, where the bytes nearly always differ.
    std::uint32_t heads_[1 << headBits] = {};
    std::uint16_t shortHeads_[1 << shortHeadBits] = {};
    // For each place the step back to the one before it, a negative number, plus the range. So 0 leads out of reach.
    std::uint16_t links_[range];
};
