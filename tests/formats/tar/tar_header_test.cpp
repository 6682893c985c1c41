/*
 * Checks how a single tar header is read and written, without an archive file on the disk. Helpers
 * put headers together byte by byte in a string, and TarArchiveItem reads them from a stream over
 * it. The first tests feed it hand-made blocks, broken ones and those of several tools, and
 * compare status, name, link, size and date. The last two go the other way: an item is written in
 * the three forms and read back, and has to be the same or be refused with a status.
 */
#include "formats/tar/pax_records.h"
#include "formats/tar/tar_archive_item.h"
#include "helpers/stream_helpers.h"

#include <Brimcore/foundation/text_conversion.h>

#include <gtest/gtest.h>

#include <numeric>

namespace {

using namespace std::string_literals;

// A header as old tools write it, with some fields replaced. The check sum is made last, unless it is one of them.
struct Field {
    std::size_t offset;
    std::string value;
};

// The pieces add up to one block of 512 bytes: name at 0, mode at 100, user at 108, group at 116,
// size at 124, date at 136, check sum at 148, type at 156, and zeros from 157 on. A replacement
// overwrites as many bytes as it has itself, so the block keeps its length as long as no field
// runs over the end.
std::string header(std::initializer_list<Field> fields)
{
    std::string block = "name"s + std::string(96, 0) + "0000644\0"s + "0000000\0"s + "0000000\0"s + "00000000000\0"s +
                        "00000000001\0"s + std::string(8, ' ') + '0' + std::string(355, 0);
    for (auto const& [offset, value] : fields)
        block.replace(offset, value.size(), value);
    // The check sum counts its own field as eight blanks, so it has to be made while they still
    // stand there. If a test has put in a value of its own, the blanks are gone and that value
    // stays. The six digits and the zero behind them leave the eighth byte blank.
    if (block.substr(148, 8) == "        ") {
        unsigned int const sum =
            std::accumulate(block.begin(), block.end(), 0U, [](unsigned int a, unsigned char b) { return a + b; });
        std::snprintf(block.data() + 148, 8, "%06o", sum);
    }
    return block;
}

// Magic and version, eight bytes for offset 257. The suffix s keeps the zero in the middle, at
// which a plain literal would end.
std::string const ustar = "ustar\0"s + "00";

// A header whose data follow.
std::string extension(char type, std::string data, std::initializer_list<Field> more = {})
{
    // Eleven octal digits and the zero that snprintf puts behind them fill the twelve bytes of the
    // size field.
    std::string digits(12, 0);
    std::snprintf(digits.data(), 12, "%011zo", data.size());
    std::string block = header({{124, digits}, {156, {type}}, {257, ustar}});
    // Done after header has made the check sum, so whatever is replaced here makes the sum wrong.
    // The test for a long name with a wrong check sum relies on that.
    for (auto const& [offset, value] : more)
        block.replace(offset, value.size(), value);
    // The size field has the true length, but the data fill whole blocks: 4 bytes become 512, and
    // 513 would become 1024.
    data.resize((data.size() + 511) / 512 * 512);
    return block + data;
}

ZuPtr<TarArchiveItem> read(std::string archive)
{
    ZuPtr<TarArchiveItem> const item = TarArchiveItem::create();
    EXPECT_TRUE(item->readHeader(streamOver(archive)));
    return item;
}

std::string nameOf(TarArchiveItem& item)
{
    return nativeFromWide(item.getName());
}

std::string linkOf(TarArchiveItem& item)
{
    ZuString target;
    item.getLinkInfo(target);
    return nativeFromWide(target.view());
}

} // namespace

TEST(PaxRecords, EndWhereTheirLengthSays)
{
    // The plain record has 14 bytes: 3 for the number and its blank, 5 for the keyword with its
    // sign, 5 for the value and 1 for the newline. With 12 as its length it would end at the x,
    // where no newline stands, so there is no record.
    constexpr struct {
        char const* what;
        std::string_view data, value;
    } cases[] = {
        {"plain name", "14 path=a.txt\n", "a.txt"},
        {"newline inside the name", "14 path=a\ntxt\n", "a\ntxt"},
        {"length that cuts the name", "12 path=a.txt\n", "no record"},
        {"length beyond the data", "99 path=a.txt\n", "no record"},
        {"padding behind the last record", {"\0\0\0\0", 4}, "no record"},
    };
    // Taken by value, since takePaxRecord moves the view that it is given past the record.
    for (auto [what, data, value] : cases) {
        auto const record = takePaxRecord(data);
        EXPECT_EQ(record ? record->value : "no record", value) << what;
    }
    // The length counts its own digits, of which one more may make it longer again.
    for (std::size_t const size : {1, 90, 91, 92, 990, 991, 992}) {
        std::string text;
        // With a key of one letter the length is the value's size, 4 more bytes and the digits of
        // the length. So 1 gives 6, and 992 gives 999, the last length with three digits.
        appendPaxRecord(text, {"k", std::string(size, 'v')});
        std::string_view rest = text;
        EXPECT_EQ(takePaxRecord(rest)->value.size(), size);
        EXPECT_TRUE(rest.empty());
    }
}

