// A signature covers the literal data, and mostly stands behind them, when they are gone. So it is announced: a packet
// in front of the data tells the hash and whether they are text, or the signature itself stands there. The data go
// through the hashes of all that are announced on their way to whoever reads them. The signatures behind them come in
// the opposite order, as closing brackets do, and each takes the last hash that is left. A good one counts only when it
// covers what the reader has got, and when the key is known to be its owner's and meant for signing.

#include "openpgp/reader/packet_walk.h"

#include "openpgp/keys/key_lookup.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/subpackets.h"

#include <algorithm>
#include <optional>
#include <tuple>

namespace {

// The signer may have said how long his word holds.
bool isOutdated(SignatureFields const& signature)
{
    long long const end = 0LL + signature.created + signature.lifetime;
    return signature.lifetime != 0 && ZuDate::currentTime().getStdTime64() > end;
}

constexpr unsigned int openPgpCertificate = 2;

// An algorithm that isn't known here has no hash. Its signature is expected all the same, so that the others find
// theirs.
ZuPtr<ZuHash> newHash(ZuSession* session, unsigned char algorithm)
try {
    return zuCreateHash(session, zuPGPHash2CALG(algorithm, nullptr));
} catch (ZuException const& failure) {
    if (failure.getStatus() != ZuStatus::unknownAlgorithm)
        throw;
    return {};
}

std::optional<ExpectedSignature> takeLastExpected(ZuArchiveContext* context, ZuArchiveRootFolder* reader)
{
    auto const expected = PgpWalkObject::find<ExpectedSignatures>(context, reader, PgpWalkObject::expectedSignatures);
    if (!expected || expected->empty())
        return std::nullopt;
    ExpectedSignature const last = expected->back();
    expected->pop_back();
    return last;
}

} // namespace

void PGPExtractArchive::expectSignature(ZuArchiveContext* context, unsigned char type, unsigned char hashAlgorithm)
{
    // The data go through a stream for each, one in the other.
    constexpr std::size_t mostSignatures = 100;
    auto expected = PgpWalkObject::find<ExpectedSignatures>(context, this, PgpWalkObject::expectedSignatures);
    if (!expected) {
        expected = makeObject<ExpectedSignatures>();
        context->setArchiveObject(this, PgpWalkObject::expectedSignatures, expected);
    }
    if (expected->size() == mostSignatures)
        throw ZuException(ZuStatus::invalidArgument);
    ExpectedSignature signature{type, newHash(session_, hashAlgorithm), {}};
    if (signature.isOfText())
        signature.stored = newHash(session_, hashAlgorithm);
    expected->push_back(signature);
}

void PGPExtractArchive::readSignature1(ZuArchiveContext* context, ZuStream* body, unsigned int length)
{
    constexpr unsigned int shortest = 13;
    constexpr unsigned char knownVersion = 3;

    if (!context || !body)
        throw ZuException(ZuStatus::missingObject);
    if (length < shortest)
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer const packet = readExactly(body, length, ZuStatus::invalidArgument);
    auto const [version, type, hashAlgorithm] = std::tuple(packet.bytes()[0], packet.bytes()[1], packet.bytes()[2]);
    if (version == knownVersion && PgpSignatureType::isOfDocument(type))
        expectSignature(context, type, hashAlgorithm);
}

void PGPExtractArchive::readSignature(ZuArchiveContext* context, ZuStream* body, unsigned int length)
{
    constexpr unsigned int shortest = 20;

    if (!context || !body)
        throw ZuException(ZuStatus::missingObject);
    if (length < shortest)
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer packet = readExactly(body, length, ZuStatus::invalidArgument);
    auto const waiting = PgpWalkObject::find<ZuBufferStack>(context, this, PgpWalkObject::signatures);
    if (!waiting) {
        verifySignature(context, packet.bytes(), length);
        return;
    }
    // The data that it covers are still to come.
    setupSignature(context, packet.bytes(), length);
    keepIfRevocation(packet);
    waiting->push(std::move(packet));
}

void PGPExtractArchive::setupSignature(ZuArchiveContext* context, unsigned char* signature, unsigned int length)
{
    constexpr unsigned int shortest = 17;

    if (!context || !signature || length < shortest)
        throw ZuException(ZuStatus::invalidArgument);
    if (auto const fields = readSignatureFields({signature, length}))
        expectSignature(context, fields->type, fields->hash);
}

void PGPExtractArchive::verifySignatures(ZuArchiveContext* context)
{
    if (!context)
        throw ZuException(ZuStatus::missingObject);
    auto const waiting = PgpWalkObject::find<ZuBufferStack>(context, this, PgpWalkObject::signatures);
    if (!waiting)
        return;
    for (; !waiting->empty(); waiting->pop())
        verifySignature(context, waiting->top().bytes(), waiting->top().size());
    context->setArchiveObject(this, PgpWalkObject::signatures, nullptr);
}

