/*
 * Turns a primary key and the packets behind it into finished certificates. getCertificates first
 * judges the signatures on each packet and gathers subkeys, names and decisions from them. Then it
 * applies the decisions to the primary key, finds the packets that settled its end and use, passes
 * revocation and end on to the subkeys, and finally copies each key for the further names. judge
 * stores its findings beside the signatures, so the later steps can ask again without verifying
 * anything twice. The gathered lists aren't emptied, so an object is good for a single call.
 */
#include "openpgp/key_rings/key_judgement.h"

#include "openpgp/packets/packet_header.h"
#include "openpgp/packets/subpackets.h"

#include <algorithm>
#include <functional>

namespace {

using namespace PgpTrustFlag;

// Each subkey gets a certificate for each user id. No real key has so many, but a small file could ask for more than
// the memory holds.
constexpr std::size_t mostCertificates = 1000;

// Whether the newest signature of this type decides on such a packet.
bool decidesOn(unsigned int tag, unsigned char type)
{
    using namespace PgpSignatureType;
    if (PgpTag::isPrimaryKey(tag))
        return type == directKey;
    if (PgpTag::isSubkey(tag))
        return type == subkeyBinding;
    // Certifications and their revocations compete by date here: a name that was revoked and later
    // certified again is valid.
    return isCertification(type) || type == certificationRevocation;
}

// These are kept apart from the latest signature, so a newer binding can't undo them.
bool isRevocation(unsigned char type)
{
    return type == PgpSignatureType::keyRevocation || type == PgpSignatureType::subkeyRevocation;
}

void rethrowLackOfMemory(ZuException const& exception)
{
    if (exception.getStatus() == ZuStatus::outOfMemory)
        throw exception;
}

} // namespace

std::vector<ZuPtr<PGPCert>> KeyJudgement::getCertificates()
{
    for (PGPCert::Packet* const packet : primary_->getPackets()) {
        // Signatures get their turn with the packet they cover.
        if (packet->getTag() == PgpTag::signature)
            continue;
        SignatureFindings const& findings = judge(packet);
        if (PgpTag::isSubkey(packet->getTag()))
            addSubkey(packet, findings);
        else if (PgpTag::isUserId(packet->getTag()))
            addUserId(packet, findings);
        else if (findings.latest)
            decisions_.push_back({packet, findings.latest, findings.latestDate});
    }
    // The order matters: this sorts the decisions by date, and findDecisivePackets walks through
    // them relying on that.
    applyToPrimary();
    findDecisivePackets();
    for (PGPCert* const subkey : subkeys_) {
        // Only now does the primary key bear its own mark of revocation and its final end.
        subkey->setTrustFlags(primary_->getTrustFlags() & revoked, 0);
        subkey->endWith(*primary_);
    }
    return copyForUserIds();
}

SignatureFindings const& KeyJudgement::judge(PGPCert::Packet* packet)
{
    PacketSignatures& signatures = signatures_.on(*primary_, *packet);
    if (signatures.findings)
        return *signatures.findings;
    SignatureFindings findings;
    std::vector<std::pair<SignatureFields, PGPCert::Packet*>> candidates;
    // Backwards, so that of two signatures with the same date the stable sort puts the later
    // packet first.
    for (auto signature = signatures.own.rbegin(); signature != signatures.own.rend(); ++signature) {
        auto const fields = readSignatureFields((*signature)->getBody());
        if (decidesOn(packet->getTag(), fields->type) || isRevocation(fields->type))
            candidates.emplace_back(*fields, *signature);
    }
    // The newest first: what it replaces needn't be verified, and that is what takes the time.
    std::ranges::stable_sort(candidates, std::greater(), [](auto const& candidate) { return candidate.first.created; });
    // Of bindings dated 300, 200 and 100, where the first is forged, 300 sets hasBad, 200 becomes
    // the latest, and 100 is never verified. A revocation fills a place of its own in the same
    // way.
    for (auto const& [fields, signature] : candidates) {
        if (isRevocation(fields.type) ? findings.revocation : findings.latest)
            continue;
        if (!isGood(packet, signature, primary_)) {
            findings.hasBad = true;
            continue;
        }
        findings.hasGood = true;
        if (isRevocation(fields.type)) {
            findings.revocation = signature;
        } else {
            findings.latest = signature;
            findings.latestDate = fields.created;
        }
    }
    return signatures.findings.emplace(std::move(findings));
}

