#include "openpgp/keys/key_packet.h"
#include "openpgp/packets/packet_header.h"
#include "openpgp/reader/packet_walk.h"

#include <algorithm>

namespace {

bool belongsToKey(unsigned int tag)
{
    return tag == PgpTag::signature || PgpTag::isKey(tag) || PgpTag::isUserId(tag);
}

} // namespace

bool PGPExtractArchive::parseKeyRing(Walk& walk, PacketStart& packet, PGPKeyRing& ring)
{
    ZuStream* const stream = walk.current;
    ZuPtr<ZuSession> const session = walk.context->getSession();
    ZuPtr<PGPCert> current;
    for (; belongsToKey(packet.tag) || packet.tag == PgpTag::trust;
         packet.tag = zuGetPGPPacketType(stream, false, packet.length, packet.definite)) {
        bool const isPrimary = PgpTag::isPrimaryKey(packet.tag);
        if (isPrimary && current)
            return true;
        if (packet.tag == PgpTag::trust && packet.length == PGPCert::savedMark.size() && current) {
            if (std::ranges::equal(readExactly(stream, packet.length, ZuStatus::invalidArgument).span(),
                                   PGPCert::savedMark))
                current->markAsSaved();
            continue;
        }
        if (packet.tag == PgpTag::trust || (!isPrimary && !current)) {
            skipData(stream, packet.length, packet.definite);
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
            current->addPacket(session, static_cast<unsigned char>(packet.tag), body, false, false);
            if (isPrimary)
                ring.add(current, true, false);
        } catch (ZuException const& e) {
            if (e.getStatus() == ZuStatus::outOfMemory)
                throw;
        }
    }
    return false;
}
