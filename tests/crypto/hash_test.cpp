/*
 * Compares checksums, digests and keyed hashes with published values, and the CRC-32 with zlib's.
 * A hash takes data in any number of calls and fixes its value when that is first read; only reset
 * or setHashValue changes it afterwards. The tests therefore reset between messages.
 */
#include "crypto/hash/crypto_hmac.h"

#include "helpers/hex.h"
#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace {

ZuPtr<ZuHash> makeHash(unsigned int algorithm)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    // Numbers below 0x8000 are checksums, which need no provider; the digests come from one.
    return algorithm < 0x8000 ? zuCreateHash(nullptr, algorithm) : provider->createHash(algorithm);
}

std::string valueOf(ZuHash* hash)
{
    ZuBuffer value;
    hash->getHashValue(value);
    return hexOf(value.span());
}

// The check values of the CRC catalogue, RFC 1950's checksum, and what openssl dgst gives.
constexpr struct {
    unsigned int algorithm;
    // ofDigits belongs to the nine characters 123456789. Values are in the order of the bytes in
    // memory, so the CRC-32 cbf43926 appears as 2639f4cb.
    char const *ofNothing, *ofDigits;
} hashCases[] = {
    {1, "00000000", "2639f4cb"},
    {2, "00000000", "2639f4cb"},
    {3, "0000", "3dbb"},
    {4, "b704ce", "21cf02"},
    {5, "00000001", "091e01de"},
    {0x8003, "d41d8cd98f00b204e9800998ecf8427e", "25f9e794323b453885f5181f1b624d0b"},
    {0x8004, "da39a3ee5e6b4b0d3255bfef95601890afd80709", "f7c3bc1d808e04732adf679965ccc34ca7ae3441"},
    {0x800C, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
     "15e2b0d3c33891ebb0f1ef609ec419420c20e320ce94c65fbc8c3312448eb225"},
};

TEST(Hash, GivesThePublishedValues)
{
    for (auto const& c : hashCases) {
        SCOPED_TRACE(c.algorithm);
        ZuPtr<ZuHash> const hash = makeHash(c.algorithm);
        EXPECT_EQ(hash->getAlgorithmID(), c.algorithm);
        hash->calculate("", 0);
        EXPECT_EQ(valueOf(hash), c.ofNothing);
        hash->reset();
        hash->calculate("1234", 4);
        // An empty piece with a null pointer between two others must change nothing.
        hash->calculate(nullptr, 0);
        hash->calculate("56789", 5);
        EXPECT_EQ(valueOf(hash), c.ofDigits);

        std::string const known = bytesOfHex(c.ofNothing);
        // A value one byte too short is refused, and the hash keeps the one it had.
        EXPECT_EQ(statusOf([&] { hash->setHashValue(known.data(), known.size() - 1); }), 104);
        EXPECT_EQ(valueOf(hash), c.ofDigits);
        hash->setHashValue(known.data(), known.size());
        EXPECT_EQ(valueOf(hash), c.ofNothing);
        // A value set from outside must not seep into the next message.
        hash->reset();
        hash->calculate("123456789", 9);
        EXPECT_EQ(valueOf(hash), c.ofDigits);
    }
}

// Long data go another way than short ones, and their ends a third.
TEST(Hash, GivesTheCrc32OfZlibForDataOfAnyLength)
{
    std::string data(1000, 0);
    for (std::size_t i = 0; i < data.size(); ++i)
        data[i] = static_cast<char>(i * i >> 3);
    for (unsigned int start : {0, 1, 7}) {
        for (unsigned int length = 1; start + length <= data.size(); ++length) {
            ZuPtr<ZuHash> const hash = makeHash(ZU_HASH_CRC32);
            // These first bytes, up to 7, make the next call begin at an odd address and with a
            // sum already under way.
            hash->calculate(data.data(), start);
            hash->calculate(data.data() + start, length);
            std::uint32_t const sum = crc32_z(0, reinterpret_cast<Bytef const*>(data.data()), start + length);
            // An assertion rather than an expectation: it stops at the first wrong length instead
            // of reporting nearly 3000.
            ASSERT_EQ(valueOf(hash), hexOf({reinterpret_cast<unsigned char const*>(&sum), sizeof sum}))
                << start << ' ' << length;
        }
    }
}

TEST(Hash, KeepsItsDigestOnceTaken)
{
    ZuPtr<ZuHash> const hash = makeHash(ZU_HASH_SHA1);
    // Reading the value finishes the digest, here that of no data, so what follows is ignored.
    std::string const value = valueOf(hash);
    hash->calculate("more", 4);
    EXPECT_EQ(valueOf(hash), value);
}

TEST(Hash, SaysWhatIsMissing)
{
    EXPECT_EQ(statusOf([] { zuCreateHash(nullptr, ZU_HASH_SHA1); }), 102);
    EXPECT_EQ(statusOf([] { makeHash(0x8099); }), 509);
}

// RFC 2202 and RFC 4231, cases with keys that are long enough here.
TEST(KeyedHash, GivesThePublishedValues)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    std::string const key = bytesOfHex("0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b");
    ZuPtr<ZuCryptoAlg> const sha1 = provider->createAlgorithm(ZU_HASH_SHA1, 0);
    ZuPtr<CryptoHMAC> const hash = CryptoHMAC::create(sha1, key.data(), key.size());
    EXPECT_EQ(hash->getAlgorithmID(), 0x8204);
    // The second round shows that reset drops the data but keeps the key.
    for (int run = 0; run < 2; ++run) {
        hash->calculate("Hi There", 8);
        EXPECT_EQ(valueOf(hash), "b617318655057264e28bc0b6fb378c8ef146be00");
        hash->reset();
    }
    // SHA-1 has 20 bytes, and a key shorter than the digest is refused.
    EXPECT_EQ(statusOf([&] { hash->init(key.data(), 19); }), 104);

    // Longer than the 64 bytes of a SHA-256 block, so the key itself is hashed before use.
    std::string const longKey(131, '\xAA');
    ZuPtr<ZuHash> const sha256 =
        CryptoHMAC::create(provider->createAlgorithm(ZU_HASH_SHA256, 0), longKey.data(), longKey.size());
    std::string const data = "Test Using Larger Than Block-Size Key - Hash Key First";
    sha256->calculate(data.data(), data.size());
    EXPECT_EQ(valueOf(sha256), "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54");
}

} // namespace
