// The parts of a signature packet. In version 4 most of them are subpackets, of which the signature itself covers only
// those in the hashed area.

#pragma once

#include <optional>
#include <span>

// RFC 4880, 5.2.1: what a signature covers, and what it says of that.
namespace PgpSignatureType {

inline constexpr unsigned char binaryDocument = 0x00;
inline constexpr unsigned char textDocument = 0x01;
inline constexpr unsigned char certification = 0x10;
inline constexpr unsigned char personaCertification = 0x11;
inline constexpr unsigned char positiveCertification = 0x13;
inline constexpr unsigned char subkeyBinding = 0x18;
inline constexpr unsigned char primaryKeyBinding = 0x19;
inline constexpr unsigned char directKey = 0x1F;
inline constexpr unsigned char keyRevocation = 0x20;
inline constexpr unsigned char subkeyRevocation = 0x28;
inline constexpr unsigned char certificationRevocation = 0x30;
inline constexpr unsigned char timestamp = 0x40;

constexpr bool isOfDocument(unsigned char type)
{
    return type == binaryDocument || type == textDocument;
}
constexpr bool isCertification(unsigned char type)
{
    return type == certification || type == personaCertification || type == positiveCertification;
}

} // namespace PgpSignatureType

namespace PgpSubpacket {

inline constexpr unsigned char creationTime = 2;
inline constexpr unsigned char signatureExpiration = 3;
inline constexpr unsigned char keyExpiration = 9;
inline constexpr unsigned char issuer = 16;
inline constexpr unsigned char keyFlags = 27;
inline constexpr unsigned char embeddedSignature = 32;

// This bit of the type marks a subpacket that must be understood.
inline constexpr unsigned char critical = 0x80;

} // namespace PgpSubpacket

struct SignatureAreas {
    std::span<unsigned char const> hashed;
    std::span<unsigned char const> unhashed;
};

// Finds both areas in a signature packet's body. What would reach beyond that is cut off.
SignatureAreas signatureAreas(std::span<unsigned char const> signature);

struct Subpacket {
    unsigned char type;
    std::span<unsigned char const> data;
};

// Takes a subpacket off the front of an area; false at its end, or where it is damaged.
bool takeSubpacket(std::span<unsigned char const>& area, Subpacket& subpacket);

struct SignatureFields {
    unsigned char version = 0;
    unsigned char type = 0;
    // The hash algorithm's number in OpenPGP.
    unsigned char hash = 0;
    // Both are 0 where the signature doesn't tell them.
    unsigned int created = 0;
    unsigned long long issuer = 0;
    // How many seconds after its creation the signature is good for; 0 stands for ever.
    unsigned int lifetime = 0;
};

// Reads what each signature tells. Empty when its version is unknown, or the packet too short.
std::optional<SignatureFields> readSignatureFields(std::span<unsigned char const> signature);
