/*
 * Turns the keys collected in keyRing_ into certificates and checks the signatures that stand
 * behind their packets. getKeyRing hands each key to KeyJudgement, together with a callback that
 * ends in parseKeyRingSingature. That one finds the signed packets by their position, hashes them
 * with the signature's trailer, and verifies the result.
 */
#include "openpgp/key_rings/key_judgement.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/packet_header.h"
#include "openpgp/packets/subpackets.h"
#include "openpgp/reader/message_reader.h"

namespace {

// The packets that a signature of this type covers: the primary key, and for most that in front of it. Nothing when it
// has no business there.
std::vector<PGPCert::Packet*> signedPackets(KeyJudgement::Packets const& packets, unsigned int index,
                                            unsigned char type)
{
    using namespace PgpSignatureType;
    // Several signatures may follow one packet, so this goes back over them to what they stand
    // behind. With a primary key at 0, a user id at 1 and signatures at 2 and 3, index 3 goes to
    // 2, then to 1, and stops. The index must not be 0 on entry, or it would wrap around.
    do
        --index;
    while (index > 0 && packets[index]->getTag() == PgpTag::signature);
    PGPCert::Packet* const primary = packets.front();
    PGPCert::Packet* const previous = packets[index];
    // Some programs put a key's revocation where it doesn't belong, and it must never be missed.
    if (type == keyRevocation || (type == directKey && index == 0))
        return {primary};
    bool const coversUserId = isCertification(type) || type == certificationRevocation;
    bool const coversSubkey = type == subkeyBinding || type == primaryKeyBinding || type == subkeyRevocation;
    if ((coversUserId && PgpTag::isUserId(previous->getTag())) ||
        (coversSubkey && PgpTag::isSubkey(previous->getTag())))
        return {primary, previous};
    // The type doesn't fit its place, such as a subkey binding behind a user id. The caller takes
    // the empty list as a signature that doesn't count.
    return {};
}

} // namespace

std::vector<ZuPtr<PGPCert>>& PGPExtractArchive::getKeyRing()
{
    // The ring is judged once. Later calls get the same certificates, or the empty list if no key
    // yielded one.
    if (!certificates_.empty() || keyRing_.empty())
        return certificates_;
    auto const verify = [&](KeyJudgement::Packets const& packets, unsigned int index, PGPCert* certificate) {
        bool revoked = false, unused = false;
        try {
            return parseKeyRingSingature(packets, index, revoked, unused, certificate);
        } catch (ZuException const& e) {
            // A signature that can't be read counts as not verified, and the others still get
            // their turn. Lack of memory says nothing about the signature, so it must not pass for
            // a bad one.
            if (e.getStatus() == ZuStatus::outOfMemory)
                throw;
            return false;
        }
    };
    SelfSignatures signatures(keyRing_, strayRevocations_);
    PGPKeyRing::Pos position;
    while (ZuPtr<PGPCert> const key = keyRing_.next(position)) {
        try {
            auto const found = KeyJudgement(session_, key, signatures, verify).getCertificates();
            // This is reached only when the whole key was judged, so a key that fails half-way
            // leaves nothing behind.
            certificates_.insert(certificates_.end(), found.begin(), found.end());
        } catch (ZuException const& e) {
            // Only this key is lost.
            if (e.getStatus() == ZuStatus::outOfMemory)
                throw;
        }
    }
    // The loop walks through the ring, so it can be emptied only now.
    keyRing_.clear();
    return certificates_;
}

bool PGPExtractArchive::parseKeyRingSingature(std::vector<ZuPtr<PGPCert::Packet>> const& packets, unsigned int index,
                                              bool& revoked, bool&, PGPCert* certificate)
{
    if (index == 0)
        throw ZuException(ZuStatus::invalidArgument);
    std::span<unsigned char const> const signature = packets.at(index)->getBody();
    auto const fields = readSignatureFields(signature);
    if (!fields)
        throw ZuException(ZuStatus::invalidArgument);
    auto const covered = signedPackets(packets, index, fields->type);
    if (covered.empty() || !certificate)
        return false;
    // The order decides the digest: first the primary key, then the user id or subkey, and last
    // the trailer.
    ZuPtr<ZuHash> const hash = zuCreateHash(session_, zuPGPHash2CALG(fields->hash, nullptr));
    for (PGPCert::Packet* const packet : covered)
        packet->calculate(hash, fields->version == 4);

    unsigned char const *keyId = nullptr, *numbers = nullptr;
    unsigned int numbersSize = 0, algorithm = 0;
    calculateTrailer(hash, nullptr, signature.data(), static_cast<unsigned int>(signature.size()), keyId, numbers,
                     numbersSize, algorithm);
    if (!keyId)
        return false;
    ZuPtr<ZuCertificate> signer;
    bool quickCheck = false;
    if (!verifySignature(signer, quickCheck, nullptr, hash, keyId, numbers, numbersSize, certificate))
        return false;
    // Only a verified signature gets this far, so a forged revocation has no effect. An earlier
    // true stays, whatever this signature is.
    revoked |= fields->type == PgpSignatureType::keyRevocation || fields->type == PgpSignatureType::subkeyRevocation;
    return true;
}
