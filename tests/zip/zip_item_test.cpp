#include "helpers/test_stream.h"
#include "zip/item/zip_archive_item.h"
#include "zip/reader/data_sub_stream.h"
#include "zip/records/central_dir_end.h"
#include "zip/zip_fixture.h"

#include <Brimcore/archive/delay_archive.h>
#include <Brimcore/archive/items/alternate_streams.h>
#include <Brimcore/crypto/crypto_method.h>

namespace {

std::string quoted(std::filesystem::path const& path)
{
    return "'" + path.native() + "'";
}

// A disk that fails, or a file that changes, while it is read.
class FailingSource : public TestStream {
public:
    FailingSource(std::string content, std::size_t good) : TestStream(std::move(content)), good_(good) {}

    unsigned int read(void* buffer, unsigned int size) override
    {
        if (position >= good_)
            throw ZuException(ZuStatus::fileError);
        return TestStream::read(buffer, std::min<std::size_t>(size, good_ - position));
    }

private:
    std::size_t good_;
};

// A time stamp goes round the archive that it is for, which shows as if it weren't there.
class StampedArchive : public ZipTest {
protected:
    void stamp(std::string const& content)
    {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        add(context, writer, L"data", content, itemOptions(ZU_METHOD_STORE));
        interfaceOf<ZipArchiveItem>(writer->getItem(0, ZuItemFlag::any))
            ->addExtraField(ZipExtraField::timestamp, reinterpret_cast<unsigned char const*>("x"), 1);
        ASSERT_TRUE(writer->saveFile(context, 0));
    }
};

} // namespace

TEST_F(ZipTest, FailedItemLeavesItsNeighboursWhole)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    add(context, writer, L"before", compressible(5000), itemOptions());
    for (std::size_t const size : {100'000, 3'000'000}) {
        ZuStat stat = fileStat(L"folder/broken", size);
        ZuPtr<FailingSource> const source = makeObject<FailingSource>(incompressible(size), size / 2);
        EXPECT_THROW(writer->addItem(context, stat, nullptr, source, itemOptions(ZU_METHOD_STORE)), ZuException);
    }
    add(context, writer, L"after", compressible(5000), itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));
    CommandResult const test = runCommand("unzip -t " + quoted(archive));
    EXPECT_EQ(test.status, 0) << test.output;
    EXPECT_EQ(difference(readAll(newContext()), {{"before", compressible(5000)}, {"after", compressible(5000)}}), "");
}

