#include "foundation/values/field_loader.h"
#include "foundation/values/signature_search.h"

#include <Brimcore/foundation/exception.h>

#include <gtest/gtest.h>

#include <string_view>

namespace {

using namespace std::string_view_literals;

constexpr struct {
    char const* what;
    std::string_view data;
    bool littleEndian;
    int first, last;
} searchCases[] = {
    {"begun twice", "PPK\3\4"sv, true, 1, 1},
    {"several, the last at the very end", "..PK\3\4PKPK\3\4"sv, true, 2, 8},
    {"other byte order", "PK\3\4\4\3KP"sv, false, 4, 4},
    {"cut", "..PK\3"sv, true, -1, -1},
    {"too little data", "PK\3"sv, true, -1, -1},
};

TEST(BufferUtil, FindsSignatures)
{
    for (auto const& c : searchCases) {
        auto const* const data = reinterpret_cast<unsigned char const*>(c.data.data());
        unsigned char const* const first = BufferUtil::findSignature(data, c.data.size(), 0x04034b50, c.littleEndian);
        unsigned char const* const last =
            BufferUtil::findLastSignature(data, c.data.size(), 0x04034b50, c.littleEndian);
        EXPECT_EQ(first ? first - data : -1, c.first) << c.what;
        EXPECT_EQ(last ? last - data : -1, c.last) << c.what;
    }
}

TEST(FieldLoader, ReadsBothByteOrdersAndNothingBehindTheEnd)
{
    unsigned char const record[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13};
    unsigned int remaining = sizeof record;
    unsigned char byte;
    unsigned short word;
    unsigned long long quad;
    unsigned char const* cursor = zuLoadVerifyBYTE(record, remaining, byte);
    cursor = zuLoadVerifyUINT16(cursor, remaining, word, true);
    cursor = zuLoadVerifyUINT64(cursor, remaining, quad, false);
    EXPECT_EQ(byte, 1);
    EXPECT_EQ(word, 0x0302);
    EXPECT_EQ(quad, 0x0405060708090A0B);
    EXPECT_EQ(remaining, 2);
    unsigned int value = 7;
    EXPECT_THROW(zuLoadVerifyUINT32(cursor, remaining, value, true), ZuException);
    EXPECT_EQ(remaining, 2);
    EXPECT_EQ(value, 7);
}

} // namespace
