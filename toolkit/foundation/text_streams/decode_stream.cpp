/*
 * Turns 7-bit text from a parent stream back into bytes, and read chooses the way by type. For the
 * forms with an alphabet, a table gives each character its value; four values make three bytes,
 * which wait in decoded_ until a caller has room for them. Reads of any size can therefore follow
 * each other. Once all data was read, close compares the checksum of the forms that have one, and
 * needs the parent for it.
 */
#include "foundation/text_streams/decode_stream.h"

#include "foundation/text_streams/alphabets.h"

#include <algorithm>
#include <cstring>

namespace {

// Room for the longest line with a count.
constexpr unsigned int shortestBuffer = 100;

bool isCharacterStream(ZU_ENCODE_TYPE type)
{
    return type == ZU_ENCODE_BASE64 || type == ZU_ENCODE_BINHEX || type == ZU_ENCODE_RADIX64;
}

// Text that is only wrapped has to keep its lines, too.
ZuPtr<ZuStream> source(ZuStream* parent, ZU_ENCODE_TYPE type, unsigned int bufferSize)
{
    // A parent that already delivers lines is used directly, so that lines aren't split twice.
    if (isCharacterStream(type) || type == ZU_ENCODE_WRAPPED || interfaceOf<LineStream>(parent))
        return parent;
    constexpr unsigned int noFlags = 0;
    return LineStream::create(parent, countsBytes(type) ? +LineStream::skipsEmptyLines : noFlags, bufferSize);
}

} // namespace

ZuPtr<DecodeStream> DecodeStream::create(ZuStream* parent, ZU_ENCODE_TYPE type, unsigned int bufferSize)
{
    if (!parent || bufferSize == 0)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<DecodeStream>(parent, type, bufferSize);
}

// The base class is set up before the members, so lines_ can already be taken from parent_, which
// may be the line stream made by source.
DecodeStream::DecodeStream(ZuStream* parent, ZU_ENCODE_TYPE type, unsigned int bufferSize)
    : FilteredStream(source(parent, type, bufferSize)), type_(type),
      lines_(interfaceOf<LineStream>(static_cast<ZuStream*>(parent_)))
{
    input_.allocate(std::max(bufferSize, shortestBuffer));
    fillValues();
    if (type == ZU_ENCODE_RADIX64)
        checksum_ = zuCreateHash(nullptr, ZU_HASH_CRC24);
}

// The order counts, as later entries replace earlier ones: a blank is first foreign, then skipped,
// and in the UU forms finally a 0.
void DecodeStream::fillValues()
{
    values_.fill(foreign);
    for (unsigned char const blank : {'\t', '\n', '\v', '\f', '\r', ' '})
        values_[blank] = skipped;
    std::string_view const alphabet = alphabetOf(type_);
    for (std::size_t value = 0; value < alphabet.size(); ++value)
        values_[static_cast<unsigned char>(alphabet[value])] = value;
    // Encoders differ in how they write 0, whatever they call their output.
    if (type_ == ZU_ENCODE_UU || type_ == ZU_ENCODE_UU_SPACE)
        values_[' '] = values_['`'] = 0;
    // Padding fills up the last group like data here. The number of bytes left in the line cuts
    // off what it adds.
    if (type_ == ZU_ENCODE_UU_BASE64)
        values_['='] = 0;
}