// The signature comes last, and its index is passed on: 2 behind the primary key and a covered
// packet, or 1 if it covers the primary key itself.
bool KeyJudgement::isGood(PGPCert::Packet* covered, PGPCert::Packet* signature, PGPCert* certificate) const
{
    // Without the others: with thousands of forged signatures, each would be searched for what it covers.
    Packets packets = {primary_->getKeyPacket()};
    if (packets.front() != covered)
        packets.emplace_back(covered);
    packets.emplace_back(signature);
    return verify_(packets, static_cast<unsigned int>(packets.size() - 1), certificate);
}

void KeyJudgement::addSubkey(PGPCert::Packet* packet, SignatureFindings const& findings)
{
    ZuPtr<PGPCert> const subkey = PGPCert::create();
    try {
        subkey->addPacket(session_, packet, true);
    } catch (ZuException const& e) {
        // Its algorithm isn't supported, as with elliptic curves. The other keys stay usable.
        return rethrowLackOfMemory(e);
    }
    // A subkey without a good binding is kept, but marked. Bad signatures count against it only if
    // there is no good one beside them, since anybody can add a bad one.
    subkey->setTrustFlags((findings.latest ? 0 : unbound) | (findings.revocation ? revoked : 0) |
                              (findings.hasBad && !findings.hasGood ? badSignature : 0),
                          0);
    if (findings.latest)
        subkey->addPacket(session_, findings.latest, true);
    // Otherwise somebody could bind another's signing key to his own, and pass for the author of what it signed.
    if (subkey->isSigningKey() && !(findings.latest && hasSignedBack(subkey, packet, *findings.latest)))
        subkey->forbidSigning();
    subkeys_.push_back(subkey);
}

bool KeyJudgement::hasSignedBack(PGPCert* subkey, PGPCert::Packet* packet, PGPCert::Packet const& binding) const
{
    auto const areas = signatureAreas(binding.getBody());
    // Either area will do, because the embedded signature is verified by itself, with the subkey
    // as its maker.
    for (auto area : {areas.hashed, areas.unhashed}) {
        for (Subpacket subpacket; takeSubpacket(area, subpacket);) {
            if (subpacket.type != PgpSubpacket::embeddedSignature || subpacket.data.empty())
                continue;
            ZuBuffer body;
            body.assign(subpacket.data.data(), static_cast<unsigned int>(subpacket.data.size()));
            auto const fields = readSignatureFields(subpacket.data);
            if (fields && fields->type == PgpSignatureType::primaryKeyBinding &&
                isGood(packet, PGPCert::Packet::create(PgpTag::signature, body, false), subkey))
                return true;
        }
    }
    return false;
}

void KeyJudgement::addUserId(PGPCert::Packet* packet, SignatureFindings const& findings)
{
    // Older versions saved keys without any signature. In others nobody else may give the key a name.
    bool const isOwn = findings.latest ? readSignatureFields(findings.latest->getBody())->type !=
                                             PgpSignatureType::certificationRevocation
                                       : !signatures_.anyOn(*primary_);
    if (!isOwn)
        return;
    // Comes before the test of the tag: a packet that gives no name can still decide on the key's
    // end and use.
    if (findings.latest)
        decisions_.push_back({packet, findings.latest, findings.latestDate});
    // A certificate needs a name: without one, every search that meets it would fail.
    if (packet->getTag() == PgpTag::userId)
        userIds_.emplace_back(packet);
}

