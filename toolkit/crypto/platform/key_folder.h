// The user's certificates on this machine: one file each below ~/.local/share/brimcore/keys, and beside it the private
// key, always encrypted with a passphrase.

#pragma once

#include "crypto/platform/private_key.h"

#include <vector>

struct Identity {
    X509Ptr certificate;
    std::shared_ptr<PrivateKey> key;
};

namespace KeyFolder {

// The certificates that have a private key here. The keys stay locked until they are used.
std::vector<Identity> identities(ZuSession* session);
// All certificates in the folder, with or without a private key.
std::vector<X509Ptr> certificates();

// Both answer whether the folder now is as asked. The passphrase for a key comes from the session's listener; without
// one the key isn't written, and the answer is false.
bool add(X509* certificate, PrivateKey* key, ZuSession* session);
// Without the key, the certificate of an identity stays too: it can't be made from the key again.
bool remove(X509* certificate, bool withKey);

} // namespace KeyFolder
