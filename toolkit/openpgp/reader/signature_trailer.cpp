/*
 * Feeds the hashes with what a signature covers of itself, and finds its key id, numbers and hash
 * algorithm. calculateTrailer chooses the layout by the version in the first byte, and both
 * layouts send their bytes through one feed that passes over null hashes. The signed data must
 * have gone through the hashes before, as the trailer comes last. The results point into the
 * caller's packet, which must outlive them.
 */
#include "openpgp/reader/message_reader.h"

#include "foundation/values/byte_order.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/subpackets.h"

#include <array>

namespace {

using Bytes = std::span<unsigned char const>;

struct Trailer {
    // Stays null when a version 4 signature has no issuer of eight bytes.
    unsigned char const* keyId = nullptr;
    Bytes signatureData;
    unsigned int hashAlgorithm = 0;
};

// RFC 4880, 5.2.2
Trailer trailerOfVersion3(Bytes signature, auto const& feed)
{
    constexpr unsigned char hashedLength = 5;
    if (signature[1] != hashedLength)
        throw ZuException(ZuStatus::invalidArgument);
    zuPGPSign2CALG(signature[15]);
    // The places are fixed: the key id at 7 to 14, the algorithms at 15 and 16. The minimum of 20
    // bytes in calculateTrailer keeps them inside the packet.
    Trailer const trailer{&signature[7], signature.subspan(17), zuPGPHash2CALG(signature[16], nullptr)};
    feed(signature.subspan(2, hashedLength));
    return trailer;
}

// The first issuer with exactly eight bytes counts; one of another size is passed over.
unsigned char const* findIssuer(Bytes area)
{
    constexpr std::size_t keyIdLength = 8;
    for (Subpacket part; takeSubpacket(area, part);)
        if (part.type == PgpSubpacket::issuer && part.data.size() == keyIdLength)
            return part.data.data();
    return nullptr;
}

// RFC 4880, 5.2.3 and 5.2.4
Trailer trailerOfVersion4(Bytes signature, auto const& feed)
{
    constexpr std::size_t fixedSize = 6, lengthSize = 2;

    zuPGPSign2CALG(signature[2]);
    Trailer trailer;
    trailer.hashAlgorithm = zuPGPHash2CALG(signature[3], nullptr);
    // With 12 bytes of hashed subpackets this is 18, and the length of the unhashed ones lies at
    // 18 and 19. If that is 10, the signature data start at 30. Each length is checked before
    // anything behind it is read.
    std::size_t const hashedSize = fixedSize + loadBigEndian<std::uint16_t>(&signature[4]);
    if (hashedSize + lengthSize > signature.size())
        throw ZuException(ZuStatus::invalidArgument);
    std::size_t const dataStart = hashedSize + lengthSize + loadBigEndian<std::uint16_t>(&signature[hashedSize]);
    if (dataStart > signature.size())
        throw ZuException(ZuStatus::invalidArgument);
    trailer.signatureData = signature.subspan(dataStart);
    SignatureAreas const areas = signatureAreas(signature);
    trailer.keyId = findIssuer(areas.hashed);
    // Nothing protects this area, but with a wrong issuer no key fits.
    if (!trailer.keyId)
        trailer.keyId = findIssuer(areas.unhashed);
    // The hashes are fed only after the checks, so a packet that fails them leaves the hashes as
    // they were.
    feed(signature.first(hashedSize));
    // The length counts the hashed part without these six bytes: for 18 they are 04 FF 00 00 00
    // 12.
    std::array<unsigned char, 6> end{4, 0xFF};
    storeBigEndian(&end[2], static_cast<std::uint32_t>(hashedSize));
    feed(end);
    return trailer;
}

} // namespace

void PGPExtractArchive::calculateTrailer(ZuHash* hash, ZuHash* textHash, unsigned char const* signature,
                                         unsigned int length, unsigned char const*& keyId,
                                         unsigned char const*& signatureData, unsigned int& signatureDataLength,
                                         unsigned int& hashAlgorithm)
{
    constexpr unsigned int shortest = 20;

    if (!signature)
        throw ZuException(ZuStatus::missingObject);
    if (length < shortest)
        throw ZuException(ZuStatus::invalidArgument);
    auto const feed = [&](Bytes data) {
        for (ZuHash* const each : {hash, textHash})
            if (each)
                each->calculate(data.data(), data.size());
    };
    // Without any hash, a version 4 signature isn't read and the caller's variables keep their
    // values; version 3 fills them all the same.
    Trailer trailer;
    if (signature[0] == 3)
        trailer = trailerOfVersion3({signature, length}, feed);
    else if (signature[0] != 4)
        throw ZuException(ZuStatus::invalidArgument);
    else if (hash || textHash)
        trailer = trailerOfVersion4({signature, length}, feed);
    else
        return;
    keyId = trailer.keyId;
    signatureData = trailer.signatureData.data();
    signatureDataLength = trailer.signatureData.size();
    hashAlgorithm = trailer.hashAlgorithm;
}
