#include "timestamp_authority.h"

#include "zip/signature/evidence_record.h"

#include "helpers/hex.h"
#include "helpers/stream_helpers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>

namespace {

ZuBuffer bufferOf(std::string const& bytes)
{
    ZuBuffer buffer;
    buffer.assign(bytes.data(), bytes.size());
    return buffer;
}

ZuDate daysFromNow(int days)
{
    return std::time(nullptr) + days * 86400L;
}

class TimestampTest : public testing::Test {
protected:
    // The token's file is what openssl says it is: the authority's word on the digest.
    bool isConfirmed(ZuBuffer const& token, ZuBuffer const& covered, TimestampAuthority const& authority)
    {
        return succeeds("openssl ts -verify -token_in -in " + writeBytes(folder / "token", token.span()) + " -digest " +
                        hexOf(covered.span()) + " -CAfile " + authority.certificate);
    }

    unsigned int request(std::string const& port, unsigned int seconds = 5)
    {
        std::wstring const url = wideFromNative("http://127.0.0.1:" + port + "/");
        return statusOf(
            [&] { ZipTimestamp::create(session, ZU_HASH_SHA256, digest, url.c_str(), nullptr, 0, seconds); });
    }

    TemporaryFolder folder;
    ZuPtr<ZuSession> session = zuCreateSession(nullptr);
    ZuBuffer digest = bufferOf(std::string(32, 'd'));
};

TEST_F(TimestampTest, IsTheAuthoritysWordOnTheDigest)
{
    TimestampAuthority authority;
    ZuPtr<ZipTimestamp> const stamp =
        ZipTimestamp::create(session, ZU_HASH_SHA256, digest, authority.getUrl().c_str(), "1.2.3.5", 0, 5);
    EXPECT_EQ(stamp->getStatus(), ZuTimestampStatus::verified);
    EXPECT_TRUE(isConfirmed(stamp->getEncoding(), digest, authority));
    EXPECT_THAT(authority.getRequests()[0], testing::HasSubstr("\r\nContent-Type: application/timestamp-query\r\n"));

    ZuPtr<ZipTimestamp> const kept =
        ZipTimestamp::create(session, stamp->getEncoding().bytes(), stamp->getEncoding().size());
    EXPECT_EQ(kept->getStatus(), ZuTimestampStatus::notVerified);
    EXPECT_EQ(kept->getVersion(), 1);
    EXPECT_EQ(kept->getHashAlgID(), ZU_HASH_SHA256);
    EXPECT_STREQ(kept->getPolicy(), "1.2.3.5");
    EXPECT_EQ(hexOf(kept->getSerialNumber().span()), "01");
    EXPECT_NE(kept->getNonce().size(), 0);
    EXPECT_LT(std::abs((kept->getTime() - ZuDate::currentTime()).getTotalSeconds()), 60);
    ZuString name = L"none";
    EXPECT_FALSE(kept->getTSAName(1, name));
    EXPECT_EQ(name.view(), L"none");
    EXPECT_TRUE(kept->getTSAName(0, name));
    EXPECT_EQ(name.view(), L"/CN=authority");

    ZuDate const now = ZuDate::currentTime();
    EXPECT_TRUE(kept->verify(ZU_HASH_SHA256, digest, now));
    EXPECT_FALSE(kept->verify(ZU_HASH_SHA256, bufferOf(std::string(32, 'e')), now));
    EXPECT_EQ(kept->getStatus(), ZuTimestampStatus::otherDigest);
    EXPECT_FALSE(kept->verify(ZU_HASH_SHA256, digest, daysFromNow(11)));
    EXPECT_EQ(kept->getStatus(), ZuTimestampStatus::outsideValidity);
}

} // namespace
