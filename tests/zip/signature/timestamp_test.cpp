/*
 * Gets timestamps from a local authority and from servers that give wrong answers, reads them back
 * and checks when they count. ZipTimestamp::create fetches a token over HTTP or reads one from its
 * bytes, and verify judges it by digest and time. ZipEvidenceRecord holds a row of tokens, of
 * which the second covers the first. openssl gives the second opinion: it confirms tokens and
 * makes the odd ones. Failures show as status numbers through statusOf.
 */
#include "timestamp_authority.h"

#include "zip/fetch/connection.h"
#include "zip/signature/evidence_record.h"

#include "helpers/hex.h"
#include "helpers/stream_helpers.h"

#include <Brimcore/crypto/crypto_provider.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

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
        // The bare token is given, not the response it came in, hence -token_in; the digest goes
        // over as hex digits.
        return succeeds("openssl ts -verify -token_in -in " + writeBytes(folder / "token", token.span()) + " -digest " +
                        hexOf(covered.span()) + " -CAfile " + authority.certificate);
    }

    // A deadline counted from the call, and a question that is put while waiting; true means go
    // on.
    static FetchLimit limit(unsigned int seconds = 5)
    {
        return {std::chrono::steady_clock::now() + std::chrono::seconds(seconds), [] { return true; }};
    }

    unsigned int request(std::string const& port, FetchLimit const& within = limit())
    {
        std::wstring const url = wideFromNative("http://127.0.0.1:" + port + "/");
        return statusOf([&] { ZipTimestamp::create(session, ZU_HASH_SHA256, digest, url.c_str(), nullptr, within); });
    }

    TemporaryFolder folder;
    ZuPtr<ZuSession> session = zuCreateSession(nullptr);
    ZuBuffer digest = bufferOf(std::string(32, 'd'));
};

TEST_F(TimestampTest, IsTheAuthoritysWordOnTheDigest)
{
    TimestampAuthority authority;
    ZuPtr<ZipTimestamp> const stamp =
        ZipTimestamp::create(session, ZU_HASH_SHA256, digest, authority.getUrl().c_str(), "1.2.3.5", limit());
    EXPECT_EQ(stamp->getStatus(), ZuTimestampStatus::verified);
    EXPECT_TRUE(isConfirmed(stamp->getEncoding(), digest, authority));
    EXPECT_THAT(authority.getRequests()[0], testing::HasSubstr("\r\nContent-Type: application/timestamp-query\r\n"));

    ZuPtr<ZipTimestamp> const kept =
        ZipTimestamp::create(session, stamp->getEncoding().bytes(), stamp->getEncoding().size());
    // A token read from bytes counts as not verified until verify has run, although the stamp that
    // gave the bytes was verified.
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
    // The authority's certificate ends after 10 days, and day 11 is past that. Each verify sets
    // the status anew, so the wrong digest before doesn't stick.
    EXPECT_FALSE(kept->verify(ZU_HASH_SHA256, digest, daysFromNow(11)));
    EXPECT_EQ(kept->getStatus(), ZuTimestampStatus::outsideValidity);
}

TEST_F(TimestampTest, IsRequestedByANumberOfItsOwn)
{
    // Eight bytes with two zeros in front: as an integer the zeros vanish, and openssl shows the
    // other six.
    ZuBuffer nonce = bufferOf(bytesOfHex("0000a1b2c3d4e5f6"));
    ZuBuffer const made = ZipTimestamp::createRequest(zuGetDefaultProvider(), ZU_HASH_SHA256, digest, nullptr, nonce);
    std::string const text =
        runCommand("openssl ts -query -text -in " + writeBytes(folder / "request", made.span())).output;
    for (char const* const line : {"Version: 1\n", "Hash Algorithm: sha256\n", "Policy OID: unspecified\n",
                                   "Nonce: 0xA1B2C3D4E5F6\n", "Certificate required: yes\n"})
        EXPECT_THAT(text, testing::HasSubstr(line));
    // Five bytes are refused, while an empty buffer, as in the next test, is taken.
    nonce = bufferOf("short");
    EXPECT_EQ(
        statusOf([&] { ZipTimestamp::createRequest(zuGetDefaultProvider(), ZU_HASH_SHA256, digest, nullptr, nonce); }),
        104);
}

