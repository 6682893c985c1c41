#include <Brimcore/codecs/zip_cipher.h>

namespace {

void update(std::uint32_t* keys, std::uint8_t plain)
{
    keys[0] = zucrc32ch(plain, keys[0]);
    keys[1] = (keys[1] + (keys[0] & 0xFF)) * 134775813 + 1;
    keys[2] = zucrc32ch(keys[1] >> 24, keys[2]);
}

std::uint8_t nextByte(std::uint32_t const* keys)
{
    std::uint32_t const t = (keys[2] & 0xFFFF) | 2;
    return t * (t ^ 1) >> 8;
}

} // namespace

void zucrypt_reset(std::uint8_t const* password, std::uint32_t size, std::uint32_t* keys)
{
    keys[0] = 0x12345678;
    keys[1] = 0x23456789;
    keys[2] = 0x34567890;
    for (; size > 0; --size)
        update(keys, *password++);
}

void zuencrypt(std::uint8_t const* in, std::uint8_t* out, std::uint32_t size, std::uint32_t* keys)
{
    for (; size > 0; --size) {
        std::uint8_t const plain = *in++;
        *out++ = plain ^ nextByte(keys);
        update(keys, plain);
    }
}

void zudecrypt(std::uint8_t const* in, std::uint8_t* out, std::uint32_t size, std::uint32_t* keys)
{
    for (; size > 0; --size) {
        std::uint8_t const plain = *in++ ^ nextByte(keys);
        *out++ = plain;
        update(keys, plain);
    }
}
