// The numbers of one key, and what is done with them. The secret ones are unlocked with the user's passphrase when they
// are first needed, and stay so until clearPrivateKey.
//
// Keys are used from any thread: each has a mutex, which is held while a passphrase is asked for, so that two threads
// never ask for the same one.

#pragma once

#include "crypto/platform/rsa_operations.h"
#include "openpgp/keys/key_packet.h"

#include <openssl/bn.h>

#include <array>

using BigNumber = OpenSslPtr<BIGNUM, BN_clear_free>;

// As OpenSSL names the numbers of a key.
struct NamedNumber {
    char const* name;
    BIGNUM const* value;
};

class PGPCert::Key {
public:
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
    // Writes the whole packet that holds the session key for the owner.
    void exportKeyPGP(ZuSession* session, SimpleSecureBuffer const& block, ZuBuffer& out) const;
    // Answers nothing when the data are meant for another key.
    ZuPtr<CryptoKey> importKey(ZuSession* session, unsigned char const* data, unsigned int size, unsigned int flags,
                               wchar_t const* keyName);

    // key_unlock.cpp
    void clearPrivateKey();
    bool isUnlocked() const;

    // What init has found. None of it changes afterwards.
    unsigned char getUsage() const { return public_.kind ? public_.kind->usage : 0; }
    std::span<unsigned char const, 8> getId() const { return id_; }
    unsigned int getCreationTime() const { return public_.created; }
    unsigned int getExpiry() const { return public_.expires; }
    wchar_t const* getAlgorithmName() const { return public_.kind ? public_.kind->name : L"Unknown"; }
    char const* getAlgorithmOid() const { return public_.kind ? public_.kind->oid : nullptr; }

private:
    // All that follow run with the mutex held.

    unsigned char algorithm() const { return public_.kind ? public_.kind->algorithm : 0; }
    bool isRsa() const;
    void requireKey() const;
    // OpenSSL's form of an RSA or DSA key. It is made when it is first needed: most keys of a ring never are.
    EVP_PKEY* openSslKey() const;
    // Answers nothing when OpenSSL doesn't take the numbers.
    EvpKeyPtr makeOpenSslKey(std::span<NamedNumber const> secret) const;
    void calculateId(ZuSession* session);

    // key_session_key.cpp
    ZuBuffer encryptBlock(SimpleSecureBuffer const& block) const;
    ZuPtr<CryptoKey> importBlob(ZuSession* session, std::span<unsigned char const> blob, RsaPadding padding,
                                wchar_t const* keyName);
    SimpleSecureBuffer decryptWithRsa(ZuSession* session, std::span<unsigned char const> number,
                                      wchar_t const* keyName);
    SimpleSecureBuffer decryptWithElgamal(ZuSession* session, std::span<unsigned char const> numbers,
                                          wchar_t const* keyName);
    void requireUnlocked(ZuSession* session, wchar_t const* keyName);

    // key_unlock.cpp. Answers false when nobody gives the passphrase.
    bool cachePrivateKey(ZuSession* session, wchar_t const* keyName);
    unsigned char const* decryptPrivateKey(ZuSession* session, unsigned char const* secretPart, unsigned int size,
                                           wchar_t const* keyName, SimpleSecureBuffer& plain, unsigned int& plainSize);
    unsigned int verifyPrivateKeyAndGetSize(ZuSession* session, bool sha1, unsigned char const* data,
                                            unsigned int size) const;
    bool parsePrivateKey(unsigned char const* data, unsigned int size);

    mutable std::mutex mutex_;
    ZuPtr<Packet> packet_;
    Packet::PublicKey public_;
    std::array<unsigned char, 8> id_{};
    // Holds the secret numbers, too, while the key is unlocked.
    mutable EvpKeyPtr key_;
    // Elgamal's secret number; OpenSSL has no such keys.
    BigNumber exponent_;
    bool unlocked_ = false;
};

// Both throw 101 when there is no memory. A secret number gets memory of its own kind, and OpenSSL takes care not to
// reveal it by the time that it needs.
BigNumber bigNumberOf(std::span<unsigned char const> bytes);
BigNumber secretNumberOf(std::span<unsigned char const> bytes);
// The sum of all bytes modulo 65536. It stands behind session keys, and behind the secret numbers of old keys.
unsigned int sumOf(std::span<unsigned char const> bytes);
// Appends a number as packets hold it.
void appendNumber(std::vector<unsigned char>& out, BIGNUM const* number);
