#include "codecs/deflate/match_finder.h"

#include "codecs/deflate/byte_access.h"

#include <algorithm>

namespace {

// The highest bits depend on all bytes.
unsigned hashOf(std::uint32_t bytes, unsigned bits)
{
    return bytes * 0x9E37'79B1u >> (32 - bits);
}

// The first three of four bytes.
std::uint32_t firstThree(std::uint32_t bytes)
{
    return bytes << 8;
}

} // namespace

// All heads begin with place 0, so the data begin where it is out of reach.
MatchFinder::MatchFinder(std::uint8_t const* window, DeflateMethod method, unsigned mostPlaces)
    : window_(window), farthest_(method == DeflateMethod::deflate ? 32'768 : 65'534),
      longestMatch_(method == DeflateMethod::deflate ? 258 : 65'534), mostPlaces_(mostPlaces), start_(range)
{
}

void MatchFinder::enter(unsigned end)
{
    for (; entered_ < end; ++entered_) {
        std::uint32_t const place = start_ + entered_;
        std::uint32_t& head = heads_[hashOf(load<std::uint32_t>(window_ + entered_), headBits)];
        link(place) = -std::min(place - head, range);
        head = place;
    }
}

void MatchFinder::slide(unsigned distance)
{
    start_ += distance;
    entered_ -= std::min(entered_, distance);
    shortEntered_ -= std::min(shortEntered_, distance);
}

// Most searches end after a place or two, so a call would take a good part of them.
[[gnu::always_inline]] inline Match MatchFinder::search(unsigned position, unsigned longest, unsigned length,
                                                        unsigned offset) const
{
    Match best = {length, 0};
    if (longest <= length)
        return best;
    std::uint8_t const* const here = window_ + position;
    std::uint32_t const first = load<std::uint32_t>(here);
    std::uint32_t last = load<std::uint32_t>(here + length - 3);
    unsigned const reach = std::min(farthest_, position);
    // Each step waits for the one before, so these two include the offset.
    std::size_t const start = start_ + position;
    std::size_t origin = start + offset;
    std::size_t place = origin;
    for (unsigned placesLeft = mostPlaces_; placesLeft > 0; --placesLeft) {
        place = place + link(place) - range;
        std::size_t const distance = origin - place;
        if (distance > reach)
            break;
        // Few places have both the first bytes and those that a longer match ends with: with one comparison for them,
        // what comes out of it can nearly always be foreseen.
        std::uint8_t const* const there = here - distance;
        if (((load<std::uint32_t>(there) ^ first) | (load<std::uint32_t>(there + best.length - 3) ^ last)) != 0)
            continue;
        unsigned const found = commonLength(there, here, longest);
        if (found <= best.length)
            continue;
        best = {found, static_cast<unsigned>(distance)};
        if (found == longest)
            break;
        last = load<std::uint32_t>(here + found - 3);
        if (found > lookAhead)
            continue;
        // The four bytes that include the one behind the match are those of this position only, so their chain has to
        // be taken from its start. The others can be followed from the place that was found.
        std::size_t const beyond = start + found - 3;
        std::size_t const within = start + found - 4;
        if (link(beyond) + distance < link(place)) {
            origin = place = beyond;
        } else if (link(within - distance) < link(place)) {
            origin = within;
            place = within - distance;
        }
    }
    return best;
}

Match MatchFinder::find(unsigned position, unsigned available)
{
    if (available < shortestMatch)
        return {1, 0};
    Match const match = search(position, std::min(longestMatch_, available), shortestMatch, 0);
    return match.distance > 0 ? match : findShortest(position);
}

Match MatchFinder::findShortest(unsigned position)
{
    auto const headOf = [&](unsigned at) -> std::uint16_t& {
        return shortHeads_[hashOf(firstThree(load<std::uint32_t>(window_ + at)), shortHeadBits)];
    };
    // Most positions need none of this, so these heads wait until one does.
    for (; shortEntered_ < position; ++shortEntered_)
        headOf(shortEntered_) = start_ + shortEntered_;
    std::uint8_t const* const here = window_ + position;
    unsigned const distance = static_cast<std::uint16_t>(start_ + position - headOf(position));
    if (distance == 0 || distance > std::min(farthest_, position) ||
        firstThree(load<std::uint32_t>(here - distance) ^ load<std::uint32_t>(here)) != 0)
        return {1, 0};
    return {shortestMatch, distance};
}

Match MatchFinder::findLonger(unsigned position, unsigned available, unsigned length) const
{
    // The one whose last place is the farthest back. There is no branch, because which it is can't be foreseen.
    std::uint32_t rarest = ~0u;
    for (unsigned offset = 0; offset + 2 < length; ++offset)
        rarest = std::min(rarest, std::uint32_t{link(start_ + position + offset)} << 16 | offset);
    return search(position, std::min(longestMatch_, available), length, rarest & 0xFFFF);
}
