/*
 * Checks ciphers, derived keys, IVs, key wrapping and the list of algorithms against fixed results
 * and status numbers. Each test makes its own provider, gets keys or algorithms from it and, for
 * the cipher tests, a transform from a key; data then pass through that transform in one or more
 * calls, the last marked as final. A transform carries state between calls, so the order of calls
 * within a test matters, while a key can serve several transforms at once. Refusals are compared
 * as the numbers that statusOf gives, where 0 stands for success.
 */
#include "crypto/provider/crypto_key.h"

#include "helpers/hex.h"
#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

namespace {

// 18 is no multiple of 8 or 16, so the block ciphers must pad: to 24 bytes with blocks of 8 and to
// 32 with blocks of 16. The stream cipher rows stay at 18 bytes.
std::string const plainText = "eighteen bytes: 18";

unsigned char const* bytesOf(std::string const& text)
{
    return reinterpret_cast<unsigned char const*>(text.data());
}

// Each byte is first plus its index, cut to eight bits: size 16 and first F0 give F0 to FF.
std::string countingBytes(std::size_t size, char first)
{
    std::string bytes;
    while (bytes.size() < size)
        bytes += static_cast<char>(first + bytes.size());
    return bytes;
}

// Feeds data in pieces and joins what comes out, so the result must not depend on where the cuts
// fall.
std::string run(ZuDataTransform* transform, std::string const& data, std::size_t piece)
{
    std::string result;
    // The <= makes one more round with an empty part when the size is a multiple of piece, and
    // that round is the final one. 18 bytes in pieces of 16 take two calls, with 16 and 2 bytes;
    // 32 bytes take three, with 16, 16 and 0. Thus exactly one call is final, even for empty data.
    for (std::size_t at = 0; at <= data.size(); at += piece) {
        std::string const part = data.substr(at, piece);
        // More room than input is needed because a call can also give out bytes held back earlier,
        // and the final one adds padding.
        std::string out(part.size() + 2 * 16, 0);
        out.resize(transform->transform(part.data(), part.size(), out.data(), out.size(), at + piece > data.size()));
        result += out;
    }
    return result;
}

// What openssl enc gives for the keys 00 01 02 …, with the IV f0 f1 f2 …. It doesn't know RC4 with 64 bits: that one
// was worked out with the published algorithm.
constexpr struct {
    unsigned int id, bits;
    char const* encrypted;
} cipherCases[] = {
    {0x6610, 256, "4c52f23fc5a8639382b3583a3e008c5eea9b2d74987e5d20531971ded5c6e156"},
    {0x660F, 192, "f1a56c9784e4f7dd58bbbf314ae87f5dcd300580d13aa850167a30f6345eb772"},
    {0x660E, 128, "f97e27ee57332ad0fe12896186afc92242b1c3d4ca180d1768834bcd7d23d2bd"},
    {0x6603, 168, "61ec333f236a80421d59c64aceda425b1cf54bbdeccbb5e3"},
    {0x6609, 112, "4c0ed39e2babf251b140e3fcd92fda0db0f28fe1d3204ceb"},
    {0x6601, 56, "0bdf30412671f4446e0f012d21382d4ade470a0e40bc1c99"},
    {0x6702, 128, "c92a1b47e020b9b378babb2609ef9a1aac8333e57265ec72"},
    {0x6602, 64, "00f663f7b8eb85f6ac184fdc709cb3b3ef5c51a3987bc4bb"},
    {0x6702, 40, "dec8de0ce6edb514e72721ce58e317b64680be777f3e290c"},
    {0x6706, 128, "adc0684abc529019eb86fc5bb0c6a3758644770a13ab9279"},
    {0x6801, 128, "8cf5279133877ca226b9eeb26bae106fe249"},
    {0x6801, 64, "b0b9a3a5a5d38524f93bbf175027c9f08a6f"},
    {0x6801, 40, "9b746c5b90743ffc26befeb08836f1675ccd"},
};

TEST(Transform, AgreesWithOtherTools)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    std::string const iv = countingBytes(16, '\xF0');
    for (auto const& c : cipherCases) {
        // The size comes from the algorithm, not from bits / 8: two-key triple DES is listed with
        // 112 bits but its key data take 24 bytes.
        std::string const bytes = countingBytes(CryptoKey::keySize(*provider->createAlgorithm(c.id, c.bits)), 0);
        ZuPtr<CryptoKey> const key = provider->createKey(c.id, bytesOf(bytes), bytes.size(), c.bits, 0);
        // Single bytes, whole blocks, cuts that drift across block borders, and everything in one
        // call.
        for (std::size_t const piece : {1, 16, 17, 100}) {
            SCOPED_TRACE(std::string(c.encrypted) + ", in pieces of " + std::to_string(piece));
            // Makes a new transform for each direction and piece size, so each starts from the IV
            // again; only the key is reused.
            auto const transform = [&](bool encrypt, std::string const& data) {
                return run(provider->createTransform(encrypt, key, iv.data(), iv.size(), nullptr, 0), data, piece);
            };
            EXPECT_EQ(transform(true, plainText), bytesOfHex(c.encrypted));
            EXPECT_EQ(transform(false, bytesOfHex(c.encrypted)), plainText);
        }
    }
}

