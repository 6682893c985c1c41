// What keys say of themselves, wherever it stands in a ring. Rings grow by appending: then they hold several copies of
// a key, and the last word on it stands behind only one of them, or behind another key.

#pragma once

#include "openpgp/key_rings/key_ring.h"
#include "openpgp/keys/key_packet.h"

#include <string_view>

// What the signatures on a packet say of it.
struct SignatureFindings {
    bool hasSignatures = false;
    bool hasGood = false;
    bool hasBad = false;
    bool isRevoked = false;
    // The newest good one that decides on the packet.
    ZuPtr<PGPCert::Packet> latest;
    unsigned int latestDate = 0;
};

// Those on one packet of a key, such as a user id, and on all copies of it.
struct PacketSignatures {
    // Also of others.
    bool any = false;
    std::vector<ZuPtr<PGPCert::Packet>> own;
    // Empty until they were judged, which takes long.
    std::optional<SignatureFindings> findings;
};

class SelfSignatures {
public:
    // The ring must not change as long as this is used.
    explicit SelfSignatures(PGPKeyRing const& ring);

    PacketSignatures& on(PGPCert const& key, PGPCert::Packet const& packet);

private:
    // A packet's kind and content, the same in secret and public copies.
    using Common = std::pair<unsigned int, std::string_view>;
    static Common commonOf(PGPCert::Packet const& packet);

    // By the primary key and the packet.
    std::map<std::pair<Common, Common>, PacketSignatures> signatures_;
};
