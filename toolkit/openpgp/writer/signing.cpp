// A packet in front of the literal data says how they will be signed, so that a reader can hash them on their way; the
// signature itself comes behind them.

#include "foundation/values/byte_order.h"
#include "openpgp/keys/key_lookup.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/packet_header.h"
#include "openpgp/packets/subpackets.h"
#include "openpgp/writer/message_writer.h"

#include <array>

namespace {

using PgpSignatureType::binaryDocument;

// RFC 4880, 5.2.2 and 5.4
constexpr unsigned char version = 3;

constexpr unsigned int openPgpCertificate = 2;
constexpr unsigned int keyIdSize = 8;

} // namespace

// Without a context of the toolkit's own there is no listener to ask, and the answer is 0.
// Otherwise the listeners get the archive's name together with the status.
unsigned int PGPCreateArchive::reportNotSigned(ZuArchiveContext* context, unsigned int status)
{
    ArchiveContext* const own = ownContext(context);
    if (!own)
        return 0;
    ZuStat archive(nullptr, 0);
    getStat(&archive);
    return own->notifyProgressResult(this, item_, ZU_PROGRESS_NOT_SIGNED, archive.getName(), status);
}

// Takes the first OpenPGP certificate among the signatures that the options name. The loop tests
// signer before it asks for another one, so hashAlgorithm stays the one that came with the
// certificate chosen.
void PGPCreateArchive::signedStreamBegin(ZuArchiveContext* context)
{
    constexpr unsigned char isLast = 1;

    ZuPtr<ZuCertificate> signer;
    unsigned short hashAlgorithm = 0;
    for (unsigned int i = 0; !signer && i < archiveOptions_->getSignatureCount(); ++i) {
        ZuPtr<ZuCertificate> const certificate = archiveOptions_->getSignature(i, &hashAlgorithm, nullptr);
        if (zuGetCertificateType(certificate) == openPgpCertificate)
            signer = certificate;
    }
    if (!signer) {
        // Those with X.509 certificates can't sign such a message.
        if (archiveOptions_->getSignatureCount() != 0)
            throwIfCancelled(reportNotSigned(context, ZuStatus::notSigned));
        return;
    }
    // Unlike the case above, where the message goes on unsigned, a certificate was found here but
    // can't sign. The listeners are told, and the message fails whatever they answer.
    if (!signer->isSigningKey() || !isInUse(*signer)) {
        reportNotSigned(context, ZuStatus::notSigned);
        throw ZuException(ZuStatus::notSigned);
    }
    ZuString algorithm;
    signer->getText(algorithm, ZuCertificateInfo::keyAlgorithm);
    Signature signature{signer,
                        zuCreateHash(session_, hashAlgorithm),
                        zuCALG2PGPHash(hashAlgorithm),
                        algorithm == L"DSA" ? PgpKeyAlgorithm::dsa : PgpKeyAlgorithm::rsa,
                        {}};
    // The packet's length is fixed at 13: four single bytes, eight of key id and the last flag. A
    // key id of another size would break it.
    if (!signer->getBlob(signature.keyId, ZuCertificateInfo::keyId) || signature.keyId.size() != keyIdSize)
        throw ZuException(ZuStatus::cipherFailed);

    std::vector<unsigned char> packet = {
        0xC0 | PgpTag::onePassSignature, 13, version, binaryDocument, signature.hashAlgorithm, signature.keyAlgorithm};
    packet.insert(packet.end(), signature.keyId.bytes(), signature.keyId.bytes() + keyIdSize);
    packet.push_back(isLast);
    writeInside(packet);
    // Set only when the packet is written: signedStreamEnd() takes an empty signature_ as a
    // message without a signature.
    signature_ = std::move(signature);
}

void PGPCreateArchive::signedStreamEnd()
{
    // With the 19 other bytes of the body this makes 8192 at most, which fits the two length
    // bytes.
    constexpr std::size_t longestSignature = 8173;
    constexpr unsigned char hashedSize = 5;

    if (!signature_)
        return;
    // The signature type and the time, four bytes with the highest first. They are hashed behind
    // the data and also stored in the packet, as a reader must hash the same five bytes.
    std::array<unsigned char, hashedSize> hashed{binaryDocument};
    storeBigEndian(&hashed[1], static_cast<std::uint32_t>(ZuDate::currentTime().getStdTime64()));
    signature_->hash->calculate(hashed.data(), hashedSize);
    ZuBuffer numbers, digest;
    if (!signature_->signer->signHash(session_, signature_->hash, numbers, 0) || numbers.size() > longestSignature)
        throw ZuException(ZuStatus::cipherFailed);
    signature_->hash->getHashValue(digest);

    std::vector<unsigned char> body = {version, hashedSize};
    auto const append = [&](std::span<unsigned char const> bytes) {
        body.insert(body.end(), bytes.begin(), bytes.end());
    };
    append(hashed);
    append(signature_->keyId.span());
    append(std::array{signature_->keyAlgorithm, signature_->hashAlgorithm});
    // The start of the digest lets a reader notice a wrong hash before it computes with the key.
    append(digest.span().first(2));
    append(numbers.span());
    // Old format with two bytes for the length, also where one would do.
    std::array<unsigned char, 3> header{0x80 | PgpTag::signature << 2 | 1};
    // For 258 bytes of numbers the body has 277, and the header ends in 01 15.
    storeBigEndian(&header[1], static_cast<std::uint16_t>(body.size()));
    writeInside(header);
    writeInside(body);
}
