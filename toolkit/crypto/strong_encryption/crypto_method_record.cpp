/*
 * Reads and writes the encryption record: the head alone, an extra field with the recipients'
 * hashes, or a header with the random data and the recipients' encrypted keys. load parses
 * everything into a Record and creates the algorithms before it changes the method. save relies on
 * sizeMax for its bounds, so a field added to one must be added to the other and to the Record
 * constructor, in the same place. For an entry, the central method writes its part and the
 * verification data follow.
 */
#include "crypto/strong_encryption/crypto_method.h"
#include "foundation/values/record_fields.h"

#include <algorithm>

namespace {

using namespace ZuEncryptFlag;

// The forms of the record. A header of version 4 is one of version 3 with what authentication needs.
constexpr unsigned int headForm = 1;
constexpr unsigned int extraFieldForm = 2;
constexpr unsigned int headerForm = 3;
constexpr unsigned int authenticatedVersion = 4;

// Version, algorithm, key length and flags, of 2 bytes each.
constexpr unsigned int headSize = 8;
// The hash algorithm and the hash size; both are left out when there are no recipients.
constexpr unsigned int recipientListFields = 4;

// More would keep the machine busy for minutes, at the word of whoever wrote the archive.
constexpr unsigned int largestExponent = 14;

} // namespace

// What was read, until all of it is known to be sound.
struct CryptoMethod::Record {
    explicit Record(FieldReader& reader);

    // Members are initialized in the order of their declaration, so moving one of these first four
    // would change which bytes it gets.
    unsigned short version;
    unsigned short algorithm;
    unsigned short bits;
    unsigned int flags;
    // The spans own nothing; load copies them into buffers before it returns.
    std::span<unsigned char const> randomData;
    unsigned short recipientHashAlgorithm = 0;
    unsigned short recipientHashSize = 0;
    std::vector<ZuBuffer> recipients;
    unsigned short iterationExponent = 0;
    unsigned short derivationDigest = 0;
    std::span<unsigned char const> salt;
    unsigned short authenticationDigest = 0;
    std::span<unsigned char const> verification;

private:
    void readRecipients(FieldReader& reader);
};

CryptoMethod::Record::Record(FieldReader& reader)
    : version(reader.take<std::uint16_t>()), algorithm(reader.take<std::uint16_t>()),
      bits(reader.take<std::uint16_t>()), flags(reader.take<std::uint16_t>())
{
    constexpr unsigned int unknownFlags = 0xBE00;
    unsigned int const mode = flags & 0xFF;
    // The low byte must name a password, certificates or both, and nothing else. Of the high byte,
    // 0xBE00 lets only bits 8 and 14 pass.
    if ((flags & unknownFlags) || mode == 0 || (mode & ~(password | certificates)))
        throw ZuException(ZuStatus::damagedEncryptionRecord);
    // save goes the other way and writes version 4 for a header whose flags have authentication.
    if (version == authenticatedVersion)
        flags |= authenticated;
    if (version < extraFieldForm)
        return;
    // The inner take reads the length, the outer one as many bytes.
    if (version >= headerForm)
        randomData = reader.take(reader.take<std::uint16_t>());
    readRecipients(reader);
    if (version < headerForm)
        return;
    if ((flags & authenticated) && (flags & password)) {
        iterationExponent = reader.take<std::uint16_t>();
        if (iterationExponent > largestExponent)
            throw ZuException(ZuStatus::damagedEncryptionRecord);
        derivationDigest = reader.take<std::uint16_t>();
        salt = reader.take(reader.take<std::uint16_t>());
    }
    if (flags & authenticated)
        authenticationDigest = reader.take<std::uint16_t>();
    verification = reader.take(reader.take<std::uint16_t>());
}

void CryptoMethod::Record::readRecipients(FieldReader& reader)
{
    auto const count = reader.take<std::uint32_t>();
    if (count == 0)
        return;
    recipientHashAlgorithm = reader.take<std::uint16_t>();
    recipientHashSize = reader.take<std::uint16_t>();
    bool const hashesOnly = version == extraFieldForm;
    // With a size of 0, the check below would ask for 0 bytes whatever the count is.
    if (hashesOnly && recipientHashSize == 0)
        throw ZuException(ZuStatus::damagedEncryptionRecord);
    // Checks the count against the data before resize allocates for it. The product needs 64 bits:
    // 0x80000000 recipients of 2 bytes would come to 0 in 32.
    reader.require(1ULL * count * (hashesOnly ? recipientHashSize : sizeof(std::uint16_t)));
    recipients.resize(count);
    for (ZuBuffer& recipient : recipients) {
        auto const entry = reader.take(hashesOnly ? recipientHashSize : reader.take<std::uint16_t>());
        // From here on each recipient holds at least a whole hash, which saveRecipientHashes and
        // getRecipientIdentity count on when they take its first bytes.
        if (entry.empty() || entry.size() < recipientHashSize)
            throw ZuException(ZuStatus::damagedEncryptionRecord);
        recipient.assign(entry.data(), entry.size());
    }
}

