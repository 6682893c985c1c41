/*
 * Narrows certificates down in two ways: select keeps those that match a list of criteria, and
 * selectBestCert picks one of several. For select, each criterion goes through compareData, which
 * compares either text or raw bytes. For selectBestCert, each certificate becomes a Candidate with
 * its dates, usage and sometimes a score, and isBetter sets it against the best one so far. The
 * mode in the low byte of the flags decides which of these count, and with equal candidates the
 * order of the list can matter.
 */
#include "crypto/stores/base_certificate_store.h"

#include "crypto/certificates/distinguished_name.h"
#include "foundation/values/byte_order.h"

#include <algorithm>
#include <bit>

namespace {

using namespace ZuCertificateInfo;

// The upper half of a data type tells which property is meant; the lower half holds modifiers.
constexpr unsigned int kindMask = 0xFFFF0000;
// The tag that an encoded X.509 name starts with.
constexpr unsigned char derSequence = 0x30;
constexpr unsigned int keyIdSize = 8;

constexpr unsigned int x509Type = 1;
constexpr unsigned int openPgpType = 2;

// What selectBestCert knows of a certificate.
struct Candidate {
    ZuPtr<ZuCertificate> certificate;
    ZuDate until;
    bool valid = false;
    bool fits = false;
    unsigned int score = 0;
};

// Whether the bytes behind the tag are the length of the rest, in the shortest form.
bool isWholeDer(std::span<unsigned char const> data)
{
    // The number of bytes in the length field, its first byte included: 0x82 gives 3. The caller
    // must pass at least 2 bytes.
    std::size_t const lengthBytes = data[1] < 0x80 ? 1 : 1 + (data[1] & 0x7F);
    // DER forbids 0x80, the indefinite length. At most 4 bytes may follow the first one, and the
    // whole field must be there before it is read.
    if (data[1] == 0x80 || lengthBytes > 5 || data.size() < 1 + lengthBytes)
        return false;
    std::uint64_t const length = lengthBytes == 1 ? data[1] : loadBigEndian(data.subspan(2, lengthBytes - 1));
    // The smallest length that needs this many bytes: 0x80 for a field of 2, 256 for one of 3. For
    // 30 82 01 0A the length is 266, which is enough, and the data must have 1 + 3 + 266 = 270
    // bytes.
    std::uint64_t const shortest = lengthBytes == 1 ? 0 : lengthBytes == 2 ? 0x80 : 1ULL << 8 * (lengthBytes - 2);
    return length >= shortest && length == data.size() - 1 - lengthBytes;
}

bool hasWantedUsage(ZuCertificate& certificate, unsigned int flags)
{
    using namespace BestCertificate;
    if (!(flags & fitsUsage))
        return true;
    // With both usages wanted, a certificate must serve both. If fitsUsage is set without either,
    // nothing fits.
    return (flags & (toEncrypt | toSign)) && (!(flags & toEncrypt) || certificate.isEncryptionKey()) &&
           (!(flags & toSign) || certificate.isSigningKey());
}

// Owners of OpenPGP keys replace and revoke them long before their end. Asking an X.509 certificate takes long.
bool isWithdrawn(ZuCertificate& certificate)
{
    // Any fault except missing trust counts as withdrawn. The type is tested first, so that the
    // check is made for OpenPGP keys only.
    return certificate.getType() == openPgpType && (certificate.check(0, nullptr) & ~ZuCertificateFault::notTrusted);
}

// The main key of an OpenPGP user mostly signs, and only the subkeys encrypt: a message has to be written for one of
// them, also when it is no longer valid. An X.509 certificate that has expired is no choice beside one that is valid.
bool staysForValidity(Candidate const& best, Candidate const& candidate)
{
    auto const isOpenPgp = [](Candidate const& one) { return one.certificate->getType() == openPgpType; };
    return best.valid && !candidate.valid && !(isOpenPgp(best) && isOpenPgp(candidate));
}

// Whether the candidate takes the place of the best one so far.
bool isBetter(Candidate const& candidate, Candidate const& best, unsigned int mode)
{
    using namespace BestCertificate;
    bool const none = !best.certificate;
    switch (mode) {
    case first:
    case firstValid:
    case last:
        // In these modes the loop in selectBestCert decides by when it stops. If firstValid meets
        // no valid certificate, the last one is therefore the result.
        return true;
    case lastValid:
        // The first candidate is taken in any case and stays if no valid one follows.
        return none || candidate.valid;
    case latestValidFitting:
        // This goes before usage: a valid X.509 certificate that doesn't fit keeps its place
        // against a fitting one that has expired. Between two OpenPGP keys, the fitting one wins
        // below.
        if (!none && staysForValidity(best, candidate))
            return false;
        // Without this, one that isn't valid yet would win, since it ends later.
        if (!none && candidate.fits == best.fits && candidate.valid != best.valid)
            return candidate.valid;
        [[fallthrough]];
    case latestFitting:
        // A candidate that doesn't fit can only be the first one here. One that fits replaces one
        // that doesn't, whatever their ends; among fitting ones the later end wins, and on a tie
        // the earlier candidate stays.
        return none || (candidate.fits && (!best.fits || candidate.until > best.until));
    default:
        return none || candidate.score < best.score || (candidate.score == best.score && candidate.until > best.until);
    }
}

} // namespace

