/*
 * Answers questions about a certificate by reading it through OpenSSL: its fields as bytes, dates
 * or text, its names, its permitted uses, and whether another certificate signed it. The derived
 * class supplies the certificate, its encoding and the caches, and calls back into calculateHash
 * and getName to fill them. Numbers and RSA signatures are handed out with the least significant
 * byte first, so much of the work here is getting the byte order right.
 */
#include "crypto/certificates/x509_certificate.h"

#include "crypto/certificates/certificate_id.h"
#include "crypto/certificates/distinguished_name.h"
#include "crypto/certificates/dsa_signature_form.h"
#include "crypto/provider/openssl_binding.h"
#include "foundation/values/byte_order.h"

#include <algorithm>

namespace {

using namespace ZuCertificateInfo;

constexpr unsigned int inOneLine = 0x80;

// The flags of hasName.
constexpr unsigned int asCommonName = 0x01;
constexpr unsigned int asEmail = 0x02;
constexpr unsigned int asHost = 0x04;
constexpr unsigned int ofIssuer = 0x1000;

constexpr char rsaIdentifier[] = "1.2.840.113549.1.1.1";
constexpr char dsaIdentifier[] = "1.2.840.10040.4.1";

enum class KeyKind { rsa, dsa, other };

// OpenSSL has several type numbers for one kind of key; all of them must lead to the same answer.
KeyKind kindOfKey(int type)
{
    switch (type) {
    case EVP_PKEY_RSA:
    case EVP_PKEY_RSA2:
        return KeyKind::rsa;
    case EVP_PKEY_DSA:
    case EVP_PKEY_DSA1:
    case EVP_PKEY_DSA2:
    case EVP_PKEY_DSA3:
    case EVP_PKEY_DSA4:
        return KeyKind::dsa;
    }
    return KeyKind::other;
}

KeyKind kindOfKey(X509* certificate)
{
    ExpectedErrors const errors;
    EVP_PKEY* const key = X509_get0_pubkey(certificate);
    // A key that can't be read has no type and counts as another kind.
    return kindOfKey(key ? EVP_PKEY_get_base_id(key) : 0);
}

template <class T>
ZuBuffer encodeExisting(T const* part, int (*encoder)(T const*, unsigned char**))
{
    ZuBuffer der = encodeDer(part, encoder);
    // An empty encoding means that the part couldn't be encoded, so it never reaches a caller as a
    // valid value.
    if (der.size() == 0)
        throw ZuException(ZuStatus::emptyObject);
    return der;
}

template <class T>
void assignNumber(ZuBuffer& blob, T value)
{
    blob.allocate(sizeof value);
    // The byte order is fixed, whatever the machine's own is.
    storeLittleEndian(blob.bytes(), value);
}

bool isSame(std::optional<std::wstring> const& text, wchar_t const* name)
{
    // Missing text and a null name match nothing, not even each other.
    return text && name && isSameName(*text, name);
}

// What a name is shown as: its address, all of it, or the wanted part.
std::wstring shownName(X509_NAME const* name, unsigned int flags, int part)
{
    // The upper half of the flags holds the kind. For an address the wanted part plays no role.
    if ((flags & 0xFFFF0000) == email)
        return nameAttribute(name, NID_pkcs9_emailAddress).value_or(L"");
    if (!(flags & shortName))
        return printName(name, flags & inOneLine);
    return nameAttribute(name, part).value_or(L"");
}

// Shows the certificate's name in this way, or an alternative one where that has nothing to show.
std::wstring shownNameOf(X509* certificate, unsigned int flags, int part)
{
    bool const issuerWanted = (flags & 0xFFFF0000) == issuer;
    std::wstring name =
        shownName(issuerWanted ? X509_get_issuer_name(certificate) : X509_get_subject_name(certificate), flags, part);
    if (!name.empty())
        return name;
    // The search goes on until an entry yields some text; one that lacks the wanted part leaves
    // the name empty and is passed over.
    findAlternativeName(certificate, issuerWanted, [&](GENERAL_NAME const& alternative) {
        if (alternative.type == GEN_DIRNAME)
            name = shownName(alternative.d.directoryName, flags, part);
        else if (alternative.type == GEN_EMAIL && (flags & 0xFFFF0000) == email)
            name = nameText(alternative.d.rfc822Name).value_or(L"");
        return !name.empty();
    });
    return name;
}

} // namespace

void* BaseCertOpenSSL::getInterface(unsigned int id)
{
    void* const part = partOf<BaseCertOpenSSL>(this, id);
    return part ? part : BaseCert::getInterface(id);
}

