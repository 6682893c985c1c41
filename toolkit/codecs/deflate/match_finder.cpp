#include "codecs/deflate/match_finder.h"

#include "codecs/deflate/byte_access.h"

namespace {

// Farther back than any place, even from the start of the window.
constexpr std::int32_t noPlace = -0xFFFF;

} // namespace

MatchFinder::MatchFinder(std::uint8_t const* window, DeflateMethod method, unsigned mostPlaces)
    : window_(window), farthest_(method == DeflateMethod::deflate ? 32'768 : 65'534),
      longestMatch_(method == DeflateMethod::deflate ? 258 : 65'534), mostPlaces_(mostPlaces)
{
    std::ranges::fill(heads_, noPlace);
}

void MatchFinder::enter(unsigned begin, unsigned end)
{
    for (int place = begin; place < static_cast<int>(end); ++place) {
        std::uint8_t const* const bytes = window_ + place;
        std::int32_t& head = heads_[((bytes[0] << 10) + (bytes[1] << 5) + bytes[2]) % headCount];
        chain_[place] = std::min(place - head, farAway);
        head = place;
    }
}

void MatchFinder::slide(int distance)
{
    std::copy(chain_ + distance, std::end(chain_), chain_);
    for (std::int32_t& head : heads_)
        head = head < distance ? noPlace : head - distance;
}

// Steps back from place to place until one has the wanted bytes at end. A longer match must have them, and few places
// do.
template <class Number>
inline bool MatchFinder::stepBack(Search& search, std::ptrdiff_t offset, std::ptrdiff_t end, Number wanted) const
{
    while (--search.places > 0) {
        search.place -= chain_[search.place + offset];
        if (search.place < search.lowest)
            return false;
        if (load<Number>(window_ + search.place + end) == wanted)
            return true;
    }
    return false;
}

MatchFinder::Search MatchFinder::searchFrom(std::ptrdiff_t position) const
{
    return {position, std::max<std::ptrdiff_t>(0, position - farthest_), mostPlaces_ + 1};
}

Match MatchFinder::find(std::ptrdiff_t position, unsigned available) const
{
    constexpr Match none = {1, 0};
    if (available < shortestMatch)
        return none;
    std::uint8_t const* const here = window_ + position;
    unsigned const longest = std::min(longestMatch_, available);
    Match best = {shortestMatch - 1, 0};
    Search search = searchFrom(position);
    while (stepBack(search, 0, best.length - 1, load<std::uint16_t>(here + best.length - 1))) {
        std::uint8_t const* const there = window_ + search.place;
        if (load<std::uint16_t>(there) != load<std::uint16_t>(here))
            continue;
        unsigned const length = commonLength(there, here, longest);
        if (length <= best.length)
            continue;
        best = {length, static_cast<unsigned>(position - search.place)};
        if (length == longest)
            return best;
        // A longer match also has the three bytes at the end of this one. Where they are the rarer ones, it takes fewer
        // steps to go from one of their places to the next.
        std::ptrdiff_t const last = position + length - 2;
        if (last - chain_[last] < search.place - chain_[search.place])
            return findLongerByEnd(position, longest, best, search);
    }
    return best.length >= shortestMatch ? best : none;
}

Match MatchFinder::findLongerByEnd(std::ptrdiff_t position, unsigned longest, Match best, Search search) const
{
    std::uint8_t const* const here = window_ + position;
    std::ptrdiff_t offset = best.length - 2;
    search.place = position;
    while (stepBack(search, offset, best.length - 3, load<std::uint32_t>(here + best.length - 3))) {
        std::uint8_t const* const there = window_ + search.place;
        if (load<std::uint16_t>(there) != load<std::uint16_t>(here))
            continue;
        unsigned const length = commonLength(there, here, longest);
        if (length <= best.length)
            continue;
        best = {length, static_cast<unsigned>(position - search.place)};
        if (length == longest)
            break;
        if (chain_[search.place + length - 3] > chain_[search.place + offset])
            offset = length - 3;
    }
    return best;
}

Match MatchFinder::findLonger(std::ptrdiff_t position, unsigned available, unsigned length) const
{
    std::uint8_t const* const here = window_ + position;
    unsigned const longest = std::min(longestMatch_, available);
    Match best = {length, 0};
    int rarest = 0;
    std::ptrdiff_t offset = 0;
    for (std::ptrdiff_t i = length - 2; i >= 0; --i) {
        if (chain_[position + i] > rarest) {
            rarest = chain_[position + i];
            offset = i;
        }
    }
    if (rarest == farAway)
        return best;
    Search search = searchFrom(position);
    while (stepBack(search, offset, best.length - 3, load<std::uint32_t>(here + best.length - 3))) {
        std::uint8_t const* const there = window_ + search.place;
        if (load<std::uint32_t>(there) != load<std::uint32_t>(here))
            continue;
        unsigned const found = commonLength(there, here, longest);
        if (found <= best.length)
            continue;
        best = {found, static_cast<unsigned>(position - search.place)};
        if (found == longest)
            break;
        if (chain_[search.place + found - 3] > rarest) {
            rarest = chain_[search.place + found - 3];
            offset = found - 3;
        }
    }
    return best;
}
