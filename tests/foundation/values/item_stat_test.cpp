/*
 * Fills records about files and folders from a system stat structure or by setters, and checks
 * which fields they hold. Each record has a mask of the fields it knows; setters and assignments
 * update it, and merging two records goes by it. The attributes carry the system's mode in their
 * upper 16 bits and flags in the lower ones.
 */
#include <Brimcore/foundation/item_stat.h>

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace {

// The values are chosen to strain the fields: a link count above 16 bits, a time beyond 32 bits
// and one before 1970. The device number is set for plain files too, where it must be ignored.
struct stat systemRecord(unsigned int mode)
{
    struct stat record = {};
    record.st_mode = mode;
    record.st_size = 4096;
    record.st_rdev = makedev(300, 70'000);
    record.st_nlink = 70'000;
    record.st_mtime = 4'000'000'000;
    record.st_atime = -1;
    return record;
}

TEST(Stat, TakesOverWhatTheSystemSays)
{
    // The mode 0100644 is 0x81A4 and moves up 16 bits; a folder also gets the flag 0x10. Only the
    // plain file keeps the size of 4096.
    constexpr struct {
        unsigned int mode, attributes;
        unsigned long long size;
        bool device;
    } cases[] = {
        {S_IFREG | 0644, 0x81A40000, 4096, false}, {S_IFDIR | 0755, 0x41ED0010, 0, false},
        {S_IFLNK | 0777, 0xA1FF0000, 0, false},    {S_IFBLK | 0660, 0x61B00000, 0, true},
        {S_IFCHR | 0660, 0x21B00000, 0, true},
    };
    for (auto const& c : cases) {
        SCOPED_TRACE(c.attributes);
        // The record held a device before.
        ZuStat stat(L"name", ZuStatField::device);
        stat = systemRecord(c.mode);
        EXPECT_EQ(stat.getAttributes(), c.attributes);
        EXPECT_EQ(stat.isFolder(), S_ISDIR(c.mode));
        EXPECT_EQ(stat.getSize(), c.size);
        EXPECT_EQ(stat.knows(ZuStatField::device), c.device);
        EXPECT_EQ(stat.getMajorDevice(), c.device ? 300 : 0);
        EXPECT_EQ(stat.getMinorDevice(), c.device ? 70'000 : 0);
        // The 70'000 links don't fit and stop at the largest value instead of wrapping around.
        EXPECT_EQ(stat.getLinkCount(), 0xFFFF);
        EXPECT_EQ(stat.getModifyDate().getStdTime64(), 4'000'000'000);
        EXPECT_EQ(stat.getAccessDate().getStdTime64(), -1);
        EXPECT_EQ(stat.getName(), L"name");
        EXPECT_EQ(stat.getUsageMask() & ~ZuStatField::device, 0x05AF);
    }
}

TEST(Stat, TurnsIntoAFolderAndBack)
{
    // Without a mode, the permissions 0777 (0x1FF) are filled in. Turning back into a file removes
    // the folder type but doesn't restore the earlier one: 0x81A4 ends as 0x01A4. Other flags,
    // such as readOnly, stay.
    constexpr struct {
        unsigned int attributes, folder, file;
    } cases[] = {
        {0, 0x41FF0000, 0x01FF0000},
        {0x81A40000, 0x41A40010, 0x01A40000},
        {0x41FF0010, 0x41FF0010, 0x01FF0000},
        {ZuAttribute::readOnly, 0x41FF0011, 0x01FF0001},
    };
    for (auto const& c : cases) {
        ZuStat stat(nullptr, 0);
        stat.setAttributes(c.attributes);
        stat.setFolder(true);
        EXPECT_EQ(stat.getAttributes(), c.folder);
        EXPECT_TRUE(stat.isFolder());
        stat.setFolder(false);
        EXPECT_EQ(stat.getAttributes(), c.file);
        EXPECT_FALSE(stat.isFolder());
    }
}

TEST(Stat, MergesOnlyWhatTheOtherKnows)
{
    ZuStat file(L"file", 0), size(nullptr, 0), device(nullptr, 0);
    file.setUserID(5);
    size.setSize(100);
    // The other record knows its size alone, so the name and the user must survive.
    file.copy(size);
    EXPECT_EQ(file.getName(), L"file");
    EXPECT_EQ(file.getUserID(), 5);
    EXPECT_EQ(file.getSize(), 100);
    EXPECT_EQ(file.getUsageMask(), ZuStatField::name | ZuStatField::userId | ZuStatField::size);

    ZuStat complete;
    complete.setSize(7);
    file.copy(complete);
    EXPECT_EQ(file.getSize(), 7);
    device.setDevice(8, 1);
    // Taking over a device also resets the size of 7 that was known before.
    file.copy(device);
    EXPECT_EQ(file.getSize(), 0) << "a device has none";
}

TEST(Stat, KnowsANameWhenThereIsOne)
{
    ZuStat stat(L"folder/file", ZuStatField::modifyDate);
    EXPECT_EQ(stat.getUsageMask(), ZuStatField::name | ZuStatField::modifyDate);
    EXPECT_NE(stat.getModifyDate(), ZuDate());
    EXPECT_EQ(stat.getAccessDate(), ZuDate());
    // The new name points into the old one, behind "folder/", so it has to be copied before the
    // old text goes.
    stat.setName(stat.getName().str() + 7);
    EXPECT_EQ(stat.getName(), L"file");
    // A length of 0 removes the name, and its bit in the mask with it.
    stat.setName(L"x", 0);
    EXPECT_TRUE(stat.getName().empty());
    EXPECT_FALSE(stat.knows(ZuStatField::name));

    ZuDate untouched = 42ULL;
    // For a date the record doesn't know, the caller gets back the one passed in.
    EXPECT_EQ(stat.getDate(untouched, ZU_DATE_CREATE), ZuDate(42ULL));
}

} // namespace