TEST_F(TimestampTest, IsntGotFromWhoeverDoesntGiveOne)
{
    TimestampAuthority authority;
    auto const bodyOf = [](std::string const& request) { return request.substr(request.find("\r\n\r\n") + 4); };
    auto const chunked = [&](std::string const& request) {
        std::string const reply = authority.reply(bodyOf(request));
        char size[20];
        // Chunk sizes are hexadecimal: 64 stands for the first 100 bytes, and the second chunk has
        // the rest.
        std::snprintf(size, sizeof size, "%zx\r\n", reply.size() - 100);
        return "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n64\r\n" + reply.substr(0, 100) + "\r\n" + size +
               reply.substr(100) + "\r\n0\r\n\r\n";
    };
    ZuBuffer nonce;
    ZuBuffer const earlier =
        ZipTimestamp::createRequest(zuGetDefaultProvider(), ZU_HASH_SHA256, digest, nullptr, nonce);
    // A real answer over the same digest, but to a request with another nonce, which is what must
    // give it away.
    std::string const replayed = authority.reply({reinterpret_cast<char const*>(earlier.bytes()), earlier.size()});
    std::string const refusal = authority.reply("no request");
    ASSERT_FALSE(refusal.empty());

    // Status 0 is a timestamp, 102 the page that is no DER, and 1121 covers failed transfers, the
    // refusal and the foreign nonce. The answer cut at 500 characters, headers included, falls
    // short of its Content-Length; the largest body is one byte over 1 MiB.
    struct {
        char const* what;
        std::function<std::string(std::string const&)> answer;
        unsigned int status;
    } const cases[] = {
        {"in chunks", chunked, 0},
        {"not found", [](auto&) { return "HTTP/1.1 404 Not Found\r\n\r\n"; }, 1121},
        {"nothing", [](auto&) { return httpAnswer(""); }, 1121},
        {"a page", [](auto&) { return httpAnswer("<html>Welcome</html>"); }, 102},
        {"cut short", [&](auto&) { return httpAnswer(replayed).substr(0, 500); }, 1121},
        {"too much", [](auto&) { return httpAnswer(std::string((1 << 20) + 1, '0')); }, 1121},
        {"a refusal", [&](auto&) { return httpAnswer(refusal); }, 1121},
        {"the answer to another request", [&](auto&) { return httpAnswer(replayed); }, 1121},
        {"silence", [](auto&) { return "silence"; }, 1121},
    };
    for (auto const& c : cases) {
        ScriptedServer server(c.answer);
        EXPECT_EQ(request(server.port, limit(1)), c.status) << c.what;
    }
    EXPECT_EQ(request("1"), 1121) << "nobody there";
}

TEST_F(TimestampTest, IsWaitedForAsLongAsAllOfItMayLast)
{
    for (char const* const answer : {"silence", "chatter"}) {
        auto const start = std::chrono::steady_clock::now();
        // The temporary server lives until the request has returned. Here the deadline, one second
        // away, ends the wait.
        EXPECT_EQ(request(ScriptedServer({answer}).port, limit(1)), 1121) << answer;
        int questions = 0;
        // The deadline is an hour off, so the question must end the wait: the answers are true,
        // true, false, and a count of 3 shows that nothing asks again after the false.
        FetchLimit const impatient{start + std::chrono::hours(1), [&] { return ++questions < 3; }};
        EXPECT_EQ(request(ScriptedServer({answer}).port, impatient), 1121) << answer;
        EXPECT_EQ(questions, 3) << answer;
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30)) << answer;
    }
}

TEST_F(TimestampTest, ThreadsDontWaitForEachOthersAuthorities)
{
    TimestampAuthority authority;
    ScriptedServer silent({"silence"});
    // waits says that the first request is really waiting, mayEnd lets it give up, and hasEnded
    // tells whether it did.
    std::atomic<bool> waits = false, mayEnd = false, hasEnded = false;
    std::thread waiting([&] {
        FetchLimit const patient{std::chrono::steady_clock::now() + std::chrono::minutes(1), [&] {
                                     waits = true;
                                     return !mayEnd;
                                 }};
        EXPECT_EQ(request(silent.port, patient), 1121);
        hasEnded = true;
    });
    // Without this the second request could be through before the first began, and the test would
    // show nothing.
    while (!waits)
        std::this_thread::yield();
    EXPECT_EQ(ZipTimestamp::create(session, ZU_HASH_SHA256, digest, authority.getUrl().c_str(), nullptr, limit(30))
                  ->getStatus(),
              ZuTimestampStatus::verified);
    EXPECT_FALSE(hasEnded);
    // Has to come before join, which would otherwise last until the deadline of a minute.
    mayEnd = true;
    waiting.join();
}

