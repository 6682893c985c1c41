/*
 * Reads a DER time-stamp token into the values that the getters answer from, and later judges
 * whether it vouches for a digest. decode collects everything in a local Token and moves it into
 * token_ as its last step, so a failure on the way leaves an empty time-stamp. verify needs a
 * decoded token; it has judge parse the kept encoding once more and stores the outcome in status_.
 * An answer fetched over HTTP comes through the same decode, called by takeResponse.
 */
#include "zip/signature/timestamp.h"

#include "crypto/certificates/keychain_certificate.h"
#include "crypto/platform/pkcs7_message.h"
#include "crypto/provider/openssl_binding.h"
#include "crypto/stores/memory_store.h"
#include "zip/signature/digest_identifier.h"

#include <Brimcore/foundation/text_conversion.h>
#include <Brimcore/zip/signature_results.h>

#include <openssl/ts.h>

#include <algorithm>

namespace {

using TstInfo = OpenSslPtr<TS_TST_INFO, TS_TST_INFO_free>;

struct FreeList {
    // The members belong to somebody else.
    void operator()(STACK_OF(X509) * list) const { sk_X509_free(list); }
};
using CertificateList = std::unique_ptr<STACK_OF(X509), FreeList>;

// Here the entries are ours as well as the list: i2v_GENERAL_NAME makes both anew.
struct FreeValues {
    void operator()(STACK_OF(CONF_VALUE) * list) const { sk_CONF_VALUE_pop_free(list, X509V3_conf_free); }
};

// Signed data with content and one signer, as tokens are.
bool isToken(PKCS7* message)
{
    // isSignedBy reads d.sign and the first signer without looking, so judge has to ask this
    // first. Null is allowed and answers false.
    return message && PKCS7_type_is_signed(message) && !PKCS7_get_detached(message) &&
           sk_PKCS7_SIGNER_INFO_num(PKCS7_get_signer_info(message)) == 1;
}

// Borrowed from the token; null when the signer's certificate isn't there.
X509* signerOf(PKCS7* token)
{
    // Without a list of further certificates, OpenSSL searches the ones inside the token. The list
    // that comes back is new, but its members still belong to the token.
    CertificateList const signers(PKCS7_get0_signers(token, nullptr, 0));
    return signers && sk_X509_num(signers.get()) == 1 ? sk_X509_value(signers.get(), 0) : nullptr;
}

// Turns an ASN.1 number around: 0x0102 comes out as 02 01. The nonce is optional in a token, and a
// missing number gives an empty buffer.
ZuBuffer lowestByteFirst(ASN1_INTEGER const* number)
{
    ZuBuffer bytes = number ? positiveNumber(number) : ZuBuffer();
    zuInPlaceReverse(bytes.bytes(), bytes.size());
    return bytes;
}

std::string policyOf(TS_TST_INFO* info)
{
    char text[256] = "";
    // The last argument asks for the dotted number even where OpenSSL knows a name for the policy.
    OBJ_obj2txt(text, sizeof text, TS_TST_INFO_get_policy_id(info), 1);
    return text;
}

std::vector<ZuString> namesIn(GENERAL_NAME* name)
{
    std::vector<ZuString> names;
    // A token needn't name its authority; then there is no list, and the loop below doesn't run.
    std::unique_ptr<STACK_OF(CONF_VALUE), FreeValues> const values(name ? i2v_GENERAL_NAME(nullptr, name, nullptr)
                                                                        : nullptr);
    for (int i = 0; values && i < sk_CONF_VALUE_num(values.get()); ++i) {
        CONF_VALUE const* const value = sk_CONF_VALUE_value(values.get(), i);
        // OpenSSL puts the kind of name, such as DNS, into name and the text itself into value.
        // The kind is taken when there is no text.
        char const* const text = value->value ? value->value : value->name;
        names.emplace_back(wideFromNative(text ? text : ""));
    }
    return names;
}

bool isOnlyForTimestamps(X509* certificate)
{
    // Null when the certificate has no such extension, or has it more than once; both count as no.
    OpenSslPtr<EXTENDED_KEY_USAGE, EXTENDED_KEY_USAGE_free> const usages(
        static_cast<EXTENDED_KEY_USAGE*>(X509_get_ext_d2i(certificate, NID_ext_key_usage, nullptr, nullptr)));
    // A certificate that allows time-stamps and something else besides is turned down too.
    return usages && sk_ASN1_OBJECT_num(usages.get()) == 1 &&
           OBJ_obj2nid(sk_ASN1_OBJECT_value(usages.get(), 0)) == NID_time_stamp;
}

bool isSignedBy(PKCS7* token, X509* signer)
{
    // The content is hashed once for each digest that the token lists, and one signer needs one.
    constexpr int mostDigests = 8;

    // Eight digests still pass, nine are refused before anything is hashed.
    if (sk_X509_ALGOR_num(token->d.sign->md_algs) > mostDigests)
        return false;
    BioPtr const content(PKCS7_dataInit(token, nullptr));
    if (!content)
        return false;
    unsigned char piece[4096];
    // The hashes are computed while the content is read through the chain, so it has to be read to
    // its end although the bytes aren't used.
    while (BIO_read(content.get(), piece, sizeof piece) > 0) {
    }
    PKCS7_SIGNER_INFO* const signature = sk_PKCS7_SIGNER_INFO_value(PKCS7_get_signer_info(token), 0);
    // OpenSSL answers 0 for a wrong signature and a negative number for an error; neither may
    // count as true.
    return PKCS7_signatureVerify(content.get(), token, signature, signer) > 0;
}

} // namespace

