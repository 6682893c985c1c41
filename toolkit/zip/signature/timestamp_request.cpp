/*
 * Fetches a time-stamp from an authority: createRequest builds the DER request, getResponse posts
 * it, takeResponse compares the answer with the request and hands the token to decode, and verify
 * judges it at the current time. The request's own bytes carry policy, digest and nonce over to
 * the comparison, so takeResponse must get exactly the request that was sent. Failures to reach
 * the authority, refusals and answers to something else end in badTimestamp, while a token that
 * merely fails verify is returned with its status.
 */
#include "crypto/platform/pkcs7_message.h"
#include "crypto/provider/openssl_binding.h"
#include "zip/fetch/http.h"
#include "zip/signature/digest_identifier.h"
#include "zip/signature/timestamp.h"

#include <Brimcore/foundation/text_conversion.h>
#include <Brimcore/zip/signature_results.h>

#include <openssl/ts.h>

namespace {

using Request = OpenSslPtr<TS_REQ, TS_REQ_free>;
using Response = OpenSslPtr<TS_RESP, TS_RESP_free>;
using Imprint = OpenSslPtr<TS_MSG_IMPRINT, TS_MSG_IMPRINT_free>;
using Integer = OpenSslPtr<ASN1_INTEGER, ASN1_INTEGER_free>;
using Comparison = OpenSslPtr<TS_VERIFY_CTX, TS_VERIFY_CTX_free>;
using File = std::unique_ptr<FILE, OpenSslDeleter<std::fclose>>;

// Both the least that a caller's nonce may have and the number of bytes that are sent.
constexpr unsigned int nonceSize = 8;

// OpenSSL's functions that only build fail for want of memory.
void require(bool done)
{
    if (!done)
        throw ZuException(ZuStatus::outOfMemory);
}

Imprint makeImprint(unsigned int hashAlgorithm, ZuBuffer const& digest)
{
    DigestIdentifier const identifier = makeDigestIdentifier(hashAlgorithm);
    Imprint imprint(TS_MSG_IMPRINT_new());
    // OpenSSL copies the algorithm and the digest, so identifier may go when this returns. The
    // cast is there because the function takes a pointer to non-const, though it doesn't write.
    require(imprint && TS_MSG_IMPRINT_set_algo(imprint.get(), identifier.get()) &&
            TS_MSG_IMPRINT_set_msg(imprint.get(), const_cast<unsigned char*>(digest.bytes()), digest.size()));
    return imprint;
}

Integer makeNonce(std::span<unsigned char const> bytes)
{
    // The first byte counts as the highest, and the number is never negative, even with the top
    // bit set. The token's nonce is kept the other way round: 01 02 … 08 sent here is read back as
    // 08 … 02 01.
    OpenSslPtr<BIGNUM, BN_free> const number(BN_bin2bn(bytes.data(), bytes.size(), nullptr));
    Integer nonce(number ? BN_to_ASN1_INTEGER(number.get(), nullptr) : nullptr);
    require(nonce != nullptr);
    return nonce;
}

void setPolicy(TS_REQ* request, char const* policy)
{
    // With 1 as last argument only the dotted form is understood, so a policy given by name ends
    // as an invalid argument.
    OpenSslPtr<ASN1_OBJECT, ASN1_OBJECT_free> const identifier(OBJ_txt2obj(policy, 1));
    if (!identifier)
        throw ZuException(ZuStatus::invalidArgument);
    require(TS_REQ_set_policy_id(request, identifier.get()));
}

ZuBuffer readAnswer(FILE* stream)
{
    // A token with all its certificates takes a few thousand bytes.
    constexpr std::size_t longest = 1 << 20;

    // One byte more than allowed tells a full answer from one that is too long: 1048576 bytes
    // pass, 1048577 are refused.
    std::vector<unsigned char> answer(longest + 1);
    std::size_t const size = std::fread(answer.data(), 1, answer.size(), stream);
    if (std::ferror(stream) || size > longest)
        throw ZuException(ZuSignatureResult::badTimestamp);
    ZuBuffer result;
    // An answer without a byte becomes an empty buffer, which create treats like an authority that
    // can't be reached.
    result.assign(size ? answer.data() : nullptr, static_cast<unsigned int>(size));
    return result;
}

// Empty when the authority can't be reached or refuses to answer.
ZuBuffer getResponse(wchar_t const* url, FetchLimit const& limit, ZuBuffer const& request)
{
    FetchUrl const address(fetchParseURL(nativeFromWide(url).c_str()));
    if (!address)
        return {};
    File const answer(postWithin(limit, *address, "Content-Type: application/timestamp-query", request.span()));
    return answer ? readAnswer(answer.get()) : ZuBuffer();
}

// The authority's signature is checked with the token, by the certificate's own rules.
bool isAnswerTo(ZuBuffer const& requestDer, TS_RESP* response)
{
    // d2i moves the pointer that it is given, so it gets a copy.
    unsigned char const* der = requestDer.bytes();
    Request const request(d2i_TS_REQ(nullptr, &der, requestDer.size()));
    Comparison const comparison(request ? TS_REQ_to_TS_VERIFY_CTX(request.get(), nullptr) : nullptr);
    require(comparison != nullptr);
    // Adding nothing is a way to read the flags that are set.
    int const flags = TS_VERIFY_CTX_add_flags(comparison.get(), 0);
    // What stays compares version, imprint, nonce and, if one was asked for, the policy. The
    // signer's name can't be compared without the signature check that finds the signer, so
    // takeResponse does that itself.
    TS_VERIFY_CTX_set_flags(comparison.get(), flags & ~(TS_VFY_SIGNATURE | TS_VFY_SIGNER | TS_VFY_TSA_NAME));
    return TS_RESP_verify_response(comparison.get(), response);
}

} // namespace