// Two transforms of one key take turns, each with its own IV. Were the chaining state kept in the
// key, each would continue from the other's last block and the separate decryption at the end
// would fail.
TEST(Transform, SharesItsKeyWithOthers)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    ZuPtr<CryptoKey> const key = provider->createKey(ZU_ENCRYPT_AES_256, nullptr, 256, false);
    std::string const text = countingBytes(64, 0);
    auto const create = [&](bool encrypt, std::string const& iv) {
        return provider->createTransform(encrypt, key, iv.data(), iv.size(), nullptr, 0);
    };
    ZuPtr<ZuDataTransform> const first = create(true, "first IV"), second = create(true, "second IV");
    std::string encrypted[2];
    // Each half is 32 bytes, two whole AES blocks. The second is final and grows by a block of
    // padding to 48 bytes, which still fits into out.
    for (int half = 0; half < 2; ++half) {
        for (ZuDataTransform* const transform : {first.operator->(), second.operator->()}) {
            char out[64];
            // The comparison is the index: 0 for first, 1 for second.
            std::string& to = encrypted[transform == second];
            to.append(out, transform->transform(text.data() + half * 32, 32, out, sizeof out, half == 1));
        }
    }
    EXPECT_EQ(run(create(false, "first IV"), encrypted[0], 100), text);
    EXPECT_EQ(run(create(false, "second IV"), encrypted[1], 100), text);
}

TEST(Transform, NeverWritesBehindItsOutput)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    ZuPtr<CryptoKey> const key = provider->createKey(ZU_ENCRYPT_AES_256, nullptr, 256, false);
    ZuPtr<ZuDataTransform> const transform = provider->createTransform(true, key, nullptr, 0, nullptr, 0);
    std::string const data(17, 'x');
    // Exactly as large as promised: the sanitizer sees every byte too many.
    auto const give = [&](std::size_t inSize, std::size_t outSize, bool final) {
        std::vector<unsigned char> out(outSize);
        return transform->transform(data.data(), inSize, out.data(), out.size(), final);
    };
    // Of 17 bytes one block comes out and one byte is held back, so 16 bytes of output would do.
    EXPECT_EQ(give(17, 17, false), 16);
    // The held byte and these 15 make a full block, for which 15 bytes are too few. The next call
    // succeeds with the same input, so a refused call must neither take in its data nor lose the
    // held byte.
    EXPECT_EQ(statusOf([&] { give(15, 15, false); }), 508);
    EXPECT_EQ(give(15, 16, false), 16);
    // Nothing is held back now, but 16 final bytes need a whole block of padding, 32 in all. The
    // refused call must again leave the state alone, or the repeated one would give more than 32.
    EXPECT_EQ(statusOf([&] { give(16, 31, true); }), 500);
    EXPECT_EQ(give(16, 32, true), 32);
}

TEST(Transform, RefusesWhatItCannotUse)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    std::string const shortKey(31, 'k');
    char out[64];
    auto const transform = [&](CryptoKey* key) {
        provider->createTransform(true, key, nullptr, 0, nullptr, 0)->transform("data", 4, out, sizeof out, true);
    };
    // Making the key lies outside statusOf: a key of 31 bytes for 256 bits can be created, and is
    // refused only when it is to be used. The same goes for the key of 0x6705 below.
    ZuPtr<CryptoKey> const aes = provider->createKey(0x6610, bytesOf(shortKey), shortKey.size(), 256, 0);
    EXPECT_EQ(statusOf([&] { transform(aes); }), 501);
    ZuPtr<CryptoKey> const idea = provider->createKey(0x6705, bytesOf(shortKey), 16, 128, 0);
    EXPECT_EQ(statusOf([&] { transform(idea); }), 103);
}

// The first row was worked out with sha1sum from the definition; the others follow from it.
constexpr struct {
    char const* what;
    unsigned int id, bits;
    char const* key;
} derivationCases[] = {
    {"longer than the digest", 0x6610, 256, "bc91199e2e839eb169c688984e9efdf913b4fb92e6b5885327c942e77f7ac818"},
    {"AES-128 is always expanded", 0x660E, 128, "bc91199e2e839eb169c688984e9efdf9"},
    {"the start of the digest", 0x6601, 56, "e5e9fa1ba31ecd1a"},
    {"two keys of triple DES", 0x6609, 112, "e5e9fa1ba31ecd1ae84f75caaa474f3ae5e9fa1ba31ecd1a"},
};

// SHA-1 gives 20 bytes. AES-256 needs 32, so the digest is expanded; AES-128 needs only 16 but
// gets the start of that same expansion. DES takes the first 8 bytes as they are, and two-key
// triple DES takes 16 and repeats the first 8 as its third part.
TEST(Key, IsDerivedFromADigest)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    for (auto const& c : derivationCases) {
        ZuPtr<ZuHash> const hash = provider->createHash(ZU_HASH_SHA1);
        hash->calculate("secret", 6);
        EXPECT_EQ(hexOf(provider->createKey(c.id, hash, c.bits, false)->getKey()), c.key) << c.what;
    }
}

