/*
 * Checks how CMPSC data are expanded, with input that is built here byte by byte. Such input is a
 * header of 6 bytes, a dictionary that is stored or deflated, and symbols of 9 bits. The helpers
 * make these three parts, and the tests join them, read the result through the stream and compare
 * texts or statuses. One small dictionary serves as the sound example, and the damaged cases
 * change single bytes or entries.
 */
#include "codecs/zos/cmpsc_extract_stream.h"
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"

#include <Brimcore/codecs/codec_library.h>

#include <gtest/gtest.h>
#include <zlib.h>

namespace {

constexpr unsigned int symbolBits = 9;

std::string bytes(std::initializer_list<int> values)
{
    return {values.begin(), values.end()};
}

// Entries from 256 on.
std::string dictionaryOf(std::initializer_list<std::string> entries)
{
    // Each of the 512 symbols has an entry of 8 bytes, 4096 in all. What isn't filled stays zero,
    // so an entry may be given shorter than 8 bytes.
    std::string dictionary(8 << symbolBits, 0);
    std::size_t at = 256 * 8;
    for (std::string const& entry : entries) {
        dictionary.replace(at, entry.size(), entry);
        at += 8;
    }
    return dictionary;
}

// Puts the highest bit of each symbol first. 'A' and 256 are 001000001 and 100000000, so the data
// begin with 0x20 and 0xC0. The zeros that fill the last byte are fewer than 9, too few for
// another symbol.
std::string packed(std::initializer_list<unsigned int> symbols)
{
    std::string bits, data;
    for (unsigned int const symbol : symbols)
        for (int bit = symbolBits - 1; bit >= 0; --bit)
            bits += static_cast<char>(symbol >> bit & 1);
    bits.resize((bits.size() + 7) / 8 * 8);
    for (std::size_t i = 0; i < bits.size(); i += 8) {
        int byte = 0;
        for (std::size_t bit = 0; bit < 8; ++bit)
            byte = byte * 2 + bits[i + bit];
        data += static_cast<char>(byte);
    }
    return data;
}

// The size has its low byte first and must be below 65536, as the upper two bytes are always zero
// here. 4096 becomes 0, 16, 0, 0.
std::string header(int flags, std::size_t stored)
{
    return bytes({1, flags | static_cast<int>(symbolBits), static_cast<int>(stored & 0xFF),
                  static_cast<int>(stored >> 8 & 0xFF), 0, 0});
}

// Negative window bits make raw deflate data without the zlib header. The 100 spare bytes let one
// call finish even if the data don't shrink.
std::string deflated(std::string const& data)
{
    std::string result(data.size() + 100, 0);
    z_stream stream = {};
    deflateInit2(&stream, 9, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
    stream.avail_in = data.size();
    stream.next_out = reinterpret_cast<Bytef*>(result.data());
    stream.avail_out = result.size();
    deflate(&stream, Z_FINISH);
    result.resize(stream.total_out);
    deflateEnd(&stream);
    return result;
}

std::string expand(std::string const& data, unsigned int piece = 1000)
{
    ZuPtr<TestStream> const inner = new TestStream(data);
    ZuPtr<ZOS_CMPSCExtractStream> const stream = ZOS_CMPSCExtractStream::create(inner, 0);
    std::string result(piece, 0), all;
    while (unsigned int const count = stream->read(result.data(), piece))
        all.append(result, 0, count);
    return all;
}

// "abc"; that and "de"; "x" and "y"; and a text of 260 bytes, whose middle no entry fills.
std::string const dictionary =
    dictionaryOf({bytes({3, 'a', 'b', 'c'}), bytes({2 << 5 | 1, 0, 'd', 'e', 0, 0, 0, 3}),
                  bytes({1 << 5, 'x', 'y', 0, 0, 0, 0, 1}), bytes({5 << 5 | 1, 1, '1', '2', '3', '4', '5', 255})});
// Symbol 257 takes "abc" from its predecessor 256 and puts "de" at offset 3. Symbol 259 takes
// these 5 bytes from 257 and puts its own 5 at offset 255, which leaves 250 zeros between them.
std::string const symbols = packed({'A', 256, 257, 258, 259, 'B'});

TEST(Cmpsc, ExpandsSymbolsWithEitherDictionary)
{
    std::string const text = "Aabcabcdexyabcde" + std::string(250, 0) + "12345B";
    std::string const stored = header(0x80, dictionary.size()) + dictionary + symbols;
    std::string const small = deflated(dictionary);
    EXPECT_EQ(expand(stored), text);
    EXPECT_EQ(expand(stored, 1), text);
    EXPECT_EQ(expand(header(0xC0, small.size()) + small + symbols), text);
    EXPECT_EQ(expand(header(0x80, dictionary.size()) + dictionary), "");
}

// The first read stops within the text of symbol 257. What is left of that text must not turn up
// after going back.
TEST(Cmpsc, StartsFromTheHeaderWhenItGoesBack)
{
    ZuPtr<TestStream> const inner = new TestStream(header(0x80, dictionary.size()) + dictionary + symbols);
    ZuPtr<ZOS_CMPSCExtractStream> const stream = ZOS_CMPSCExtractStream::create(inner, 0);
    EXPECT_EQ(readText(stream, 5), "Aabca");
    stream->seek(0, ZU_SEEK_BEGIN, 0);
    EXPECT_EQ(readText(stream, 8), "Aabcabcd");
}

// Faults of the header or of the dictionary's size and packing keep the codec from starting. A bad
// entry is damage only once a symbol uses it: the sound dictionary has empty entries, too.
TEST(Cmpsc, RefusesDamagedData)
{
    std::string const rest = dictionary + symbols, small = deflated(dictionary);
    auto const changed = [&](std::size_t at, int value) {
        std::string data = header(0x80, dictionary.size()) + rest;
        data[at] = static_cast<char>(value);
        return data;
    };
    auto const withEntry = [&](std::string const& entry) {
        return header(0x80, dictionary.size()) + dictionaryOf({entry}) + packed({256, 'A'});
    };
    struct {
        char const* what;
        std::string data;
        unsigned int expected;
    } const cases[] = {
        {"no header", "", ZuStatus::codecNotStarted},
        {"another version", changed(0, 2), ZuStatus::codecNotStarted},
        {"symbols too small", changed(1, 0x88), ZuStatus::codecNotStarted},
        {"symbols too large", changed(1, 0x8E), ZuStatus::codecNotStarted},
        {"unknown flag", changed(1, 0x99), ZuStatus::codecNotStarted},
        {"dictionary elsewhere", changed(1, 0x09), ZuStatus::codecNotStarted},
        {"4 GiB of dictionary", changed(5, 0xFF), ZuStatus::codecNotStarted},
        {"cut dictionary", header(0x80, 4096) + "abc", ZuStatus::codecNotStarted},
        {"no deflate data", header(0xC0, 4) + "\xFF\xFF\xFF\xFF", ZuStatus::codecNotStarted},
        {"more than the dictionary", header(0xC0, small.size() + 1) + small + "more", ZuStatus::codecNotStarted},
        {"empty entry", withEntry(""), ZuStatus::damagedData},
        {"circle", withEntry(bytes({1 << 5 | 1, 0, 'a', 0, 0, 0, 0, 1})), ZuStatus::damagedData},
        {"6 characters in an extension", withEntry(bytes({6 << 5, 'a', 1, 2, 3, 4, 5, 1})), ZuStatus::damagedData},
        {"predecessor behind the text", withEntry(bytes({1 << 5 | 1, 1, 'a', 0, 0, 0, 0, 0})), ZuStatus::damagedData},
    };
    for (auto const& [what, data, expected] : cases) {
        // Creation stands outside statusOf, so the failure has to come from reading, and the
        // second time with the same status.
        ZuPtr<ZOS_CMPSCExtractStream> const stream =
            ZOS_CMPSCExtractStream::create(ZuPtr<TestStream>(new TestStream(data)), 0);
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(statusOf([&] { readText(stream, 1'000); }), expected) << what;
    }
}

} // namespace
