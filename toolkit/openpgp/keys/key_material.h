// The numbers of one key, and what is done with them. The secret ones are unlocked with the user's passphrase when they
// are first needed, and stay so until clearPrivateKey.
//
// Keys are used from any thread: each has a mutex, which is held while a passphrase is asked for, so that two threads
// never ask for the same one.

#pragma once

#include "crypto/platform/openssl_objects.h"
#include "openpgp/keys/key_packet.h"

#include <openssl/bn.h>

#include <array>

class PGPCert::Key {
public:
    // X.509's bits for what a key may do.
    static constexpr unsigned char signs = 0x80;
    static constexpr unsigned char encrypts = 0x30;
    static constexpr unsigned int noExpiry = 0xFFFFFFFF;

    // Selects OpenPGP's own form of an encrypted key in exportKey and importKey; the other one is that of X.509
    // certificates, with OAEP padding if asked for.
    static constexpr unsigned int openPgpForm = 0x20000;
    static constexpr unsigned int oaepPadding = 0x40;

    void init(ZuSession* session, Packet* packet);
    bool realHasPrivateKey() const;
    bool getPublicKeyDER(ZuBuffer& out) const;

    // key_signature.cpp. Signatures are big numbers as their packets hold them.
    bool verifyHash(ZuSession* session, ZuHash* hash, unsigned char const* signature, unsigned int size,
                    unsigned int flags) const;
    bool signHash(ZuSession* session, ZuHash* hash, ZuBuffer& signature, unsigned int flags, wchar_t const* keyName);

    // key_session_key.cpp
    void exportKey(ZuSession* session, CryptoKey* sessionKey, ZuBuffer& out, unsigned int flags) const;
    // The cipher, the key and a sum: what is encrypted for each recipient.
    static void perpKeyMaterial(CryptoKey* sessionKey, SimpleSecureBuffer& block);
    // Answers the whole packet.
    void exportKeyPGP(ZuSession* session, SimpleSecureBuffer const& block, ZuBuffer& out) const;
    // Empty when the data are meant for another key.
    ZuPtr<CryptoKey> importKey(ZuSession* session, unsigned char const* data, unsigned int size, unsigned int flags,
                               wchar_t const* keyName);

    // key_unlock.cpp
    void clearPrivateKey();

    // What init has found. None of it changes afterwards.
    bool isVersion4() const { return version4_; }
    unsigned char getAlgorithm() const { return algorithm_; }
    unsigned char getUsage() const { return usage_; }
    std::span<unsigned char const, 8> getId() const { return id_; }
    unsigned int getCreationTime() const { return created_; }
    unsigned int getExpiry() const { return expires_; }
    wchar_t const* getAlgorithmName() const { return algorithmName_; }
    char const* getAlgorithmOid() const { return algorithmOid_; }

private:
    using Number = OpenSslPtr<BIGNUM, BN_clear_free>;

    // key_unlock.cpp. All of them run with the mutex held.
    bool cachePrivateKey(ZuSession* session, wchar_t const* keyName);
    unsigned char const* decryptPrivateKey(ZuSession* session, unsigned char const* secretPart, unsigned int size,
                                           wchar_t const* keyName, SimpleSecureBuffer& plain, unsigned int& plainSize);
    unsigned int verifyPrivateKeyAndGetSize(ZuSession* session, bool sha1, unsigned char const* data,
                                            unsigned int size) const;
    bool parsePrivateKey(unsigned char const* data, unsigned int size);

    mutable std::mutex mutex_;
    ZuPtr<Packet> packet_;
    // Of RSA and DSA keys; with the secret numbers while unlocked.
    EvpKeyPtr key_;
    bool unlocked_ = false;
    // The public numbers in the packet's order; of Elgamal keys the fourth is the secret one.
    std::array<Number, 4> numbers_;

    bool version4_ = false;
    unsigned char algorithm_ = 0;
    unsigned char usage_ = 0;
    std::array<unsigned char, 8> id_{};
    unsigned int created_ = 0;
    unsigned int expires_ = noExpiry;
    wchar_t const* algorithmName_ = L"Unknown";
    char const* algorithmOid_ = nullptr;
};
