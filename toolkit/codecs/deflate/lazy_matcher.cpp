/*
 * Finds matches lazily: before it takes a match, it looks at the next position, and writes a
 * literal if the match there is better. That match is kept in found_, so the next step needn't
 * search for it again, even if a full token buffer ends the call in between. The limits for this
 * choice depend on whether the data look like text, and adapt adjusts one of them after a block.
 */
#include "codecs/deflate/lazy_matcher.h"

#include "codecs/deflate/text_detection.h"

LazyMatcher::Level const LazyMatcher::levels[] = {
    {5, 4, 4, 32'768},         // level 2
    {8, 6, 7, 32'768},         // level 3
    {10, 8, 15, 49'152},       // level 4
    {15, 13, 24, 65'536},      // level 5
    {30, 25, 40, 65'536},      // level 6
    {60, 50, 60, 65'536},      // level 7
    {125, 100, 512, 65'536},   // level 8
    {160, 150, 1'500, 65'536}, // level 9
};

// level has to be from 2 to 9, because the table starts with level 2.
LazyMatcher::LazyMatcher(TokenBuffer& tokens, DeflateMethod method, unsigned level)
    : Matcher(tokens, bytes_,
              {.size = windowSize,
               .keep = method == DeflateMethod::deflate ? 33'028 : 258 + levels[level - 2].deflate64History,
               .slideAt = 114'689}),
      level_(levels[level - 2]), finder_(bytes_, method, level_.mostPlaces)
{
}

void LazyMatcher::chooseLimits()
{
    isText_ = looksLikeText({window_, end_});
    longEnough_ = isText_ ? level_.longEnoughInText : level_.longEnoughInBinary;
    nearMargin_ = isText_ ? 2'048 : 512;
    farthestShortMatch_ = isText_ ? 256 : 16'384;
    tokens_.setLimit(isText_ ? 24'576 : 20'480);
}

// The better the data compress, the cheaper three literals are.
void LazyMatcher::adapt(std::uint64_t outputSize)
{
    // If 1'000 bytes became 400, 600 per mille are saved: the limit is 1 << (12 - 4) = 256 for
    // text and 1 << (15 - 1) = 16'384 otherwise. Output larger than the input counts as no saving,
    // since the subtraction would wrap.
    std::uint64_t const savedPerMille = outputSize > inputSize_ ? 0 : 1'000 - outputSize * 1'000 / inputSize_;
    farthestShortMatch_ = 1u << (isText_ ? 12 - 7 * savedPerMille / 1'000 : 15 - savedPerMille / 400);
}

bool LazyMatcher::makeTokensUpTo(unsigned stop)
{
    if (longEnough_ == 0)
        chooseLimits();
    while (position_ < stop) {
        unsigned const roundEnd = std::min(stop, position_ + roundSize);
        // The last step also searches from the position behind its own.
        finder_.enter(std::min(end_, roundEnd + 1 + MatchFinder::lookAhead));
        if (makeTokensInRound(roundEnd))
            return true;
    }
    return false;
}

bool LazyMatcher::makeTokensInRound(unsigned end)
{
    while (position_ < end) {
        Match const match = hasFound_ ? found_ : finder_.find(position_, end_ - position_);
        Match const ahead = lookAhead(match);
        hasFound_ = isLiteralBetter(match, ahead);
        if (hasFound_) {
            found_ = ahead;
            if (tokens_.addLiteral(window_[position_++]))
                return true;
        } else {
            position_ += match.length;
            if (tokens_.addMatch(match.length, match.distance))
                return true;
        }
    }
    return false;
}

Match LazyMatcher::lookAhead(Match match)
{
    unsigned const available = end_ - position_ - 1;
    if (match.length < MatchFinder::shortestToExtend)
        return finder_.find(position_ + 1, available);
    // Answering the match itself ends the search: it isn't longer than itself, so isLiteralBetter
    // doesn't prefer it.
    if (match.length >= longEnough_ || match.length >= available)
        return match;
    return finder_.findLonger(position_ + 1, available, match.length);
}

bool LazyMatcher::isLiteralBetter(Match match, Match ahead) const
{
    if (match.length < shortestMatch || (match.length == shortestMatch && match.distance > farthestShortMatch_))
        return true;
    // Two bytes more win at any distance, one more only if it isn't much farther: with a margin of
    // 2'048, a match at 1'000 gives way up to distance 3'047.
    return ahead.length > match.length + 1 ||
           (ahead.length > match.length && ahead.distance < match.distance + nearMargin_);
}
