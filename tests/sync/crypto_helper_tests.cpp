#include "container/crypto_helper.h"
#include "container/secret_string.h"

#include <gtest/gtest.h>

namespace Daxel {
namespace {

std::string keyOf(std::string text)
{
    unsigned char* key = nullptr;
    CryptoHelper::setKey(&key, text);
    AllocatedBytes const owner(key);
    std::string hex;
    CryptoHelper::charToHex(key, 32, hex);
    return hex;
}

// Digests and decoded bytes from the command line tools.
constexpr struct {
    char const *what, *text, *key;
} keyCases[] = {
    {"64 hexadecimal digits", "000102030405060708090A0b0C0d0E0f101112131415161718191A1b1C1d1E1f",
     "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f"},
    {"Base64", "AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8=",
     "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f"},
    {"Base64 without its padding", "AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8",
     "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f"},
    {"Base64 of 31 bytes", "AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHg==",
     "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e00"},
    {"44 hexadecimal digits are Base64, and one byte too long", "0123456789abcdef0123456789abcdef0123456789ab",
     "d35db7e39ebbf3d69b71d79fd35db7e39ebbf3d69b71d79fd35db7e39ebbf3d6"},
    {"any other text", "secret", "2bb80d537b1da3e38bd30361aa855686bde0eacd7162fef6a25fe97bf527a25b"},
    {"no text", "", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
};

TEST(CryptoHelper, TakesKeysInEveryForm)
{
    for (auto const& row : keyCases)
        EXPECT_EQ(keyOf(row.text), row.key) << row.what;
}

TEST(CryptoHelper, UnwrapsWhatAnotherToolHasWrapped)
{
    std::string key = "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";
    int size = 0;
    AllocatedBytes const wrapped(
        CryptoHelper::hexToChar("101112131415161718191a1b1c1d1e1f879adb94b99e35f6f6d9680548bb71d1afefd5df6a649b8544b947"
                                "361abb1e361ab6fc1a815ec597826863fee0bf14a4",
                                &size));
    ASSERT_EQ(size, 64);
    AllocatedBytes const plain(CryptoHelper::decryptBufferAES(wrapped.get(), key, &size));
    EXPECT_EQ(std::string(plain.get(), plain.get() + size), "0123456789abcdef0123456789abcdef0123456789ab");
}

TEST(CryptoHelper, WrapsEachTimeAnew)
{
    std::string key = "secret";
    for (auto const& [plainSize, wrappedSize] : {std::pair(0, 32), {15, 32}, {16, 48}, {44, 64}}) {
        std::string plain(plainSize, 'p');
        auto const wrap = [&](int& size) {
            size = plainSize;
            return AllocatedBytes(
                CryptoHelper::encryptBufferAES(reinterpret_cast<unsigned char*>(plain.data()), &size, key));
        };
        int sizeA, sizeB;
        AllocatedBytes const a = wrap(sizeA), b = wrap(sizeB);
        EXPECT_EQ(sizeA, wrappedSize);
        EXPECT_NE(std::string(a.get(), a.get() + sizeA), std::string(b.get(), b.get() + sizeB));
        AllocatedBytes const unwrapped(CryptoHelper::decryptBufferAES(a.get(), key, &sizeA));
        EXPECT_EQ(std::string(unwrapped.get(), unwrapped.get() + sizeA), plain);
    }
}

TEST(CryptoHelper, ReadsOnlyWholeHexadecimalBytes)
{
    int size = 7;
    EXPECT_EQ(AllocatedBytes(CryptoHelper::hexToChar("abc", &size)), nullptr);
    EXPECT_EQ(AllocatedBytes(CryptoHelper::hexToChar("0x", &size)), nullptr);
    EXPECT_EQ(size, 0);
}

TEST(Base64, EndsAtTheFirstStrangeCharacter)
{
    EXPECT_EQ(base64_encode("any carnal pleas"), "YW55IGNhcm5hbCBwbGVhcw==");
    EXPECT_EQ(base64_decode("YW55IGNhcm5hbCBwbGVhcw=="), "any carnal pleas");
    EXPECT_EQ(base64_decode("YW55IGNh cm5h"), "any ca");
    EXPECT_EQ(base64_decode("YW55I"), "any");
}

TEST(SecretString, LeavesNothingInItsSource)
{
    std::string source = "a secret that is longer than a short string";
    std::string const value = source;
    SecretString const secret(source);
    EXPECT_EQ(secret, value);
    EXPECT_EQ(source, std::string(value.size(), '\0'));
}

} // namespace
} // namespace Daxel
