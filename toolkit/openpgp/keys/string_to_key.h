// Cipher keys from passphrases, as RFC 4880 derives them (3.7): the passphrase is hashed, with a salt and many times
// over in the form that everybody uses now.

#pragma once

#include "crypto/provider/crypto_key.h"

#include <Brimcore/archive/archive_context.h>

// Fills key from a specifier, whose length is answered too. Without a passphrase the session's listener is asked for
// that of keyName; false only when it refuses.
bool zuDecodeS2K(ZuSession* session, unsigned char* key, unsigned int& specifierLength, unsigned int keyLength,
                 unsigned char const* specifier, unsigned int available, char const* keyName, char* passphrase);

// Answers the key of what a passphrase protects. protection begins with a byte that only secretKey gives a meaning, the
// cipher and the specifier; consumed tells how far that goes.
ZuPtr<CryptoKey> zuGetPGPPassKey(ZuArchiveContext* context, unsigned char const* protection, unsigned int available,
                                 char* passphrase, unsigned int& consumed, bool secretKey);

// gpg leaves only a mark where the secret part of a key was that it doesn't export, or that lies on a card.
bool isKeptElsewhere(std::span<unsigned char const> secretPart);
// Throws what zuGetPGPPassKey would for the secret part of a key, so that nobody is asked for a passphrase in vain.
void requireKnownProtection(std::span<unsigned char const> secretPart);
