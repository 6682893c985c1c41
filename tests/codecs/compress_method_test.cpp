/*
 * Checks how a compression method's level and options are brought into the range that the method
 * allows, and that they survive being saved and loaded. Each case is set, saved in 6 bytes and
 * loaded into a second object, and both must then give the same values.
 */
#include <Brimcore/codecs/compress_method.h>

#include <gtest/gtest.h>

namespace {

// Level 0 asks for the default. Values out of range are replaced and not refused: deflate's 12
// becomes 9, a dictionary of 3000 becomes 4096.
constexpr struct {
    char const* what;
    int method;
    unsigned short level, options;
    unsigned short gotLevel, gotOptions;
} settingCases[] = {
    {"deflate's default", 8, 0, 0, 5, 0},
    {"deflate beyond its range", 8, 12, 0, 9, 0},
    {"bzip2's default", 12, 0, 0, 9, 0},
    {"a dictionary that implode knows", 6, 2048, 0, 2048, 0},
    {"a dictionary that it doesn't", 10, 3000, 1, 4096, 1},
    {"PPMd's order and its large option", 98, 1, 300, 2, 0x100},
    {"PPMd's small options", 98, 0, 40, 16, 40},
};

TEST(CompressMethod, BringsSettingsIntoRangeAndSavesThem)
{
    for (auto const& c : settingCases) {
        ZuCompressMethod method;
        method.setMethod(static_cast<ZU_COMPRESS_METHOD>(c.method), c.level, c.options);
        unsigned char saved[6];
        EXPECT_EQ(method.save(saved, sizeof saved, 0), 6) << c.what;
        ZuCompressMethod loaded;
        EXPECT_EQ(loaded.load(saved, sizeof saved, 0), 6) << c.what;
        for (ZuCompressMethod const* const m : {&method, &loaded}) {
            EXPECT_EQ(m->getMethodID(), c.method) << c.what;
            EXPECT_EQ(m->getLevel(), c.gotLevel) << c.what;
            EXPECT_EQ(m->getOptions(), c.gotOptions) << c.what;
        }
    }
}

// One byte less than the 6 needed must give an exception.
TEST(CompressMethod, RefusesBlocksThatAreTooSmall)
{
    ZuCompressMethod method;
    unsigned char block[5] = {};
    EXPECT_THROW(method.load(block, sizeof block, 0), ZuException);
    EXPECT_THROW(method.save(block, sizeof block, 0), ZuException);
}

} // namespace