// Tokens that no authority would make, from openssl cms.
TEST_F(TimestampTest, CountsOnlyFromAuthorities)
{
    // A real token gives the content, which is then signed again with certificates made for each
    // case.
    TimestampAuthority authority;
    ZuPtr<ZipTimestamp> const stamp =
        ZipTimestamp::create(session, ZU_HASH_SHA256, digest, authority.getUrl().c_str(), nullptr, limit());
    ASSERT_TRUE(succeeds("openssl cms -verify -noverify -inform DER -in " +
                         writeBytes(folder / "token", stamp->getEncoding().span()) + " -out " +
                         (folder / "info").native()));
    std::string const info = readFile(folder / "info");
    std::string laterVersion = info;
    // The first INTEGER 1, bytes 02 01 01, is the version; its third byte becomes 2.
    laterVersion[laterVersion.find("\x02\x01\x01") + 2] = 2;

    using Extensions = std::vector<std::pair<int, char const*>>;
    Extensions const usage = {{NID_ext_key_usage, "critical,timeStamping"}};
    // A certificate with a second purpose, or with none named, mustn't count for timestamps, even
    // if the token itself is well formed.
    struct {
        char const* what;
        std::string info;
        Extensions extensions;
        int until;
        unsigned short status;
    } const cases[] = {
        {"as it should be", info, usage, 10, ZuTimestampStatus::verified},
        {"for programs, too",
         info,
         {{NID_ext_key_usage, "timeStamping,codeSigning"}},
         10,
         ZuTimestampStatus::otherPurpose},
        {"for everything", info, {{NID_basic_constraints, "CA:FALSE"}}, 10, ZuTimestampStatus::otherPurpose},
        {"expired", info, usage, -1, ZuTimestampStatus::outsideValidity},
        {"of a later version", laterVersion, usage, 10, ZuTimestampStatus::unknownVersion},
    };
    for (auto const& c : cases) {
        TestCertificate const made =
            makeCertificate({.subject = {{NID_commonName, "a"}}, .extensions = c.extensions, .until = c.until});
        writeFile(folder / "info", c.info);
        // The type is the OID of timestamp info. -nodetach puts the content into the token, and
        // -binary keeps openssl from changing line ends in it.
        ASSERT_TRUE(succeeds("openssl cms -sign -binary -nodetach -econtent_type 1.2.840.113549.1.9.16.1.4 -in " +
                             (folder / "info").native() + " -signer " +
                             writePem(folder / "c.pem", {made.certificate.get()}) + " -inkey " +
                             writePem(folder / "k.pem", made.key.get()) + " -outform DER -out " +
                             (folder / "token").native()));
        std::string token = readFile(folder / "token");
        auto const statusOfToken = [&] {
            ZuPtr<ZipTimestamp> const read =
                ZipTimestamp::create(session, reinterpret_cast<unsigned char const*>(token.data()), token.size());
            read->verify(ZU_HASH_SHA256, digest, ZuDate::currentTime());
            return read->getStatus();
        };
        EXPECT_EQ(statusOfToken(), c.status) << c.what;
        if (c.status == ZuTimestampStatus::verified) {
            // The last byte belongs to the signature, so the content stays readable and the
            // signature alone fails.
            token.back() ^= 1;
            EXPECT_EQ(statusOfToken(), ZuTimestampStatus::badSignature);
        }
    }
    // create takes bytes that are no token without throwing; version 0 shows it, and verify
    // throws.
    ZuPtr<ZipTimestamp> const empty = ZipTimestamp::create(session, digest.bytes(), digest.size());
    EXPECT_EQ(empty->getVersion(), 0);
    EXPECT_EQ(statusOf([&] { empty->verify(ZU_HASH_SHA256, digest, ZuDate::currentTime()); }), 102);
}