unsigned int CryptoMethod::load(void const* data, unsigned int size, unsigned int form)
try {
    if (!data)
        throw ZuException(ZuStatus::missingObject);
    // A key that is there already belongs to the record before, so no other may be loaded over it.
    if (key_)
        throw ZuException(ZuStatus::emptyObject);
    // Read ahead with another status: data too short for a version are a wrong argument, while
    // those that end later are a damaged record.
    unsigned int const version = FieldReader(data, size, ZuStatus::invalidArgument).take<std::uint16_t>();
    // Form 0 takes every version up to 4. Any other form must match exactly, so form 3 refuses a
    // record of version 4.
    if (version > authenticatedVersion || (form != 0 && version != form))
        throw ZuException(ZuStatus::unknownEncryptionRecord);
    FieldReader reader(data, size, ZuStatus::damagedEncryptionRecord);
    Record record(reader);

    auto const assign = [](ZuBuffer& to, std::span<unsigned char const> bytes) {
        to.assign(bytes.empty() ? nullptr : bytes.data(), bytes.size());
    };
    ZuPtr<ZuCryptoAlg> const algorithm = provider_->createAlgorithm(record.algorithm, record.bits);
    ZuPtr<ZuCryptoAlg> randomDataAlgorithm, authenticationDigest, derivationDigest;
    if (record.flags & tripleDes)
        randomDataAlgorithm = provider_->createAlgorithm(ZU_ENCRYPT_3DES_168, 0);
    if ((record.flags & authenticated) && (record.flags & password))
        derivationDigest = provider_->createAlgorithm(record.derivationDigest, 0);
    if (record.flags & authenticated)
        authenticationDigest = provider_->createAlgorithm(record.authenticationDigest, 0);

    // A throw before this line leaves the method as it was.
    algorithm_ = algorithm;
    randomDataAlgorithm_ = randomDataAlgorithm;
    flags_ = record.flags;
    pending_ = record.flags & (password | certificates);
    assign(encryptedRandomData_, record.randomData);
    assign(salt_, record.salt);
    iterationExponent_ = record.iterationExponent;
    // Stays null unless the record has both authentication and a password, as the cast of a null
    // pointer gives null.
    derivationDigest_ = dynamic_cast<CryptoAlgorithm*>(static_cast<ZuCryptoAlg*>(derivationDigest));
    authenticationDigest_ = authenticationDigest;
    assign(verification_, record.verification);
    // An extra field doesn't take the place of the recipients' keys that a header brought.
    if (record.version >= headerForm || (record.version == extraFieldForm && recipients_.empty())) {
        recipientHashAlgorithm_ = record.recipientHashAlgorithm;
        recipientHashSize_ = record.recipientHashSize;
        recipients_ = std::move(record.recipients);
    }
    // May be less than size: bytes behind the record are left to the caller.
    return reader.used();
} catch (std::bad_alloc const&) {
    throw ZuException(ZuStatus::outOfMemory);
}

unsigned int CryptoMethod::sizeMax(unsigned int form) const
{
    if (reference_) {
        // Form 0 counts as a header here, as it does in save. The 2 bytes are the length in front
        // of the verification data.
        bool const withVerification = form != headForm && form != extraFieldForm;
        return reference_->sizeMax(form) + (withVerification ? verification_.size() + sizeof(std::uint16_t) : 0);
    }
    if (form == headForm)
        return headSize;
    // The 4 bytes for the count are there even without recipients. An extra field with two hashes
    // of 20 bytes takes 8 + 4 + 4 + 40 = 56.
    unsigned int size = headSize + sizeof(std::uint32_t) + (recipients_.empty() ? 0 : recipientListFields);
    if (form == extraFieldForm)
        return size + recipientHashSize_ * recipients_.size();
    size += sizeof(std::uint16_t) + encryptedRandomData_.size();
    for (ZuBuffer const& recipient : recipients_)
        size += sizeof(std::uint16_t) + recipient.size();
    // The iteration exponent, the derivation digest and the length of the salt.
    if (allows(authenticated) && allows(password))
        size += 3 * sizeof(std::uint16_t) + salt_.size();
    return size + (allows(authenticated) ? sizeof(std::uint16_t) : 0);
}

