/*
 * Builds a certificate from OpenPGP packets and answers questions about its names, validity and
 * usage. Each packet goes through addPacket: the first key packet sets up key_ and the dates,
 * signatures then adjust end and usage, and the first user id gives the names. The key packet has
 * to come before the signatures, because their validity is counted from created_. Signing,
 * verifying and wrapping of session keys are passed on to key_, which does its own locking.
 */
#include "openpgp/keys/pgp_certificate.h"

#include "foundation/values/byte_order.h"
#include "openpgp/keys/key_material.h"
#include "openpgp/packets/packet_header.h"

#include <Brimcore/foundation/text_conversion.h>

#include <cwctype>

namespace {

std::wstring_view trimmed(std::wstring_view text)
{
    auto const isSpace = [](wchar_t character) { return std::iswspace(character) != 0; };
    while (!text.empty() && isSpace(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && isSpace(text.back()))
        text.remove_suffix(1);
    return text;
}

} // namespace

ZuPtr<PGPCert> PGPCert::create()
{
    return makeObject<PGPCert>();
}

PGPCert::PGPCert() : key_(std::make_unique<Key>())
{
    initAlgs();
}

PGPCert::~PGPCert() = default;

void* PGPCert::getInterface(unsigned int id)
{
    void* const part = partOf<PGPCert>(this, id);
    return part ? part : BaseCert::getInterface(id);
}

// The copy is built by adding the shared packets again, so dates, usage and names are worked out
// anew. It has a Key of its own, and private numbers unlocked in this one don't go with it.
ZuPtr<PGPCert> PGPCert::clone(ZuSession* session, unsigned int parts) const
{
    ZuPtr<PGPCert> const copy = create();
    // Must precede the packets, because init and update mask the usage with forbiddenUsage_.
    copy->forbiddenUsage_ = forbiddenUsage_;
    copy->primaryEnd_ = primaryEnd_;
    if ((parts & keyPackets) && keyPacket_)
        copy->addPacket(session, keyPacket_, true);
    // keep has to match the list that the packets come from: true for those with a meaning of
    // their own, false for the raw ones.
    auto const add = [&](std::vector<ZuPtr<Packet>> const& packets, bool keep) {
        for (Packet* const packet : packets)
            copy->addPacket(session, packet, keep);
    };
    if (parts & userIds)
        add(userIds_, true);
    if (parts & signatures)
        add(signatures_, true);
    if (parts & rawPackets)
        add(packets_, false);
    return copy;
}

// Without keep the packet goes to packets_, and only a first key packet has any further effect.
// With keep, signatures and user ids are evaluated, and a second key packet is dropped.
void PGPCert::addPacket(ZuSession* session, Packet* packet, bool keep)
{
    if (!session || !packet)
        throw ZuException(ZuStatus::invalidArgument);
    if (!keep)
        packets_.emplace_back(packet);
    unsigned int const tag = packet->getTag();
    if (PgpTag::isKey(tag) && !keyPacket_) {
        keyPacket_ = packet;
        init(session);
    } else if (tag == PgpTag::signature && keep) {
        signatures_.emplace_back(packet);
        update(session);
    } else if (tag == PgpTag::userId && keep) {
        userIds_.emplace_back(packet);
        // Later user ids are stored but don't change the names.
        if (userIds_.size() == 1)
            parseName();
    }
}

void PGPCert::addPacket(ZuSession* session, unsigned char tag, ZuBuffer& body, bool copy, bool keep)
{
    addPacket(session, Packet::create(tag, body, copy), keep);
}

void PGPCert::init(ZuSession* session)
{
    key_->init(session, keyPacket_);
    created_ = static_cast<unsigned long long>(key_->getCreationTime());
    // The packet's expiry is a point in time, unlike the seconds in a signature. With noExpiry
    // end_ stays empty, which means no end.
    if (key_->getExpiry() != Packet::noExpiry)
        end_ = static_cast<unsigned long long>(key_->getExpiry());
    usage_ = key_->getUsage() & ~forbiddenUsage_;
}

// The latest signature decides on what it tells of.
void PGPCert::update(ZuSession*)
{
    std::optional<unsigned int> seconds, usage;
    signatures_.back()->getTimeAndFlags(seconds, usage);
    // Seconds count from the key's creation: 86400 ends it one day after created_. Where the
    // signature says nothing, the earlier end stays.
    if (seconds)
        end_ = created_ + ZuDateSpan(static_cast<long long>(*seconds));
    if (usage)
        usage_ = static_cast<unsigned char>(*usage & ~forbiddenUsage_);
}

void PGPCert::setProof(std::vector<ZuPtr<Packet>> proof)
{
    proof_ = std::move(proof);
}

void PGPCert::forbidSigning()
{
    // Remembered as well as applied, so that a signature added later can't bring signing back. A
    // usage of 0xB0 becomes 0x30.
    forbiddenUsage_ = PgpKeyUsage::signs;
    usage_ &= ~forbiddenUsage_;
}

// "Name (comment) <address>"; the comment stays with the name.
void PGPCert::parseName()
{
    auto const userId = firstUserId();
    ZuString const all(wideFromNative({reinterpret_cast<char const*>(userId.data()), userId.size()}));
    if (all.empty())
        return;
    // Both views point into all, which must live until the names are stored.
    std::wstring_view name = all.view(), email;
    if (std::size_t const bracket = name.find(L'<'); bracket != name.npos) {
        email = name.substr(bracket + 1);
        // When the closing bracket is missing, find gives npos and the rest of the text is taken.
        email = trimmed(email.substr(0, email.find(L'>')));
        name = name.substr(0, bracket);
    }
    name = trimmed(name);
    // A user id that is only an address in brackets leaves no name, hence the substitute.
    names_.emplace(0, name.empty() ? ZuString(L"PGP Key") : ZuString(name));
    // The subject is the whole user id, and it is what signHash and importKey pass on for the
    // passphrase request.
    names_.emplace(ZuCertificateInfo::subject, all);
    if (!email.empty())
        names_.emplace(ZuCertificateInfo::email, email);
}

unsigned long long PGPCert::getKeyId() const
{
    // The id's first byte becomes the highest of the number.
    return loadBigEndian(key_->getId());
}

void PGPCert::requireKey() const
{
    if (!keyPacket_)
        throw ZuException(ZuStatus::emptyObject);
}

std::span<unsigned char const> PGPCert::firstUserId() const
{
    if (userIds_.empty())
        throw ZuException(ZuStatus::emptyObject);
    return userIds_.front()->getBody();
}

// Reports faults as bits, so trustFlags_ and a date out of range can show together. Without a date
// the current time counts.
unsigned int PGPCert::checkEx(unsigned int, ZuDate* date, unsigned int* info)
{
    constexpr unsigned int signedByItself = 0x08;
    ZuDate const when = date ? *date : ZuDate::currentTime();
    if (info)
        *info = signedByItself;
    // Both ends belong to the valid time: a date equal to created_ or to an end still passes.
    // Either end may be missing, and the earlier one decides when both are set.
    bool const outside = when < created_ || (end_ && when > *end_) || (primaryEnd_ && when > *primaryEnd_);
    return trustFlags_ | (outside ? ZuCertificateFault::outsideValidity : 0);
}

bool PGPCert::isEncryptionKey()
{
    // Either of the two bits in 0x30 is enough.
    return usage_ & PgpKeyUsage::encrypts;
}

bool PGPCert::isSigningKey()
{
    // Follows the latest signature that names a usage, and forbidSigning, so it can be false for
    // an algorithm that is able to sign.
    return usage_ & PgpKeyUsage::signs;
}

bool PGPCert::hasPrivateKey()
{
    return key_->realHasPrivateKey();
}

bool PGPCert::signHash(ZuSession* session, ZuHash* hash, ZuBuffer& signature, unsigned int flags)
{
    // The name is only for the question to the user; it doesn't select a key.
    ZuString name;
    getText(name, ZuCertificateInfo::subject);
    return key_->signHash(session, hash, signature, flags, name);
}

bool PGPCert::verifyHash(ZuSession* session, ZuHash* hash, unsigned char const* signature, unsigned int size,
                         unsigned int flags)
{
    return key_->verifyHash(session, hash, signature, size, flags);
}

void PGPCert::exportKey(ZuSession* session, CryptoKey* key, ZuBuffer& blob, unsigned int flags)
{
    key_->exportKey(session, key, blob, flags);
}

void PGPCert::exportKeyPGP(ZuSession* session, SimpleSecureBuffer const& block, ZuBuffer& out)
{
    key_->exportKeyPGP(session, block, out);
}

ZuPtr<CryptoKey> PGPCert::importKey(ZuSession* session, unsigned char const* blob, unsigned int size,
                                    unsigned int flags)
{
    ZuString name;
    getText(name, ZuCertificateInfo::subject);
    return key_->importKey(session, blob, size, flags, name);
}

void PGPCert::clearPrivateKey()
{
    // Public operations go on working afterwards, but the next signing or unwrapping has to read
    // the private numbers again, and asks for the passphrase if they are protected.
    key_->clearPrivateKey();
}

bool PGPCert::isUnlocked() const
{
    return key_->isUnlocked();
}
