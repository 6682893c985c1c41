/*
 * Calls the packet layer directly, without a whole message around it: headers, subpackets, bit
 * counts, segmented bodies, the CFB transform and the algorithm tables. Headers, segments and
 * ciphertext are compared with bytes written out in hex before their counterparts read them back,
 * so that a mistake shared by writer and reader shows as well. SegmentedStream works on a
 * TestStream in memory, whose data, position and room the tests read or set.
 */
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/cfb_transform.h"
#include "openpgp/packets/packet_header.h"
#include "openpgp/packets/segmented_stream.h"

#include "helpers/hex.h"
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"

#include <gtest/gtest.h>

namespace {

// In the new format a length up to 191 takes one byte. Two bytes hold the length less 192, with c0
// added to the first: 8383 - 192 = 1fff gives df ff. From 8384 = 20c0 on, ff and four bytes
// follow.
constexpr struct {
    char const* what;
    unsigned int tag, length;
    // False is a wish that tag 17 can't have: the old header keeps four bits for the tag, so d1 =
    // c0 + 17 comes out.
    bool newFormat;
    char const* bytes;
} headerCases[] = {
    {"longest length of one byte", 8, 191, true, "c8bf"},
    {"shortest of two", 8, 192, true, "c8c000"},
    {"longest of two", 8, 8383, true, "c8dfff"},
    {"five bytes", 8, 8384, true, "c8ff000020c0"},
    {"old format, two bytes", 2, 300, false, "89012c"},
    {"old format, to the end of the data", 6, pgpOpenLength, false, "9b"},
    {"a tag that the old format can't hold", 17, 5, false, "d105"},
};

TEST(PgpPackets, HaveHeadersThatReadBack)
{
    for (auto const& [what, tag, length, newFormat, bytes] : headerCases) {
        unsigned char header[6];
        unsigned int const size = zuMakePGPPacketHeader(header, sizeof header, length, tag, newFormat);
        EXPECT_EQ(hexOf({header, size}), bytes) << what;

        std::string data(reinterpret_cast<char*>(header), size);
        unsigned int readLength = 0;
        bool definite = false;
        EXPECT_EQ(zuGetPGPPacketType(streamOver(data), false, readLength, definite), tag) << what;
        EXPECT_EQ(readLength, length) << what;
        EXPECT_TRUE(definite) << what;
        // Without its last byte the length is incomplete, and the reader has to answer none. The
        // header 9b has no length byte to lose.
        if (size > 1) {
            data.pop_back();
            EXPECT_EQ(zuGetPGPPacketType(streamOver(data), false, readLength, definite), PgpTag::none) << what;
        }
    }
}

TEST(PgpPackets, ParseSubpacketsOnlyWithinTheirData)
{
    // The length bytes c0 00 mean 192, so 194 bytes are just enough, 193 are one too few, and 1
    // ends within the length itself.
    std::string twoBytes = bytesOfHex("c000") + std::string(192, 'x');
    auto* const data = reinterpret_cast<unsigned char*>(twoBytes.data());
    unsigned int length = 0;
    EXPECT_EQ(zuParseSubPacket(data, 194, length), data + 2);
    EXPECT_EQ(length, 192u);
    EXPECT_EQ(zuParseSubPacket(data, 193, length), nullptr);
    EXPECT_EQ(zuParseSubPacket(data, 1, length), nullptr);

    // Five bytes of length plus ffffffff wrap around to 4 in 32 bits, which would seem to fit into
    // these seven.
    unsigned char huge[] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 1, 2};
    EXPECT_EQ(zuParseSubPacket(huge, sizeof huge, length), nullptr);
}

TEST(PgpPackets, CountTheBitsOfNumbers)
{
    unsigned char const number[] = {0, 1, 0xFF};
    // Leading zero bits count just with true: 01 ff has 1 + 8 = 9 bits, the three bytes have 24.
    EXPECT_EQ(zuCalcMPI(number, 3, false), 9);
    EXPECT_EQ(zuCalcMPI(number, 3, true), 24);
    EXPECT_EQ(zuCalcMPI(number, 1, false), 0);
}

