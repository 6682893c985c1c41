#include "openpgp/key_rings/self_signatures.h"

#include "openpgp/packets/packet_header.h"
#include "openpgp/packets/subpackets.h"

namespace {

// Some programs mix up which signature stands behind which subkey. Each revocation is tried on all of them, and counts
// for the one that it was made for.
void tryOnAll(std::vector<PacketSignatures*> const& subkeys, std::vector<PGPCert::Packet*> const& revocations)
{
    // Nobody has so many of both, but a file could keep the machine busy with them.
    constexpr std::size_t mostPairs = 1000;
    if (subkeys.size() * revocations.size() > mostPairs)
        return;
    for (PacketSignatures* const subkey : subkeys)
        subkey->own.insert(subkey->own.end(), revocations.begin(), revocations.end());
}

} // namespace

SelfSignatures::Common SelfSignatures::commonOf(PGPCert::Packet const& packet)
{
    unsigned int const tag = packet.getTag();
    unsigned int const kind = PgpTag::isPrimaryKey(tag) ? PgpTag::publicKey
                              : PgpTag::isSubkey(tag)   ? PgpTag::publicSubkey
                                                        : tag;
    std::span<unsigned char const> body = packet.getBody();
    try {
        if (PgpTag::isKey(tag))
            body = body.first(packet.getPublicKeyBodyLength());
    } catch (ZuException const&) {
        // The key's algorithm isn't supported, so nobody asks for its signatures.
    }
    return {kind, {reinterpret_cast<char const*>(body.data()), body.size()}};
}

SelfSignatures::SelfSignatures(PGPKeyRing const& ring, std::span<ZuPtr<PGPCert::Packet> const> revocations)
{
    // Ids can be made to collide, so each of the keys may have made what stands behind another one.
    constexpr std::size_t mostKeys = 10;

    std::map<unsigned long long, std::set<Common>> keysById;
    std::vector<std::pair<unsigned long long, ZuPtr<PGPCert::Packet>>> strayRevocations;
    for (PGPCert::Packet* const packet : revocations) {
        if (auto const fields = readSignatureFields(packet->getBody()))
            strayRevocations.emplace_back(fields->issuer, packet);
    }
    PGPKeyRing::Pos position;
    while (ZuPtr<PGPCert> const key = ring.next(position)) {
        Common const primary = commonOf(*key->getKeyPacket());
        keysById[key->getKeyId()].insert(primary);
        PacketSignatures* covered = nullptr;
        std::vector<PacketSignatures*> subkeys;
        std::vector<PGPCert::Packet*> subkeyRevocations;
        for (PGPCert::Packet* const packet : key->getPackets()) {
            if (packet->getTag() != PgpTag::signature) {
                covered = &signatures_[{primary, commonOf(*packet)}];
                if (PgpTag::isSubkey(packet->getTag()))
                    subkeys.push_back(covered);
                continue;
            }
            signedKeys_.insert(primary);
            auto const fields = readSignatureFields(packet->getBody());
            // Some programs put a key's revocation where it doesn't belong, and it must never be missed.
            bool const revokesKey = fields && fields->type == PgpSignatureType::keyRevocation;
            bool const isOwn = fields && fields->issuer == key->getKeyId();
            if (isOwn && fields->type == PgpSignatureType::subkeyRevocation)
                subkeyRevocations.push_back(packet);
            if (isOwn)
                (revokesKey ? signatures_[{primary, primary}] : *covered).own.emplace_back(packet);
            else if (revokesKey)
                strayRevocations.emplace_back(fields->issuer, packet);
        }
        tryOnAll(subkeys, subkeyRevocations);
    }
    for (auto const& [issuer, revocation] : strayRevocations) {
        auto const keys = keysById.find(issuer);
        if (keys == keysById.end() || keys->second.size() > mostKeys)
            continue;
        for (Common const& primary : keys->second)
            signatures_[{primary, primary}].own.push_back(revocation);
    }
}

PacketSignatures& SelfSignatures::on(PGPCert const& key, PGPCert::Packet const& packet)
{
    return signatures_[{commonOf(*key.getKeyPacket()), commonOf(packet)}];
}

bool SelfSignatures::anyOn(PGPCert const& key) const
{
    return signedKeys_.contains(commonOf(*key.getKeyPacket()));
}
