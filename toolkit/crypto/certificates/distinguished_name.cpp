/*
 * Reads text out of X.509 names and alternative names through OpenSSL and turns it into wide
 * strings. Both the attributes and the alternative addresses go through nameText, so one rule
 * decides which text counts as readable. Whatever OpenSSL allocates on the way is freed before the
 * functions return.
 */
#include "crypto/certificates/distinguished_name.h"

#include "crypto/provider/openssl_binding.h"

#include <Brimcore/foundation/text_conversion.h>

#include <openssl/x509v3.h>

#include <algorithm>

std::optional<std::wstring> nameText(ASN1_STRING const* text)
{
    unsigned char* utf8 = nullptr;
    int const size = text ? ASN1_STRING_to_UTF8(&utf8, text) : -1;
    if (size < 0)
        return std::nullopt;
    auto const free = [](unsigned char* block) { OPENSSL_free(block); };
    std::unique_ptr<unsigned char, decltype(free)> const owner(utf8, free);
    std::string_view const value(reinterpret_cast<char const*>(utf8), size);
    // A comparison that stops at a zero would see only the part before it, so such text is refused
    // whole.
    if (value.find('\0') != value.npos)
        return std::nullopt;
    return wideFromNative(value);
}

std::optional<std::wstring> nameAttribute(X509_NAME const* name, int nid)
{
    // Names run from the general to the specific, so the last match is wanted. Each search goes on
    // after index i, and a negative answer ends the loop.
    int last = -1;
    for (int i = -1; (i = X509_NAME_get_index_by_NID(name, nid, i)) >= 0;)
        last = i;
    return last < 0 ? std::nullopt : nameText(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, last)));
}

bool isSameName(std::wstring_view a, std::wstring_view b)
{
    auto const lower = [](wchar_t c) { return c >= L'A' && c <= L'Z' ? c - L'A' + L'a' : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::wstring printName(X509_NAME const* name, bool oneLine)
{
    constexpr unsigned long inOrder = XN_FLAG_DN_REV | XN_FLAG_DUMP_UNKNOWN_FIELDS | ASN1_STRFLGS_UTF8_CONVERT;
    BioPtr const out(BIO_new(BIO_s_mem()));
    if (!out ||
        X509_NAME_print_ex(out.get(), name, 0, inOrder | (oneLine ? XN_FLAG_SEP_SPLUS_SPC : XN_FLAG_SEP_MULTILINE)) < 0)
        return {};
    char* text = nullptr;
    // The text belongs to the BIO and has no terminator; it must be converted while out still
    // lives.
    long const size = BIO_get_mem_data(out.get(), &text);
    std::string_view const printed(text, size);
    return wideFromNative(printed.substr(0, printed.find('\0')));
}

bool findAlternativeName(X509* certificate, bool ofIssuer, std::function<bool(GENERAL_NAME const&)> const& isRight)
{
    ExpectedErrors const errors;
    int const extension = ofIssuer ? NID_issuer_alt_name : NID_subject_alt_name;
    for (int i = -1; (i = X509_get_ext_by_NID(certificate, extension, i)) >= 0;) {
        OpenSslPtr<GENERAL_NAMES, GENERAL_NAMES_free> const names(
            static_cast<GENERAL_NAMES*>(X509V3_EXT_d2i(X509_get_ext(certificate, i))));
        // An extension that can't be decoded gives null and is passed over. The visitor's
        // reference ends with this list, so it must not be kept.
        for (int n = 0; names && n < sk_GENERAL_NAME_num(names.get()); ++n) {
            if (isRight(*sk_GENERAL_NAME_value(names.get(), n)))
                return true;
        }
    }
    return false;
}
