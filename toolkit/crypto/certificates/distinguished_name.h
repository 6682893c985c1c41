// The names in X.509 certificates. They are read field by field: a printed name can't tell a field from text in another
// that looks like it.

#pragma once

#include "crypto/platform/openssl_objects.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

// The most specific value of the attribute. Without one, or with a zero character inside, there is nothing.
std::optional<std::wstring> nameAttribute(X509_NAME const* name, int nid);

// Whether two names, addresses or key numbers are one. Case counts for none but ASCII letters: others change into one
// another, so that the Kelvin sign would pass for a K.
bool isSameName(std::wstring_view a, std::wstring_view b);

// The whole name, the most specific part first; one part a line, or all in one.
std::wstring printName(X509_NAME const* name, bool oneLine);

// Visits the alternative names of the subject or the issuer until one is found to be right; answers whether one was.
bool findAlternativeName(X509* certificate, bool ofIssuer, std::function<bool(GENERAL_NAME const&)> const& isRight);

// The text of an e-mail address or a host, under the same rules as nameAttribute.
std::optional<std::wstring> nameText(ASN1_STRING const* text);
