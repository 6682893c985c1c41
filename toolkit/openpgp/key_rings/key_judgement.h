// Decides what becomes of one key that was read: which user ids and subkeys are its own, until when it is valid, what
// it may do, and whether it was revoked. Anybody can put packets into somebody's key, so only signatures that the key
// made itself count; all others are passed over.

#pragma once

#include "openpgp/keys/key_packet.h"

#include <Brimcore/archive/session.h>

#include <functional>

class KeyJudgement {
public:
    using Packets = std::vector<ZuPtr<PGPCert::Packet>>;
    // Whether the certificate's key made the signature at index of the packets.
    using Verifier = std::function<bool(Packets const& packets, unsigned int index, PGPCert* certificate)>;

    // A key that is marked as revoked already stays so.
    KeyJudgement(ZuSession* session, PGPCert* primary, Verifier verify)
        : session_(session), primary_(primary), verify_(std::move(verify)),
          isRevoked_(primary->getTrustFlags() & PgpTrustFlag::revoked)
    {
    }

    // One for each key and user id: the primary key and its subkeys with the first user id, then with the others. None
    // when no user id is the key's own.
    std::vector<ZuPtr<PGPCert>> getCertificates();

private:
    // What the signatures behind a packet say of it.
    struct Findings {
        bool hasSignatures = false;
        bool hasGood = false;
        bool hasBad = false;
        bool isRevoked = false;
        // The newest good one that decides on the packet.
        ZuPtr<PGPCert::Packet> latest;
        unsigned int latestDate = 0;
    };

    Findings judgeSignatures(unsigned int packet);
    bool isGood(PGPCert::Packet* covered, PGPCert::Packet* signature, PGPCert* certificate) const;
    void addSubkey(PGPCert::Packet* packet, Findings const& findings);
    void addUserId(PGPCert::Packet* packet, Findings const& findings);
    bool hasSignedBack(PGPCert* subkey, PGPCert::Packet* packet, PGPCert::Packet const& binding) const;
    void applyToPrimary();
    std::vector<ZuPtr<PGPCert>> copyForUserIds() const;

    ZuPtr<ZuSession> session_;
    ZuPtr<PGPCert> primary_;
    Verifier verify_;
    bool isRevoked_;
    std::vector<ZuPtr<PGPCert>> subkeys_;
    Packets userIds_;
    // Those that decide on the primary key: its own and those of the user ids.
    std::vector<Findings> decisions_;
};
