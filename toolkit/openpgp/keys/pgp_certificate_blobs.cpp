// What an OpenPGP key tells of itself, in the forms that are asked of all certificates.

#include "crypto/certificates/certificate_id.h"
#include "openpgp/keys/key_material.h"
#include "openpgp/keys/pgp_certificate.h"
#include "openpgp/packets/packet_header.h"

#include <algorithm>
#include <cstring>

namespace {

using namespace ZuCertificateInfo;

constexpr unsigned int certificateType = 0xE0000;
// What getDate answers for a key without an end, and for one whose packet has a field for it.
constexpr unsigned long long noEnd = 0x7FFFFFFF;
constexpr unsigned long long noEndInPacket = 0xFFFFFFFF;

// How hasName compares.
constexpr unsigned int asName = 1;
constexpr unsigned int asEmail = 2;

void assign(ZuBuffer& blob, std::span<unsigned char const> bytes)
{
    if (bytes.empty())
        blob.release();
    else
        blob.assign(bytes.data(), static_cast<unsigned int>(bytes.size()));
}

void assignNumber(ZuBuffer& blob, unsigned char value)
{
    unsigned char const bytes[4] = {value};
    assign(blob, bytes);
}

} // namespace

ZuBuffer PGPCert::digestOfIdentity(unsigned short algorithm)
{
    auto const userId = firstUserId();
    ZuPtr<ZuHash> const hash = createHash(algorithm);
    hash->calculate(userId.data(), static_cast<unsigned int>(userId.size()));
    hash->calculate(keyPacket_->getBody().data(), keyPacket_->getPublicKeyBodyLength());
    ZuBuffer digest;
    hash->getHashValue(digest);
    return digest;
}

bool PGPCert::getPublicKeyDigest(ZuBuffer& digest, unsigned short algorithm)
{
    ZuBuffer der;
    if (!key_->getPublicKeyDER(der))
        return false;
    ZuPtr<ZuHash> const hash = createHash(algorithm);
    hash->calculate(der, der.size());
    hash->getHashValue(digest);
    return true;
}

bool PGPCert::getBlob(ZuBuffer& blob, unsigned int flags)
{
    requireKey();
    switch (kindOf(flags)) {
    case subject:
    case issuer:
        assign(blob, firstUserId());
        break;
    case serialNumber:
    case keyId:
        assign(blob, key_->getId());
        break;
    case sha1:
        blob = digestOfIdentity(ZU_HASH_SHA1);
        break;
    case md5:
        blob = digestOfIdentity(ZU_HASH_MD5);
        break;
    case publicKey:
        if (!key_->getPublicKeyDER(blob))
            return false;
        break;
    case publicKeySha1: {
        std::lock_guard const lock(hashMutex_);
        if (publicKeyHash_.size() == 0 && !getPublicKeyDigest(publicKeyHash_, ZU_HASH_SHA1))
            return false;
        blob = publicKeyHash_;
        break;
    }
    case publicKeyMd5:
        if (!getPublicKeyDigest(blob, ZU_HASH_MD5))
            return false;
        break;
    case keyUsage:
        assign(blob, {&usage_, 1});
        break;
    case purposes:
        assignNumber(blob, static_cast<unsigned char>(isEncryptionKey() | isSigningKey() << 1));
        break;
    case certificateType:
        assignNumber(blob, 2);
        break;
    case keyAlgorithm: {
        char const* const oid = key_->getAlgorithmOid();
        blob.assign(oid, oid ? static_cast<unsigned int>(std::strlen(oid)) + 1 : 0);
        break;
    }
    default:
        return false;
    }
    if (flags & reversed)
        zuInPlaceReverse(blob.bytes(), blob.size());
    return blob.size() != 0;
}

bool PGPCert::getDate(ZuDate& date, unsigned int flags)
{
    requireKey();
    switch (kindOf(flags)) {
    case validFrom:
        date = created_;
        return true;
    case validUntil:
        date = end_.value_or(keyPacket_->getPublicKey().version4 ? noEnd : noEndInPacket);
        return true;
    }
    return false;
}

