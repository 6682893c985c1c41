// The ciphers and digests that the toolkit knows, and where random bytes come from.

#pragma once

#include <Brimcore/crypto/algorithm_ids.h>
#include <Brimcore/foundation/object_interfaces.h>

class BRIMCORE_API ZuCryptoAlg : public ZuObject {
public:
    virtual unsigned int id() const = 0;
    virtual ZuString const& name() const = 0;
    // The length of the key or the digest, in bits.
    virtual unsigned int length() const = 0;
    // OpenSSL's object for it, an EVP_MD or an EVP_CIPHER in CBC mode. Null: the algorithm is known but can't be used.
    virtual void const* data() const = 0;
    virtual unsigned int flags() const = 0;
    // What a ZIP reader must support to read it, times ten.
    virtual unsigned int version() const = 0;

protected:
    virtual ~ZuCryptoAlg() = default;
};

template <>
inline constexpr unsigned int zuInterfaceNumber<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>> = 13;

class BRIMCORE_API ZuCryptoProvider : public ZuObject {
public:
    // The filter holds the class bits 0xE000 and the type bits 0x1E00 of the wanted numbers, where they matter, and in
    // its high half the usage of ciphers; none means those that new archives should use.
    virtual ZuPtr<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>> algorithmIterator(unsigned int filter) = 0;
    // bits only matters for RC2 and RC4, which come in several lengths.
    virtual ZuPtr<ZuCryptoAlg> createAlgorithm(unsigned int id, unsigned int bits) = 0;
    virtual void getRandom(void* buffer, unsigned int size) = 0;

protected:
    virtual ~ZuCryptoProvider() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuCryptoProvider> zuGetDefaultProvider();
BRIMCORE_FUNCTION wchar_t const* zuGetCryptoAlgName(unsigned int id, unsigned int bits);

// The switch that leaves only approved algorithms. Once set it stays.
BRIMCORE_FUNCTION bool zuIsFIPS();
BRIMCORE_FUNCTION void zuSetFIPS();

// Whether the algorithm may be used; the forms with a flag ask the flag in place of the process's switch.
BRIMCORE_API bool zuIsAlgorithmValid(ZuCryptoAlg* algorithm);
BRIMCORE_API bool zuIsAlgorithmValid(ZuCryptoAlg* algorithm, bool fips);
BRIMCORE_API bool zuIsAlgorithmValid(unsigned int id, bool fips);
// Whether it can be used here at all.
BRIMCORE_FUNCTION bool zuIsAlgData(ZuCryptoAlg* algorithm, bool = false, int = 0);
