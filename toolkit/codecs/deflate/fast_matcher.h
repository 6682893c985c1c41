// Level 1: looks at the last two places with the same hash, and takes what it finds.

#pragma once

#include "codecs/deflate/matcher.h"

class FastMatcher : public Matcher {
public:
    FastMatcher(TokenBuffer& tokens, DeflateMethod method);

private:
    static constexpr unsigned largestWindow = 65'792;
    static constexpr unsigned bucketCount = 8'192;
    static constexpr std::uint16_t none = 0xFFFF;

    bool makeTokensUpTo(unsigned stop) override;
    void slideTables(unsigned distance) override;

    unsigned const longestMatch_;
    // The newest place comes first.
    std::uint16_t buckets_[bucketCount][2];
    std::uint8_t bytes_[largestWindow + slack];
};
