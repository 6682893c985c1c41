// Where the walk through a message stands.

#pragma once

#include "foundation/objects/shared_containers.h"
#include "openpgp/packets/subpackets.h"
#include "openpgp/reader/message_reader.h"

#include <Brimcore/archive/archive_context.h>

#include <algorithm>
#include <queue>
#include <set>

// What is kept in the archive context, under the reader, until the message has ended: the literal data in its midst are
// read by somebody else.
namespace PgpWalkObject {

inline constexpr wchar_t const* layers = L"ZuStreamStack";
// Signature packets that came before the data.
inline constexpr wchar_t const* signatures = L"ZuBufferSignStack";
inline constexpr wchar_t const* expectedSignatures = L"ZuExpectedSignatures";
// The stream of protected data whose integrity code is still to come.
inline constexpr wchar_t const* protectedData = L"ZuStreamWithHash";
inline constexpr wchar_t const* sessionKey = L"ZuCryptoKey";
inline constexpr wchar_t const* keySearch = L"ZuKeySearch";

inline constexpr wchar_t const* all[] = {layers, signatures, expectedSignatures, protectedData, sessionKey, keySearch};

// Answers nothing without such an object, or when it is of another class.
template <class T>
ZuPtr<T> find(ZuArchiveContext* context, ZuArchiveRootFolder* reader, wchar_t const* name)
{
    ZuPtr<ZuObject> const object = context->getArchiveObject(reader, name);
    return dynamic_cast<T*>(+object);
}

} // namespace PgpWalkObject

// A signature that was announced before the data. They are hashed for it on their way, and with an algorithm that is
// unknown here they aren't.
struct ExpectedSignature {
    unsigned char type;
    // Over what the reader gets: when one of the signatures is over text, that has the same end on each line.
    ZuPtr<ZuHash> delivered;
    // Over the data as they are stored. Only signatures of text have one: some programs sign the lines with their ends.
    ZuPtr<ZuHash> stored;

    bool isOfText() const { return type == PgpSignatureType::textDocument; }
};

class ExpectedSignatures : public ZuSmartObject<ZuObject>, public std::vector<ExpectedSignature> {};

// A key has a certificate for each name of its owner, all with the same packet. An older copy of the key has another
// one, and perhaps another passphrase.
struct PacketOrder {
    bool operator()(PGPCert::Packet const* a, PGPCert::Packet const* b) const
    {
        return std::ranges::lexicographical_compare(a->getBody(), b->getBody());
    }
};
using SecretKeys = std::set<ZuPtr<PGPCert::Packet>, PacketOrder>;

// How far the search for a message's session key has come. A small message can hold thousands of packets with such
// keys, so it also counts what they cost.
class SessionKeySearch : public ZuSmartObject<ZuObject> {
public:
    // Tags and bodies of the packets that came when there was a key already, which may be the wrong one.
    std::queue<std::pair<unsigned int, ZuBuffer>> spares;
    // How often one of the user's keys didn't open a packet.
    unsigned int failures = 0;
    // How often the user was asked for a passphrase.
    unsigned int questions = 0;
    // Keys that the user didn't unlock: nobody wants to be asked again with each packet.
    SecretKeys locked;
};

// Each layer leaves two entries on the stack: the stream around it, and the body in it that the layer reads from. The
// literal data leave a third, the stream that their reader has got.
struct PGPExtractArchive::Walk {
    // Each layer costs streams, and a call for the data goes through them all.
    static constexpr std::size_t mostLayers = 32;
    // How many bytes of keys and signatures are kept that stand inside of layers. Compressed, a small file can hold any
    // number of them.
    static constexpr unsigned long long mostKept = 64 << 20;

    ZuArchiveContext* context;
    ZuPtr<ZuStreamStack> layers;
    ZuPtr<ZuStream> current;
    bool toLiteral;
    // Armor can only begin in the archive's own stream.
    bool armorAllowed = false;
    bool hadLiteral = false;
    unsigned long long kept = 0;

    ZuPtr<ZuStream> pop()
    {
        ZuPtr<ZuStream> const top = layers->top();
        layers->pop();
        return top;
    }

    // Counts a packet that stays in memory, and answers its length.
    unsigned int keep(PacketStart const& packet)
    {
        // What a packet takes beside its body.
        constexpr unsigned int overhead = 256;
        unsigned int const length = packet.wholeLength();
        if (!layers->empty() && (kept += length + overhead) > mostKept)
            throw ZuException(ZuStatus::invalidArgument);
        return length;
    }

    // Goes on inside a packet. One without an end of its own has no body here: nothing is left of it when the layer
    // ends.
    void enter(ZuStream* body, ZuStream* inside)
    {
        if (layers->size() >= 2 * mostLayers)
            throw ZuException(ZuStatus::invalidArgument);
        layers->push(current);
        layers->push(body);
        current = inside;
        armorAllowed = false;
    }
};
