/*
 * Reads keys, user ids and signatures from the bodies of their packets. getPublicKey goes through
 * a key's fixed fields, finds its algorithm in keyKinds and takes as many numbers as that row
 * says; where it stops, the public part ends. calculate hashes a key only up to there, so secret
 * and public copies give the same hash. getTimeAndFlags takes a key's expiry and usage from the
 * signatures that describe it.
 */
#include "openpgp/keys/key_packet.h"

#include "foundation/values/byte_order.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/big_numbers.h"
#include "openpgp/packets/packet_header.h"
#include "openpgp/packets/subpackets.h"

#include <algorithm>

namespace {

using PgpKeyUsage::encrypts, PgpKeyUsage::signs;

constexpr char rsaOid[] = "1.2.840.113549.1.1.1";
// The third column is how many public numbers getPublicKey takes from the packet: two for RSA,
// four for DSA. A wrong count would also shift the place where the secret part is taken to begin.
constexpr PgpKeyKind keyKinds[] = {
    {PgpKeyAlgorithm::rsa, signs | encrypts, 2, L"RSA", rsaOid},
    {PgpKeyAlgorithm::rsaEncrypt, encrypts, 2, L"RSA", rsaOid},
    {PgpKeyAlgorithm::rsaSign, signs, 2, L"RSA", rsaOid},
    {PgpKeyAlgorithm::elgamal, encrypts, 3, L"Elgamal", "1.3.14.7.2.1.1"},
    {PgpKeyAlgorithm::dsa, signs, 4, L"DSA", "1.2.840.10040.4.1"},
};

// Enough for the fixed fields of each version: the algorithm of an old key is at offset 7, and at
// least one byte is left for its numbers.
constexpr std::size_t shortestKey = 9;

// Signatures of other types say nothing of a key's use.
bool describesKey(unsigned char type)
{
    using namespace PgpSignatureType;
    return isCertification(type) || type == subkeyBinding || type == primaryKeyBinding || type == directKey ||
           type == timestamp;
}

unsigned int usageOf(unsigned char flags)
{
    // Flags of 0x0C give encrypts, 0x22 gives signs, 0x06 gives both, and 0x01 alone gives 0.
    constexpr unsigned char signing = 0x02 | 0x20, encryption = 0x04 | 0x08;
    return (flags & signing ? signs : 0) | (flags & encryption ? encrypts : 0);
}

} // namespace

ZuPtr<PGPCert::Packet> PGPCert::Packet::create(unsigned char tag, ZuBuffer& body, bool copy)
{
    // Without copy, the body is moved out of the caller's buffer, which mustn't be relied on for
    // its content afterwards.
    return copy ? makeObject<Packet>(tag, body) : makeObject<Packet>(tag, std::move(body));
}

PGPCert::Packet::PublicKey PGPCert::Packet::getPublicKey() const
{
    constexpr unsigned long long day = 86400;
    std::span<unsigned char const> const body = getBody();
    if (!PgpTag::isKey(tag_) || body.size() < shortestKey)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned char const version = body[0];
    if (version < 2 || version > 4)
        throw ZuException(ZuStatus::invalidArgument);
    PublicKey key;
    key.version4 = version == 4;
    key.created = loadBigEndian<std::uint32_t>(&body[1]);
    // Before version 4, two bytes with the days of validity stand between the creation time and
    // the algorithm.
    std::size_t const algorithmOffset = key.version4 ? 5 : 7;
    // The sum needs 64 bits: 65535 days alone are 5662224000 seconds, more than 32 bits hold.
    // Later ends are cut to noExpiry, and zero days leave the expiry as it is.
    if (unsigned long long const days = key.version4 ? 0 : loadBigEndian(body.subspan(5, 2)))
        key.expires = static_cast<unsigned int>(std::min<unsigned long long>(key.created + days * day, noExpiry));

    key.kind = std::ranges::find(keyKinds, body[algorithmOffset], &PgpKeyKind::algorithm);
    if (key.kind == std::end(keyKinds))
        throw ZuException(ZuStatus::invalidArgument);
    std::span<unsigned char const> rest = body.subspan(algorithmOffset + 1);
    for (unsigned int i = 0; i < key.kind->numbers; ++i) {
        auto const number = takeBigNumber(rest);
        if (!number)
            throw ZuException(ZuStatus::invalidArgument);
        key.numbers[i] = *number;
    }
    // Each number taken has shortened the rest, so what is missing from it now is the public part.
    key.size = static_cast<unsigned short>(body.size() - rest.size());
    return key;
}

unsigned short PGPCert::Packet::getPublicKeyBodyLength() const
{
    return PgpTag::isKey(tag_) ? getPublicKey().size : 0;
}

// Only what the signature states is overwritten, so a caller can go through several signatures
// with the same two variables, and the last statement counts. An expiry that stands for no end
// also clears an earlier one.
void PGPCert::Packet::getTimeAndFlags(std::optional<unsigned int>& expiry, std::optional<unsigned int>& usage) const
{
    constexpr std::size_t shortestSignature = 6;
    if (tag_ != PgpTag::signature)
        return;
    std::span<unsigned char const> const body = getBody();
    if (body.size() < shortestSignature)
        throw ZuException(ZuStatus::invalidArgument);
    if (body[0] != 4 || !describesKey(body[1]))
        return;
    // Only the hashed area is read, because the signature covers it. The other one can be changed
    // without breaking the signature.
    auto area = signatureAreas(body).hashed;
    for (Subpacket subpacket; takeSubpacket(area, subpacket);) {
        if (subpacket.type == PgpSubpacket::keyFlags && !subpacket.data.empty())
            usage = usageOf(subpacket.data[0]);
        else if (subpacket.type == PgpSubpacket::keyExpiration && subpacket.data.size() >= 4)
            expiry = loadBigEndian<std::uint32_t>(subpacket.data.data());
    }
    // Both stand for a key without an end.
    if (expiry == 0 || expiry == noExpiry)
        expiry.reset();
}

// withPrefix matters only for user ids: keys get their prefix in either case, and packets of other
// kinds add nothing to the hash.
void PGPCert::Packet::calculate(ZuHash* hash, bool withPrefix) const
{
    if (!hash)
        throw ZuException(ZuStatus::missingObject);
    std::span<unsigned char const> body = getBody();
    if (PgpTag::isKey(tag_)) {
        body = body.first(getPublicKeyBodyLength());
        // Secret keys and subkeys get this same prefix. A public part of 269 bytes gives 99 01 0D.
        unsigned char prefix[3] = {0x99};
        storeBigEndian(prefix + 1, static_cast<std::uint16_t>(body.size()));
        hash->calculate(prefix, sizeof prefix);
    } else if (!PgpTag::isUserId(tag_)) {
        return;
    } else if (withPrefix) {
        // The length takes four bytes here instead of two: a user id of five bytes gives B4 00 00
        // 00 05.
        unsigned char prefix[5] = {static_cast<unsigned char>(tag_ == PgpTag::userId ? 0xB4 : 0xD1)};
        storeBigEndian(prefix + 1, static_cast<std::uint32_t>(body.size()));
        hash->calculate(prefix, sizeof prefix);
    }
    hash->calculate(body.data(), static_cast<unsigned int>(body.size()));
}
