/*
 * Reads, writes, extends and verifies a chain of time-stamps in which the first covers a given
 * digest and each later one the encoding of its predecessor. A record is either decoded from DER
 * or begun with a newly requested time-stamp. Its encoding is kept until an update drops it, and
 * is then built again on demand, so a record that was only read is written back byte for byte.
 */
#include "zip/signature/evidence_record.h"

#include "crypto/provider/openssl_binding.h"
#include "foundation/values/record_fields.h"
#include "zip/signature/digest_identifier.h"

#include <algorithm>
#include <numeric>

namespace {

// A chain is renewed once in some years. Without a limit, a small archive could hold millions of empty tokens.
constexpr std::size_t mostTimestamps = 1000;

// Both spans point into the data that the element was taken from and own nothing. The whole
// includes the tag and length bytes, the content doesn't.
struct Element {
    std::span<unsigned char const> whole;
    std::span<unsigned char const> content;
};

// A first byte below 0x80 is the length itself; otherwise its low seven bits count the bytes that
// hold it, so 82 01 2C means 300. A count of 0, the indefinite form, and one above 4 are refused.
std::size_t takeLength(FieldReader& reader)
{
    auto const first = reader.take<std::uint8_t>();
    if (first < 0x80)
        return first;
    unsigned int const digits = first & 0x7F;
    if (digits == 0 || digits > sizeof(std::uint32_t))
        throw ZuException(ZuStatus::invalidArgument);
    return loadBigEndian(reader.take(digits));
}

// Takes an element of this type off the front of data; 104 for another one, or when it doesn't fit.
Element takeElement(std::span<unsigned char const>& data, int type)
{
    constexpr unsigned int typeBits = 0x1F;

    FieldReader reader(data.data(), data.size(), ZuStatus::invalidArgument);
    // Only the tag number is compared, without the class and constructed bits: 0x30 counts as
    // 0x10, a sequence.
    if (static_cast<int>(reader.take<std::uint8_t>() & typeBits) != type)
        throw ZuException(ZuStatus::invalidArgument);
    auto const content = reader.take(takeLength(reader));
    Element const element{data.first(reader.used()), content};
    // Moved only after everything was read, so data is unchanged when an element is refused.
    data = data.subspan(reader.used());
    return element;
}

// The size with the header: 300 bytes of content make 304, for one tag byte and three length
// bytes.
std::size_t sequenceSize(std::size_t content)
{
    return ASN1_object_size(1, static_cast<int>(content), V_ASN1_SEQUENCE);
}

// Writes the header alone and moves to behind it; the caller must put exactly content bytes there.
void putSequence(unsigned char*& to, std::size_t content)
{
    ASN1_put_object(&to, 1, static_cast<int>(content), V_ASN1_SEQUENCE, V_ASN1_UNIVERSAL);
}

} // namespace

ZuPtr<ZipEvidenceRecord> ZipEvidenceRecord::create(ZuSession* session, unsigned int hashAlgorithm,
                                                   ZuBuffer const& digest, wchar_t const* url, char const* policy,
                                                   FetchLimit const& limit)
{
    auto const record = makeObject<ZipEvidenceRecord>(session);
    record->timestamps_.push_back(ZipTimestamp::create(session, hashAlgorithm, digest, url, policy, limit));
    record->version_ = record->timestamps_.front()->getVersion();
    record->status_ = record->timestamps_.front()->getStatus();
    return record;
}

ZuPtr<ZipEvidenceRecord> ZipEvidenceRecord::create(ZuSession* session, ZuBuffer const& der)
{
    if (!session || der.size() == 0)
        throw ZuException(ZuStatus::invalidArgument);
    auto const record = makeObject<ZipEvidenceRecord>(session);
    record->decode(der);
    return record;
}

void* ZipEvidenceRecord::getInterface(unsigned int id)
{
    return partOf<ZuZipEvidenceRecord>(this, id);
}

ZuPtr<ZuZipTimestamp> ZipEvidenceRecord::getTimestamp(unsigned int index)
{
    return index < timestamps_.size() ? timestamps_[index] : ZuPtr<ZipTimestamp>();
}

