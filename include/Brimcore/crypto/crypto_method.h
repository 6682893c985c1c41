// The strong encryption of ZIP entries. A central method holds the password's key and serves many entries; adjustKey
// makes the method of a single one, which has a key of its own.
//
// Writing: init, deriveKey; for each entry adjustKey with a fresh IV, createEncryptor on its result, then save.
// Reading: load, deriveKey; then adjustKey with the entry's IV, createDecryptor and isValid on its result.

#pragma once

#include <Brimcore/crypto/crypto_provider.h>
#include <Brimcore/crypto/data_transform.h>

namespace ZuEncryptFlag {

// What opens the data. With both set, either of them does.
inline constexpr unsigned int password = 0x1;
inline constexpr unsigned int certificates = 0x2;
// Recipients' keys are wrapped without OAEP padding. X.509 certificates take no other form.
inline constexpr unsigned int simplePadding = 0x100;
// The random data are encrypted with triple DES, for readers that know nothing else.
inline constexpr unsigned int tripleDes = 0x4000;
// The password's key is derived slowly, and each entry is authenticated.
inline constexpr unsigned int authenticated = 0x10000;

} // namespace ZuEncryptFlag

// As ZuPersistMemory, a method saves the head of its record (form 1), the extra field of an entry (2) or the body of
// the header in front of the encrypted data (3 and 0); when loading, form 0 takes whatever the record says it is.
class BRIMCORE_API ZuCryptoMethod : public ZuPersistMemory, public ZuObject {
public:
    // Only the first call counts. Flags that don't fit the algorithm are dropped.
    virtual void init(unsigned int flags, unsigned int algorithm, unsigned int bits) = 0;
    virtual void init(unsigned int flags, ZuCryptoAlg* algorithm) = 0;

    // 0: the key can be used; 6: a password is needed; 7: certificates are needed; 103: there is no algorithm yet.
    virtual unsigned int status(unsigned int* flags) const = 0;
    virtual ZuPtr<ZuCryptoAlg> getAlgorithm() const = 0;
    virtual unsigned int versionToExtract() const = 0;

    // Answers as status does. A wrong password shows only later, in adjustKey or isValid.
    virtual unsigned int deriveKey(void const* password, unsigned int size) = 0;
    // Role 0 to 3: the recipients, or when reading the certificates to try. Role 4: a store that gets those recipients
    // for whom the key can't be encrypted; without one they are an error.
    virtual void setRecipientInfo(unsigned int role, ZuCertificateStore* store) = 0;

    virtual ZuPtr<ZuCryptoMethod> adjustKey(void const* iv, unsigned int ivSize) = 0;
    virtual ZuPtr<ZuDataTransform> createEncryptor(void const* iv, unsigned int ivSize) = 0;
    virtual ZuPtr<ZuDataTransform> createDecryptor(void const* iv, unsigned int ivSize) = 0;

    // Whether the key is the right one. Afterwards the decryptor continues behind extra, which are the entry's first
    // bytes: a transform that holds back a block needs one of them.
    virtual bool isValid(ZuDataTransform* decryptor, unsigned int extraSize, unsigned char const* extra) const = 0;
    // Whether a saved extra field describes this method.
    virtual bool isEqual(void const* data, unsigned int size, unsigned int form) const = 0;
    virtual unsigned int getFlags() const = 0;

protected:
    virtual ~ZuCryptoMethod() = default;
};