TEST_F(TimestampTest, RenewalsOutliveTheFirstAuthority)
{
    TimestampAuthority first(authorityPlan("first", 10)), second(authorityPlan("second", 100));
    ZuPtr<ZipEvidenceRecord> const record =
        ZipEvidenceRecord::create(session, ZU_HASH_SHA256, digest, first.getUrl().c_str(), nullptr, limit());
    EXPECT_EQ(record->getStatus(), ZuTimestampStatus::verified);
    EXPECT_TRUE(record->verify(ZU_HASH_SHA256, digest, daysFromNow(5)));
    EXPECT_FALSE(record->verify(ZU_HASH_SHA256, digest, daysFromNow(50)));
    // A renewal keeps the hash of the record: another is refused with 104, and the record can
    // still be renewed afterwards.
    EXPECT_EQ(statusOf([&] { record->update(ZU_HASH_SHA1, second.getUrl().c_str(), nullptr, limit()); }), 104);
    record->update(ZU_HASH_SHA256, second.getUrl().c_str(), nullptr, limit());

    ZuBuffer const encoded = record->encode();
    // Behind the four bytes of the outer header come version 1 in 3 bytes, the SHA-256 identifier
    // in 15, and the start of the sequence with the tokens. The identifier stands there alone, not
    // in a list.
    EXPECT_EQ(hexOf(encoded.span().subspan(4, 20)), "020101300d060960864801650304020105003082");
    ZuPtr<ZipEvidenceRecord> const kept = ZipEvidenceRecord::create(session, encoded);
    ASSERT_EQ(kept->getTimestampCount(), 2);
    EXPECT_EQ(kept->getTimestamp(2), nullptr);
    // Day 50 is past the end of the first certificate, 10, but not of the second, 100; day 101 is
    // past both.
    EXPECT_TRUE(kept->verify(ZU_HASH_SHA256, digest, daysFromNow(50)));
    EXPECT_FALSE(kept->verify(ZU_HASH_SHA256, digest, daysFromNow(101)));

    // openssl finds the second token over the first.
    auto const tokenAt = [&](unsigned int index) {
        ZuPtr<ZuZipTimestamp> const stamp = kept->getTimestamp(index);
        return static_cast<ZipTimestamp*>(static_cast<ZuZipTimestamp*>(stamp))->getEncoding();
    };
    // The second token covers the SHA-256 of the whole first token, so openssl computes that
    // digest for the check.
    std::string const command = "openssl dgst -sha256 -binary -out " + (folder / "digest").native() + " ";
    ASSERT_TRUE(succeeds(command + writeBytes(folder / "first", tokenAt(0).span())));
    EXPECT_TRUE(isConfirmed(tokenAt(0), digest, first));
    EXPECT_TRUE(isConfirmed(tokenAt(1), bufferOf(readFile(folder / "digest")), second));

    // The last byte of the first token belongs to its signature, which the second one covers.
    ZuBuffer changed = encoded;
    // The second token ends the record, and the first lies right before it. In a record of 5000
    // bytes with a second token of 2000, this is index 2999.
    changed.bytes()[encoded.size() - tokenAt(1).size() - 1] ^= 1;
    EXPECT_FALSE(ZipEvidenceRecord::create(session, changed)->verify(ZU_HASH_SHA256, digest, daysFromNow(5)));
}

// Makes a DER element: one length byte below 128, else 82 and two bytes, the high one first, which
// is enough up to 65,535. 2002 bytes of content give 82 07 D2.
std::string element(char type, std::string const& content)
{
    std::string const length = content.size() < 128 ? std::string(1, static_cast<char>(content.size()))
                                                    : std::string("\x82") + static_cast<char>(content.size() >> 8) +
                                                          static_cast<char>(content.size());
    return type + length + content;
}

std::string sequence(std::string const& content)
{
    return element(0x30, content);
}

TEST_F(TimestampTest, DamagedRecordsProveNothing)
{
    std::string const version("\x02\x01\x01", 3), emptyToken("\x30\x00", 2);
    std::string const sha256 = sequence(element(6, bytesOfHex("608648016503040201")));
    std::string const ripemd = sequence(element(6, bytesOfHex("2b24030201")));
    // Three sequences in one another, with the tokens side by side in the innermost.
    auto const chain = [](std::string const& tokens) { return sequence(sequence(sequence(tokens))); };
    std::string manyTokens;
    for (int i = 0; i < 1001; ++i)
        manyTokens += emptyToken;
    // Status 0 is a record that throws nothing and yet proves nothing. 102 fails at a token, 104
    // at the structure, the digest or the number of tokens: one empty token gives 102, 1001 of
    // them give 104. 30 80 leaves the length open, and 30 88 announces eight bytes of length.
    struct {
        char const* what;
        std::string record;
        unsigned int status;
    } const cases[] = {
        {"no token", sequence(version + sha256 + chain("")), 0},
        {"a set of digests, as the RFC has it", sequence(version + sequence(sha256) + chain(emptyToken)), 0},
        {"a later version", sequence("\x02\x01\x02" + sha256 + chain("")), 0},
        {"an empty token", sequence(version + sha256 + chain(emptyToken)), 102},
        {"a digest that nobody knows", sequence(version + ripemd + chain(emptyToken)), 104},
        {"a token longer than its element", sequence(version + sha256 + chain("\x30\x01")), 104},
        {"an element longer than the record", sequence(version + sha256 + "\x30\x7F"), 104},
        {"a length without end", "\x30\x80" + version + sha256 + chain(emptyToken), 104},
        {"a length of eight bytes", "\x30\x88\x01\x01\x01\x01\x01\x01\x01\x01", 104},
        {"nothing but tokens", sequence(version + sha256 + chain(manyTokens)), 104},
        {"one byte", "\x30", 104},
    };
    for (auto const& c : cases) {
        // Stays false if create or verify throws, so the last check holds for those records as
        // well as for the ones that verify turns down.
        bool isProven = false;
        EXPECT_EQ(statusOf([&] {
                      isProven = ZipEvidenceRecord::create(session, bufferOf(c.record))
                                     ->verify(ZU_HASH_SHA256, digest, ZuDate::currentTime());
                  }),
                  c.status)
            << c.what;
        EXPECT_FALSE(isProven) << c.what;
    }
}

} // namespace
