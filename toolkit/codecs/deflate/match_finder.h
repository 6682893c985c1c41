// Finds the longest earlier occurrence of the data at a position, among the latest places whose three bytes hash alike.

#pragma once

#include "codecs/deflate/deflate_symbols.h"

struct Match {
    // 1 means that there is none.
    unsigned length;
    unsigned distance;
};

class MatchFinder {
public:
    static constexpr unsigned largestWindow = 114'948;

    // What findLonger wants to start from.
    static constexpr unsigned shortestToExtend = 4;

    // Looks at no more than the given number of places for each position.
    MatchFinder(std::uint8_t const* window, DeflateMethod method, unsigned mostPlaces);

    // Every place has to be entered, in order and before it is searched from.
    void enter(unsigned begin, unsigned end);
    // The window has moved on.
    void slide(int distance);

    Match find(std::ptrdiff_t position, unsigned available) const;
    // Only a match that is longer than length; otherwise the answer has that length and no distance.
    Match findLonger(std::ptrdiff_t position, unsigned available, unsigned length) const;

private:
    static constexpr unsigned headCount = 16'384;
    // In the chain: there is no such place, or it is too far away to matter.
    static constexpr int farAway = 0xFFFF;

    struct Search {
        std::ptrdiff_t place;
        std::ptrdiff_t lowest;
        // Counts the present one too.
        unsigned placesLeft;
    };

    Search searchFrom(std::ptrdiff_t position) const;
    bool stepBack(Search& search) const;
    bool stepBack(Search& search, std::ptrdiff_t offset, std::uint8_t const* here, std::ptrdiff_t end) const;
    template <class ChooseOffset>
    Match extend(std::ptrdiff_t position, unsigned longest, Match best, Search search, std::ptrdiff_t offset,
                 ChooseOffset chooseOffset) const;

    std::uint8_t const* const window_;
    int const farthest_;
    unsigned const longestMatch_;
    unsigned const mostPlaces_;
    // The latest place of each hash, and for each place how far back the one before it lies.
    std::int32_t heads_[headCount];
    std::uint16_t chain_[largestWindow];
};