ZuPtr<ZipTimestamp> ZipTimestamp::create(ZuSession* session, unsigned char const* der, unsigned int size)
{
    if (!interfaceOf<CryptoProvider>(session))
        throw ZuException(ZuStatus::invalidArgument);
    auto const timestamp = makeObject<ZipTimestamp>(session);
    timestamp->decode({der, size});
    return timestamp;
}

void* ZipTimestamp::getInterface(unsigned int id)
{
    return partOf<ZuZipTimestamp>(this, id);
}

bool ZipTimestamp::getTSAName(unsigned int index, ZuString& name)
{
    // Past the last name the answer is false, and name keeps what it had.
    if (index >= token_.authorityNames.size())
        return false;
    name = token_.authorityNames[index];
    return true;
}

void ZipTimestamp::decode(std::span<unsigned char const> der)
{
    ExpectedErrors const errors;
    // What an earlier token left is dropped first, so that nothing of it shows when this one can't
    // be read.
    token_ = {};
    status_ = ZuTimestampStatus::notVerified;
    Pkcs7Ptr const message = decodePkcs7Message(der);
    if (!message)
        return;
    TstInfo const info(PKCS7_to_TS_TST_INFO(message.get()));
    // The certificate is borrowed from message, which has to live until the signer object below is
    // made.
    X509* const signer = info ? signerOf(message.get()) : nullptr;
    if (!signer)
        throw ZuException(ZuSignatureResult::badTimestamp);

    Token token;
    token.version = TS_TST_INFO_get_version(info.get());
    TS_MSG_IMPRINT* const imprint = TS_TST_INFO_get_msg_imprint(info.get());
    token.hashAlgorithm = digestNamedBy(TS_MSG_IMPRINT_get_algo(imprint));
    // Callers know an imprint that can't be checked by this status.
    if (token.hashAlgorithm == 0)
        throw ZuException(ZuStatus::outOfMemory);
    ASN1_OCTET_STRING const* const digest = TS_MSG_IMPRINT_get_msg(imprint);
    token.imprint.assign(ASN1_STRING_get0_data(digest), ASN1_STRING_length(digest));
    token.policy = policyOf(info.get());
    token.serialNumber = lowestByteFirst(TS_TST_INFO_get_serial(info.get()));
    token.nonce = lowestByteFirst(TS_TST_INFO_get_nonce(info.get()));
    token.time = ZuDate::convertASN1ToZuDate(const_cast<ASN1_GENERALIZEDTIME*>(TS_TST_INFO_get_time(info.get())));
    token.authorityNames = namesIn(TS_TST_INFO_get_tsa(info.get()));

    ZuPtr<CertStoreCollection> const certificates = CertStoreCollection::create(session_, 0);
    certificates->add(certificatesOf(message.get()));
    ZuPtr<X509CertApple> const authority = X509CertApple::create(signer);
    authority->setValidationStore(certificates);
    token.certificates = certificates;
    token.signer = authority;
    token.encoding.assign(der.data(), der.size());
    token_ = std::move(token);
}

bool ZipTimestamp::verify(unsigned int hashAlgorithm, ZuBuffer const& digest, ZuDate date)
{
    // decode sets the signer together with all other values, so a missing one means that there is
    // no token to judge.
    if (!token_.signer)
        throw ZuException(ZuStatus::missingObject);
    status_ = judge(hashAlgorithm, digest, date);
    return status_ == ZuTimestampStatus::verified;
}

// The checks run one after the other, the comparisons before the signature, and the first that
// fails gives the status.
unsigned short ZipTimestamp::judge(unsigned int hashAlgorithm, ZuBuffer const& digest, ZuDate date)
{
    ExpectedErrors const errors;
    if (token_.version != 1)
        return ZuTimestampStatus::unknownVersion;
    // Length and bytes must both agree; the same bytes under another algorithm don't count.
    if (hashAlgorithm != token_.hashAlgorithm || !std::ranges::equal(digest.span(), token_.imprint.span()))
        return ZuTimestampStatus::otherDigest;
    // The certificate has to hold at the moment that the caller names and also at the one that the
    // token states.
    if (!token_.signer->isValidAt(date) || !token_.signer->isValidAt(token_.time))
        return ZuTimestampStatus::outsideValidity;
    Pkcs7Ptr const message = decodePkcs7Message(token_.encoding.span());
    if (!isToken(message.get()))
        return ZuTimestampStatus::notSignedData;
    X509* const signer = signerOf(message.get());
    if (!signer)
        return ZuTimestampStatus::badSignature;
    if (!isOnlyForTimestamps(signer))
        return ZuTimestampStatus::otherPurpose;
    return isSignedBy(message.get(), signer) ? ZuTimestampStatus::verified : ZuTimestampStatus::badSignature;
}