void ZipEvidenceRecord::decode(ZuBuffer const& der)
{
    ExpectedErrors const errors;
    // Kept so that encode returns the very bytes that were read.
    encoding_ = der;
    auto rest = der.span();
    auto record = takeElement(rest, V_ASN1_SEQUENCE).content;
    version_ = static_cast<unsigned int>(loadBigEndian(takeElement(record, V_ASN1_INTEGER).content));
    auto const digest = takeElement(record, V_ASN1_SEQUENCE).whole;
    unsigned char const* next = digest.data();
    // The decoder moves the pointer it gets, hence a separate one. If it fails, the record stays
    // without time-stamps: verify answers false, and update refuses it.
    DigestIdentifier const identifier(d2i_X509_ALGOR(nullptr, &next, digest.size()));
    // Records after the RFC have a set there. They are no damage, but can't be checked.
    if (!identifier)
        return;
    if (digestNamedBy(identifier.get()) == 0)
        throw ZuException(ZuStatus::invalidArgument);

    // Three nested sequences lead to the tokens, the same three that encode writes.
    auto sequence = takeElement(record, V_ASN1_SEQUENCE).content;
    auto chain = takeElement(sequence, V_ASN1_SEQUENCE).content;
    auto tokens = takeElement(chain, V_ASN1_SEQUENCE).content;
    while (!tokens.empty()) {
        // Tested before a token is added, so 1000 are accepted and one more is refused.
        if (timestamps_.size() == mostTimestamps)
            throw ZuException(ZuStatus::invalidArgument);
        auto const token = takeElement(tokens, V_ASN1_SEQUENCE).whole;
        timestamps_.push_back(ZipTimestamp::create(session_, token.data(), token.size()));
    }
}

ZuBuffer const& ZipEvidenceRecord::encode()
{
    constexpr unsigned char version[] = {V_ASN1_INTEGER, 1, 1};

    // This holds for a record that was read, too, although its bytes are at hand.
    if (version_ != 1)
        throw ZuException(ZuStatus::invalidArgument);
    if (encoding_.size() != 0 || timestamps_.empty())
        return encoding_;
    DigestIdentifier const identifier = makeDigestIdentifier(timestamps_.front()->getHashAlgID());
    ZuBuffer const digest = encodeDer(identifier.get(), i2d_X509_ALGOR);
    std::size_t const tokens =
        std::accumulate(timestamps_.begin(), timestamps_.end(), std::size_t(),
                        [](std::size_t size, auto const& timestamp) { return size + timestamp->getEncoding().size(); });
    // Sizes are worked out from the inside, as each header's length depends on its content, and
    // the headers are then written from the outside. With 300 bytes of tokens, chain is 304 and
    // sequence 308; with 3 bytes of version and 15 of digest identifier, record is 330 and the
    // whole 334.
    std::size_t const chain = sequenceSize(tokens);
    std::size_t const sequence = sequenceSize(chain);
    std::size_t const record = sizeof version + digest.size() + sequenceSize(sequence);

    auto* to = static_cast<unsigned char*>(encoding_.allocate(sequenceSize(record)));
    putSequence(to, record);
    to = std::ranges::copy(version, to).out;
    to = std::ranges::copy(digest.span(), to).out;
    putSequence(to, sequence);
    putSequence(to, chain);
    putSequence(to, tokens);
    for (auto const& timestamp : timestamps_)
        to = std::ranges::copy(timestamp->getEncoding().span(), to).out;
    return encoding_;
}

void ZipEvidenceRecord::update(unsigned int hashAlgorithm, wchar_t const* url, char const* policy,
                               FetchLimit const& limit)
{
    // One digest identifier stands for the whole chain, so a time-stamp with another algorithm
    // can't join it.
    if (!url || timestamps_.empty() || std::ranges::any_of(timestamps_, [&](auto const& timestamp) {
            return timestamp->getHashAlgID() != hashAlgorithm;
        }))
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer const digest = digestOf(session_, hashAlgorithm, timestamps_.back()->getEncoding());
    timestamps_.push_back(ZipTimestamp::create(session_, hashAlgorithm, digest, url, policy, limit));
    // Comes last: if the request throws, the chain and its encoding still match.
    encoding_.release();
}

bool ZipEvidenceRecord::verify(unsigned int hashAlgorithm, ZuBuffer const& digest, ZuDate date)
{
    if (digest.size() == 0 || version_ != 1 || timestamps_.empty())
        return false;
    // With three time-stamps, the first must cover digest at the time of the second, the second
    // the first's encoding at the time of the third, and the third the second's encoding at date.
    // A time is used before its own time-stamp is checked, so the answer counts only when the
    // whole chain has passed.
    ZuBuffer covered = digest;
    for (std::size_t i = 0; i < timestamps_.size(); ++i) {
        bool const isLast = i + 1 == timestamps_.size();
        if (!timestamps_[i]->verify(hashAlgorithm, covered, isLast ? date : timestamps_[i + 1]->getTime()))
            return false;
        if (!isLast)
            covered = digestOf(session_, hashAlgorithm, timestamps_[i]->getEncoding());
    }
    return true;
}