// Leaves each kind in its usual byte order and reverses once at the end if that is asked for.
// False means that the certificate has no such value or that the kind is unknown; a name that
// can't be encoded throws instead.
bool BaseCertOpenSSL::getBlob(ZuBuffer& blob, unsigned int flags)
{
    X509* const certificate = getX509();
    unsigned int const kind = kindOf(flags);
    bool reverse = flags & reversed;
    switch (kind) {
    case subject:
        blob = encodeExisting<X509_NAME>(X509_get_subject_name(certificate), i2d_X509_NAME);
        break;
    case issuer:
        blob = encodeExisting<X509_NAME>(X509_get_issuer_name(certificate), i2d_X509_NAME);
        break;
    case serialNumber:
        blob = positiveNumber(X509_get0_serialNumber(certificate));
        // The number arrives with its most significant byte first but is handed out the other way:
        // 0x1234 becomes 34 12. Asking for the reversed form therefore cancels the reversal.
        reverse = !reverse;
        break;
    case sha1:
    case md5:
    case publicKeySha1:
    case publicKeyMd5:
        if (!getCachedHash(blob, kind))
            return false;
        break;
    case publicKey: {
        ASN1_BIT_STRING const* const key = X509_get0_pubkey_bitstr(certificate);
        if (!key || ASN1_STRING_length(key) == 0)
            return false;
        // These are the bare key bits, without the algorithm that the public key hashes include.
        blob.assign(ASN1_STRING_get0_data(key), ASN1_STRING_length(key));
        break;
    }
    case keyUsage: {
        std::uint32_t const usage = X509_get_key_usage(certificate);
        // OpenSSL answers with all bits set when the extension is absent, which must not pass for
        // every use being allowed.
        if (usage == 0 || usage == UINT32_MAX)
            return false;
        // The mask keeps the nine defined uses: eight in the low byte and decipherOnly in the top
        // bit.
        assignNumber<std::uint16_t>(blob, usage & 0x80FF);
        break;
    }
    case purposes:
        // Bit 0 stands for encryption and bit 1 for signing, so a key for both gives 3.
        assignNumber<std::uint32_t>(blob, isEncryptionKey() | isSigningKey() << 1);
        break;
    case 0xE0000:
        assignNumber<std::uint32_t>(blob, 1);
        break;
    case keyAlgorithm: {
        KeyKind const key = kindOfKey(certificate);
        if (key == KeyKind::other)
            return false;
        // The terminating zero is part of the value, so the RSA identifier takes 21 bytes and the
        // DSA one 18.
        if (key == KeyKind::rsa)
            blob.assign(rsaIdentifier, sizeof rsaIdentifier);
        else
            blob.assign(dsaIdentifier, sizeof dsaIdentifier);
        break;
    }
    default:
        return false;
    }
    if (reverse)
        zuInPlaceReverse(blob.bytes(), blob.size());
    return true;
}

bool BaseCertOpenSSL::getDate(ZuDate& date, unsigned int flags)
{
    X509* const certificate = getX509();
    ASN1_TIME const* time = nullptr;
    if (kindOf(flags) == validFrom)
        time = X509_get0_notBefore(certificate);
    else if (kindOf(flags) == validUntil)
        time = X509_get0_notAfter(certificate);
    if (!time)
        return false;
    ZuDate const converted = ZuDate::convertASN1ToZuDate(const_cast<ASN1_TIME*>(time));
    // An empty date stands for a failed conversion; the caller's date stays untouched.
    if (converted == ZuDate())
        return false;
    date = converted;
    return true;
}

// OpenSSL compares the times as they stand: a ZuDate has none for certificates that began in 1970 or before.
bool BaseCertOpenSSL::isValidAt(ZuDate date)
{
    constexpr int unreadable = -2;

    std::time_t const time = date.getStdTime64();
    X509* const certificate = getX509();
    // OpenSSL answers -2 for a time that it can't read, which would otherwise pass as a start in
    // the past. For the end the test for more than zero already excludes it. The first moment
    // counts as valid, the last one doesn't.
    int const start = ASN1_TIME_cmp_time_t(X509_get0_notBefore(certificate), time);
    return start <= 0 && start != unreadable && ASN1_TIME_cmp_time_t(X509_get0_notAfter(certificate), time) > 0;
}