TEST(TarHeaders, SayWhatIsWrongWithThem)
{
    // One byte more than 64 KiB.
    std::string const tooLong((64 << 10) + 1, 'x');
    auto const record = [](std::string_view keyword, std::string_view value) {
        std::string text;
        appendPaxRecord(text, {keyword, value});
        return text;
    };
    // A check sum that can't be read gives 1202, one that doesn't match 1206. The fields of the
    // other cases go through header, which makes the sum after replacing them, so the status comes
    // from the field and not from the sum. The size beyond all files is 2^63 - 1, which still fits
    // into 64 bits with a sign, but no longer when rounded up to whole blocks. The last case says
    // 2^32 bytes, of which a number of 32 bits would keep 0.
    struct {
        char const* what;
        std::string archive;
        unsigned int status;
    } const cases[] = {
        {"as it should be", header({}), 0},
        {"not even a whole one", header({}).substr(0, 511), 1205},
        {"mode of blanks", header({{100, "        "}}), 1204},
        {"mode with other digits", header({{100, "0000694"}}), 1204},
        {"size that is no number", header({{124, "1x"}}), 1205},
        {"size below 0", header({{124, std::string(12, '\xFF')}}), 1205},
        {"size beyond all files", header({{124, "\x80\0\0\0\x7F"s + std::string(7, '\xFF')}}), 1205},
        {"check sum with a letter", header({{148, "00a000\0 "s}}), 1202},
        {"wrong check sum", header({{148, "000001\0 "s}}), 1206},
        {"long name that is cut", extension('L', "long").substr(0, 1000), 1205},
        {"long name without anything behind it", extension('L', "long"), 1205},
        {"long name with a wrong check sum", extension('L', "long", {{0, "x"}}) + header({}), 1206},
        {"long name as no disk has one", extension('L', tooLong) + header({}), 1205},
        {"long link target as no disk has one", extension('K', tooLong) + header({{156, "2"}}), 1205},
        {"name in the records as no disk has one", extension('x', record("path", tooLong)) + header({}), 1205},
        {"link target in the records", extension('x', record("linkpath", tooLong)) + header({{156, "2"}}), 1205},
        {"records that would fill the memory", extension('x', std::string((16 << 20) + 1, 'x')) + header({}), 1205},
        {"records beyond the address space", header({{124, "\x80\0\0\0\0\0\0\1\0\0\0\0"s}, {156, "x"}, {257, ustar}}),
         1205},
    };
    for (auto const& [what, archive, status] : cases) {
        std::string text = archive;
        EXPECT_EQ(statusOf([&] { TarArchiveItem::create()->readHeader(streamOver(text)); }), status) << what;
    }
    // A block of zeros ends the archive. That is no error, so readHeader returns false and doesn't
    // throw, although the check sum field is empty.
    std::string end(512, 0);
    EXPECT_FALSE(TarArchiveItem::create()->readHeader(streamOver(end)));
}

TEST(TarHeaders, TakeWhatStandsInFrontOfThem)
{
    std::string const name(200, 'n'), target(200, 't');
    // Its own name and target are short ones that differ from the long ones, so a value that isn't
    // replaced shows.
    std::string const link = header({{156, "2"}, {157, "short"}});
    for (std::string const& archive :
         {extension('K', target) + extension('L', name) + link, extension('L', name) + extension('K', target) + link}) {
        ZuPtr<TarArchiveItem> const item = read(archive);
        EXPECT_EQ(nameOf(*item), name);
        EXPECT_EQ(linkOf(*item), target);
        // The data of the entry begin behind all of its headers: two blocks for each long string
        // and one for the link, 2560 bytes in all.
        EXPECT_EQ(item->getStreamOffset(0), archive.size());
    }

    // A name can't bring in a record of its own. Solaris has a type of its own.
    for (char const type : {'x', 'X'}) {
        // The path record is 24 bytes long and reaches to the newline behind the b. The text
        // inside it looks like a full record of 12 bytes, so a reader that splits at newlines
        // would take 999 as the size in place of 7.
        ZuPtr<TarArchiveItem> const item =
            read(extension(type, "24 path=a\n12 size=999\nb\n15 uid=3000000\n18 mtime=-86400.5\n") +
                 header({{257, ustar}, {124, "00000000007"}}));
        EXPECT_EQ(nameOf(*item), "a\n12 size=999\nb");
        EXPECT_EQ(item->getSize(), 7U);
        ZuStat stat;
        item->getStat(stat, 0, nullptr);
        EXPECT_EQ(stat.getUserID(), 3000000U);
        // The fraction is cut off towards 0; rounding down would give -86401.
        EXPECT_EQ(item->getDate(ZU_DATE_MODIFY).getStdTime64(), -86400);
    }
}

