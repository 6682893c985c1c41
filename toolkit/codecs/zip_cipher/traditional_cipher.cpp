/*
 * Runs the traditional ZIP cipher over bytes, with three 32-bit keys as its whole state.
 * zucrypt_reset makes the keys from a password; zuencrypt and zudecrypt then take them on byte by
 * byte, so a later call continues where the last one stopped.
 */
#include "foundation/values/crc_table.h"

#include <Brimcore/codecs/zip_cipher.h>

namespace {

// The caller's keys, held here while they move on: in memory, each byte would wait for the stores of the one before.
class Keys {
public:
    explicit Keys(std::uint32_t* keys) : keys_(keys), first_(keys[0]), second_(keys[1]), third_(keys[2]) {}
    // Gives the moved keys back; without this the next call would repeat the same key bytes.
    ~Keys()
    {
        keys_[0] = first_;
        keys_[1] = second_;
        keys_[2] = third_;
    }

    void update(std::uint8_t plain)
    {
        first_ = crc32Step(plain, first_);
        second_ = (second_ + (first_ & 0xFF)) * 134775813 + 1;
        third_ = crc32Step(second_ >> 24, third_);
    }

    std::uint8_t nextByte() const
    {
        // A third key of 0x34567890 gives 0x7892 * 0x7893 >> 8, cut to 0xAB.
        std::uint32_t const bits = (third_ & 0xFFFF) | 2;
        return bits * (bits ^ 1) >> 8;
    }

private:
    std::uint32_t* const keys_;
    std::uint32_t first_, second_, third_;
};

} // namespace

void zucrypt_reset(std::uint8_t const* password, std::uint32_t size, std::uint32_t* keys)
{
    keys[0] = 0x12345678;
    keys[1] = 0x23456789;
    keys[2] = 0x34567890;
    Keys moving(keys);
    for (; size > 0; --size)
        moving.update(*password++);
}

void zuencrypt(std::uint8_t const* in, std::uint8_t* out, std::uint32_t size, std::uint32_t* keys)
{
    Keys moving(keys);
    for (; size > 0; --size) {
        // Read before the output is written, so in and out may be the same buffer.
        std::uint8_t const plain = *in++;
        *out++ = plain ^ moving.nextByte();
        moving.update(plain);
    }
}

void zudecrypt(std::uint8_t const* in, std::uint8_t* out, std::uint32_t size, std::uint32_t* keys)
{
    Keys moving(keys);
    for (; size > 0; --size) {
        std::uint8_t const plain = *in++ ^ moving.nextByte();
        *out++ = plain;
        // The keys move with the plain byte in both directions, or the two would drift apart.
        moving.update(plain);
    }
}