bool BaseCertOpenSSL::getText(ZuString& text, unsigned int flags)
{
    if (flags == 0)
        flags = subject | shortName;
    // The usual request is served from the cache, with or without the 0x10 flag. If nothing comes
    // of it, the general way below is tried.
    if ((flags & ~0x10U) == (subject | shortName)) {
        text = getCachedSubjectCN(flags & 0x10);
        if (!text.empty())
            return true;
    }
    switch (kindOf(flags)) {
    case 0:
    case subject:
    case issuer:
    case email:
        getName(text, flags);
        return true;
    case keyAlgorithm: {
        KeyKind const key = kindOfKey(getX509());
        text = key == KeyKind::rsa ? L"RSA" : key == KeyKind::dsa ? L"DSA" : L"Unknown";
        return true;
    }
    }
    // Kinds not handled here are left to the base class.
    return BaseCert::getText(text, flags);
}

unsigned int BaseCertOpenSSL::getName(ZuString& text, unsigned int flags)
{
    std::wstring name;
    // The most telling part first, wherever it stands.
    for (int const part : {NID_commonName, NID_organizationalUnitName, NID_organizationName, NID_pkcs9_emailAddress}) {
        // Each part is looked for in the main name and then in the alternative ones before the
        // next part gets its turn. An alternative common name thus wins over an organization in
        // the main name.
        if (name = shownNameOf(getX509(), flags, part); !name.empty())
            break;
    }
    text = name.c_str();
    // The length is in characters, without the terminator; zero means that no name was found.
    return name.size();
}

// Looks in the main name first, then in the alternative ones, on the side that the flags choose:
// 0x1002 asks for an e-mail address of the issuer. Texts must match whole except for ASCII case,
// so a wildcard in a host name has no special meaning.
bool BaseCertOpenSSL::hasName(wchar_t const* name, unsigned int flags)
{
    X509* const certificate = getX509();
    auto const hasIt = [&](X509_NAME const* directoryName) {
        // In a directory name the common name takes precedence: with both flags set, the address
        // there isn't compared. Alternative addresses still are.
        if (flags & asCommonName)
            return isSame(nameAttribute(directoryName, NID_commonName), name);
        return (flags & asEmail) && isSame(nameAttribute(directoryName, NID_pkcs9_emailAddress), name);
    };
    if (hasIt(flags & ofIssuer ? X509_get_issuer_name(certificate) : X509_get_subject_name(certificate)))
        return true;
    return findAlternativeName(certificate, flags & ofIssuer, [&](GENERAL_NAME const& alternative) {
        switch (alternative.type) {
        case GEN_DIRNAME:
            return hasIt(alternative.d.directoryName);
        case GEN_EMAIL:
            return (flags & asEmail) && isSame(nameText(alternative.d.rfc822Name), name);
        case GEN_DNS:
            // Hosts are found only among the alternative names, unless the common name is asked
            // for as well.
            return (flags & asHost) && isSame(nameText(alternative.d.dNSName), name);
        }
        return false;
    });
}

bool BaseCertOpenSSL::isEqual(ZuCertificate* other)
{
    if (!other)
        return false;
    if (other == this)
        return true;
    // An issuer gives each of its certificates another serial number, so the two together identify
    // one. Going through getBlob lets the other certificate be of any class.
    return std::ranges::all_of(std::initializer_list<unsigned int>{issuer, serialNumber}, [&](unsigned int kind) {
        ZuBuffer own, others;
        return getBlob(own, kind) && other->getBlob(others, kind) && std::ranges::equal(own.span(), others.span());
    });
}

bool BaseCertOpenSSL::hasKeyUsage(unsigned int usage)
{
    std::uint32_t const allowed = X509_get_key_usage(getX509());
    // Every requested bit must be there. Without the extension all bits are set, so that case is
    // ruled out first and allows nothing.
    return allowed != UINT32_MAX && (allowed & usage) == usage;
}

bool BaseCertOpenSSL::isEncryptionKey()
{
    return hasKeyUsage(KU_KEY_ENCIPHERMENT);
}

bool BaseCertOpenSSL::isSigningKey()
{
    // Both uses are required: a key marked for digital signatures alone doesn't count.
    return hasKeyUsage(KU_DIGITAL_SIGNATURE | KU_NON_REPUDIATION);
}

unsigned int BaseCertOpenSSL::getFlags()
{
    // A self-signed authority gives 1, an ordinary certificate 2, and one that signed itself
    // without being an authority 3.
    return (isSelfSigned() ? 0x01 : 0) | (isAuthority() ? 0 : 0x02);
}

