/*
 * Reads the key packets of a stream and gathers them into certificates, one call for each primary
 * key. The walk and the header of the next packet belong to the caller, so a call begins where the
 * last one stopped. New keys go into the ring, and revocations behind a key without an id are set
 * aside for the time when the ring is judged.
 */
#include "openpgp/keys/key_packet.h"
#include "openpgp/packets/packet_header.h"
#include "openpgp/packets/subpackets.h"
#include "openpgp/reader/packet_walk.h"

#include <algorithm>

namespace {

bool belongsToKey(unsigned int tag)
{
    return tag == PgpTag::signature || PgpTag::isKey(tag) || PgpTag::isUserId(tag);
}

// These tags end a run of keys. A tag that is neither here nor in belongsToKey is skipped, and the
// key goes on behind it.
bool belongsToMessage(unsigned int tag)
{
    switch (tag) {
    case PgpTag::publicKeySessionKey:
    case PgpTag::passphraseSessionKey:
    case PgpTag::onePassSignature:
    case PgpTag::compressed:
    case PgpTag::encrypted:
    case PgpTag::literal:
    case PgpTag::protectedData:
    case PgpTag::integrityCode:
    case PgpTag::newerEncrypted:
        return true;
    default:
        return false;
    }
}

} // namespace

// Returns true when the next primary key begins. Its header then stays in packet with the body
// unread, and the next call starts with it. False means that the keys are over, at the end of the
// stream or at a packet of a message.
bool PGPExtractArchive::parseKeyRing(Walk& walk, PacketStart& packet, PGPKeyRing& ring)
{
    ZuStream* const stream = walk.current;
    ZuPtr<ZuSession> const session = walk.context->getSession();
    ZuPtr<PGPCert> current;
    for (; packet.tag != PgpTag::none && !belongsToMessage(packet.tag); packet = readHeader(stream, false, false)) {
        bool const isPrimary = PgpTag::isPrimaryKey(packet.tag);
        if (isPrimary && current)
            return true;
        if (packet.tag == PgpTag::trust && packet.length == PGPCert::savedMark.size() && current) {
            if (std::ranges::equal(readExactly(stream, packet.length, ZuStatus::invalidArgument).span(),
                                   PGPCert::savedMark))
                current->markAsSaved();
            continue;
        }
        // Comments and the like may stand in the midst of a key.
        if (!belongsToKey(packet.tag) || (!isPrimary && !current)) {
            // Each branch has to use up the body before it continues, because the loop then reads
            // the next header from where the stream stands.
            skipPacket(stream, packet);
            continue;
        }
        ZuBuffer body = readExactly(stream, walk.keep(packet), ZuStatus::invalidArgument);
        // A certificate with an empty name would make every search in its store fail.
        if (packet.tag == PgpTag::userId && body.size() == 0)
            continue;
        // What can't be used costs only itself; with the primary key goes all that follows it.
        try {
            if (isPrimary)
                current = PGPCert::create();
            else if (packet.tag == PgpTag::signature && current->getKeyId() == 0)
                keepIfRevocation(body);
            current->addPacket(session, static_cast<unsigned char>(packet.tag), body, false, false);
            // A key enters the ring only after its primary packet was accepted. Once the message
            // is listed, a further walk adds nothing, or the keys would be there twice.
            if (isPrimary && !isListed())
                ring.add(current, true, false);
        } catch (ZuException const& e) {
            if (e.getStatus() == ZuStatus::outOfMemory)
                throw;
        }
    }
    return false;
}

void PGPExtractArchive::keepIfRevocation(ZuBuffer& signature)
{
    auto const fields = readSignatureFields(signature.span());
    if (fields && fields->type == PgpSignatureType::keyRevocation && !isListed())
        strayRevocations_.push_back(PGPCert::Packet::create(PgpTag::signature, signature, true));
}
