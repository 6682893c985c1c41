/*
 * Translates DSA signatures between two little-endian halves of equal size and a DER sequence of
 * two integers. One direction strips the padding from each half and the other restores it, so the
 * halves may come back with another width but the same values. Only short DER lengths are dealt
 * with: one byte, or 0x81 and one byte for the sequence.
 */
#include "crypto/certificates/dsa_signature_form.h"

#include <Brimcore/foundation/exception.h>

#include <algorithm>
#include <optional>
#include <vector>

namespace {

constexpr unsigned char integerTag = 0x02;
constexpr unsigned char sequenceTag = 0x30;
constexpr unsigned char oneLengthByte = 0x81;
// Two numbers of this size still have a sequence length of one byte.
constexpr std::size_t largestSignature = 240;

void appendInteger(std::vector<unsigned char>& der, std::span<unsigned char const> littleEndian)
{
    // The zeros at the end are the leading ones of the number, which DER doesn't allow.
    while (!littleEndian.empty() && littleEndian.back() == 0)
        littleEndian = littleEndian.first(littleEndian.size() - 1);
    // DER integers are signed: 0x80 becomes 02 02 00 80, lest it read as negative. Zero itself
    // becomes 02 01 00.
    bool const needsZero = littleEndian.empty() || littleEndian.back() & 0x80;
    der.push_back(integerTag);
    der.push_back(littleEndian.size() + needsZero);
    if (needsZero)
        der.push_back(0);
    der.insert(der.end(), littleEndian.rbegin(), littleEndian.rend());
}

// Takes an integer off the front: its content, the most significant byte first.
std::optional<std::span<unsigned char const>> takeInteger(std::span<unsigned char const>& der)
{
    // The order matters: two bytes must be there before the tag and length are read and before 2
    // is subtracted.
    if (der.size() < 2 || der[0] != integerTag || der[1] == 0 || der[1] >= 0x80 || der[1] > der.size() - 2)
        return std::nullopt;
    auto const content = der.subspan(2, der[1]);
    der = der.subspan(2 + content.size());
    return content;
}

} // namespace

void zuReverse(unsigned char* target, unsigned char const* source, unsigned int size)
{
    // The two ranges must not overlap; zuInPlaceReverse is for a single block.
    if (target && source)
        std::reverse_copy(source, source + size, target);
}

void zuInPlaceReverse(unsigned char* data, unsigned int size)
{
    if (data)
        std::reverse(data, data + size);
}

ZuBuffer derFromDsaSignature(std::span<unsigned char const> signature)
{
    if (signature.size() > largestSignature)
        throw ZuException(ZuStatus::invalidArgument);
    std::size_t const half = signature.size() / 2;
    std::vector<unsigned char> numbers;
    appendInteger(numbers, signature.first(half));
    appendInteger(numbers, signature.subspan(half, half));
    std::vector<unsigned char> header = {sequenceTag};
    // Two halves of 64 bytes with their top bits set take 67 bytes each as integers, 134 together,
    // so the header is 30 81 86.
    if (numbers.size() >= 0x80)
        header.push_back(oneLengthByte);
    header.push_back(numbers.size());
    numbers.insert(numbers.begin(), header.begin(), header.end());
    ZuBuffer der;
    der.assign(numbers.data(), numbers.size());
    return der;
}

bool zuOpenSSL2CAPI_DSA(ZuBuffer const& der, ZuBuffer& signature)
{
    std::span<unsigned char const> rest = der.span();
    // Three bytes are enough to read the length in either of its forms.
    if (rest.size() < 3 || rest[0] != sequenceTag)
        return false;
    std::size_t const lengthBytes = rest[1] == oneLengthByte ? 2 : 1;
    if (rest[1] > oneLengthByte || rest[1] == 0x80)
        return false;
    std::size_t const length = rest[lengthBytes];
    // The tags and lengths belong to no half.
    std::size_t half = (rest.size() - std::min<std::size_t>(rest.size(), 4 + lengthBytes)) / 2;
    rest = rest.subspan(1 + lengthBytes);
    if (length < 4 || length > rest.size())
        return false;
    // Bytes after the sequence are ignored, but inside it nothing may follow the second integer.
    rest = rest.first(length);
    auto const first = takeInteger(rest);
    auto const second = first ? takeInteger(rest) : std::nullopt;
    if (!second || !rest.empty())
        return false;
    // One number may be much shorter than the other.
    half = std::max({half, first->size(), second->size()});
    ZuBuffer halves;
    // A sequence of 46 bytes with two numbers of 20 gives halves of (46 - 5) / 2 = 20. A shorter
    // number fills only the low end of its half, and the rest has to be zero.
    halves.allocate(2 * half, true);
    std::ranges::reverse_copy(*first, halves.bytes());
    std::ranges::reverse_copy(*second, halves.bytes() + half);
    // Assigned last, so a failure leaves the caller's signature as it was.
    signature = std::move(halves);
    return true;
}