// Old certificates say it in other ways than the basic constraints, the most reliable first.
bool BaseCertOpenSSL::isAuthority()
{
    ExpectedErrors const errors;
    X509* const certificate = getX509();
    std::uint32_t const extensions = X509_get_extension_flags(certificate);
    // Where basic constraints exist they decide alone, even if the answer is no.
    if (extensions & EXFLAG_BCONS)
        return extensions & EXFLAG_CA;
    if ((extensions & EXFLAG_V1) && (extensions & EXFLAG_SI))
        return true;
    if (extensions & EXFLAG_KUSAGE)
        return true;
    OpenSslPtr<ASN1_BIT_STRING, ASN1_BIT_STRING_free> const type(
        static_cast<ASN1_BIT_STRING*>(X509_get_ext_d2i(certificate, NID_netscape_cert_type, nullptr, nullptr)));
    // The first byte holds the certificate types; an empty bit string has none to read.
    return type && ASN1_STRING_length(type.get()) > 0 && (ASN1_STRING_get0_data(type.get())[0] & NS_ANY_CA);
}

void BaseCertOpenSSL::getCertificateID(CertificateID& id)
{
    ZuBuffer part;
    getBlob(part, issuer);
    id.setIssuer(part.bytes(), part.size());
    // The serial number already comes with its least significant byte first, as CertificateID
    // keeps it.
    getBlob(part, serialNumber);
    id.setSerial(part.bytes(), part.size());
}

// Hashes either the certificate's whole encoding or the public key with its algorithm. The derived
// class calls this while it holds its lock, so nothing here may ask for a cached hash or name.
void BaseCertOpenSSL::calculateHash(ZuBuffer& value, unsigned int kind)
{
    bool const ofCertificate = kind == sha1 || kind == md5;
    if (!ofCertificate && kind != publicKeySha1 && kind != publicKeyMd5)
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer data;
    if (ofCertificate) {
        unsigned int const size = sizeMax(0);
        save(data.allocate(size), size, 0);
    } else {
        data = encodeExisting<X509_PUBKEY>(X509_get_X509_PUBKEY(getX509()), i2d_X509_PUBKEY);
    }
    ZuPtr<ZuHash> const hash = createHash(kind == md5 || kind == publicKeyMd5 ? ZU_HASH_MD5 : ZU_HASH_SHA1);
    hash->calculate(data, data.size());
    hash->getHashValue(value);
}

// Adds up what holds: 2 for the signature, 4 for the matching name, 1 for both, and 8 when the
// signer is the certificate itself. A proper issuer gives 7 and a self-signed certificate 15,
// while 2 or 4 alone means that only one test passed.
unsigned int BaseCertOpenSSL::verifySigner(BaseCertOpenSSL* signer)
{
    if (!signer)
        return 0;
    ExpectedErrors const errors;
    X509* const certificate = getX509();
    X509* const signing = signer->getX509();
    EVP_PKEY* const key = X509_get0_pubkey(signing);
    unsigned int result = 0;
    // Only 1 means success; errors give a negative number, which would count as true.
    if (key && X509_verify(certificate, key) == 1)
        result |= 2;
    if (X509_NAME_cmp(X509_get_issuer_name(certificate), X509_get_subject_name(signing)) == 0)
        result |= 4;
    if (result == (2 | 4))
        result |= 1 | (isEqual(signer) ? 8 : 0);
    return result;
}

void BaseCertOpenSSL::formatSignatureData(ZuBuffer& out, ZuBuffer& in, int keyType)
{
    // An empty signature leaves the output as it was, so the caller has to look at the input to
    // notice a failure.
    if (in.size() == 0)
        return;
    if (kindOfKey(keyType) == KeyKind::dsa) {
        if (!zuOpenSSL2CAPI_DSA(in, out))
            throw ZuException(ZuStatus::cipherFailed);
        return;
    }
    out = in;
    // RSA signatures are one large number and only change their byte order; those of other kinds
    // pass unchanged.
    if (kindOfKey(keyType) == KeyKind::rsa)
        zuInPlaceReverse(out.bytes(), out.size());
}

void BaseCertOpenSSL::unformatSignatureData(ZuBuffer& out, unsigned char const* data, unsigned int size, int keyType)
{
    if (size == 0)
        return;
    if (kindOfKey(keyType) == KeyKind::dsa) {
        // Signatures beyond the size that the DER conversion handles end in its exception.
        out = derFromDsaSignature({data, size});
        return;
    }
    out.assign(data, size);
    if (kindOfKey(keyType) == KeyKind::rsa)
        zuInPlaceReverse(out.bytes(), out.size());
}