// DES has an IV of 8 bytes: a shorter one is filled up with zeros, a longer one cut. The second
// getIV must replace what the buffer holds, not append to it.
TEST(Key, FitsItsIvToTheCipher)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    ZuPtr<CryptoKey> const key = provider->createKey(ZU_ENCRYPT_DES, nullptr, 56, false);
    ZuBuffer iv;
    key->setIV("1234", 4);
    key->getIV(iv);
    EXPECT_EQ(hexOf(iv.span()), "3132333400000000");
    key->setIV("1234567890", 10);
    key->getIV(iv);
    EXPECT_EQ(hexOf(iv.span()), "3132333435363738");
}

// RFC 3394, 4.6.
TEST(Key, IsWrappedAsPublished)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    std::string const plain = bytesOfHex("00112233445566778899aabbccddeeff000102030405060708090a0b0c0d0e0f");
    std::string const wrapping = countingBytes(32, 0);
    ZuPtr<CryptoKey> const key = provider->createKey(0x6610, bytesOf(plain), 32, 256, 0);
    ZuPtr<CryptoKey> const wrappingKey = provider->createKey(0x6610, bytesOf(wrapping), 32, 256, 0);
    // The RFC's initial value has 8 bytes; 16 are given here, and the published result must come
    // out all the same. Wrapping adds 8 bytes, so 32 become 40.
    std::string const iv(16, '\xA6');
    ZuBuffer wrapped;
    key->wrap(wrapped, bytesOf(iv), 16, wrappingKey);
    EXPECT_EQ(hexOf(wrapped.span()),
              "28c9f404c4b810f4cbccb35cfb87f8263f5786e2d80ed326cbc7f0e71a99f43bfb988b9b7a02dd21");

    ZuPtr<CryptoKey> const unwrapped = makeObject<CryptoKey>(provider);
    ZuPtr<ZuCryptoAlg> const aes = provider->createAlgorithm(0x6610, 0);
    unwrapped->unwrap(wrapped, bytesOf(iv), 16, aes, wrappingKey);
    EXPECT_EQ(hexOf(unwrapped->getKey()), hexOf(key->getKey()));
    // The wrong wrapping key doesn't yield wrong key data but an error, since unwrapping checks
    // the initial value. Data cut from 40 to 32 bytes fail in the same way.
    EXPECT_EQ(statusOf([&] { unwrapped->unwrap(wrapped, bytesOf(iv), 16, aes, key); }), 506);
    wrapped.assign(wrapped.bytes(), 32);
    EXPECT_EQ(statusOf([&] { unwrapped->unwrap(wrapped, bytesOf(iv), 16, aes, wrappingKey); }), 506);
}

TEST(Key, SwitchesOnlyBetweenTheNumbersOfRc2)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    for (unsigned int const bits : {40, 128}) {
        ZuPtr<CryptoKey> const key = provider->createKey(0x6602, nullptr, bits, false);
        unsigned int const status = statusOf([&] { key->switchAlgorithm(provider->createAlgorithm(0x6702, bits)); });
        // With 40 bits the change is refused and the key keeps its old number; with 128 bits it
        // goes through. AES is refused in both cases.
        EXPECT_EQ(status, bits == 40 ? 104 : 0);
        EXPECT_EQ(key->getAlgorithm()->id(), bits == 40 ? 0x6602 : 0x6702);
        EXPECT_EQ(statusOf([&] { key->switchAlgorithm(provider->createAlgorithm(0x6610, 0)); }), 104);
    }
}

TEST(Provider, ListsAndMakesWhatIsEnabled)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    // Each count takes a fresh iterator, whose next gives null at the end.
    auto const count = [&](unsigned int filter) {
        auto const iterator = provider->algorithmIterator(filter);
        int found = 0;
        while (iterator->next())
            ++found;
        return found;
    };
    EXPECT_EQ(count(0x8000), 5);
    EXPECT_EQ(count(0x6000), 4);
    // Without a class in the filter both classes are listed: 5 + 4. With 0x10000 a class has more
    // entries, 17 instead of 4 for the ciphers.
    EXPECT_EQ(count(0), 9);
    EXPECT_EQ(count(0x10000 | 0x6000), 17);
    EXPECT_EQ(count(0x10000 | 0x6800), 3);
    EXPECT_EQ(provider->createAlgorithm(0x6702, 64)->version(), 52);
    // A length of 0 asks for the default, as with 0x6610 elsewhere; 0x6702 is refused without a
    // length.
    EXPECT_EQ(statusOf([&] { provider->createAlgorithm(0x6702, 0); }), 509);

    unsigned int const digests = 0x1F;
    // Changes what this provider offers from here on, so it has to come last: the digests remain,
    // the ciphers are gone.
    provider->initAlgs(&digests, 1);
    EXPECT_EQ(count(0), 5);
    EXPECT_EQ(statusOf([&] { provider->createAlgorithm(0x6610, 0); }), 509);
}

} // namespace