ZuDate validSince(ZuCertificate& certificate)
{
    ZuDate from;
    certificate.getDate(from, validFrom);
    return from;
}

ZuPtr<ZuCertificate> zuSelectBestCert(std::vector<ZuPtr<ZuCertificate>>& candidates, unsigned int flags)
{
    return BaseCertStore::selectBestCert(candidates, flags);
}

ZuPtr<CertificateIterator> zuSelectIter(CertificateIterator* source, unsigned int count,
                                        ZuCertificateStore::ZuSelect* criteria, bool any)
{
    return BaseCertStore::select(source, count, criteria, any);
}

ZuPtr<CertificateIterator> BaseCertStore::select(unsigned int count, ZuSelect* criteria, unsigned int filter)
{
    if (count && !criteria)
        throw ZuException(ZuStatus::missingObject);
    return select(getIterator(filter), count, criteria, filter & ZuStoreFilter::anyCriterion);
}

ZuPtr<CertificateIterator> BaseCertStore::select(CertificateIterator* source, unsigned int count, ZuSelect* criteria,
                                                 bool any)
{
    if (count && !criteria)
        throw ZuException(ZuStatus::missingObject);
    // With nothing to compare, the source itself is handed back and not read. Otherwise it is read
    // to its end here, from wherever it stands.
    if (!source || count == 0)
        return source;
    auto const selected = makeObject<ObjectIterator<ZuPtr<ZuCertificate>>>();
    bool found = false;
    while (ZuPtr<ZuCertificate> const certificate = source->next()) {
        if (shouldInclude(certificate, count, criteria, any)) {
            selected->push_back(certificate);
            found = true;
        }
    }
    // No match gives null and not an empty iterator, so callers have to test for it.
    return found ? selected : nullptr;
}

bool BaseCertStore::shouldInclude(ZuCertificate* certificate, unsigned int count, ZuSelect* criteria, bool any)
{
    if (!certificate)
        return false;
    std::span const wanted(criteria, count);
    auto const matches = [&](ZuSelect const& criterion) { return compareData(certificate, criterion); };
    // The test for an empty list is needed because any_of is false for one, which would turn every
    // certificate away.
    return wanted.empty() || (any ? std::ranges::any_of(wanted, matches) : std::ranges::all_of(wanted, matches));
}

bool BaseCertStore::compareData(ZuCertificate* certificate, ZuSelect const& criterion)
{
    // A criterion without data sets no condition and fits even a certificate that lacks the
    // property.
    if (criterion.dataSize == 0)
        return true;
    if (!criterion.data)
        return false;
    std::span const wanted(static_cast<unsigned char const*>(criterion.data), criterion.dataSize);
    if (criterion.dataType == keyId) {
        if (wanted.size() != keyIdSize)
            return false;
        // Eight zero bytes stand for any key, so the certificate isn't asked for its own ID.
        if (std::ranges::count(wanted, 0) == keyIdSize)
            return true;
    }
    if (!shouldCompareAsText(criterion)) {
        ZuBuffer blob;
        return certificate->getBlob(blob, criterion.dataType) && std::ranges::equal(blob.span(), wanted);
    }
    ZuString text;
    if (!certificate->getText(text, criterion.dataType))
        return false;
    auto const* const characters = static_cast<wchar_t const*>(criterion.data);
    // The text may end with a zero or simply with the data. With 2-byte characters, 10 bytes give
    // at most 5 of them, and fewer if a zero comes earlier.
    std::wstring_view const value(characters, wcsnlen(characters, criterion.dataSize / sizeof(wchar_t)));
    if (criterion.dataType == email)
        return isSameName(text.view(), value);
    return text.view() == value;
}