TEST(TarHeaders, OfTheWholeArchiveAreNoEntry)
{
    std::string const global = extension('g', "52 comment=2ad65f2b0c3a7c5a1d3e8f0b9c6d4e1f0a2b3c4d\n");
    std::string const twice = global + global;
    EXPECT_EQ(nameOf(*read(twice + header({}))), "name");
    // Unlike a long name, a header of the whole archive may be the last thing in it. Whether the
    // data just stop or zeros follow, there is no further entry and no error.
    for (std::string archive : {twice, twice + std::string(1024, 0)})
        EXPECT_FALSE(TarArchiveItem::create()->readHeader(streamOver(archive)));
}

TEST(TarHeaders, MeanWhatTheirToolsMeant)
{
    // GNU tar: large and negative numbers in base 256, and dates where others have the front of the path.
    ZuPtr<TarArchiveItem> const gnu = read(header({{108, "\x80\0\0\0\0\x2D\xC6\xC0"s},
                                                   {124, "\x80\0\0\0\0\0\0\2\0\0\0\0"s},
                                                   {136, std::string(11, '\xFF') + '\xFE'},
                                                   {257, "ustar  "},
                                                   {345, "14712345670"}}));
    // The first byte 0x80 marks a number in base 256, and 2D C6 C0 is 3000000, too much for seven
    // octal digits. In the size, the 2 stands four bytes before the end, which makes 2 * 2^32. The
    // date is -2 as twelve bytes in two's complement.
    ZuStat stat;
    gnu->getStat(stat, 0, nullptr);
    EXPECT_EQ(stat.getUserID(), 3000000U);
    EXPECT_EQ(gnu->getSize(), 1ULL << 33);
    EXPECT_EQ(gnu->getDate(ZU_DATE_MODIFY).getStdTime64(), -2);
    EXPECT_EQ(nameOf(*gnu), "name");
    EXPECT_EQ(nameOf(*read(header({{257, ustar}, {345, "front"}}))), "front/name");

    // The upper 16 bits hold the Unix mode. The headers only say 0644, so the bits for the kind of
    // file are added by the reader, from the type or from a slash at the end of the name.
    constexpr unsigned int folder = 0040644U << 16 | ZuAttribute::folder;
    // Sizes are octal, so 10000 is 4096. Folders and hard links have no data behind them even if
    // their header states a size, and a reader that believed it would skip the next headers. Type
    // D does have data and keeps its 7.
    struct {
        char const* what;
        std::string header;
        unsigned int attributes;
        unsigned long long size;
    } const types[] = {
        {"file", header({{124, "00000000007"}}), 0100644U << 16, 7},
        {"file that calls itself a link in its mode", header({{100, "0120644"}}), 0100644U << 16, 0},
        {"folder of the oldest archives", header({{0, "name/"}}), folder, 0},
        {"folder with its size on the disk", header({{156, "5"}, {124, "00000010000"}}), folder, 0},
        {"hard link with the size of its file", header({{156, "1"}, {157, "file"}, {124, "00000010000"}}),
         0100644U << 16, 0},
        {"list of a folder's contents", header({{156, "D"}, {124, "00000000007"}}), folder, 7},
        {"label", header({{156, "V"}}), 8, 0},
    };
    for (auto const& [what, text, attributes, size] : types) {
        ZuPtr<TarArchiveItem> const item = read(text);
        EXPECT_EQ(item->getAttributes(), attributes) << what;
        EXPECT_EQ(item->getSize(), size) << what;
    }
}

