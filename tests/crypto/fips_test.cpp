/*
 * Switches the library to FIPS mode and checks, with a provider obtained beforehand, that MD5 is
 * then refused while AES stays available.
 */
#include "crypto/provider/crypto_provider.h"

#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

namespace {

TEST(FipsMode, LeavesOnlyApprovedAlgorithms)
{
    ZuPtr<ZuCryptoProvider> const provider = zuGetDefaultProvider();
    EXPECT_FALSE(zuIsFIPS());
    EXPECT_TRUE(provider->createAlgorithm(ZU_HASH_MD5, 0));
    // Nothing here turns the mode off again, so whatever needs MD5 has to come first.
    zuSetFIPS();
    EXPECT_TRUE(zuIsFIPS());
    EXPECT_EQ(statusOf([&] { provider->createAlgorithm(ZU_HASH_MD5, 0); }), 510);
    EXPECT_EQ(provider->createAlgorithm(ZU_ENCRYPT_AES_256, 0)->length(), 256);
    EXPECT_TRUE(zuIsAlgorithmValid(ZU_HASH_MD5, false));
    auto const ciphers = provider->algorithmIterator(0x10000 | 0x6000);
    int count = 0;
    while (ZuPtr<ZuCryptoAlg> const cipher = ciphers->next()) {
        EXPECT_TRUE(zuIsAlgorithmValid(cipher, true));
        ++count;
    }
    EXPECT_EQ(count, 4);
}

} // namespace
