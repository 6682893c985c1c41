// Decides what becomes of one key that was read: which user ids and subkeys are its own, until when it is valid, what
// it may do, and whether it was revoked. Anybody can put packets into somebody's key, so only signatures that the key
// made itself count; all others are passed over.

#pragma once

#include "openpgp/key_rings/self_signatures.h"

#include <Brimcore/archive/session.h>

#include <functional>

class KeyJudgement {
public:
    using Packets = std::vector<ZuPtr<PGPCert::Packet>>;
    // Whether the certificate's key made the signature at index of the packets.
    using Verifier = std::function<bool(Packets const& packets, unsigned int index, PGPCert* certificate)>;

    KeyJudgement(ZuSession* session, PGPCert* primary, SelfSignatures& signatures, Verifier verify)
        : session_(session), primary_(primary), signatures_(signatures), verify_(std::move(verify))
    {
    }

    // Answers a certificate for each key and user id: the primary key and its subkeys with the first user id, then with
    // the others. There is none when no user id is the key's own.
    std::vector<ZuPtr<PGPCert>> getCertificates();

private:
    SignatureFindings const& judge(PGPCert::Packet* packet);
    bool isGood(PGPCert::Packet* covered, PGPCert::Packet* signature, PGPCert* certificate) const;
    void addSubkey(PGPCert::Packet* packet, SignatureFindings const& findings);
    void addUserId(PGPCert::Packet* packet, SignatureFindings const& findings);
    bool hasSignedBack(PGPCert* subkey, PGPCert::Packet* packet, PGPCert::Packet const& binding) const;
    void applyToPrimary();
    void findDecisivePackets();
    std::vector<ZuPtr<PGPCert>> copyForUserIds();
    void nameOwner(PGPCert& key, PGPCert::Packet* userId);
    Packets proofOf(PGPCert const& key, PGPCert::Packet* userId);

    ZuPtr<ZuSession> session_;
    ZuPtr<PGPCert> primary_;
    SelfSignatures& signatures_;
    Verifier verify_;
    std::vector<ZuPtr<PGPCert>> subkeys_;
    Packets userIds_;
    // A signature that may decide on the primary key: on itself, or on one of its user ids.
    struct Decision {
        PGPCert::Packet* covered;
        PGPCert::Packet* signature;
        unsigned int date;
    };
    std::vector<Decision> decisions_;
    // What the newest signatures cover that tell the primary key's end and its use.
    Packets decisive_;
};
