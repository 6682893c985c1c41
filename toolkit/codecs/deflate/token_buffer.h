// The literals and matches of the block at hand, which can only be written once their frequencies are known.

#pragma once

#include "codecs/deflate/byte_access.h"
#include "codecs/deflate/deflate_symbols.h"

// Sixteen tokens make a group, led by a word whose bits mark the matches. A literal takes a byte; a match its length
// and two bytes of distance. So a block of text covers more data than one of binary data, which has more matches.
class TokenBuffer {
public:
    static constexpr unsigned largestLimit = 24'576;

    explicit TokenBuffer(bool longMatches) : longMatches_(longMatches) { clear(); }

    // A block ends with the group that reaches this size.
    void setLimit(unsigned limit) { limit_ = limit; }
    void clear();

    // Both answer whether the block is full.
    bool addLiteral(std::uint8_t byte)
    {
        ++symbols[byte];
        *next_++ = byte;
        return endToken(0);
    }

    bool addMatch(unsigned length, unsigned distance)
    {
        unsigned const relativeLength = length - shortestMatch;
        unsigned const shown = std::min(relativeLength, longestRelativeLength);
        ++symbols[lengthSymbols[shown]];
        ++distances[splitDistance(distance - 1).symbol];
        matchedBytes_ += length;
        *next_++ = shown;
        if (longMatches_ && shown == longestRelativeLength)
            put16(relativeLength);
        put16(distance - 1);
        return endToken(1);
    }

    // Completes the last group.
    void finish();

    // Whether matches may be longer than 258 bytes.
    bool hasLongMatches() const { return longMatches_; }
    unsigned matchedBytes() const { return matchedBytes_; }

    // Calls literal(byte) or match(length - 3, distance - 1) for each token, and group() before every sixteen. Only for
    // finished blocks.
    template <class Group, class Literal, class Match>
    void visit(Group group, Literal literal, Match match) const;

    // How often each symbol occurs.
    std::array<std::uint16_t, symbolCount> symbols;
    std::array<std::uint16_t, distanceSymbolCount> distances;

private:
    static constexpr unsigned groupSize = 16;
    static constexpr unsigned largestGroup = 2 + groupSize * 5;

    static constexpr auto lengthSymbols = [] {
        std::array<std::uint16_t, longestRelativeLength + 1> result;
        for (unsigned length = 0; length < result.size(); ++length)
            result[length] = splitLength(length).symbol;
        return result;
    }();

    void put16(std::uint16_t value)
    {
        store(next_, value);
        next_ += sizeof(value);
    }

    bool endToken(unsigned isMatch)
    {
        flags_ = flags_ << 1 | isMatch;
        return flags_ >> groupSize && endGroup();
    }

    bool endGroup()
    {
        store<std::uint16_t>(group_, flags_);
        if (next_ - tokens_ >= limit_)
            return true;
        beginGroup();
        return false;
    }

    void beginGroup()
    {
        group_ = next_;
        next_ += sizeof(std::uint16_t);
        flags_ = 1;
    }

    std::ptrdiff_t limit_ = largestLimit;
    bool const longMatches_;
    unsigned matchedBytes_;
    // Behind a leading 1, which tells when the group is complete.
    unsigned flags_;
    std::uint8_t* group_;
    std::uint8_t* next_;
    std::uint8_t tokens_[largestLimit + largestGroup];
};

inline void TokenBuffer::clear()
{
    symbols.fill(0);
    symbols[endOfBlock] = 1;
    distances.fill(0);
    matchedBytes_ = 0;
    next_ = tokens_;
    beginGroup();
}

inline void TokenBuffer::finish()
{
    if (flags_ == 1) {
        next_ = group_;
        return;
    }
    while (!(flags_ >> groupSize))
        flags_ <<= 1;
    store<std::uint16_t>(group_, flags_);
}

template <class Group, class Literal, class Match>
void TokenBuffer::visit(Group group, Literal literal, Match match) const
{
    for (std::uint8_t const* at = tokens_; at < next_;) {
        group();
        unsigned flags = load<std::uint16_t>(at);
        at += sizeof(std::uint16_t);
        for (unsigned i = 0; i < groupSize && at < next_; ++i, flags <<= 1) {
            if (!(flags & 0x8000)) {
                literal(*at++);
                continue;
            }
            unsigned relativeLength = *at++;
            if (longMatches_ && relativeLength == longestRelativeLength) {
                relativeLength = load<std::uint16_t>(at);
                at += sizeof(std::uint16_t);
            }
            match(relativeLength, load<std::uint16_t>(at));
            at += sizeof(std::uint16_t);
        }
    }
}
