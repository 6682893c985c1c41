// Keys that gpg made and exported, in tests/data/openpgp, and somebody who knows their passphrases.

#pragma once

#include "openpgp/keys/key_packet.h"
#include "openpgp/packets/packet_header.h"

#include <Brimcore/archive/session.h>
#include <Brimcore/foundation/item_stat.h>

#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"

#include <vector>

#ifdef TEST_DATA_FOLDER
inline std::string openPgpFile(std::string const& name)
{
    return readFile(std::filesystem::path(TEST_DATA_FOLDER) / "openpgp" / name);
}
#endif

// Answers with these, one after the other, and then refuses.
class KeyPassphrases : public ZuCounted<ZuPasswordListener> {
public:
    // Used up from the front, one for each request; when none is left, the request is cancelled.
    std::vector<std::string> answers;
    // One entry for each request, refused ones included: the name of the item, or "wrong reason"
    // if the request wasn't the first one for a named key.
    std::vector<std::wstring> asked;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const& item, unsigned int reason, unsigned int,
                                unsigned int, ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        constexpr unsigned int firstRequestForNamedKey = 0x601;
        asked.emplace_back(reason == firstRequestForNamedKey ? item.getName() : L"wrong reason");
        if (answers.empty())
            return cancelled;
        password.assign(answers.front().data(), static_cast<unsigned int>(answers.front().size()));
        answers.erase(answers.begin());
        return given;
    }
};

// The certificates of all keys and subkeys, as they stand in the file, each with the first name of its owner. Nothing
// is judged.
inline std::vector<ZuPtr<PGPCert>> keysOf(ZuSession* session, std::string packets)
{
    std::vector<ZuPtr<PGPCert>> keys;
    // Carries the user id over to the subkeys that follow it. The packets must therefore come as
    // in an export: a key first, then its user id, then the subkeys.
    ZuPtr<PGPCert::Packet> owner;
    ZuPtr<ZuStream> const stream = streamOver(packets);
    unsigned int length = 0;
    // A tag of zero ends the loop. Otherwise the stream stands at the body, and length says how
    // much of it to read.
    for (bool definite; unsigned int const tag = zuGetPGPPacketType(stream, false, length, definite);) {
        ZuBuffer body = readExactly(stream, length, ZuStatus::invalidArgument);
        ZuPtr<PGPCert::Packet> const packet = PGPCert::Packet::create(static_cast<unsigned char>(tag), body, false);
        if (PgpTag::isKey(tag)) {
            keys.push_back(PGPCert::create());
            keys.back()->addPacket(session, packet, true);
            if (PgpTag::isSubkey(tag))
                keys.back()->addPacket(session, owner, true);
        } else if (tag == PgpTag::userId) {
            owner = packet;
            keys.back()->addPacket(session, owner, true);
        }
    }
    return keys;
}

// A packet without its header. Tests can change the body freely, because joined() works out the
// length anew.
struct RawPacket {
    unsigned int tag;
    std::string body;
};
using RawPackets = std::vector<RawPacket>;

inline RawPackets packetsOf(std::string data)
{
    RawPackets packets;
    ZuPtr<ZuStream> const stream = streamOver(data);
    unsigned int length = 0;
    for (bool definite; unsigned int const tag = zuGetPGPPacketType(stream, false, length, definite);)
        packets.push_back({tag, readText(stream, length)});
    return packets;
}

// The reverse of packetsOf(), though the headers may be coded in another way than in the file that
// was read.
inline std::string joined(RawPackets const& packets)
{
    std::string data;
    for (auto const& [tag, body] : packets) {
        // One byte for the tag and at most five for the length.
        unsigned char header[6];
        data.append(reinterpret_cast<char*>(header),
                    zuMakePGPPacketHeader(header, sizeof header, static_cast<unsigned int>(body.size()), tag, false));
        data += body;
    }
    return data;
}

// The highest of the wanted bytes comes first, and higher ones are cut off: bigEndian(3600, 4)
// gives 00 00 0E 10.
inline std::string bigEndian(std::size_t value, int bytes)
{
    std::string text;
    while (bytes-- > 0)
        text += static_cast<char>(value >> 8 * bytes);
    return text;
}

inline ZuPtr<PGPCert::Packet> packetObject(RawPacket const& packet)
{
    ZuBuffer buffer;
    buffer.assign(packet.body.data(), static_cast<unsigned int>(packet.body.size()));
    return PGPCert::Packet::create(static_cast<unsigned char>(packet.tag), buffer, false);
}

// A signature packet as RFC 4880 describes it (5.2.4), with more subpackets after the date.
inline RawPacket signatureOn(ZuSession* session, PGPCert& signer, int type, RawPackets const& covered,
                             std::string const& more, unsigned int date)
{
    ZuString algorithm;
    signer.getText(algorithm, ZuCertificateInfo::keyAlgorithm);
    // The first subpacket is the creation time: length 5, which counts the type byte, then type 2
    // and four bytes of date.
    std::string const subpackets = "\x05\x02" + bigEndian(date, 4) + more;
    // Version 4, the signature's type, the key's algorithm (1 is RSA, 17 is DSA) and 8 for
    // SHA-256. A signer that isn't RSA is taken for DSA.
    std::string body = {4, static_cast<char>(type), static_cast<char>(algorithm == L"RSA" ? 1 : 17), 8};
    body += bigEndian(subpackets.size(), 2) + subpackets;
    ZuPtr<ZuHash> const hash = zuCreateHash(session, ZU_HASH_SHA256);
    // The order counts: first the covered packets, then the signature's own fields, then the
    // trailer. A reader hashes them in the same order.
    for (RawPacket const& packet : covered)
        packetObject(packet)->calculate(hash, true);
    // The length is that of the hashed fields alone. Without more subpackets these are 4 + 2 + 6
    // bytes, so the trailer ends with 00 00 00 0C.
    std::string const trailer = body + "\x04\xFF" + bigEndian(body.size(), 4);
    hash->calculate(trailer.data(), static_cast<unsigned int>(trailer.size()));
    ZuBuffer digest, numbers;
    if (!signer.signHash(session, hash, numbers, 0))
        throw std::runtime_error("Can't sign");
    hash->getHashValue(digest);
    // The issuer's key id stands in the part that isn't hashed: 10 bytes, of which the first is
    // the length 9 and the second the type 16. A test can exchange the id without touching the
    // digest.
    body += bigEndian(10, 2) + "\x09\x10" + bigEndian(signer.getKeyId(), 8);
    // The first two bytes of the digest stand in front of the signature's numbers, as a quick
    // check for readers.
    body.append(reinterpret_cast<char*>(digest.bytes()), 2);
    body.append(reinterpret_cast<char*>(numbers.bytes()), numbers.size());
    return {PgpTag::signature, body};
}
