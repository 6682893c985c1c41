/*
 * Hands out algorithms, random bytes, hashes, keys and transforms, based on the fixed table
 * g_algs. The iterator and createAlgorithm offer a row only when its bit in enabled_ is set and
 * zuIsAlgorithmValid accepts it. That bit and the bound OpenSSL object are both found by the row's
 * place in the table, so rows are passed on by reference. A key is filled right after it is made,
 * and a transform is then made from it.
 */
#include "crypto/provider/crypto_provider.h"

#include "crypto/hash/crypto_hash.h"
#include "crypto/platform/random_bytes.h"
#include "crypto/provider/crypto_key.h"
#include "crypto/provider/crypto_transform.h"
#include "crypto/provider/openssl_binding.h"

#include <algorithm>

namespace {

class CryptoAlgIterator : public ZuCounted<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>> {
public:
    CryptoAlgIterator(CryptoProvider* provider, unsigned int filter) : provider_(provider), filter_(filter) {}

    void* getInterface(unsigned int id) override { return partOf<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>>(this, id); }

    void reset() override { next_ = std::begin(g_algs); }
    ZuPtr<ZuCryptoAlg> next() override
    {
        next_ = std::find_if(next_, std::end(g_algs), [this](ZuAlg const& row) { return includes(row); });
        if (next_ == std::end(g_algs))
            return {};
        // Stepping past the row lets the next search start behind it. At the end next_ stays where
        // it is, so further calls give nothing until reset.
        return makeObject<CryptoAlgorithm>(*next_++);
    }

private:
    bool includes(ZuAlg const& row) const
    {
        // The upper 16 bits of the filter choose by usage: 0x40000 asks for the flag 4, while
        // 0x6000 has none there and gets the recommended rows. Hashes pass whatever the usage is.
        unsigned int const usage = filter_ >> 16 ? filter_ >> 16 : AlgorithmFlag::recommended;
        // A field that is 0 in the filter fits any row; otherwise the row's ID needs the same bits
        // there. With the filter 0x6000 and the mask 0xE000, an ID of 0x6610 fits and 0x8004
        // doesn't.
        auto const agrees = [&](unsigned int mask) { return !(filter_ & mask) || (filter_ & mask) == (row.id & mask); };
        return provider_->isEnabled(row) && zuIsAlgorithmValid(row) && agrees(0xE000) && agrees(0x1E00) &&
               (row.isHash() || (row.flags & usage));
    }

    ZuPtr<CryptoProvider> provider_;
    unsigned int filter_;
    ZuAlg const* next_ = std::begin(g_algs);
};

} // namespace

CryptoProvider::CryptoProvider()
{
    // The time for this belongs to the making of the first provider, not to the first entry.
    boundAlgorithm(g_algs[0]);
}

void* CryptoProvider::getInterface(unsigned int id)
{
    return partOf<ZuCryptoProvider, CryptoProvider>(this, id);
}

ZuPtr<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>> CryptoProvider::algorithmIterator(unsigned int filter)
{
    return makeObject<CryptoAlgIterator>(this, filter);
}

ZuPtr<ZuCryptoAlg> CryptoProvider::createAlgorithm(unsigned int id, unsigned int bits)
{
    // The first enabled row that fits decides. If it isn't valid the call fails, and later rows
    // aren't tried.
    auto const row = std::ranges::find_if(g_algs, [&](ZuAlg const& r) { return isEnabled(r) && r.fits(id, bits); });
    if (row == std::end(g_algs))
        throw ZuException(ZuStatus::unknownAlgorithm);
    if (!zuIsAlgorithmValid(*row))
        throw ZuException(ZuStatus::refusedInFips);
    return makeObject<CryptoAlgorithm>(*row);
}

void CryptoProvider::getRandom(void* buffer, unsigned int size)
{
    if (!buffer || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    if (!fillRandom(buffer, size))
        throw ZuException(ZuStatus::cipherFailed);
}

void CryptoProvider::initAlgs(unsigned int const* mask, unsigned int words)
{
    // One bit for each row: 3 rows would give 0b111. The table must have fewer rows than an
    // unsigned int has bits.
    constexpr unsigned int all = (1U << std::size(g_algs)) - 1;
    // Only the first word is read. Without a mask all rows are on, but a mask whose value is 0
    // turns all of them off.
    enabled_ = mask && words ? all & *mask : all;
}

bool CryptoProvider::isEnabled(ZuAlg const& row) const
{
    // The distance from the start of the table is the number of the bit, so the row must be an
    // element of g_algs itself.
    return enabled_ >> (&row - g_algs) & 1;
}

ZuPtr<ZuHash> CryptoProvider::createHash(unsigned int id)
{
    return CryptoHash::create(this, createAlgorithm(id, 0));
}

ZuPtr<CryptoKey> CryptoProvider::createKey(unsigned int id, ZuHash* hash, unsigned int bits, bool)
{
    ZuPtr<CryptoKey> const key = makeObject<CryptoKey>(this);
    key->derive(id, hash, bits);
    return key;
}

ZuPtr<CryptoKey> CryptoProvider::createKey(unsigned int id, unsigned char const* data, unsigned int size,
                                           unsigned int bits, int flag)
{
    ZuPtr<CryptoKey> const key = makeObject<CryptoKey>(this);
    key->setKeyData(false, id, data, size, bits, flag);
    return key;
}

ZuPtr<ZuDataTransform> CryptoProvider::createTransform(bool encrypt, CryptoKey* key, void const* iv,
                                                       unsigned int ivSize, void const*, unsigned int)
{
    if (!key)
        throw ZuException(ZuStatus::missingObject);
    if (encrypt)
        return makeObject<CryptoEncrypt>(key, iv, ivSize);
    return makeObject<CryptoDecrypt>(key, iv, ivSize);
}

void const* CryptoAlgorithm::data() const
{
    return boundAlgorithm(row_).object;
}

ZuPtr<ZuCryptoProvider> zuGetDefaultProvider()
{
    static ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    return provider;
}
