// The parts of a signature packet of version 4. Only what lies in the hashed area is covered by the signature itself.

#pragma once

#include <span>

namespace PgpSubpacket {

inline constexpr unsigned char creationTime = 2;
inline constexpr unsigned char keyExpiration = 9;
inline constexpr unsigned char issuer = 16;
inline constexpr unsigned char keyFlags = 27;
inline constexpr unsigned char embeddedSignature = 32;

// Marks one that must be understood.
inline constexpr unsigned char critical = 0x80;

} // namespace PgpSubpacket

struct SignatureAreas {
    std::span<unsigned char const> hashed;
    std::span<unsigned char const> unhashed;
};

// Of the packet's body. What doesn't fit into it is cut off.
SignatureAreas signatureAreas(std::span<unsigned char const> signature);

struct Subpacket {
    unsigned char type;
    std::span<unsigned char const> data;
};

// Takes a subpacket off the front of an area; false at its end, or where it is damaged.
bool takeSubpacket(std::span<unsigned char const>& area, Subpacket& subpacket);
