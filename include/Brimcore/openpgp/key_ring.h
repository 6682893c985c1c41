// OpenPGP keys in files, as other programs export them. Whoever writes a message gets the keys to sign and encrypt with
// from here: the user's stores, ZuStoreType::ownKeys and addressBook, hold only X.509 certificates.

#pragma once

#include <Brimcore/crypto/base_certificate.h>
#include <Brimcore/foundation/stream.h>

#include <vector>

// Each appends the certificates of a key ring, armored or not, and answers their number: one for each key and user id.
// A key that can't be used costs only itself.
BRIMCORE_API unsigned int zuLoadKeyRing(std::vector<ZuPtr<BaseCert>>& certificates, ZuSession* session,
                                        ZuStream* stream, unsigned int flags);
BRIMCORE_API unsigned int zuLoadKeyRing(std::vector<ZuPtr<BaseCert>>& certificates, ZuSession* session,
                                        unsigned char* data, unsigned int size, unsigned int flags);
BRIMCORE_API unsigned int zuLoadKeyRing(std::vector<ZuPtr<BaseCert>>& certificates, ZuSession* session,
                                        wchar_t const* fileName, unsigned int flags);

// The certificates' saved forms, one behind the other; answers their size.
BRIMCORE_API unsigned int zuSavePayload(std::vector<ZuPtr<BaseCert>>& certificates, ZuBuffer& out);
