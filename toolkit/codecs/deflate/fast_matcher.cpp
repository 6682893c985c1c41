/*
 * Finds matches greedily with a small hash table. Each position looks up the two places last
 * entered under the hash of its next four bytes, takes the longer match or else a literal, and
 * moves on behind it. Positions inside a match are not entered.
 */
#include "codecs/deflate/fast_matcher.h"

#include "codecs/deflate/byte_access.h"

namespace {

constexpr unsigned shortestMatchTaken = 4;

} // namespace

FastMatcher::FastMatcher(TokenBuffer& tokens, DeflateMethod method)
    : Matcher(tokens, bytes_,
              method == DeflateMethod::deflate ? WindowPlan{33'026, 14'594, 32'769}
                                               : WindowPlan{65'792, 14'594, 65'535}),
      longestMatch_(method == DeflateMethod::deflate ? 258 : 65'534)
{
    // Bytes of 0xFF make every place 0xFFFF, which is none.
    std::memset(buckets_, 0xFF, sizeof(buckets_));
}

bool FastMatcher::makeTokensUpTo(unsigned stop)
{
    while (position_ < stop) {
        std::uint8_t const* const here = window_ + position_;
        std::uint32_t const start = load<std::uint32_t>(here);
        auto& bucket = buckets_[((start >> 17) + start) % bucketCount];
        unsigned const longest = std::min(longestMatch_, end_ - position_);
        unsigned length = 0;
        unsigned distance = 0;
        if (longest >= shortestMatchTaken) {
            for (std::uint16_t const place : bucket) {
                if (place == none || load<std::uint32_t>(window_ + place) != start)
                    continue;
                unsigned const found = commonLength(window_ + place, here, longest);
                // On a tie the place seen first stays, which is the newer one and so has the
                // shorter distance.
                if (found > length) {
                    length = found;
                    distance = position_ - place;
                }
            }
        }
        bucket[1] = bucket[0];
        bucket[0] = position_;

        bool const isFull = length > 0 ? tokens_.addMatch(length, distance) : tokens_.addLiteral(*here);
        position_ += std::max(length, 1u);
        if (isFull)
            return true;
    }
    return false;
}

void FastMatcher::slideTables(unsigned distance)
{
    // Moves the places along with the window: after a slide by 10'000, place 12'000 becomes 2'000,
    // and place 9'000 is forgotten.
    for (auto& bucket : buckets_)
        for (std::uint16_t& place : bucket)
            place = place == none || place < distance ? none : place - distance;
}
