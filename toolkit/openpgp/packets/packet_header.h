// How OpenPGP packets begin: a tag and the length of the body, in an old and a new format. Subpackets and big numbers
// have lengths of their own kinds. Where the data end early the answer is 0, false or null.

#pragma once

#include <Brimcore/foundation/stream.h>

// RFC 4880, 4.3
namespace PgpTag {

inline constexpr unsigned int none = 0;
inline constexpr unsigned int publicKeySessionKey = 1;
inline constexpr unsigned int signature = 2;
inline constexpr unsigned int passphraseSessionKey = 3;
inline constexpr unsigned int onePassSignature = 4;
inline constexpr unsigned int secretKey = 5;
inline constexpr unsigned int publicKey = 6;
inline constexpr unsigned int secretSubkey = 7;
inline constexpr unsigned int compressed = 8;
inline constexpr unsigned int encrypted = 9;
inline constexpr unsigned int marker = 10;
inline constexpr unsigned int literal = 11;
inline constexpr unsigned int trust = 12;
inline constexpr unsigned int userId = 13;
inline constexpr unsigned int publicSubkey = 14;
inline constexpr unsigned int userAttribute = 17;
inline constexpr unsigned int protectedData = 18;
inline constexpr unsigned int integrityCode = 19;
inline constexpr unsigned int newerEncrypted = 20;
// This isn't a packet: a dash is what text armor begins with.
inline constexpr unsigned int armor = 255;

constexpr bool isPrimaryKey(unsigned int tag)
{
    return tag == secretKey || tag == publicKey;
}
constexpr bool isSubkey(unsigned int tag)
{
    return tag == secretSubkey || tag == publicSubkey;
}
constexpr bool isKey(unsigned int tag)
{
    return isPrimaryKey(tag) || isSubkey(tag);
}
constexpr bool isUserId(unsigned int tag)
{
    return tag == userId || tag == userAttribute;
}

} // namespace PgpTag

// The length of a body that runs to the end of what holds the packet.
inline constexpr unsigned int pgpOpenLength = 0xFFFFFFFF;

// These write the length or the whole header of a packet, and answer how many bytes that took. The length of the old
// format begins with a byte that takes the tag as well.
unsigned int zuMakePGPNewPacketSize(unsigned char* buffer, unsigned int capacity, unsigned int length);
unsigned int zuMakePGPOldPacketSize(unsigned char* buffer, unsigned int capacity, unsigned int length);
unsigned int zuMakePGPPacketHeader(unsigned char* buffer, unsigned int capacity, unsigned int length, unsigned int tag,
                                   bool newFormat);

// Reads a packet's header, and answers the tag. definite is false when the length is only that of a first segment.
unsigned int zuGetPGPPacketType(ZuStream* stream, bool armorAllowed, unsigned int& length, bool& definite);
// Does the same when the header's first byte was read already.
unsigned int pgpPacketTypeBehind(unsigned char first, ZuStream* stream, bool armorAllowed, unsigned int& length,
                                 bool& definite);
// Reads a length of the new format; scratch keeps its bytes.
bool zuGetPGPNewPacketSize(ZuStream* stream, unsigned char* scratch, unsigned int scratchSize, unsigned int& length,
                           bool& definite);

// Answers where the subpacket's type stands. length counts the type, too; when it is 0, there is none.
unsigned char* zuParseSubPacket(unsigned char* data, unsigned int available, unsigned int& length);

// How many bits a number has without its leading zeros.
unsigned short zuCalcMPI(unsigned char const* data, unsigned short count, bool littleEndian);
