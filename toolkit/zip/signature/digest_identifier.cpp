/*
 * Translates between the library's hash algorithms and the ASN.1 identifiers that OpenSSL handles,
 * through one table for both directions, and computes a digest in one go. An algorithm outside the
 * table is an error when an identifier is made, but just 0 when one is read.
 */
#include "zip/signature/digest_identifier.h"

#include <algorithm>

namespace {

constexpr struct {
    unsigned int hashAlgorithm;
    int nid;
} digests[] = {
    {ZU_HASH_MD5, NID_md5},       {ZU_HASH_SHA1, NID_sha1},     {ZU_HASH_SHA256, NID_sha256},
    {ZU_HASH_SHA384, NID_sha384}, {ZU_HASH_SHA512, NID_sha512},
};

} // namespace

DigestIdentifier makeDigestIdentifier(unsigned int hashAlgorithm)
{
    auto const digest = std::ranges::find(digests, hashAlgorithm, [](auto const& row) { return row.hashAlgorithm; });
    if (digest == std::end(digests))
        throw ZuException(ZuStatus::invalidArgument);
    // The identifier gets an explicit NULL as its parameters. The object from OBJ_nid2obj belongs
    // to OpenSSL's own table and needs no release here.
    DigestIdentifier identifier(X509_ALGOR_new());
    if (!identifier || !X509_ALGOR_set0(identifier.get(), OBJ_nid2obj(digest->nid), V_ASN1_NULL, nullptr))
        throw ZuException(ZuStatus::outOfMemory);
    return identifier;
}

unsigned int digestNamedBy(X509_ALGOR const* identifier)
{
    // A null identifier and an object unknown to OpenSSL both become NID_undef, which no row has.
    int const nid = identifier ? OBJ_obj2nid(identifier->algorithm) : NID_undef;
    auto const digest = std::ranges::find(digests, nid, [](auto const& row) { return row.nid; });
    return digest == std::end(digests) ? 0 : digest->hashAlgorithm;
}

ZuBuffer digestOf(ZuSession* session, unsigned int hashAlgorithm, ZuBuffer const& data)
{
    ZuPtr<ZuHash> const hash = zuCreateHash(session, hashAlgorithm);
    hash->calculate(data.bytes(), data.size());
    ZuBuffer value;
    hash->getHashValue(value);
    return value;
}