bool PGPCert::getText(ZuString& text, unsigned int flags)
{
    text = ZuString();
    firstUserId();
    switch (unsigned int const kind = kindOf(flags)) {
    case 0:
    case subject:
    case issuer:
    case email: {
        auto const part = names_.find(kind == issuer ? subject : kind);
        if (part == names_.end())
            return false;
        text = part->second;
        return true;
    }
    case keyAlgorithm:
        text = key_->getAlgorithmName();
        return true;
    }
    return BaseCert::getText(text, flags);
}

bool PGPCert::hasName(wchar_t const* name, unsigned int flags)
{
    if (!name)
        throw ZuException(ZuStatus::missingObject);
    firstUserId();
    auto const isSame = [&](unsigned int kind, int (*compare)(wchar_t const*, wchar_t const*, unsigned int)) {
        auto const part = names_.find(kind);
        return part != names_.end() && compare(part->second, name, -1) == 0;
    };
    return ((flags & asName) && isSame(0, ZuString::compare)) ||
           ((flags & asEmail) && isSame(email, ZuString::compareIgnoreCase)) ||
           isSame(subject, ZuString::compareIgnoreCase);
}

bool PGPCert::isEqual(ZuCertificate* other)
{
    if (!other || other == this)
        return other != nullptr;
    if (other->getType() != getType() || !keyPacket_ || userIds_.empty())
        return false;
    ZuBuffer userId, id;
    return other->getBlob(userId, issuer) && std::ranges::equal(userId.span(), firstUserId()) &&
           other->getBlob(id, serialNumber) && std::ranges::equal(id.span(), key_->getId());
}

void PGPCert::getCertificateID(CertificateID& id)
{
    auto const userId = firstUserId();
    requireKey();
    id.setIssuer(userId.data(), static_cast<unsigned int>(userId.size()));
    id.setSerial(key_->getId().data(), static_cast<unsigned int>(key_->getId().size()));
}

std::vector<PGPCert::SavedPart> PGPCert::savedParts() const
{
    constexpr unsigned int faults = PgpTrustFlag::revoked | PgpTrustFlag::badSignature | PgpTrustFlag::unbound;
    if (!keyPacket_ || (proof_.empty() && ((trustFlags_ & faults) || forbiddenUsage_)))
        return {};
    std::vector<ZuPtr<Packet>> packets = proof_;
    if (packets.empty()) {
        packets = userIds_;
        packets.insert(packets.begin(), keyPacket_);
    }
    std::vector<SavedPart> parts;
    for (Packet* const packet : packets) {
        if (PgpTag::isKey(packet->getTag()))
            parts.push_back({parts.empty() ? PgpTag::publicKey : PgpTag::publicSubkey,
                             packet->getBody().first(packet->getPublicKeyBodyLength())});
        else
            parts.push_back({packet->getTag(), packet->getBody()});
    }
    if (!proof_.empty())
        parts.insert(parts.begin() + 1,
                     {PgpTag::trust, {reinterpret_cast<unsigned char const*>(savedMark.data()), savedMark.size()}});
    return parts;
}

unsigned int PGPCert::sizeMax(unsigned int) const
{
    unsigned char header[6];
    unsigned int total = 0;
    for (auto const& [tag, body] : savedParts()) {
        auto const size = static_cast<unsigned int>(body.size());
        total += zuMakePGPPacketHeader(header, sizeof header, size, tag, false) + size;
    }
    return total;
}

unsigned int PGPCert::save(void* data, unsigned int size, unsigned int) const
{
    if (!data)
        throw ZuException(ZuStatus::missingObject);
    auto* const start = static_cast<unsigned char*>(data);
    unsigned int used = 0;
    for (auto const& [tag, body] : savedParts()) {
        used += zuMakePGPPacketHeader(start + used, size - used, static_cast<unsigned int>(body.size()), tag, false);
        if (body.size() > size - used)
            throw ZuException(ZuStatus::invalidArgument);
        std::ranges::copy(body, start + used);
        used += static_cast<unsigned int>(body.size());
    }
    return used;
}
