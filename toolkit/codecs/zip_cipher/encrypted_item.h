// What traditional encryption wants to know of a ZIP item. The item itself lies in a layer above the codecs.

#pragma once

#include <cstdint>

class ZipCipherItem {
public:
    virtual std::uint32_t getCipherCheckSum() = 0;
    // As the item's header has it.
    virtual std::uint32_t getCipherDosDateTime() = 0;
    virtual std::uint32_t getCipherCompressSize() = 0;
    // Sizes and checksum follow the data.
    virtual bool hasDescriptor() = 0;

protected:
    ~ZipCipherItem() = default;
};