TEST(SegmentedStream, EndsWithALengthOfItsOwn)
{
    // 4096 - 192 = f40 makes cf 40, one definite length. A byte more needs a first segment, ec for
    // 2^12 bytes, and then a length and a byte for the rest.
    constexpr struct {
        std::size_t size;
        char const* firstBytes;
        std::size_t total;
    } cases[] = {{0, "00", 1}, {4096, "cf40", 4098}, {4097, "ec", 1 + 4096 + 1 + 1}};
    for (auto const& [size, firstBytes, total] : cases) {
        std::string const text = numberedText(size);
        ZuPtr<TestStream> const target = makeObject<TestStream>();
        {
            // Nobody calls close: the last length has to be in the target once the block releases
            // the writer.
            ZuPtr<SegmentedStream> const out = SegmentedStream::create(target, 4096, true);
            for (std::size_t at = 0; at < size; at += 1000)
                out->write(text.data() + at, std::min<std::size_t>(1000, size - at));
        }
        EXPECT_EQ(target->data.size(), total);
        std::string const start = bytesOfHex(firstBytes);
        EXPECT_EQ(target->data.substr(0, start.size()), start);

        target->position = 0;
        unsigned char scratch[5];
        unsigned int length = 0;
        bool definite = false;
        ASSERT_TRUE(zuGetPGPNewPacketSize(target, scratch, sizeof scratch, length, definite));
        if (definite)
            continue;
        ZuPtr<SegmentedStream> const in = SegmentedStream::create(target, length, false);
        EXPECT_EQ(readText(in, 100'000), text);
        EXPECT_EQ(target->position, total);
        // Back at the start, the length of the first segment has to hold again, not that of the
        // last.
        in->seek(0, ZU_SEEK_BEGIN, zuCurrentSegment);
        EXPECT_EQ(readText(in, 100'000), text);
    }
}

TEST(SegmentedStream, TellsOfAFullDisk)
{
    ZuPtr<TestStream> const target = makeObject<TestStream>();
    target->room = 100;
    ZuPtr<SegmentedStream> const out = SegmentedStream::create(target, 512, true);
    // This stands outside statusOf, so a segment that is just full has to be accepted; the
    // shortage comes out at close.
    out->write(std::string(512, 'x').data(), 512);
    EXPECT_EQ(statusOf([&] { out->close(); }), ZuStatus::shortWrite);
}

// Made with openssl enc, from the keys 00 01 02 … and the IV f0 f1 f2 …
constexpr struct {
    unsigned char cipher;
    char const* encrypted;
} cfbCases[] = {
    {2, "c45aef3d4e7e04c915f7afc5fe3b6b9979b2"}, {3, "2d1a6024d85e938c9ba5c92b50edbbc34eab"},
    {7, "03cea08040375426b733a7735665978d61a0"}, {8, "4eeb2f3a20970cfe93bb4f76959692d302f9"},
    {9, "f769aae557f3e5a57a0b9f2025415934b417"},
};

TEST(PgpCfbTransform, AgreesWithOtherToolsInPiecesOfAnySize)
{
    std::string const plain = "eighteen bytes: 18";
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    for (auto const& [cipher, encrypted] : cfbCases) {
        unsigned char counting[32], iv[16];
        for (unsigned int i = 0; i < sizeof counting; ++i)
            counting[i] = static_cast<unsigned char>(i);
        for (unsigned int i = 0; i < sizeof iv; ++i)
            iv[i] = static_cast<unsigned char>(0xF0 + i);
        unsigned int keyLength = 0;
        unsigned short const id = zuPGPCrypt2CALG(cipher, keyLength);
        ZuPtr<CryptoKey> const key = provider->createKey(id, counting, keyLength, 0, 1);

        ZuPtr<PgpCfbTransform> const encrypting = PgpCfbTransform::create(true, key, iv);
        unsigned char out[18];
        // Five bytes end within a block, so the second call has to go on in the middle of one.
        EXPECT_EQ(encrypting->transform(plain.data(), 5, out, 5, false), 5u);
        EXPECT_EQ(encrypting->transform(plain.data() + 5, 13, out + 5, 13, true), 13u);
        EXPECT_EQ(hexOf(out), encrypted) << int(cipher);

        char back[18];
        PgpCfbTransform::create(false, key, iv)->transform(out, 18, back, 18, true);
        EXPECT_EQ(std::string(back, 18), plain) << int(cipher);
    }
}

TEST(PgpAlgorithms, RefuseWhatTheTablesDontHold)
{
    unsigned int length = 7;
    EXPECT_EQ(statusOf([&] { zuPGPCrypt2CALG(4, length); }), ZuStatus::unknownAlgorithm);
    EXPECT_EQ(length, 7u);
    EXPECT_EQ(statusOf([] { zuPGPHash2CALG(3, nullptr); }), ZuStatus::unknownAlgorithm);
    EXPECT_EQ(statusOf([] { zuCALG2PGPCrypt(ZU_ENCRYPT_3DES_112); }), ZuStatus::unknownAlgorithm);
    EXPECT_EQ(statusOf([] { zuPGPSign2CALG(PgpKeyAlgorithm::elgamal); }), ZuStatus::unknownAlgorithm);
}

} // namespace
