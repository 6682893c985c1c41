// Levels 2 to 9: takes a match only if the next position has none that is clearly better.

#pragma once

#include "codecs/deflate/match_finder.h"
#include "codecs/deflate/matcher.h"

class LazyMatcher : public Matcher {
public:
    LazyMatcher(TokenBuffer& tokens, DeflateMethod method, unsigned level);

    void adapt(std::uint64_t outputSize) override;

private:
    static constexpr unsigned windowSize = 114'948;
    // How much is entered into the tables at a time.
    static constexpr unsigned roundSize = 4'096;

    bool makeTokensUpTo(unsigned stop) override;
    void slideTables(unsigned distance) override { finder_.slide(distance); }

    void chooseLimits();
    bool makeTokensInRound(unsigned end);
    Match lookAhead(Match match);
    bool isLiteralBetter(Match match, Match ahead) const;

    struct Level {
        // A match of this length is taken without a further look.
        std::uint8_t longEnoughInText, longEnoughInBinary;
        std::uint16_t mostPlaces;
        unsigned deflate64History;
    };
    static Level const levels[];

    Level const& level_;
    bool isText_ = true;
    unsigned longEnough_ = 0;
    // A longer match at the next position must not be farther away than this.
    unsigned nearMargin_;
    // Beyond this distance three literals are cheaper than a match of three bytes.
    unsigned farthestShortMatch_;
    // What the last step has already found for this position, when it decided for a literal.
    Match found_;
    bool hasFound_ = false;

    MatchFinder finder_;
    std::uint8_t bytes_[windowSize + slack];
};