unsigned int CryptoMethod::save(void* data, unsigned int size, unsigned int form) const
{
    if (form == 0)
        form = headerForm;
    // Version 4 can't be asked for: it comes from form 3 and the flag for authentication.
    if (form > headerForm)
        throw ZuException(ZuStatus::invalidArgument);
    if (!data)
        throw ZuException(ZuStatus::missingObject);
    // The writer gets a pointer without a size, so this is the only check of the room.
    if (sizeMax(form) > size)
        throw ZuException(ZuStatus::invalidArgument);
    if (reference_) {
        unsigned int const used = reference_->save(data, size, form);
        if (form != headerForm)
            return used;
        // A new entry has verification data only after createEncryptor, so its header can't be
        // saved earlier.
        if (verification_.size() == 0)
            throw ZuException(ZuStatus::emptyObject);
        FieldWriter writer(static_cast<unsigned char*>(data) + used);
        writer.put<std::uint16_t>(verification_.size());
        writer.put(verification_.span());
        return used + writer.used();
    }

    if (!algorithm_)
        throw ZuException(ZuStatus::emptyObject);
    FieldWriter writer(data);
    writer.put<std::uint16_t>(form == headerForm && allows(authenticated) ? authenticatedVersion : form);
    writer.put<std::uint16_t>(algorithm_->id());
    writer.put<std::uint16_t>(algorithm_->length());
    writer.put<std::uint16_t>(flags_);
    if (form == extraFieldForm)
        saveRecipientHashes(writer);
    else if (form == headerForm)
        saveHeaderBody(writer);
    return writer.used();
}

void CryptoMethod::saveRecipientHashes(FieldWriter& writer) const
{
    writer.put<std::uint32_t>(recipients_.size());
    if (recipients_.empty())
        return;
    writer.put(recipientHashAlgorithm_);
    writer.put(recipientHashSize_);
    // The encrypted key behind the hash stays out of the extra field.
    for (ZuBuffer const& recipient : recipients_)
        writer.put(recipient.span().first(recipientHashSize_));
}

void CryptoMethod::saveHeaderBody(FieldWriter& writer) const
{
    // In a new archive the random data come with the first adjustKey, so that has to precede the
    // header.
    if (encryptedRandomData_.size() == 0 || (allows(certificates) && recipients_.empty()))
        throw ZuException(ZuStatus::emptyObject);
    writer.put<std::uint16_t>(encryptedRandomData_.size());
    writer.put(encryptedRandomData_.span());
    writer.put<std::uint32_t>(recipients_.size());
    if (!recipients_.empty()) {
        writer.put(recipientHashAlgorithm_);
        writer.put(recipientHashSize_);
    }
    for (ZuBuffer const& recipient : recipients_) {
        // The length has 16 bits and would be cut off without this.
        if (recipient.size() > UINT16_MAX)
            throw ZuException(ZuStatus::invalidArgument);
        writer.put<std::uint16_t>(recipient.size());
        writer.put(recipient.span());
    }
    if (!allows(authenticated))
        return;
    if (allows(password)) {
        writer.put(iterationExponent_);
        writer.put<std::uint16_t>(derivationDigest_->id());
        writer.put<std::uint16_t>(salt_.size());
        writer.put(salt_.span());
    }
    writer.put<std::uint16_t>(authenticationDigest_->id());
}

bool CryptoMethod::isEqual(void const* data, unsigned int size, unsigned int form) const
{
    // Flags beyond 16 bits would be lost in save, and the comparison would miss them. Data may be
    // longer than the own record; what lies behind it isn't compared.
    if (!data || form != extraFieldForm || !algorithm_ || flags_ > UINT16_MAX || size < sizeMax(form))
        return false;
    ZuBuffer own;
    own.allocate(sizeMax(form));
    save(own, own.size(), form);
    return std::ranges::equal(own.span(), std::span(static_cast<unsigned char const*>(data), own.size()));
}

unsigned char const* CryptoMethod::getRecipientHash(unsigned int index) const
{
    return index < recipients_.size() ? recipients_[index].bytes() : nullptr;
}

std::string CryptoMethod::getRecipientIdentity() const
{
    // The hashes stand one behind the other in the order of the recipients, so the same recipients
    // in another order give another text. Without recipients it is empty.
    std::string identity;
    for (ZuBuffer const& recipient : recipients_)
        identity.append(reinterpret_cast<char const*>(recipient.bytes()), recipientHashSize_);
    return identity;
}
