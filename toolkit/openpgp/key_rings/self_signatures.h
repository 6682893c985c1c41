// What keys say of themselves, wherever it stands in a ring. Rings grow by appending: then they hold several copies of
// a key, and the last word on it stands behind only one of them, or behind another key.

#pragma once

#include "openpgp/key_rings/key_ring.h"
#include "openpgp/keys/key_packet.h"

#include <set>
#include <string_view>

// What the signatures on a packet say of it.
struct SignatureFindings {
    bool hasGood = false;
    bool hasBad = false;
    // Empty unless the key itself has revoked the packet.
    ZuPtr<PGPCert::Packet> revocation;
    // The newest good signature that decides on the packet.
    ZuPtr<PGPCert::Packet> latest;
    unsigned int latestDate = 0;
};

// The key's own signatures on one of its packets, such as a user id, and on all copies of that.
struct PacketSignatures {
    std::vector<ZuPtr<PGPCert::Packet>> own;
    // Empty until they were judged, which takes long.
    std::optional<SignatureFindings> findings;
};

class SelfSignatures {
public:
    // The ring must not change as long as this is used.
    // The revocations belong to no key by their place.
    SelfSignatures(PGPKeyRing const& ring, std::span<ZuPtr<PGPCert::Packet> const> revocations);

    PacketSignatures& on(PGPCert const& key, PGPCert::Packet const& packet);
    // Whether anybody has signed anything of the key, in any of its copies.
    bool anyOn(PGPCert const& key) const;

private:
    // A packet's kind and content, the same in secret and public copies.
    using Common = std::pair<unsigned int, std::string_view>;
    static Common commonOf(PGPCert::Packet const& packet);

    // Found by the primary key and the packet.
    std::map<std::pair<Common, Common>, PacketSignatures> signatures_;
    std::set<Common> signedKeys_;
};