// Programs put buffers in front of the stream, which flush when they like and may still hold something at the end.
TEST_F(ZipTest, ItemsAreKeptApartWhateverComesLate)
{
    std::string const piece = compressible(100'000);
    for (ZU_COMPRESS_METHOD const method : {ZU_METHOD_STORE, ZU_METHOD_DEFLATE}) {
        SCOPED_TRACE(method);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        ZuPtr<ZuItemOptions> const options = itemOptions(method, ZU_ENCRYPT_AES_256);
        auto const write = [&](ZuStream* out) { out->write(piece.data(), piece.size()); };
        auto const begin = [&](wchar_t const* name) {
            ZuStat stat(name, ZuStatField::name);
            ZuPtr<ZuStream> out;
            writer->addItemBegin(context, stat, nullptr, out, options);
            write(out);
            out->flush();
            write(out);
            return out;
        };
        ZuPtr<ZuStream> const first = begin(L"first");
        add(context, writer, L"second", piece, options);
        EXPECT_THROW(write(first), ZuException);
        ZuPtr<ZuStream> const third = begin(L"third");
        EXPECT_THROW(write(first), ZuException);
        first->close();
        write(third);
        ASSERT_TRUE(writer->saveFile(context, 0));
        EXPECT_EQ(difference(readAll(newContext()),
                             {{"first", piece + piece}, {"second", piece}, {"third", piece + piece + piece}}),
                  "");
    }
}

// Whoever has looked at the first bytes leaves the stream behind them. What doesn't compress is read twice.
TEST_F(ZipTest, ItemsBeginWhereTheirStreamStands)
{
    constexpr std::size_t looked = 100;
    Files files = {{"text", compressible(10'000)}, {"noise", incompressible(10'000)}};
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    for (auto& [name, content] : files) {
        ZuStat stat = fileStat(wideFromNative(name), content.size() - looked);
        ZuPtr<TestStream> const source = makeObject<TestStream>(content);
        source->position = looked;
        writer->addItem(context, stat, nullptr, source, itemOptions());
        content.erase(0, looked);
    }
    ASSERT_TRUE(writer->saveFile(context, 0));
    EXPECT_EQ(difference(readAll(newContext()), files), "");
}

// The stream may be the host's own, which doesn't move when it is made longer.
TEST_F(ZipTest, LargeItemsGoIntoAnyStream)
{
    Files const files = {{"known", incompressible(1'500'000)}, {"unknown", compressible(10'000)}};
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<TestStream> const output = makeObject<TestStream>();
    ZuPtr<ZuCreateArchive> const writer = zuCreateArchiveStream(session, context, output, ZU_ARCHIVE_ZIP, nullptr);
    add(context, writer, L"known", files.at("known"), itemOptions());
    ZuStat stat(L"unknown", ZuStatField::name);
    writer->addItem(context, stat, nullptr, makeObject<TestStream>(files.at("unknown")), itemOptions());
    writer->save(context);
    writeFile(archive, output->data);
    EXPECT_EQ(difference(readAll(newContext()), files), "");
}

TEST_F(ZipTest, ItemsWrittenPieceByPieceCanBeTakenBack)
{
    std::string const piece = incompressible(100'000);
    for (unsigned int const flags : {0x00, 0x02, 0x80}) {
        for (ZU_ENCRYPT_METHOD const encryption : {ZU_ENCRYPT_NONE, ZU_ENCRYPT_TRADITIONAL, ZU_ENCRYPT_AES_256}) {
            SCOPED_TRACE(testing::Message() << flags << ' ' << encryption);
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuArchiveOptions> const archiveOptions = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
            archiveOptions->setFlags(flags);
            ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, archiveOptions);
            ZuPtr<ZuItemOptions> const options = itemOptions(ZU_METHOD_DEFLATE, encryption);
            ZuPtr<ZuStream> out;
            auto const begin = [&](wchar_t const* name) {
                ZuStat stat(name, ZuStatField::name);
                writer->addItemBegin(context, stat, nullptr, out, options);
                out->write(piece.data(), piece.size());
                out->write(piece.data(), piece.size());
            };
            begin(L"first");
            // Nobody ended the first.
            begin(L"dropped");
            ZuPtr<ZuStream> const late = out;
            writer->addItemEnd(context, false);
            // The caller may hold the stream for longer than it is good for.
            EXPECT_THROW(late->write(piece.data(), piece.size()), ZuException);
            begin(L"last");
            ASSERT_TRUE(writer->saveFile(context, 0));
            EXPECT_EQ(difference(readAll(newContext()), {{"first", piece + piece}, {"last", piece + piece}}), "");
            CommandResult const test = runCommand("7z t " + quoted(archive) + " '-p" + password + "'");
            EXPECT_EQ(test.status, 0) << test.output;
        }
    }
}

// Nobody stamps without an end.
TEST_F(StampedArchive, ShowsWhatItWraps)
{
    stamp("no archive");
    EXPECT_EQ(difference(readAll(newContext()), {{"data", "no archive"}}), "");
    write(nullptr, {{"inside", compressible(5000)}}, itemOptions());
    for (unsigned int depth = 1; depth <= 17; ++depth) {
        SCOPED_TRACE(depth);
        stamp(readFile(archive));
        Files const files = readAll(newContext());
        EXPECT_EQ(files.size(), 1U);
        EXPECT_EQ(files.contains("inside"), depth <= 16);
    }
}

TEST_F(StampedArchive, IsEditedAsWhatItWraps)
{
    auto const edit = [&] {
        std::string inside = readFile(archive);
        inside[inside.size() - 2] = 9;
        stamp(inside + "a comment");
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        edited->renameItem(context, edited->findItem(L"old", ZuItemFlag::file), nullptr, L"new");
        edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
    };
    ZuPtr<ZuArchiveOptions> const hidden = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    interfaceOf<ZuArchiveOptionsCD>(&*hidden)->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, ZuEncryptFlag::password);
    for (ZuPtr<ZuArchiveOptions> const& options : {hidden, ZuPtr<ZuArchiveOptions>()}) {
        write(options, {{"kept", compressible(5000)}, {"old", "x"}}, itemOptions());
        edit();
        EXPECT_EQ(difference(readAll(newContext()), {{"kept", compressible(5000)}, {"new", "x"}}), "");
        std::string const saved = readFile(archive);
        EXPECT_EQ(saved.find("kept") == saved.npos, options == hidden);
        EXPECT_TRUE(saved.ends_with("a comment"));
    }
    // An entry that can't be listed would be gone.
    write(nullptr, {{"lost", "x"}, {"old", "x"}}, itemOptions());
    std::string damaged = readFile(archive);
    damaged[damaged.rfind("PK\1\2")] = 0;
    writeFile(archive, damaged);
    EXPECT_THROW(edit(), ZuException);
}

// The archive inside has a single place to read at.
TEST_F(StampedArchive, IsReadByOneThreadAtATime)
{
    write(nullptr, {{"inside", "x"}}, itemOptions());
    stamp(readFile(archive));
    ZuPtr<ZuArchiveContext> const first = newContext(), second = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, first, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    EXPECT_TRUE(reader->lock(first, ZU_LOCK_OWN_STREAM));
    EXPECT_FALSE(reader->lock(second, ZU_LOCK_OWN_STREAM));
    EXPECT_TRUE(reader->unlock(first, ZU_LOCK_OWN_STREAM));
    EXPECT_TRUE(reader->lock(second, ZU_LOCK_OWN_STREAM));
}

TEST_F(ZipTest, HoldsMoreEntriesThanSixteenBitsCount)
{
    constexpr unsigned int count = 66'000;
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    ZuPtr<ZuItemOptions> const options = itemOptions(ZU_METHOD_STORE);
    for (unsigned int i = 0; i < count; ++i)
        add(context, writer, std::to_wstring(i % 100) + L"/" + std::to_wstring(i), "x", options);
    ASSERT_TRUE(writer->saveFile(context, 0));
    CommandResult const listed = runCommand("unzip -l " + quoted(archive) + " | tail -1");
    EXPECT_NE(listed.output.find("66000 files"), std::string::npos) << listed.output;
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    EXPECT_EQ(reader->itemCount(ZuItemFlag::file, true), count);
}

// macOS cuts offsets and sizes above 4 GiB instead of using longer fields.
TEST_F(ZipTest, CutFieldsAreCompleted)
{
    constexpr long long cut = 1LL << 32;

    write(nullptr, {{"a", incompressible(5000)}, {"b", compressible(5000)}, {"c", "x"}}, itemOptions());
    std::string const whole = readFile(archive);
    std::size_t const second = whole.find("PK\3\4", 1);
    std::ofstream far(archive, std::ios::binary);
    far << whole.substr(0, second);
    far.seekp(cut + second);
    far << whole.substr(second);
    far.close();
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    EXPECT_EQ(reader->findItem(L"a", ZuItemFlag::file)->getSize(), cut + 5000);
    for (auto const& [name, content] : {std::pair(L"b", compressible(5000)), std::pair(L"c", std::string("x"))}) {
        ZuPtr<TestStream> const target = makeObject<TestStream>();
        reader->extractToStream(context, reader->findItem(name, ZuItemFlag::file), target, ZuExtractFlag::verify);
        EXPECT_EQ(ownContext(context)->takeCheckResult(), 0U);
        EXPECT_EQ(target->data, content);
    }
}

TEST_F(ZipTest, AlternateStreamsTravelWithTheirFile)
{
    ZuPtr<ZipArchiveItem> const file = ZipArchiveItem::create();
    file->setName(L"file");
    for (wchar_t const* const name : {L"b", L"a", L"c"}) {
        ZuPtr<ZipArchiveItem> const stream = ZipArchiveItem::create();
        stream->setName(name);
        file->addAltStream(stream, ZU_ALT_NTFS_STREAM);
        EXPECT_THROW(file->addAltStream(stream, ZU_ALT_NTFS_STREAM), ZuException);
    }
    ZuBuffer block;
    ASSERT_EQ(zuSaveZipArchiveItemCD(static_cast<ZuArchiveItem*>(&*file), &block), 0U);
    ZuPtr<ZipArchiveItem> loaded;
    ASSERT_EQ(zuCreateZipArchiveItem(&block, loaded), 0U);
    EXPECT_EQ(std::wstring(loaded->getName()), L"file");
    std::wstring names;
    for (std::size_t i = 0; ZipArchiveItem* const stream = loaded->getAltStream(i); ++i)
        names += stream->getName();
    EXPECT_EQ(names, L"abc");
}

// Who compares dates mustn't take a file of 1960 for one of 2096, nor give a file to a stranger.
TEST(ZipArchiveItem, NumbersOutOfRangeDontBecomeOthers)
{
    for (auto const& [date, stored] : {std::pair(ZuDate(1960, 5, 5, 10, 0, 0), ZuDate(1970, 1, 1, 0, 0, 1)),
                                       {ZuDate(2024, 2, 29, 1, 2, 3), ZuDate(2024, 2, 29, 1, 2, 3)},
                                       {ZuDate(2110, 1, 2, 3, 4, 5), ZuDate(2106, 2, 7, 6, 28, 15)}}) {
        ZuStat stat(L"file", ZuStatField::name);
        stat.setModifyDate(date);
        stat.setUserID(100'000);
        ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
        item->setStat(stat, 0);
        EXPECT_EQ(item->getDate(ZU_DATE_MODIFY).getStdTime64(), stored.getStdTime64());
        ZuStat read;
        item->getStat(read, 0, nullptr);
        EXPECT_FALSE(read.knows(ZuStatField::userId));
        EXPECT_TRUE(read.knows(ZuStatField::groupId));
    }
}

// Programs that tidy up go by the last access, and an unknown one mustn't become that of 1970.
TEST(ZipArchiveItem, DatesThatNobodyKnewStayUnknown)
{
    for (ZU_DATE_TYPE const type : {ZU_DATE_MODIFY, ZU_DATE_ACCESS}) {
        ZuDate const date(2024, 2, 29, 12, 30, 59);
        ZuStat given(L"file", ZuStatField::name);
        given.setDate(date, type);
        ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
        item->setStat(given, 0);
        ZuStat read;
        item->getStat(read, 0, nullptr);
        EXPECT_EQ(read.knows(ZuStatField::accessDate), type == ZU_DATE_ACCESS);
        EXPECT_FALSE(read.knows(ZuStatField::createDate));
        EXPECT_GE(read.getModifyDate().getStdTime64(), date.getStdTime64());
    }
}

// An item may have its dates in two fields, and the one that is written for a change mustn't hide what the other tells.
TEST(ZipArchiveItem, KnowsWhatItKnewAfterAChange)
{
    constexpr unsigned short access = ZuStatField::accessDate, modify = ZuStatField::modifyDate,
                             create = ZuStatField::createDate, user = ZuStatField::userId, group = ZuStatField::groupId;
    constexpr std::pair<unsigned short, ZU_DATE_TYPE> dates[] = {
        {access, ZU_DATE_ACCESS}, {modify, ZU_DATE_MODIFY}, {create, ZU_DATE_CREATE}};
    auto const record = [&](unsigned short fields, int year) {
        ZuStat stat(nullptr, 0);
        for (auto const& [field, type] : dates)
            if (fields & field)
                stat.setDate(ZuDate(year + type, 2, 3, 4, 5, 6), type);
        if (fields & user)
            stat.setUserID(year == 2001 ? 100'000 : year);
        if (fields & group)
            stat.setGroupID(year);
        return stat;
    };
    constexpr struct {
        char const* what;
        unsigned short first, second;
    } before[] = {{"Unix field", access | modify | user | group, 0},
                  {"NTFS field", access | modify | create, 0},
                  {"both", access | modify | user | group, create},
                  {"NTFS field with one date", modify, 0}};
    for (auto const& [what, first, second] : before) {
        for (unsigned short const changed : {access, modify, create, user, group}) {
            SCOPED_TRACE(testing::Message() << what << ", changed " << changed);
            ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
            item->setStat(record(first, 2001), 0);
            // What the header tells may be hours off.
            item->setDate(ZuDate(2001, 1, 1, 1, 1, 2), ZU_DATE_MODIFY);
            if (second)
                item->setStat(record(second, 2001), 0);
            item->setStat(record(changed, 2011), 0);
            ZuStat found;
            item->getStat(found, 0, nullptr);
            for (auto const& [field, type] : dates) {
                ZuDate date, expected;
                EXPECT_TRUE(found.getDate(date, type) == item->getDate(type)) << type;
                if (!((first | second | changed) & field))
                    continue;
                record(field, field == changed ? 2011 : 2001).getDate(expected, type);
                EXPECT_TRUE(date == expected) << type;
            }
            if (!(first & user))
                continue;
            EXPECT_EQ(found.getGroupID(), changed == group ? 2011U : 2001U);
            // A number without room in the field mustn't turn into that of root.
            EXPECT_EQ(found.knows(user), changed == user);
        }
    }
}

// Data of unknown length end at their descriptor, not at bytes that look like one.
TEST(ZipDataSubStream, FindsTheEndOfAnyData)
{
    auto const number = [](unsigned long long value, int size) {
        return std::string(reinterpret_cast<char const*>(&value), size);
    };
    std::mt19937 random(1);
    for (bool const zip64 : {false, true}) {
        int const width = zip64 ? 8 : 4;
        for (bool const signature : {false, true}) {
            for (std::size_t const size : {0, 1, 23, 24, 25, 4071, 4072, 4073, 4096, 10'000}) {
                std::string data(size, 0);
                for (char& c : data)
                    c = static_cast<char>(random());
                if (size > 4000) {
                    data.replace(1000, 4, "PK\3\4");
                    // Its own offset, as a descriptor without signature would have it.
                    data.replace(2004, 4, number(2000, 4));
                    data.replace(3000, 4, "PK\7\b");
                }
                std::string const descriptor =
                    (signature ? "PK\7\b" : "") + std::string("crc!") + number(size, width) + number(size, width);
                for (std::string const rest : {"", "PK\1\2 and so on", "PK\3\4"}) {
                    SCOPED_TRACE(testing::Message() << zip64 << signature << size << rest);
                    ZuPtr<TestStream> const parent = makeObject<TestStream>(data + descriptor + rest);
                    ZuPtr<ZipDataSubStream> const stream = ZipDataSubStream::create(parent, zip64, true);
                    std::string found;
                    char piece[1000];
                    while (unsigned int const count = stream->read(piece, 1 + random() % sizeof(piece)))
                        found.append(piece, count);
                    EXPECT_TRUE(found == data) << found.size();
                    EXPECT_EQ(parent->position, size);
                }
            }
        }
    }
}

TEST(ZipCentralDirEnd, IsFoundBehindCommentsThatLookLikeIt)
{
    ZuPtr<TestStream> const stream = makeObject<TestStream>(std::string(100, 'x'));
    stream->position = 100;
    ZipCentralDirEnd written;
    written.setItemCount(3);
    written.setSegmentItemCount(3);
    written.setDirectorySize(70);
    written.setDirectoryOffset(30);
    written.setComment(L"PK\5\6 is how it begins, été");
    written.write(stream, false);
    ZipCentralDirEnd read;
    ASSERT_TRUE(read.read(stream, true));
    EXPECT_EQ(read.getItemCount(), 3U);
    EXPECT_EQ(read.getDirectoryOffset(), 30U);
    EXPECT_EQ(std::wstring(read.getComment()), written.getComment());

    // Numbers beyond their fields take the longer record.
    for (unsigned long long const offset : {0xFFFFFFFEULL, 0x100000000ULL, 0x123456789ABCULL}) {
        written.setDirectoryOffset(offset);
        written.setItemCount(offset);
        written.write(stream, false);
        ASSERT_TRUE(read.read(stream, true));
        EXPECT_EQ(read.getDirectoryOffset(), offset);
        EXPECT_EQ(read.getItemCount(), offset);
    }
    // The short record of an archive whose entries ask for a late version.
    std::size_t const record = stream->data.rfind("PK\6\6");
    ASSERT_NE(record, std::string::npos);
    stream->data[record + 14] = 63;
    read = {};
    ASSERT_TRUE(read.read(stream, true));
    EXPECT_EQ(read.getDirectoryOffset(), written.getDirectoryOffset());
}
