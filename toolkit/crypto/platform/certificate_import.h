// Reads the files in which people hand over certificates and keys.

#pragma once

#include "crypto/platform/key_folder.h"

// PKCS#12, PKCS#7, PEM with any mix of certificates and keys, or DER. Empty when nothing is recognised, or the user
// knows no passphrase. The name is shown when one is asked for.
std::vector<Identity> importCertificates(std::span<unsigned char const> data, wchar_t const* name, ZuSession* session);