bool BaseCertStore::shouldCompareAsText(ZuSelect const& criterion)
{
    unsigned int const kind = criterion.dataType & kindMask;
    // These are text whatever the bytes look like. Of the other kinds, only subject and issuer can
    // be text; the rest are compared as bytes.
    if ((criterion.dataType & 0x11) || kind == email)
        return true;
    if (kind != subject && kind != issuer)
        return false;
    // A name may be given either way; then its first bytes tell.
    if (criterion.dataSize < sizeof(wchar_t))
        return true;
    if (!criterion.data)
        return false;
    std::span const value(static_cast<unsigned char const*>(criterion.data), criterion.dataSize);
    // The tag alone isn't enough, since the digit 0 has the same code. The text 01 in
    // little-endian 2-byte characters is 30 00 31 00: its length byte says 0, but 2 bytes follow,
    // so it is text.
    return value[0] != derSequence || !isWholeDer(value);
}

bool BaseCertStore::shouldInclude(ZuCertificate* certificate, unsigned int filter)
{
    using namespace ZuStoreFilter;
    if (!certificate)
        return false;
    if ((filter & withPrivateKey) && !certificate->hasPrivateKey())
        return false;
    if ((filter & withoutPrivateKey) && certificate->hasPrivateKey())
        return false;
    unsigned int const type = certificate->getType();
    // If neither flag is set, the type doesn't matter here. With one of them, the other type is
    // left out, and an OpenPGP key must also be able to sign.
    if (filter & (x509 | openPgpSigning)) {
        if (type == x509Type && !(filter & x509))
            return false;
        if (type == openPgpType && (!(filter & openPgpSigning) || !certificate->isSigningKey()))
            return false;
    }
    bool const rsa = filter & rsaOnly;
    bool const encryption = filter & openPgpEncryption;
    // Neither flag or both together set no further limit; just one of them does.
    if (rsa == encryption)
        return true;
    if (encryption)
        return type == openPgpType && certificate->isEncryptionKey();
    ZuString algorithm;
    return certificate->getText(algorithm, keyAlgorithm) && algorithm == L"RSA";
}

unsigned int BaseCertStore::calcTrustScore(unsigned int status, unsigned int flags)
{
    auto const faults = [&](unsigned int mask) { return std::popcount(status & mask); };
    // Each fault bit adds the weight of its group. A status of 0x24 has one bit in 0x84 and one in
    // 0xFF20, which makes 1000 + 100 = 1100.
    unsigned int score = 10000 * faults(0x08) + 1000 * faults(0x84) + 100 * faults(0xFF20) + 10 * faults(0x30F0050);
    if (flags & BestCertificate::validity)
        score += 100 * faults(ZuCertificateFault::outsideValidity);
    if (flags & BestCertificate::nesting)
        score += 10 * faults(ZuCertificateFault::validityNotNested);
    return score;
}

ZuPtr<ZuCertificate> BaseCertStore::selectBestCert(std::vector<ZuPtr<ZuCertificate>>& candidates, unsigned int flags)
{
    using namespace BestCertificate;
    constexpr unsigned int highestScore = 1000;
    unsigned int const mode = flags & 0xFF;
    // Modes above the known ones are treated like byTrust, which matches the default case in
    // isBetter.
    bool const scores = mode == byTrust || mode > latestValidFitting;
    ZuDate const now = ZuDate::currentTime();
    Candidate best;
    for (ZuPtr<ZuCertificate> const& certificate : candidates) {
        Candidate candidate;
        candidate.certificate = certificate;
        bool const hasEnd = certificate->getDate(candidate.until, validUntil);
        // A certificate without an end date isn't valid, and the moment of the end no longer
        // belongs to its time. isWithdrawn stands last because it can start a check, which the
        // dates often make unnecessary.
        candidate.valid =
            hasEnd && validSince(*certificate) <= now && now < candidate.until && !isWithdrawn(*certificate);
        candidate.fits = hasWantedUsage(*certificate, flags);
        if (scores) {
            candidate.score = calcTrustScore(certificate->check(0, nullptr), flags);
            // Exactly 1000 is still accepted, but 1100 is dropped. So the result can be empty
            // although there were candidates.
            if (candidate.score > highestScore)
                continue;
            // Fault weights are multiples of 10, so this 1 only decides between equal faults: 100
            // with the usage beats 101 without it, but 101 beats 110. It is added after the limit,
            // so a wrong usage alone excludes nobody.
            candidate.score += !candidate.fits;
        }
        if (isBetter(candidate, best, mode))
            best = candidate;
        // This has to follow the assignment, since the certificate that ends the search is also
        // the one returned.
        if (mode == first || (mode == firstValid && candidate.valid))
            break;
    }
    return best.certificate;
}
