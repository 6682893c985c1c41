/*
 * Tests the checksum, the digest and the two streams of the traditional ZIP encryption. The
 * checksum and MD5 are compared with published values, however the input is divided. The
 * decrypting stream has to open data that the zip tool wrote, and then whatever the encrypting
 * stream writes. Both streams work on a TestStream, whose position the tests rewind before reading
 * back.
 */
#include "codecs/zip_cipher/decrypt_stream.h"
#include "codecs/zip_cipher/encrypt_stream.h"
#include "helpers/hex.h"
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"

#include <Brimcore/codecs/zip_cipher.h>

#include <gtest/gtest.h>

#include <cstring>

namespace {

// The pointer is good only as long as the string lives and isn't changed.
std::uint8_t const* bytes(std::string const& text)
{
    return reinterpret_cast<std::uint8_t const*>(text.data());
}

TEST(ZipChecksum, GoesOnWhereItStopped)
{
    std::string const digits = "123456789";
    for (std::size_t cut = 0; cut <= digits.size(); ++cut) {
        // zucrc32 neither sets the start value nor inverts the end: the caller begins with
        // 0xFFFFFFFF and inverts the last result. That is why a running value can be passed
        // straight on. The cuts at 0 and 9 leave one part empty.
        std::uint32_t const running = zucrc32(bytes(digits), cut, 0xFFFFFFFF);
        EXPECT_EQ(~zucrc32(bytes(digits) + cut, digits.size() - cut, running), 0xCBF43926);
    }
}

TEST(MD5, GivesThePublishedDigests)
{
    std::pair<std::string, std::string> const cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789", "d174ab98d277d9f5a5611c2c9f419d9f"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
         "57edf4a22be3c955ac49da2e2107b67a"},
    };
    for (auto const& [text, digest] : cases)
        for (std::size_t const piece : {1, 7, 100}) {
            MD5_CTX_ZU context;
            MD5Init(&context);
            for (std::size_t at = 0; at < text.size(); at += piece)
                MD5Update(&context, bytes(text) + at, std::min(piece, text.size() - at));
            std::array<std::uint8_t, 16> result;
            MD5Final(result.data(), &context);
            EXPECT_EQ(hexOf(result), digest) << text;
            // MD5Final has to wipe the context, which still holds traces of the text.
            EXPECT_EQ(std::memcmp(&context, std::array<char, sizeof context>{}.data(), sizeof context), 0);
        }
}

// "hello" as zip -P secret wrote it: a header of 12 bytes, then the data. The time in the item's header is 0x1AFC.
std::string const encryptedHello = bytesOfHex("79472730d6c242695423c844be4181a50c");

// Returns null when the header, decrypted with the password, doesn't end in the check byte. The
// header is kept in the buffer for another attempt.
ZuPtr<ZuStream> decrypt(ZuStream* file, std::string const& password, std::uint8_t check, ZuBuffer& header)
{
    return ZelmorDecryptStream::create(file, password.data(), password.size(), check, header, 4);
}

TEST(ZipCipher, OpensWhatZipEncrypted)
{
    ZuPtr<TestStream> const file = new TestStream(encryptedHello);
    ZuBuffer header;
    // The check byte is the high byte of the time, 0x1A of 0x1AFC.
    EXPECT_FALSE(decrypt(file, "wrong", 0x1A, header));
    EXPECT_EQ(header.size(), 12u);
    // The file isn't rewound and stands behind the header by now, so the second attempt has to use
    // the 12 bytes kept from the first.
    ZuPtr<ZuStream> const stream = decrypt(file, "secret", 0x1A, header);
    ASSERT_TRUE(stream);
    EXPECT_EQ(readText(stream, 3), "hel");
    EXPECT_EQ(stream->tell(), 3u);
    // The start is the one place that can be reached again, as the keys depend on all bytes
    // before; going to 1 is refused.
    EXPECT_EQ(stream->seek(0, ZU_SEEK_BEGIN), 0u);
    EXPECT_EQ(readText(stream, 100), "hello");
    EXPECT_EQ(statusOf([&] { stream->seek(1, ZU_SEEK_BEGIN); }), ZuStatus::cannotSeek);
    EXPECT_EQ(statusOf([&] { stream->write("x", 1); }), ZuStatus::cannotWrite);

    ZuBuffer none;
    // Five bytes are less than a header. This throws, whereas a password that doesn't fit gives
    // null.
    ZuPtr<TestStream> const cut = new TestStream(encryptedHello.substr(0, 5));
    EXPECT_EQ(statusOf([&] { decrypt(cut, "secret", 0x1A, none); }), ZuStatus::wrongPassword);
}

TEST(ZipCipher, EncryptsTheSameDataDifferentlyEachTime)
{
    std::string const text = "more than the buffer holds";
    // The item's compressed size of 38 is the 12 bytes of the header and the 26 of the text.
    // Depending on checkedByTime, the check byte is 0x1A from the time or 0xAB from the checksum.
    auto const encrypt = [&](TestStream* file, bool checkedByTime) {
        ZuPtr<ZuStream> const stream = ZelmorEncryptStream::create(
            file, "secret", 6,
            {.checkSum = 0xAB000000, .dosDateTime = 0x1AFC, .compressSize = 38, .checkedByTime = checkedByTime}, 4);
        EXPECT_EQ(stream->write(text.data(), text.size()), text.size());
        EXPECT_EQ(statusOf([&] { stream->write(nullptr, 1); }), ZuStatus::invalidArgument);
        EXPECT_EQ(statusOf([&] { readText(stream, 1); }), ZuStatus::cannotRead);
        stream->close();
        EXPECT_EQ(statusOf([&] { stream->write("x", 1); }), ZuStatus::notOpen);
    };
    std::string first;
    // The last two rounds have the same input, so only the random part of the header can make
    // their output differ. The first round is compared with an empty string.
    for (bool const checkedByTime : {true, false, false}) {
        ZuPtr<TestStream> const file = new TestStream;
        encrypt(file, checkedByTime);
        EXPECT_EQ(file->data.size(), 12 + text.size());
        EXPECT_NE(file->data, std::exchange(first, file->data))
            << "the header is known plain text, unless it is random";
        file->position = 0;
        ZuBuffer header;
        ZuPtr<ZuStream> const stream = decrypt(file, "secret", checkedByTime ? 0x1A : 0xAB, header);
        ASSERT_TRUE(stream);
        EXPECT_EQ(readText(stream, 100), text);
    }

    ZuPtr<TestStream> const fullDisk = new TestStream;
    // Room for the header and 8 of the 26 bytes. The failure has to come out of write() or
    // close(), whichever hits the limit.
    fullDisk->room = 20;
    EXPECT_EQ(statusOf([&] { encrypt(fullDisk, true); }), ZuStatus::shortWrite);
}

} // namespace
