/*
 * Refills the buffer behind HighBits: unread bytes move to the front, and the stream, or zeros
 * behind its end, brings them to at least 8.
 */
#include "formats/high_bit_input.h"

#include <algorithm>

void HighBitInput::readMore()
{
    constexpr unsigned zerosAllowed = 16, neededBytes = 8;

    std::size_t filled = bits.bytesLeft();
    // Zeros not yet used are among the bytes and bits left. With 24 added and 2 bytes and 40 bits
    // left, 17 are used up, one too many.
    if (zerosAdded_ > zerosAllowed + filled + bits.count / 8)
        throw ZuException(ZuStatus::truncatedData);
    std::copy(bits.next, bits.end, buffer_.data());
    while (filled < neededBytes && bytesLeft_ > 0) {
        auto const wanted = static_cast<unsigned>(std::min<unsigned long long>(buffer_.size() - filled, bytesLeft_));
        unsigned const count = stream_->read(buffer_.data() + filled, wanted);
        filled += count;
        bytesLeft_ = count == 0 ? 0 : bytesLeft_ - count;
    }
    if (filled < neededBytes) {
        std::fill_n(buffer_.data() + filled, neededBytes, 0);
        filled += neededBytes;
        zerosAdded_ += neededBytes;
    }
    bits.next = buffer_.data();
    bits.end = bits.next + filled;
}