unsigned int DecodeStream::read(void* buffer, unsigned int size)
{
    if (!buffer || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    if (!parent_)
        throw ZuException(ZuStatus::missingObject);
    auto* const target = static_cast<unsigned char*>(buffer);
    unsigned int count = 0;
    if (countsBytes(type_))
        count = readCountedLines(target, size);
    else if (isCharacterStream(type_))
        count = readCharacters(target, size);
    else if (type_ == ZU_ENCODE_QUOTED || type_ == ZU_ENCODE_QUOTED_WORD)
        count = readQuoted(target, size);
    else if (type_ == ZU_ENCODE_WRAPPED)
        count = parent_->read(target, size);
    // Covers just the bytes handed out, so it is complete only after the caller has read them all.
    if (checksum_)
        checksum_->calculate(target, count);
    total_ += count;
    // Only a read that yields nothing tells the end, which getStat then reports.
    isOver_ = count == 0;
    return count;
}

// The values 19, 22, 5 and 46 give the bytes 77, 97 and 110. Bits of earlier groups stay above the
// lower 24 and are cut off by the casts. decoded_ is overwritten, so its bytes have to be taken
// before a group gets full.
void DecodeStream::addValue(unsigned char value)
{
    group_ = group_ << 6 | value;
    if (++groupCount_ < 4)
        return;
    decoded_ = {static_cast<unsigned char>(group_ >> 16), static_cast<unsigned char>(group_ >> 8),
                static_cast<unsigned char>(group_)};
    decodedCount_ = 3;
    groupCount_ = 0;
}

// Fills up with zeros and counts only complete bytes: 2 values are 12 bits and give 1 byte, 3
// values give 2, and a single one gives none. Without an open group nothing changes.
void DecodeStream::finishGroup()
{
    unsigned int const values = groupCount_;
    while (groupCount_ != 0)
        addValue(0);
    decodedCount_ = values == 0 ? decodedCount_ : values - 1;
}

unsigned int DecodeStream::takeDecoded(unsigned char* target, unsigned int size)
{
    unsigned int const count = std::min(decodedCount_, size);
    std::copy_n(decoded_.begin(), count, target);
    // Moves what didn't fit to the front, where the next call starts.
    std::copy(decoded_.begin() + count, decoded_.end(), decoded_.begin());
    decodedCount_ -= count;
    return count;
}

unsigned int DecodeStream::takeWholeGroups(unsigned char* target, unsigned int size)
{
    // Values of an open group come first, so the characters that complete it must go through
    // addValue.
    if (groupCount_ != 0)
        return 0;
    unsigned char* to = target;
    unsigned char const* from = input_.bytes() + position_;
    // With room for 10 bytes and 22 characters left, min(3, 5) = 3 groups are done, which give 9
    // bytes.
    for (unsigned int groups = std::min(size / 3, (length_ - position_) / 4); groups > 0; --groups, from += 4) {
        unsigned int const a = values_[from[0]], b = values_[from[1]], c = values_[from[2]], d = values_[from[3]];
        // Real values use only the lower 6 bits, while both marks in the table have higher ones.
        // One test thus covers all four, and position_ stays before the group for the slower way.
        if ((a | b | c | d) > 63)
            break;
        *to++ = a << 2 | b >> 4;
        *to++ = b << 4 | c >> 2;
        *to++ = c << 6 | d;
    }
    position_ = from - input_.bytes();
    return to - target;
}

// Bytes left over from the last call come first, even if the data has ended since. The loop goes
// on only while the target has room, which means that decoded_ is empty.
unsigned int DecodeStream::readCharacters(unsigned char* target, unsigned int size)
{
    unsigned int count = takeDecoded(target, size);
    while (count < size && !ended_) {
        if (position_ == length_) {
            length_ = parent_->read(input_, input_.size());
            position_ = 0;
        }
        if (unsigned int const whole = takeWholeGroups(target + count, size - count)) {
            count += whole;
            continue;
        }
        // When the parent has no more, length_ is 0 and the input must not be looked at. This
        // counts as a foreign character and ends the data.
        unsigned char const value = length_ == 0 ? foreign : values_[input_.bytes()[position_++]];
        if (value == skipped)
            continue;
        // Padding, too, is a foreign character.
        ended_ = value == foreign;
        if (ended_)
            finishGroup();
        else
            addValue(value);
        count += takeDecoded(target + count, size - count);
    }
    return count;
}

unsigned long long DecodeStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int)
{
    if (offset != 0 || origin != ZU_SEEK_CURRENT)
        throw ZuException(ZuStatus::cannotSeek);
    return total_;
}

void DecodeStream::close()
{
    if (!parent_)
        return;
    // A caller who stopped early has only a part of the checksum, so nothing is compared then. The
    // comparison still reads from the parent and has to come before the parent is released.
    bool const isIntact = !checksum_ || !ended_ || decodedCount_ > 0 || isChecksumRight();
    parent_ = nullptr;
    if (!isIntact)
        throw ZuException(ZuStatus::wrongCheckValue);
}

// The checksum follows behind a "=" in a line of its own.
bool DecodeStream::isChecksumRight()
{
    ZuBuffer value;
    checksum_->getHashValue(value);
    // The "=" that ended the data may be followed by others, as padding or as the mark before the
    // checksum. Skipping them leads to its four characters.
    values_['='] = skipped;
    ended_ = false;
    unsigned char found[3];
    // Calls readCharacters and not read, which would add these bytes to the checksum itself.
    return readCharacters(found, sizeof(found)) == value.size() && std::equal(found, std::end(found), value.bytes());
}

unsigned int DecodeStream::getStat(ZuStat* stat)
{
    using namespace ZuStreamState;
    // The parent's end says nothing here, as input_ may still hold characters that aren't decoded.
    unsigned int const state = openParent().getStat(stat) & ~(writable | canSeek | segmented | shared | atEnd);
    return isOver_ ? state | atEnd : state;
}