void KeyJudgement::applyToPrimary()
{
    std::ranges::stable_sort(decisions_, {}, &Decision::date);
    for (Decision const& decision : decisions_)
        primary_->addPacket(session_, decision.signature, true);
    // Revocations are not among the decisions, so they are looked up here.
    if (judge(primary_->getKeyPacket()).revocation)
        primary_->setTrustFlags(revoked, 0);
}

void KeyJudgement::findDecisivePackets()
{
    std::optional<unsigned int> end, usage;
    // From the newest to the oldest, each value is taken from the first signature that tells it.
    // If the newest tells only the use and the next both, the use comes from the newest and the
    // end from the next, and both covered packets are decisive. An older one that tells both adds
    // nothing.
    for (auto decision = decisions_.rbegin(); decision != decisions_.rend(); ++decision) {
        std::optional<unsigned int> newEnd, newUsage;
        decision->signature->getTimeAndFlags(newEnd, newUsage);
        if ((newEnd && !end) || (newUsage && !usage))
            decisive_.emplace_back(decision->covered);
        end = end ? end : newEnd;
        usage = usage ? usage : newUsage;
    }
}

std::vector<ZuPtr<PGPCert>> KeyJudgement::copyForUserIds()
{
    if (userIds_.empty())
        return {};
    std::vector<ZuPtr<PGPCert>> keys = {primary_};
    keys.insert(keys.end(), subkeys_.begin(), subkeys_.end());
    // For a saved primary key only the last key and the last name count, which makes one
    // certificate; without subkeys that key is the primary one.
    if (primary_->isSaved()) {
        keys = {keys.back()};
        userIds_ = {userIds_.back()};
    }
    // Tested before any copy is made: 11 keys with 100 names would give 1100 certificates and are
    // refused.
    if (keys.size() * userIds_.size() > mostCertificates)
        throw ZuException(ZuStatus::invalidArgument);
    // The keys themselves lead, and the copies follow key by key. A primary key P and a subkey S
    // with three names give P1, S1, P2, P3, S2, S3.
    std::vector<ZuPtr<PGPCert>> certificates = keys;
    for (PGPCert* const key : keys) {
        unsigned int const marks = key->getTrustFlags() & (revoked | badSignature | unbound);
        for (std::size_t i = 1; i < userIds_.size(); ++i) {
            certificates.push_back(key->clone(session_, PGPCert::keyPackets | PGPCert::signatures));
            certificates.back()->setTrustFlags(marks, 0);
            nameOwner(*certificates.back(), userIds_[i]);
        }
        // The key gets its own name after it has been copied, so that no copy can take it over.
        nameOwner(*key, userIds_.front());
    }
    return certificates;
}

void KeyJudgement::nameOwner(PGPCert& key, PGPCert::Packet* userId)
{
    key.addPacket(session_, userId, true);
    // An unbound subkey has no good signature that ties it to this owner, so there is nothing to
    // prove.
    if (!(key.getTrustFlags() & unbound))
        key.setProof(proofOf(key, userId));
}

// Puts the primary key first, then the other decisive packets, the name and, for a subkey, its own
// packet. Each is followed by the signatures that judge accepted on it.
KeyJudgement::Packets KeyJudgement::proofOf(PGPCert const& key, PGPCert::Packet* userId)
{
    Packets proof;
    auto const add = [&](PGPCert::Packet* packet) {
        SignatureFindings const& findings = judge(packet);
        proof.emplace_back(packet);
        for (PGPCert::Packet* const signature : {+findings.latest, +findings.revocation}) {
            if (signature)
                proof.emplace_back(signature);
        }
    };
    PGPCert::Packet* const primary = primary_->getKeyPacket();
    add(primary);
    for (PGPCert::Packet* const packet : decisive_) {
        // These two are added in any case and would otherwise appear twice.
        if (packet != primary && packet != userId)
            add(packet);
    }
    add(userId);
    if (key.getKeyPacket() != primary)
        add(key.getKeyPacket());
    return proof;
}
