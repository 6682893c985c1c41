// Strong encryption as ZIP defines it. In a central method the key comes from the password or through certificates; the
// method of an entry, which adjustKey makes, has the entry's own key and leaves all else to the central one.
//
// The key of an entry is derived from its IV and from random bytes, which every entry holds encrypted with the central
// key. With the flag for authentication it is random itself, and every entry holds it wrapped with the central key.

#pragma once

#include "crypto/provider/crypto_key.h"

#include <Brimcore/archive/session.h>
#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/crypto/crypto_method.h>

#include <functional>
#include <string>
#include <vector>

class FieldWriter;

// Gets the rounds done, and all of them.
using DerivationProgress = std::function<void(unsigned long long, unsigned long long)>;

class CryptoMethod : public ZuCounted<ZuCryptoMethod> {
public:
    explicit CryptoMethod(ZuSession* session);

    void* getInterface(unsigned int id) override { return partOf<ZuCryptoMethod>(this, id); }

    // crypto_method_setup.cpp
    void init(unsigned int flags, unsigned int algorithm, unsigned int bits) override;
    void init(unsigned int flags, ZuCryptoAlg* algorithm) override;
    unsigned int status(unsigned int* flags) const override;
    ZuPtr<ZuCryptoAlg> getAlgorithm() const override;
    unsigned int getFlags() const override;
    unsigned int versionToExtract() const override;
    unsigned int deriveKey(void const* password, unsigned int size) override;
    void setRecipientInfo(unsigned int role, ZuCertificateStore* store) override;
    void setVerificationInfo(void const* data, unsigned int size);
    // Takes the key of a method that was unlocked for another entry: if both were written for the same recipients with
    // the same key, or the same password would give the same one. Whether it did, isValid tells.
    bool shareKey(CryptoMethod const& unlocked);
    // Whether the password's key takes noticeable time.
    bool isDerivedSlowly() const { return salt_.size() != 0; }
    // Called every now and then while a password's key is derived. What it throws ends that.
    void setDerivationProgress(DerivationProgress progress) { derivationProgress_ = std::move(progress); }

    // crypto_method_record.cpp
    unsigned int sizeMax(unsigned int form) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int form) override;
    unsigned int save(void* data, unsigned int size, unsigned int form) const override;
    bool isEqual(void const* data, unsigned int size, unsigned int form) const override;
    // Answers the same text for all entries that the same keys open.
    std::string getRecipientIdentity() const;
    unsigned int getRecipientCount() const { return recipients_.size(); }
    unsigned int getRecipientHashAlg() const { return recipientHashAlgorithm_; }
    unsigned int getRecipientHashSize() const { return recipientHashSize_; }
    // The hash of the recipient's public key; null behind the last one.
    unsigned char const* getRecipientHash(unsigned int index) const;

    // crypto_method_entry_key.cpp
    ZuPtr<ZuCryptoMethod> adjustKey(void const* iv, unsigned int ivSize) override;
    ZuPtr<ZuDataTransform> createEncryptor(void const* iv, unsigned int ivSize) override;
    ZuPtr<ZuDataTransform> createDecryptor(void const* iv, unsigned int ivSize) override;
    bool isValid(ZuDataTransform* decryptor, unsigned int extraSize, unsigned char const* extra) const override;
    // Takes the encrypted data of an authenticated entry; null for others.
    ZuHash* getAuthenticationHash() const { return authenticationHash_; }

private:
    struct Record;

    bool allows(unsigned int flag) const { return flags_ & flag; }
    ZuCryptoAlg& centralKeyAlgorithm() const;
    ZuPtr<CryptoKey> keyFromPassword(void const* password, unsigned int size) const;
    ZuPtr<CryptoKey> findKey() const;
    void saveKey(CryptoKey* key);
    void encryptForRecipients();

    void saveRecipientHashes(FieldWriter& writer) const;
    void saveHeaderBody(FieldWriter& writer) const;

    void derive(ZuHash* hash, CryptoMethod* reference);
    void wrap(ZuBuffer& out, unsigned char const* iv, unsigned int ivSize, CryptoKey* wrappingKey,
              CryptoMethod* reference);
    void unwrap(ZuBuffer const& wrapped, unsigned char const* iv, unsigned int ivSize, CryptoKey* wrappingKey,
                CryptoMethod* reference);
    SimpleSecureBuffer randomData(void const* iv, unsigned int ivSize);
    SimpleSecureBuffer decryptRandomData(void const* iv, unsigned int ivSize);
    void initMAC(void const* iv, unsigned int ivSize);

    ZuPtr<ZuSession> session_;
    ZuPtr<CryptoProvider> provider_;
    // The central method, in the method of an entry; null in a central one.
    ZuPtr<CryptoMethod> reference_;
    ZuPtr<CryptoKey> key_;

    ZuPtr<ZuCryptoAlg> algorithm_;
    // The cipher of the random data, where it isn't that of the entries.
    ZuPtr<ZuCryptoAlg> randomDataAlgorithm_;
    unsigned int flags_ = 0;
    // What is still needed for the key: ZuEncryptFlag::password, certificates.
    unsigned int pending_ = 0;
    bool writing_ = false;

    // The random data, or the wrapped key of the entry, encrypted with the central key.
    ZuBuffer encryptedRandomData_;
    // Random bytes and their checksum, encrypted with the key of the entry: they tell whether a key is the right one.
    ZuBuffer verification_;

    // How the password's key is derived, and the entries are authenticated.
    ZuBuffer salt_;
    unsigned short iterationExponent_ = 0;
    ZuPtr<CryptoAlgorithm> derivationDigest_;
    DerivationProgress derivationProgress_;
    ZuPtr<ZuCryptoAlg> authenticationDigest_;
    ZuPtr<ZuHash> authenticationHash_;

    ZuPtr<ZuCertificateStore> recipientStore_;
    ZuPtr<ZuCertificateStore> reportStore_;
    unsigned short recipientHashAlgorithm_ = ZU_HASH_SHA1;
    unsigned short recipientHashSize_ = 0;
    // For each recipient, the hash of the public key and behind it the key encrypted for it.
    std::vector<ZuBuffer> recipients_;
};
