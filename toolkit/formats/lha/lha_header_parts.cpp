/*
 * Collects the bytes of a header while they are read and checks both kinds of sums over them. The
 * CRC-16 covers all bytes taken so far, so it can be checked only after the last part.
 */
#include "formats/lha/lha_header_parts.h"

#include <Brimcore/crypto/hash.h>

#include <algorithm>
#include <numeric>

ZuBuffer LhaHeaderParts::take(std::size_t size)
{
    // Level 2 can't tell of more, and no tool writes half as much.
    constexpr std::size_t largestHeader = 0xFFFF;

    // Written as a subtraction so that a huge size can't overflow a sum.
    if (size > largestHeader - bytes_.size())
        throw ZuException(EntryChainStatus::damagedHeader);
    ZuBuffer const part = readExactly(stream_, size, EntryChainStatus::damagedHeader);
    bytes_.insert(bytes_.end(), part.span().begin(), part.span().end());
    return part;
}

bool LhaHeaderParts::isSumRight() const
{
    if (countedSize() > bytes_.size())
        return false;
    unsigned int const sum = std::accumulate(bytes_.begin() + uncounted, bytes_.begin() + countedSize(), 0U);
    // Only the lowest byte counts: a sum of 0x1234 matches 0x34.
    return static_cast<unsigned char>(sum) == bytes_[1];
}

bool LhaHeaderParts::isCheckSumRight() const
{
    // 0 stands for no checksum, as the header never has one at its very start.
    if (checkSumAt_ == 0)
        return true;
    constexpr unsigned char zeros[2] = {};
    unsigned char const* const stored = bytes_.data() + checkSumAt_;
    ZuPtr<ZuHash> const hash = zuCreateHash(nullptr, ZU_HASH_CRC16);
    hash->calculate(bytes_.data(), checkSumAt_);
    hash->calculate(zeros, sizeof zeros);
    hash->calculate(stored + sizeof zeros, bytes_.size() - checkSumAt_ - sizeof zeros);
    ZuBuffer value;
    hash->getHashValue(value);
    return std::ranges::equal(value.span(), std::span(stored, sizeof zeros));
}
