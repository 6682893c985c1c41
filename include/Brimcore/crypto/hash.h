// Checksums, digests and keyed digests behind one interface.

#pragma once

#include <Brimcore/crypto/algorithm_ids.h>
#include <Brimcore/foundation/buffer.h>
#include <Brimcore/foundation/object.h>

class BRIMCORE_API ZuHash : public ZuObject {
public:
    // A ZU_HASH_ALG; that of a keyed digest is the digest's with 0x200 added.
    virtual unsigned int getAlgorithmID() const = 0;
    virtual void calculate(void const* data, unsigned int size) = 0;
    // The value of a digest stays as it was first taken, whatever comes after it, until reset.
    virtual void getHashValue(ZuBuffer& value) = 0;
    // Puts a known value in place of the computed one, so that it can be signed or compared.
    virtual void setHashValue(void const* value, unsigned int size) = 0;
    virtual void reset() = 0;

protected:
    virtual ~ZuHash() = default;
};

// The checksums need no session. A session that makes no digests gives an empty result.
BRIMCORE_FUNCTION ZuPtr<ZuHash> zuCreateHash(ZuSession* session, unsigned int algorithm);

// The object identifier of the keyed digest, or of the AES cipher, without its tag and length; null when there is none.
BRIMCORE_FUNCTION unsigned char const* zuGet_HMAC_DER_OID(unsigned int algorithm, unsigned int& size);