void PGPExtractArchive::verifySignature(ZuArchiveContext* context, unsigned char* signature, unsigned int length)
{
    constexpr unsigned int shortest = 20;

    if (!context || !signature || length < shortest)
        throw ZuException(ZuStatus::invalidArgument);
    auto const fields = readSignatureFields({signature, length});
    // What can't be checked here may be good all the same, and the data can be read in any case.
    if (!fields)
        return reportSignStatus(context, nullptr, true);
    auto const expected = takeLastExpected(context, this);
    // Nothing announced it before the data.
    if (!expected)
        return;
    // Text is read with other line ends, so whoever changed the announcement has changed the data. And what somebody
    // signed of a key fits a text that was made of the same bytes: he has said nothing of the text.
    if (fields->type != expected->type || !PgpSignatureType::isOfDocument(fields->type))
        return reportSignStatus(context, nullptr, false);

    unsigned char const* keyId = nullptr;
    unsigned char const* signatureData = nullptr;
    unsigned int signatureDataLength = 0, hashAlgorithm = 0;
    try {
        if (expected->delivered)
            calculateTrailer(expected->delivered, expected->stored, signature, length, keyId, signatureData,
                             signatureDataLength, hashAlgorithm);
    } catch (ZuException const& failure) {
        if (failure.getStatus() != ZuStatus::unknownAlgorithm)
            throw;
    }
    if (!keyId)
        return reportSignStatus(context, nullptr, true);
    if (expected->delivered->getAlgorithmID() != hashAlgorithm)
        throw ZuException(ZuStatus::invalidArgument);
    bool isValid = false;
    for (ZuHash* const hash : {+expected->delivered, +expected->stored}) {
        if (!hash)
            continue;
        ZuPtr<ZuCertificate> signer;
        bool quickCheck = false;
        if (verifySignature(signer, quickCheck, context, hash, keyId, signatureData, signatureDataLength, nullptr))
            return reportSignStatus(context, signer, true, isOutdated(*fields));
        // The signer's own key knows better than two bytes.
        isValid |= quickCheck && !signer;
    }
    reportSignStatus(context, nullptr, isValid);
}

bool PGPExtractArchive::verifySignature(ZuPtr<ZuCertificate>& signer, bool& quickCheck, ZuArchiveContext* context,
                                        ZuHash* hash, unsigned char const* keyId, unsigned char const* signatureData,
                                        unsigned int signatureDataLength, PGPCert* key)
{
    constexpr unsigned int quickCheckSize = 2, keyIdLength = 8;

    if (!hash || !keyId || !signatureData || signatureDataLength < quickCheckSize)
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer digest;
    hash->getHashValue(digest);
    quickCheck =
        digest.size() >= quickCheckSize && std::equal(signatureData, signatureData + quickCheckSize, digest.bytes());
    if (!quickCheck)
        return false;
    ZuPtr<ZuSession> const session = context ? context->getSession() : session_;
    unsigned char const* const numbers = signatureData + quickCheckSize;
    unsigned int const numbersLength = signatureDataLength - quickCheckSize;
    if (key) {
        bool keyIdMatched = false;
        bool const isValid = verifySign(session, hash, keyId, keyIdLength, numbers, numbersLength, key, keyIdMatched);
        if (keyIdMatched)
            signer = key;
        return isValid;
    }
    for (bool const own : {true, false}) {
        ZuPtr<ZuCertificateStore> const store = zuGetStore(context, own);
        if (store && verifySign(signer, session, store, hash, keyId, keyIdLength, numbers, numbersLength))
            return true;
    }
    return false;
}

namespace {

// Nobody's name may stand over a text for a key that isn't known to be theirs, or not meant for signing.
bool maySign(ZuCertificate& certificate)
{
    constexpr unsigned int notTheirs = PgpTrustFlag::badSignature | PgpTrustFlag::unbound;
    return certificate.isSigningKey() && !(certificate.check(0, nullptr) & notTheirs);
}

} // namespace

bool PGPExtractArchive::verifySign(ZuPtr<ZuCertificate>& signer, ZuSession* session, ZuCertificateStore* store,
                                   ZuHash* hash, unsigned char const* keyId, unsigned int keyIdLength,
                                   unsigned char const* numbers, unsigned int numbersLength)
{
    if (!session || !store || !keyId || !numbers)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> const certificates = store->getIterator(0);
    if (!certificates)
        throw ZuException(ZuStatus::missingObject);
    while (ZuPtr<ZuCertificate> const certificate = certificates->next()) {
        if (zuGetCertificateType(certificate) != openPgpCertificate || !maySign(*certificate))
            continue;
        bool keyIdMatched = false;
        bool const isValid =
            verifySign(session, hash, keyId, keyIdLength, numbers, numbersLength, certificate, keyIdMatched);
        if (keyIdMatched)
            signer = certificate;
        if (isValid)
            return true;
    }
    return false;
}

bool PGPExtractArchive::verifySign(ZuSession* session, ZuHash* hash, unsigned char const* keyId,
                                   unsigned int keyIdLength, unsigned char const* numbers, unsigned int numbersLength,
                                   ZuCertificate* certificate, bool& keyIdMatched)
{
    if (!certificate || !session || !hash || !keyId || !numbers)
        throw ZuException(ZuStatus::missingObject);
    ZuBuffer id;
    keyIdMatched = zuGetCertificateType(certificate) == openPgpCertificate &&
                   certificate->getBlob(id, ZuCertificateInfo::keyId) &&
                   std::ranges::equal(id.span(), std::span(keyId, keyIdLength));
    try {
        return keyIdMatched && certificate->verifyHash(session, hash, numbers, numbersLength, 0);
    } catch (ZuException const& failure) {
        // Numbers that can't be a signature of this key don't keep anybody from reading the data.
        if (failure.getStatus() == ZuStatus::outOfMemory)
            throw;
        return false;
    }
}
