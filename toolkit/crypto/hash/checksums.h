// The checksums of archives. They need neither keys nor a session.

#pragma once

#include <Brimcore/crypto/hash.h>

#include <bit>
#include <cstdint>

// Holds the running value and its stored form; a derived class adds the arithmetic in calculate.
// The value is complete after each call, with no closing step, so setHashValue can resume from an
// earlier result.
class Checksum : public ZuCounted<ZuHash> {
public:
    void* getInterface(unsigned int id) override { return partOf<ZuHash>(this, id); }

    unsigned int getAlgorithmID() const override { return algorithm_; }
    void getHashValue(ZuBuffer& value) override;
    void setHashValue(void const* value, unsigned int size) override;
    // Not simply 0: CRC-24 and Adler-32 start from other values.
    void reset() override { value_ = initial_; }

protected:
    // The size is at most 4, the width of value_ and of the array in getHashValue.
    Checksum(ZU_HASH_ALG algorithm, unsigned int size, std::endian order, std::uint32_t initial)
        : value_(initial), algorithm_(algorithm), size_(size), order_(order), initial_(initial)
    {
    }

    std::uint32_t value_;

private:
    // Where byte i of the stored value stands in value_.
    unsigned int shift(unsigned int i) const { return 8 * (order_ == std::endian::little ? i : size_ - 1 - i); }

    ZU_HASH_ALG const algorithm_;
    unsigned int const size_;
    // For the three big endian bytes of CRC-24, byte 0 stands at bit 16 and byte 2 at bit 0.
    std::endian const order_;
    std::uint32_t const initial_;
};

class Crc32Hash : public Checksum {
public:
    static ZuPtr<Crc32Hash> create() { return makeObject<Crc32Hash>(); }

    // Starts at 0 because zlib's form of the value has the complement already applied.
    explicit Crc32Hash(ZU_HASH_ALG algorithm = ZU_HASH_CRC32) : Checksum(algorithm, 4, std::endian::little, 0) {}
    void calculate(void const* data, unsigned int size) override;
};

// Calculates exactly as its base does; only the algorithm ID and the interfaces it answers to
// differ.
class ZipAVHash : public Crc32Hash {
public:
    static ZuPtr<ZipAVHash> create() { return makeObject<ZipAVHash>(); }

    ZipAVHash() : Crc32Hash(ZU_HASH_ZIP_AV) {}
    void* getInterface(unsigned int id) override { return partOf<ZuHash, ZipAVHash>(this, id); }
};

class Crc16Hash : public Checksum {
public:
    // There is only the variant 3.
    static ZuPtr<Crc16Hash> create(unsigned short variant);

    Crc16Hash() : Checksum(ZU_HASH_CRC16, 2, std::endian::little, 0) {}
    void calculate(void const* data, unsigned int size) override;
};

class Crc24Hash : public Checksum {
public:
    static ZuPtr<Crc24Hash> create() { return makeObject<Crc24Hash>(); }

    Crc24Hash() : Checksum(ZU_HASH_CRC24, 3, std::endian::big, 0xB704CE) {}
    void calculate(void const* data, unsigned int size) override;
};

class Adler32Hash : public Checksum {
public:
    static ZuPtr<Adler32Hash> create() { return makeObject<Adler32Hash>(); }

    // The low half starts at 1, the high half at 0. The single byte 0x61 makes both 0x62, stored
    // as 00 62 00 62.
    Adler32Hash() : Checksum(ZU_HASH_ADLER32, 4, std::endian::big, 1) {}
    void calculate(void const* data, unsigned int size) override;
};
