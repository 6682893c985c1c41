#include "codecs/deflate/match_finder.h"

#include "codecs/deflate/byte_access.h"

namespace {

// Farther back than any place, even from the start of the window.
constexpr std::int32_t noPlace = -0xFFFF;

template <class Number>
bool startAlike(std::uint8_t const* one, std::uint8_t const* other)
{
    return load<Number>(one) == load<Number>(other);
}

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

Match MatchFinder::find(int position, unsigned available) const
{
    constexpr Match none = {1, 0};
    if (available < shortestMatch)
        return none;
    std::uint8_t const* const here = window_ + position;
    unsigned const longest = std::min(longestMatch_, available);
    int const lowest = std::max(0, position - farthest_);
    Match best = {shortestMatch - 1, 0};
    int place = position;
    for (unsigned places = mostPlaces_; places > 0; --places) {
        place -= chain_[place];
        if (place < lowest)
            break;
        std::uint8_t const* const there = window_ + place;
        // A longer match has to be the same at the end, where most candidates differ.
        unsigned const end = best.length - 1;
        if (!startAlike<std::uint16_t>(there + end, here + end) || !startAlike<std::uint16_t>(there, here))
            continue;
        unsigned const length = commonLength(there, here, longest);
        if (length <= best.length)
            continue;
        best = {length, static_cast<unsigned>(position - place)};
        if (length == longest)
            return best;
        // A longer match also contains the three bytes at the end of this one. Where they are the rarer ones, it takes
        // fewer steps to go from one of their places to the next.
        int const last = position + length - 2;
        if (last - chain_[last] < place - chain_[place])
            return findLongerAtEnd(position, longest, best, places);
    }
    return best.length >= shortestMatch ? best : none;
}

Match MatchFinder::findLongerAtEnd(int position, unsigned longest, Match best, unsigned places) const
{
    std::uint8_t const* const here = window_ + position;
    int const lowest = std::max(0, position - farthest_);
    unsigned offset = best.length - 2;
    int place = position;
    while (--places > 0) {
        place -= chain_[place + offset];
        if (place < lowest)
            break;
        std::uint8_t const* const there = window_ + place;
        unsigned const end = best.length - 3;
        if (!startAlike<std::uint32_t>(there + end, here + end) || !startAlike<std::uint16_t>(there, here))
            continue;
        unsigned const length = commonLength(there, here, longest);
        if (length <= best.length)
            continue;
        best = {length, static_cast<unsigned>(position - place)};
        if (length == longest)
            break;
        if (chain_[place + length - 3] > chain_[place + offset])
            offset = length - 3;
    }
    return best;
}

Match MatchFinder::findLonger(int position, unsigned available, unsigned length) const
{
    std::uint8_t const* const here = window_ + position;
    unsigned const longest = std::min(longestMatch_, available);
    int const lowest = std::max(0, position - farthest_);
    Match best = {length, 0};
    int rarest = 0;
    unsigned offset = 0;
    for (unsigned i = length - 1; i-- > 0;) {
        if (chain_[position + i] > rarest) {
            rarest = chain_[position + i];
            offset = i;
        }
    }
    if (rarest == farAway)
        return best;
    int place = position;
    for (unsigned places = mostPlaces_; places > 0; --places) {
        place -= chain_[place + offset];
        if (place < lowest)
            break;
        std::uint8_t const* const there = window_ + place;
        unsigned const end = best.length - 3;
        if (!startAlike<std::uint32_t>(there + end, here + end) || !startAlike<std::uint32_t>(there, here))
            continue;
        unsigned const found = commonLength(there, here, longest);
        if (found <= best.length)
            continue;
        best = {found, static_cast<unsigned>(position - place)};
        if (found == longest)
            break;
        if (chain_[place + found - 3] > rarest) {
            rarest = chain_[place + found - 3];
            offset = found - 3;
        }
    }
    return best;
}