ZuPtr<ZipTimestamp> ZipTimestamp::create(ZuSession* session, unsigned int hashAlgorithm, ZuBuffer const& digest,
                                         wchar_t const* url, char const* policy, FetchLimit const& limit)
{
    auto* const provider = interfaceOf<CryptoProvider>(session);
    if (!provider || !url)
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer nonce;
    ZuBuffer const request = createRequest(provider, hashAlgorithm, digest, policy, nonce);
    ZuBuffer const response = getResponse(url, limit, request);
    if (response.size() == 0)
        throw ZuException(ZuSignatureResult::badTimestamp);
    auto const timestamp = makeObject<ZipTimestamp>(session);
    timestamp->takeResponse(request, response);
    // An answer that couldn't be decoded has left no signer, and verify then throws missingObject.
    timestamp->verify(hashAlgorithm, digest, ZuDate::currentTime());
    return timestamp;
}

ZuBuffer ZipTimestamp::createRequest(ZuCryptoProvider* provider, unsigned int hashAlgorithm, ZuBuffer const& digest,
                                     char const* policy, ZuBuffer& nonce)
{
    // An empty nonce asks for a random one, 1 to 7 bytes are refused, and of a longer one the
    // first 8 are sent.
    if (!provider || digest.size() == 0 || (nonce.size() != 0 && nonce.size() < nonceSize))
        throw ZuException(ZuStatus::invalidArgument);
    Imprint const imprint = makeImprint(hashAlgorithm, digest);
    // The random bytes go into the caller's buffer, so that the caller knows them afterwards.
    if (nonce.size() == 0)
        provider->getRandom(nonce.allocate(nonceSize), nonceSize);
    Request const request(TS_REQ_new());
    // The setters copy what they get, so the temporary nonce may vanish at the end of the
    // statement. Asking for the certificate matters: signerOf looks for it inside the token, and
    // decode refuses a token without it.
    require(request && TS_REQ_set_version(request.get(), 1) && TS_REQ_set_msg_imprint(request.get(), imprint.get()) &&
            TS_REQ_set_nonce(request.get(), makeNonce(nonce.span().first(nonceSize)).get()) &&
            TS_REQ_set_cert_req(request.get(), 1));
    if (policy)
        setPolicy(request.get(), policy);
    ZuBuffer der = encodeDer(request.get(), i2d_TS_REQ);
    require(der.size() != 0);
    return der;
}

void ZipTimestamp::takeResponse(ZuBuffer const& request, ZuBuffer const& answer)
{
    ExpectedErrors const errors;
    unsigned char const* der = answer.bytes();
    Response const response(d2i_TS_RESP(nullptr, &der, answer.size()));
    if (!response)
        return;
    PKCS7* const token = TS_RESP_get_token(response.get());
    // A refusal comes without a token.
    if (!token || !PKCS7_type_is_signed(token) || !isAnswerTo(request, response.get()))
        throw ZuException(ZuSignatureResult::badTimestamp);
    // The token is encoded by itself, so getEncoding doesn't include the status that surrounds it
    // in the answer.
    decode(encodeDer(token, i2d_PKCS7).span());
    GENERAL_NAME* const authority = TS_TST_INFO_get_tsa(TS_RESP_get_tst_info(response.get()));
    // Naming the authority is optional in a token, but a name that is there must be the signer's.
    if (authority && token_.signer && !ZU_check_signer_name(authority, token_.signer->getX509()))
        throw ZuException(ZuSignatureResult::badTimestamp);
}

int ZU_check_signer_name(GENERAL_NAME* name, X509* signer)
{
    if (name->type == GEN_DIRNAME && X509_NAME_cmp(name->d.dirn, X509_get_subject_name(signer)) == 0)
        return 1;
    // Starting at -1, each call goes on behind the extension found last, so several are searched.
    // With no position given, OpenSSL would answer null for a repeated extension.
    int at = -1;
    while (OpenSslPtr<GENERAL_NAMES, GENERAL_NAMES_free> const names{
        static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(signer, NID_subject_alt_name, nullptr, &at))}) {
        for (int i = 0; i < sk_GENERAL_NAME_num(names.get()); ++i) {
            if (GENERAL_NAME_cmp(sk_GENERAL_NAME_value(names.get(), i), name) == 0)
                return 1;
        }
    }
    return 0;
}