TEST(TarHeaders, HaveRoomForNamesAsTheirFormAllows)
{
    // Stands for a form that can't keep the name. As a number of blocks, 0 also fits the size,
    // which stays 0 when writeHeader throws.
    constexpr unsigned int refused = 0;
    auto const withSlash = [](std::size_t size, std::size_t slash) {
        return std::string(size, 'n').replace(slash, 1, "/");
    };
    // Three blocks are a header for the long string, one block of its data and the header proper;
    // 600 bytes need two blocks of data and so make four. GNU's form has a pair for the name and
    // another for the link, hence five, while POSIX puts both into one set of records. In ustar a
    // slash must split the name: at 70 it leaves 79 bytes behind it, which fit into 100, at 40 it
    // leaves 109, which don't.
    struct {
        std::string name, linkName;
        // How many blocks the headers take in ustar, in GNU's and in the POSIX form.
        unsigned int blocks[3];
    } const cases[] = {
        {std::string(98, 'n'), "", {1, 1, 1}},         {std::string(99, 'n'), "", {1, 3, 1}},
        {std::string(100, 'n'), "", {1, 3, 1}},        {std::string(101, 'n'), "", {refused, 3, 3}},
        {withSlash(150, 70), "", {1, 3, 1}},           {withSlash(150, 40), "", {refused, 3, 3}},
        {std::string(600, 'n'), "", {refused, 4, 4}},  {"n", std::string(100, 't'), {1, 1, 1}},
        {"n", std::string(101, 't'), {refused, 3, 3}}, {withSlash(150, 70), std::string(101, 't'), {refused, 5, 3}},
    };
    for (auto const& [name, linkName, blocks] : cases) {
        // Relies on the three types having consecutive values in the order of the columns in
        // blocks.
        for (int variant = ZU_ARCHIVE_TAR_5; variant <= ZU_ARCHIVE_TAR_7; ++variant) {
            ZuPtr<TarArchiveItem> const item = TarArchiveItem::create();
            item->setName(wideFromNative(name).c_str());
            item->setAttributes(0100644U << 16);
            item->setLinkName(wideFromNative(linkName).c_str());
            std::string text(4096, 0);
            unsigned int const expected = blocks[variant - ZU_ARCHIVE_TAR_5];
            unsigned int size = 0;
            unsigned int const status =
                statusOf([&] { size = item->writeHeader(streamOver(text), static_cast<ZU_ARCHIVE_TYPE>(variant), 0); });
            EXPECT_EQ(status, expected == refused ? 1203U : 0U) << name << ' ' << variant;
            EXPECT_EQ(size, expected * 512) << name << ' ' << variant;
            if (expected == refused)
                continue;
            ZuPtr<TarArchiveItem> const again = read(text);
            EXPECT_EQ(nameOf(*again), name) << variant;
            EXPECT_EQ(linkOf(*again), linkName) << variant;
            // Other tools stop at types that POSIX doesn't know.
            EXPECT_EQ(text[156] == 'x', variant == ZU_ARCHIVE_TAR_7 && expected > 1) << name;
        }
    }
}

TEST(TarHeaders, HaveRoomForNumbersAsTheirFormAllows)
{
    ZuStat stat(L"file", ZuStatField::name);
    stat.setAttributes(0100644U << 16);
    stat.setModifyDate(ZuDate(5'000'000'000));
    // Takes stat by reference, so it sees what is set between the calls. A refusal leaves through
    // the exception of writeHeader, before anything is compared.
    auto const roundTrip = [&](ZU_ARCHIVE_TYPE variant, unsigned int headerSize = 0) {
        ZuPtr<TarArchiveItem> const item = TarArchiveItem::create();
        item->setStat(stat, 0);
        std::string text(4096, 0);
        item->writeHeader(streamOver(text), variant, 0, headerSize);
        ZuStat again;
        read(text)->getStat(again, 0, nullptr);
        EXPECT_EQ(again.getSize(), stat.getSize());
        EXPECT_EQ(again.getUserID(), stat.getUserID());
        EXPECT_EQ(again.getGroupID(), stat.getGroupID());
        EXPECT_EQ(again.getModifyDate(), stat.getModifyDate());
    };
    for (ZU_ARCHIVE_TYPE const variant : {ZU_ARCHIVE_TAR_5, ZU_ARCHIVE_TAR_6, ZU_ARCHIVE_TAR_7})
        roundTrip(variant);
    stat.setModifyDate(ZuDate(-86'400));
    roundTrip(ZU_ARCHIVE_TAR_6);
    roundTrip(ZU_ARCHIVE_TAR_7);
    stat.setModifyDate(ZuDate(5'000'000'000));
    // Eleven octal digits end at 8 GiB - 1, so 9 GiB is too much for ustar. The date of 5000000000
    // is beyond 32 bits but still below that limit, so all three forms have taken it.
    stat.setSize(9ULL << 30);
    EXPECT_EQ(statusOf([&] { roundTrip(ZU_ARCHIVE_TAR_5); }), 1203U);
    roundTrip(ZU_ARCHIVE_TAR_6);
    roundTrip(ZU_ARCHIVE_TAR_7);
    // Written over the header of a file whose size wasn't known.
    roundTrip(ZU_ARCHIVE_TAR_7, 512);
    stat.setSize(0);
    // 8^7, the first number that seven octal digits can't hold. The group is beyond 2^31 as well,
    // so it would turn negative in a number of 32 bits with a sign.
    stat.setUserID(2'097'152);
    stat.setGroupID(4'000'000'000);
    EXPECT_EQ(statusOf([&] { roundTrip(ZU_ARCHIVE_TAR_5); }), 1203U);
    roundTrip(ZU_ARCHIVE_TAR_6);
    roundTrip(ZU_ARCHIVE_TAR_7);
}
