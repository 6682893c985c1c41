#include "codecs/deflate/match_finder.h"

#include "codecs/deflate/byte_access.h"

namespace {

// Farther back than any place, even from the start of the window, and of four equal bytes: every stream begins with
// clearing the heads, which takes a short one much of its time.
constexpr std::uint8_t noPlaceByte = 0x80;
constexpr std::int32_t noPlace = -0x7F7F7F80;

} // namespace

MatchFinder::MatchFinder(std::uint8_t const* window, DeflateMethod method, unsigned mostPlaces)
    : window_(window), farthest_(method == DeflateMethod::deflate ? 32'768 : 65'534),
      longestMatch_(method == DeflateMethod::deflate ? 258 : 65'534), mostPlaces_(mostPlaces)
{
    std::memset(heads_, noPlaceByte, sizeof(heads_));
}

void MatchFinder::enter(unsigned begin, unsigned end)
{
    // Each hash has five bits of every byte above those of the next one, so it follows from the one before.
    unsigned hash = (window_[begin] << 5) + window_[begin + 1];
    for (int place = begin; place < static_cast<int>(end); ++place) {
        hash = (hash << 5) + window_[place + 2];
        std::int32_t& head = heads_[hash % headCount];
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

MatchFinder::Search MatchFinder::searchFrom(std::ptrdiff_t position) const
{
    return {position, std::max<std::ptrdiff_t>(0, position - farthest_), mostPlaces_ + 1};
}

inline bool MatchFinder::stepBack(Search& search) const
{
    if (--search.placesLeft == 0)
        return false;
    search.place -= chain_[search.place];
    return search.place >= search.lowest;
}

// Goes from place to place until one has the bytes of here, at its start and at end. A longer match must have both, and
// few places do: with one comparison for them, what comes out of it can nearly always be foreseen.
inline bool MatchFinder::stepBack(Search& search, std::ptrdiff_t offset, std::uint8_t const* here,
                                  std::ptrdiff_t end) const
{
    std::uint32_t const start = load<std::uint32_t>(here), last = load<std::uint32_t>(here + end);
    // Each step waits for the one before, so the offset is added for all of them at once.
    Search links = {search.place + offset, search.lowest + offset, search.placesLeft};
    std::uint8_t const* there;
    do {
        if (!stepBack(links))
            return false;
        there = window_ + (links.place - offset);
    } while (((load<std::uint32_t>(there) ^ start) | (load<std::uint32_t>(there + end) ^ last)) != 0);
    search.place = links.place - offset;
    search.placesLeft = links.placesLeft;
    return true;
}

// A longer match also has every three bytes of the one that is there. Going by the places of the rarest takes the
// fewest steps; chooseOffset says which these are after each success.
template <class ChooseOffset>
inline Match MatchFinder::extend(std::ptrdiff_t position, unsigned longest, Match best, Search search,
                                 std::ptrdiff_t offset, ChooseOffset chooseOffset) const
{
    std::uint8_t const* const here = window_ + position;
    while (stepBack(search, offset, here, best.length - 3)) {
        unsigned const length = commonLength(window_ + search.place, here, longest);
        if (length <= best.length)
            continue;
        best = {length, static_cast<unsigned>(position - search.place)};
        if (length == longest)
            break;
        offset = chooseOffset(search.place, length, offset);
    }
    return best;
}

Match MatchFinder::find(std::ptrdiff_t position, unsigned available) const
{
    constexpr Match none = {1, 0};
    if (available < shortestMatch)
        return none;
    std::uint8_t const* const here = window_ + position;
    unsigned const longest = std::min(longestMatch_, available);
    Search search = searchFrom(position);
    // The shift drops the fourth byte.
    std::uint32_t const start = load<std::uint32_t>(here) << 8;
    do {
        if (!stepBack(search))
            return none;
    } while (load<std::uint32_t>(window_ + search.place) << 8 != start);

    Match best = {commonLength(window_ + search.place, here, longest), static_cast<unsigned>(position - search.place)};
    while (best.length < longest) {
        std::ptrdiff_t const last = best.length - 2;
        if (position + last - chain_[position + last] < search.place - chain_[search.place]) {
            search.place = position;
            return extend(position, longest, best, search, last,
                          [this](std::ptrdiff_t place, std::ptrdiff_t length, std::ptrdiff_t offset) {
                              return chain_[place + length - 3] > chain_[place + offset] ? length - 3 : offset;
                          });
        }
        unsigned length;
        do {
            if (!stepBack(search, 0, here, best.length - 3))
                return best;
            length = commonLength(window_ + search.place, here, longest);
        } while (length <= best.length);
        best = {length, static_cast<unsigned>(position - search.place)};
    }
    return best;
}

Match MatchFinder::findLonger(std::ptrdiff_t position, unsigned available, unsigned length) const
{
    // Among equals the last one. There is no branch, because which is the rarest can't be foreseen.
    std::uint32_t found = 0;
    for (unsigned i = 0; i + 1 < length; ++i)
        found = std::max(found, std::uint32_t{chain_[position + i]} << 16 | i);
    int rarest = found >> 16;
    std::ptrdiff_t const offset = found & 0xFFFF;
    if (rarest == farAway)
        return {length, 0};
    return extend(position, std::min(longestMatch_, available), {length, 0}, searchFrom(position), offset,
                  [this, &rarest](std::ptrdiff_t place, std::ptrdiff_t length, std::ptrdiff_t offset) {
                      if (chain_[place + length - 3] <= rarest)
                          return offset;
                      rarest = chain_[place + length - 3];
                      return length - 3;
                  });
}
