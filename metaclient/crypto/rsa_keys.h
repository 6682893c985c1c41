// The user's RSA key pair: what the user publishes is signed with it, and session keys are wrapped for its holder.
//
// Public keys, signatures and wrapped keys are tagged base64 texts; the private key is DER and never leaves in the
// clear. Signing and unwrapping use the session's private key and fail without one.

#pragma once

#include <openssl/types.h>

#include <string>

namespace DaxelMeta {

// The new pair becomes the session's before its private half is encrypted under the password.
void generateKeyPair(std::string const& password, std::string& publicKey, std::string& encryptedPrivateKey);

// The public half as untagged base64, the private one as DER.
void extractKeys(EVP_PKEY* key, std::string* publicKey, std::string& privateKey);

// Belongs to the session's private key for sure. What the service lists as the user's key may be somebody else's.
std::string ownPublicKey();

// Logs the session out: the key is wiped, not only dropped.
void forgetPrivateKey();

std::string signText(std::string const& text);
bool verifyText(std::string const& text, std::string const& signature, std::string const& publicKey);
bool verifyMyText(std::string const& text, std::string const& signature);

// OAEP leaves room for 214 bytes under a 2048-bit key.
std::string RSAencrypt(std::string const& text, std::string const& publicKey);
std::string RSAdecrypt(std::string const& wrapped);

// An asset's key is used as the text that it is, not as the bytes behind its base64.
std::string generateSessionKey();
std::string encryptSessionKey(std::string const& key, std::string const& publicKey);
std::string decryptSessionKey(std::string const& wrapped);

std::string hashText(std::string const& text);

} // namespace DaxelMeta
