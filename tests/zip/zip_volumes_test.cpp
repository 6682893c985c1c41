/*
 * Writes zip archives in volumes of a limited size, reads them back and has zip, unzip and 7z
 * judge them. Most tests set a segment size in the options, add items, call saveFile and then read
 * with another context, whose split listener helps to find the volumes. The path in archive
 * decides which volume is opened, so tests change it to start from the first one or from another
 * folder. The remaining tests make writing fail and check that no volume stays behind and no
 * strange file is replaced. Two of them swap the global file system and have to put the real one
 * back.
 */
#include "crypto/test_certificates.h"
#include "foundation/files/file_system.h"
#include "helpers/test_stream.h"
#include "zip/segments/zip_multi_stream.h"
#include "zip/signature/report_log.h"
#include "zip/zip_fixture.h"

#include <Brimcore/archive/delay_archive.h>
#include <Brimcore/archive/sfx_engine.h>
#include <Brimcore/zip/zip_extract_archive.h>

#include <csignal>
#include <sys/resource.h>

namespace {

// The shell takes the path as one word, even with spaces in it.
std::string quoted(std::filesystem::path const& path)
{
    return "'" + path.native() + "'";
}

class ZipVolumes : public ZipTest {
protected:
    ZuPtr<ZuArchiveContext> contextWithFinder(std::filesystem::path const& where = {})
    {
        ZuPtr<ZuArchiveContext> const context = newContext();
        context->setSplitListener(makeObject<SegmentFinder>(where));
        return context;
    }

    // Returns what it has packed, for comparison with what is read later. With segments of 100,000
    // bytes the noise alone fills seven volumes, since it doesn't get smaller. The given flags are
    // added to those the options have already.
    Files writeSplit(unsigned long long segmentSize, int headers = 3000, unsigned int flags = 0)
    {
        ZuPtr<ZuArchiveContext> const context = contextWithFinder();
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setSegmentSize(segmentSize);
        options->setFlags(options->getFlags() | flags);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        Files files = {{"noise", incompressible(700'000)}, {"text", compressible(200'000)}};
        // Many headers, so that some would lie across two volumes.
        for (int i = 0; i < headers; ++i)
            files["many/" + std::to_string(i)] = std::to_string(i);
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content,
                itemOptions(ZU_METHOD_DEFLATE, name == "noise" ? ZU_ENCRYPT_AES_256 : ZU_ENCRYPT_NONE));
        // ASSERT_TRUE can't stand here, as it returns without a value and this method has one to
        // return.
        EXPECT_TRUE(writer->saveFile(context, 0));
        return files;
    }
};

// Folders that pass for media with labels.
class Media : public FileSystem {
public:
    // The key is the path of the folder with its slash at the end. Such a path gives drive type 2,
    // any other 3; asking for the label of an unknown path throws instead of adding an entry.
    std::map<std::wstring, std::wstring> labels;

    unsigned int getDriveType(wchar_t const* path) override { return labels.contains(path) ? 2 : 3; }
    void getVolumeLabel(ZuString& out, wchar_t const* path) override { out = labels.at(path).c_str(); }
    void setVolumeLabel(wchar_t const* path, wchar_t const* label) override { labels.at(path) = label; }
};

// Puts the wanted medium in.
class MediaChanger : public SegmentFinder {
public:
    explicit MediaChanger(std::vector<std::wstring> folders) : folders_(std::move(folders)) {}

    // The segment ~0U stands for the last medium. With three folders, 0 gives the first, 2 and ~0U
    // give the third, and 3 is answered with 1 and no folder. The test for ~0U has to come first,
    // because as a number it would be out of range as well.
    unsigned int onNeedSegment(unsigned int segment, unsigned int, wchar_t const*, ZuString& folder) override
    {
        if (segment != ~0U && segment >= folders_.size())
            return 1;
        folder = ZuString(std::wstring_view(segment == ~0U ? folders_.back() : folders_[segment]));
        return 0;
    }

private:
    std::vector<std::wstring> folders_;
};

// Stands in front of an archive as its unpacker. getSize and save both go by code, so the
// announced size is that of the bytes written. The exit in it keeps a shell from running on into
// the archive data.
class Program : public ZuCounted<ZuSfxEngine> {
public:
    static constexpr std::string_view code = "#!/bin/sh\necho an unpacker\nexit\n";

    void* getInterface(unsigned int id) override { return partOf<ZuSfxEngine>(this, id); }
    unsigned long long getSize() override { return code.size(); }
    void save(ZuStream* out) override { out->write(code.data(), code.size()); }
};

} // namespace

TEST_F(ZipVolumes, FollowTheProgramThatUnpacksThem)
{
    Files const files = {{"noise", incompressible(250'000)}, {"text", compressible(10'000)}};
    // Size 0 makes a single file that begins with the program. With 100,000 the noise of 250,000
    // bytes needs three volumes: test.exe, test.z02 and test.zip.
    for (unsigned long long const segmentSize : {0, 100'000}) {
        SCOPED_TRACE(segmentSize);
        ZuPtr<ZuArchiveContext> const context = contextWithFinder();
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setSegmentSize(segmentSize);
        options->setSfxEngine(makeObject<Program>(), nullptr);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content, itemOptions());
        ASSERT_TRUE(writer->saveFile(context, 0));
        // The volume with the program is called test.exe and takes the place of test.z01, so the
        // numbers go on with test.z02.
        std::filesystem::path const first = segmentSize == 0 ? archive : folder / "test.exe";
        EXPECT_TRUE(readFile(first).starts_with(Program::code));
        EXPECT_EQ(std::filesystem::exists(folder / "test.z02"), segmentSize != 0);
        EXPECT_EQ(difference(readAll(contextWithFinder()), files), "");
        std::filesystem::path const copy = folder / "copy.exe";
        ZuPtr<ZuArchiveOptions> const keeping = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        // Without a segment size of its own, the copy is one file. It gets no engine either, so
        // the program at its front has to come from the source.
        keeping->setFlags(ZuArchiveOption::keepSelfExtractor);
        zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr)
            ->save(context, wide(copy).c_str(), nullptr, keeping, nullptr, ZU_SORT_NONE);
        EXPECT_TRUE(readFile(copy).starts_with(Program::code));
        if (segmentSize == 0) {
            CommandResult const test = runCommand("unzip -t " + quoted(archive));
            EXPECT_EQ(test.status, 0) << test.output;
            // The next round writes volumes, and its test.zip shall not be this one.
            std::filesystem::remove(archive);
        }
    }
}

// The signature stands behind the headers, which may lie in several volumes.
TEST_F(ZipVolumes, SignedOnesAreGenuine)
{
    using ZuAuthMethod::signEverything;
    // The text that opening the archive has to log, and after that each extraction, character for
    // character.
    constexpr char const* genuine = "21=0 22=40 20(Anna)=0 ";

    TestCertificate const anna = makeCertificate({.subject = {{NID_commonName, "Anna"}}});
    // A single header fits into one volume with ease; 700 of them make a directory of more than
    // 30,000 bytes before the signature.
    for (unsigned int const count : {1, 700}) {
        SCOPED_TRACE(count);
        ZuPtr<ZuArchiveContext> const context = contextWithFinder();
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setSegmentSize(100'000);
        options->setAuthMethod(signEverything);
        options->addSignature(anna.object(true), ZU_HASH_SHA256, nullptr, 0);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        // The first item fills three volumes and leaves about 50,000 bytes for a fourth, so
        // test.z03 exists even when it is the only item.
        for (unsigned int i = 0; i < count; ++i)
            add(context, writer, std::to_wstring(i), incompressible(i == 0 ? 350'000 : 10), itemOptions());
        ASSERT_TRUE(writer->saveFile(context, 0));
        EXPECT_TRUE(std::filesystem::exists(folder / "test.z03"));

        // Joins the context after saving, so the log holds nothing but what reading reports.
        ZuPtr<ReportLog> const reports = makeObject<ReportLog>();
        context->addProgressListener(reports);
        context->setSplitListener(makeObject<SegmentFinder>());
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        // One round more than there are items, because each looks at the report of the step
        // before. With one item, round 0 checks the opening and extracts, and round 1 checks that
        // extraction. Emptying the text in the same step keeps reports from adding up.
        for (unsigned int i = 0; i <= count; ++i) {
            ASSERT_EQ(std::exchange(reports->text, ""), genuine) << i;
            if (i < count)
                reader->extractToStream(context, reader->getItem(i, ZuItemFlag::any), makeObject<TestStream>(),
                                        ZuExtractFlag::verify);
        }
        CommandResult const files = runCommand("7z x -y -o" + quoted(folder / "out") + " " + quoted(archive) + "; ls " +
                                               quoted(folder / "out") + " | wc -l");
        // The line break in front keeps 1700 from passing for 700. A signature unpacked as a file
        // would raise the count as well.
        EXPECT_TRUE(files.output.ends_with("\n" + std::to_string(count) + "\n")) << files.output;
        // Volumes left from this round could make the next one find a test.z03 it hasn't written.
        for (auto const& file : std::filesystem::directory_iterator(folder.path()))
            std::filesystem::remove_all(file);
    }
}

TEST_F(ZipVolumes, SpanRemovableMedia)
{
    // Holds on to the real file system while the global pointer names another; the last line of
    // the test puts it back.
    ZuPtr<FileSystem> const real = g_pFileSystem;
    ZuPtr<Media> const media = makeObject<Media>();
    g_pFileSystem = media;
    std::vector<std::wstring> folders;
    for (char const* const name : {"one", "two", "three"}) {
        std::filesystem::create_directory(folder / name);
        // The slash belongs to the key: Media compares paths as text, and the same string is later
        // handed out by MediaChanger.
        folders.push_back(wide(folder / name) + L"/");
        media->labels[folders.back()] = L"";
    }
    Files const files = {{"noise", incompressible(250'000)}, {"text", compressible(10'000)}};
    ZuPtr<ZuArchiveContext> context = newContext();
    context->setSplitListener(makeObject<MediaChanger>(folders));
    {
        // Stream and writer end with this block, before labels are compared and volumes read.
        ZuPtr<ZuStream> const output =
            ZipMultiStream::create(context, (folders[0] + L"test.zip").c_str(), nullptr, 100'000,
                                   +MultiStream::writing | +ZipMultiStream::spanned, nullptr, nullptr);
        ZuPtr<ZuCreateArchive> const writer = zuCreateArchiveStream(session, context, output, ZU_ARCHIVE_ZIP, nullptr);
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content, itemOptions());
        EXPECT_TRUE(writer->save(context));
    }
    // 250,000 bytes at 100,000 for each medium take all three, and the labels count from 001 in
    // the order of the folders.
    EXPECT_EQ(media->labels,
              (std::map<std::wstring, std::wstring>{
                  {folders[0], L"DAVOVO# 001"}, {folders[1], L"DAVOVO# 002"}, {folders[2], L"DAVOVO# 003"}}));
    // Reading starts at the last medium, whose file has the name that was given for the first. A
    // new MediaChanger hands out the other two.
    archive = folder / "three" / "test.zip";
    context = newContext();
    context->setSplitListener(makeObject<MediaChanger>(folders));
    EXPECT_EQ(difference(readAll(context), files), "");
    EXPECT_TRUE(zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr)->getArchiveFlags() &
                ZuArchiveFlag::spanned);
    g_pFileSystem = real;
}

TEST_F(ZipVolumes, AreJoinedByOthersAndReadAgain)
{
    // All volumes are written front to back, so it makes no difference to ask for that.
    for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
        SCOPED_TRACE(flags);
        Files const files = writeSplit(100'000, 3000, flags);
        // Archives in several volumes begin with this marker, ahead of the first local header.
        EXPECT_EQ(readFile(folder / "test.z01").substr(0, 4), "PK\7\b");
        // This has to come before the next command, whose whole.zip is larger than any volume may
        // be.
        for (auto const& entry : std::filesystem::directory_iterator(folder.path()))
            EXPECT_LE(entry.file_size(), 100'000U) << entry.path();
        // The zip program has to find every volume to join them, and 7z then checks both the
        // joined file and the volumes themselves. The password is for the noise, the one encrypted
        // item.
        CommandResult const joined = runCommand("cd " + quoted(folder.path()) +
                                                " && zip -q -s 0 test.zip --out whole.zip && 7z t whole.zip '-p" +
                                                std::string(password) + "' && 7z t test.zip '-p" + password + "'");
        EXPECT_EQ(joined.status, 0) << joined.output;
        EXPECT_EQ(difference(readAll(contextWithFinder()), files), "");
        // Removes whole.zip as well as the volumes, so that the next round finds its names free.
        for (auto const& entry : std::filesystem::directory_iterator(folder.path()))
            std::filesystem::remove(entry);
    }
}

TEST_F(ZipVolumes, OfOthersAreReadAndLookedForElsewhere)
{
    // In volumes of 65,536 bytes the first file runs through four of them and into a fifth, so
    // test.z03 lies in the midst of it.
    Files const files = {{"a", incompressible(300'000)}, {"b", compressible(400'000)}};
    for (auto const& [name, content] : files)
        writeFile(folder / name, content);
    CommandResult const made = runCommand("cd " + quoted(folder.path()) + " && zip -q -s 64k test.zip a b");
    ASSERT_EQ(made.status, 0) << made.output;
    EXPECT_EQ(difference(readAll(contextWithFinder()), files), "");

    std::filesystem::create_directory(folder / "elsewhere");
    std::filesystem::rename(folder / "test.z03", folder / "elsewhere" / "test.z03");
    // How many volumes follow depends on how small the second file gets, so those that exist are
    // copied. The first folder then lacks test.z03 alone, while the other has it and all behind
    // it.
    for (int i : {4, 5, 6}) {
        std::string const name = "test.z0" + std::to_string(i);
        if (std::filesystem::exists(folder / name))
            std::filesystem::copy(folder / name, folder / "elsewhere" / name);
    }
    std::filesystem::copy(folder / "test.zip", folder / "elsewhere" / "test.zip");
    EXPECT_EQ(difference(readAll(contextWithFinder(folder / "elsewhere")), files), "");
    // Without it the rest of the archive can't come out as if it were whole.
    std::filesystem::remove(folder / "elsewhere" / "test.z03");
    // The finder has no other folder to look in now. Nothing is said of "b", whose data lie behind
    // the gap.
    Files const found = readAll(contextWithFinder());
    EXPECT_FALSE(found.contains("a"));
}

TEST_F(ZipVolumes, OfAnAbandonedArchiveAreRemoved)
{
    ZuPtr<ZuArchiveContext> const context = contextWithFinder();
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setSegmentSize(100'000);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
    // Several volumes are full and closed by the time of the abort, so it isn't enough to remove
    // the one being written.
    add(context, writer, L"noise", incompressible(700'000), itemOptions());
    writer->abort(context);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(ZipVolumes, LeaveNothingOnAFullDisk)
{
    ZuPtr<ZuArchiveContext> const context = contextWithFinder();
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setSegmentSize(100'000);
    // By default this signal ends the process when a file grows past the limit. Ignored, it lets
    // the write fail with an error that becomes an exception.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Less than the item and less than a segment, so the very first volume fails halfway. The hard
    // limit stays as it is, or the old value couldn't be set again without privileges.
    rlimit const limit{50'000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
    // The writer is a temporary that nobody aborts or saves; the volume has to be gone once it is
    // released.
    EXPECT_THROW(add(context, newArchive(context, options), L"noise", incompressible(70'000), itemOptions()),
                 ZuException);
    // The limit holds for the whole process, so it is lifted before anything else is checked.
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(ZipVolumes, DontGoIntoThemselves)
{
    std::filesystem::path const packed = folder / "packed";
    std::filesystem::create_directories(packed / "folder");
    std::string const noise = incompressible(300'000);
    writeFile(packed / "a", noise);
    writeFile(packed / "folder/z", noise);
    // The archive lies once beside "a" and once beside "z". Two files of 300,000 bytes make at
    // least six volumes, so finished ones are in the folder while it is still being packed.
    for (std::filesystem::path const& place : {packed, packed / "folder"}) {
        for (unsigned int const flags : {0U, +ZuArchiveFlag::threaded}) {
            archive = place / "test.zip";
            ZuPtr<ZuArchiveContext> const context = contextWithFinder();
            ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
            options->setSegmentSize(100'000);
            ZuPtr<ZuCreateArchiveFile> const writer =
                zuCreateArchiveFileEx(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr, options, flags);
            writer->addFile(context, wide(packed).c_str(), nullptr, nullptr, nullptr, nullptr, ZuAddFlag::recurse);
            ASSERT_TRUE(writer->saveFile(context, 0));
            // Any volume packed by mistake would be an item too many here.
            EXPECT_EQ(difference(readAll(contextWithFinder()), {{"packed/a", noise}, {"packed/folder/z", noise}}), "");
            for (auto const& entry : std::filesystem::directory_iterator(place)) {
                // Goes by the stem, as test.z01 and test.zip share it; the files to pack stay for
                // the next round.
                if (entry.path().stem() == "test")
                    std::filesystem::remove(entry.path());
            }
        }
    }
}

// "test" and "test.zip" both call their first volume "test.z01".
TEST_F(ZipVolumes, DontReplaceThoseOfAnotherArchive)
{
    // Its test.z01 is in the way of the copy, which is made from this very archive.
    Files const files = writeSplit(100'000);
    ZuPtr<ZuArchiveContext> const context = contextWithFinder();
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    // Differs from the size of the source, so a volume that was replaced couldn't fit in among the
    // others.
    options->setSegmentSize(70'000);
    std::wstring const copy = wide(folder / "test");
    try {
        zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr)
            ->saveCopy(context, copy.c_str(), nullptr, ZU_ARCHIVE_ZIP, options, nullptr, ZU_SORT_NONE);
        ADD_FAILURE() << "saved";
    } catch (ZuException const& failure) {
        EXPECT_EQ(failure.getStatus(), ZuStatus::alreadyExists);
    }
    EXPECT_FALSE(std::filesystem::exists(folder / "test"));
    // The source must still be whole, although it was open and shares the name of a volume with
    // the copy.
    EXPECT_EQ(difference(readAll(contextWithFinder()), files), "");
}

// The directory would still fit into the first volume, the file with the long name doesn't.
TEST_F(ZipVolumes, LackNoFileWhereTheNextNameIsTaken)
{
    std::filesystem::path const large = folder / "a", small = folder / std::string(250, 'b'),
                                taken = folder / "test.z01";
    // Of 100,000 bytes the data take 99,735 and the local header at least 31, so at most 234 are
    // left. A header with a name of 250 bytes needs 280 and has to go into the next volume,
    // whereas a directory entry and end record for "a" need about 70.
    writeFile(large, incompressible(99'735));
    writeFile(small, "small");
    writeFile(taken, "of another archive");
    ZuPtr<ZuArchiveContext> const context = contextWithFinder();
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setSegmentSize(100'000);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
    ASSERT_TRUE(writer->addFile(context, wide(large).c_str(), nullptr, nullptr, nullptr, nullptr, 0));
    // Either call may be the one that meets the taken name, so both stand in here.
    try {
        writer->addFile(context, wide(small).c_str(), nullptr, nullptr, nullptr, nullptr, 0);
        writer->saveFile(context, 0);
        ADD_FAILURE() << "saved";
    } catch (ZuException const& failure) {
        EXPECT_EQ(failure.getStatus(), ZuStatus::alreadyExists);
    }
    EXPECT_FALSE(std::filesystem::exists(archive));
    // Neither replaced by the second volume nor removed when the writer cleans up.
    EXPECT_EQ(readFile(taken), "of another archive");
}

// The disk fails for a moment behind a full volume, and the host goes on with the next item.
TEST_F(ZipVolumes, AreGivenUpWhereOneCantBeFinished)
{
    struct Disk : FileSystem {
        bool fails = true;
        void setFileStat(wchar_t const* path, ZuStat const& stat, unsigned int options) override
        {
            // The first call fails and every later one goes through, as exchange clears the flag
            // before the exception is thrown.
            if (std::exchange(fails, false))
                throw ZuFileException(ZuStatus::accessDenied, path, EACCES);
            FileSystem::setFileStat(path, stat, options);
        }
    };
    ZuPtr<FileSystem> const real = std::exchange(g_pFileSystem, makeObject<Disk>());
    ZuPtr<ZuArchiveContext> const context = contextWithFinder();
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setSegmentSize(100'000);
    // Gives the writer attributes to set on its files, which brings it to setFileStat. The upper
    // 16 bits hold a Unix mode, here that of a regular file with rw-r--r--.
    ZuStat stat(nullptr, ZuStatField::attributes);
    stat.setAttributes(0100644U << 16);
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, &stat, options);
    // Far too small to fill a volume, so this one doesn't meet the failure yet.
    add(context, writer, L"a", "a", itemOptions());
    EXPECT_THROW(add(context, writer, L"b", incompressible(300'000), itemOptions()), ZuException);
    // The disk works again, but "b" has left a gap. An archive that took this item could be saved
    // as if it were whole.
    EXPECT_THROW(add(context, writer, L"c", "c", itemOptions()), ZuException);
    g_pFileSystem = real;
    // The writer is still alive here, so the volumes must be gone before it is released.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

// Wherever the last volume ends, its directory is found by others.
TEST_F(ZipVolumes, KeepDirectoryAndEndTogether)
{
    constexpr std::size_t segmentSize = 70'000;

    for (std::size_t before = 0; before < 440; before += 20) {
        SCOPED_TRACE(before);
        // Volumes of one round go away with their folder, so test.z01 below can't be an older one.
        TemporaryFolder const own;
        archive = own / "test.zip";
        ZuPtr<ZuArchiveContext> const context = contextWithFinder();
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setSegmentSize(segmentSize);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        // Stored data keep their size, so the room behind them grows by 20 bytes each round: "b"
        // has 69,900 bytes at first and 69,480 at last. At first 37 bytes at most are left, too
        // few for two directory entries and the end record, which need 116 or more.
        Files const files = {{"a", "x"}, {"b", incompressible(segmentSize - before - 100)}};
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content, itemOptions(ZU_METHOD_STORE));
        ASSERT_TRUE(writer->saveFile(context, 0));
        EXPECT_EQ(difference(readAll(contextWithFinder()), files), "");
        // The file with the end record must hold at least one directory entry, too.
        EXPECT_NE(readFile(archive).find("PK\1\2"), std::string::npos);
        // Everything went into one file, so there is nothing to join.
        if (!std::filesystem::exists(own / "test.z01"))
            continue;
        CommandResult const joined =
            runCommand("cd " + quoted(own.path()) + " && zip -q -s 0 test.zip --out whole.zip && unzip -t whole.zip");
        EXPECT_EQ(joined.status, 0) << joined.output;
    }
}

TEST_F(ZipVolumes, RecordsAreFoundFromAnyOfThem)
{
    writeSplit(100'000, 1);
    ZuPtr<ZuArchiveContext> const context = contextWithFinder();
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    ZuArchiveItem* const item = reader->findItem(L"many/0", ZuItemFlag::file);
    // Each row asks for a record and names the four bytes it begins with: local header, directory
    // entry or end record. Rows that aren't of the item pass null for it.
    constexpr struct {
        bool ofItem;
        unsigned int which;
        std::string_view signature;
    } records[] = {{true, 0, "PK\3\4"}, {true, 0x1000, "PK\1\2"}, {false, 0x1000, "PK\1\2"}, {false, 0x2000, "PK\5\6"}};
    for (auto const& [ofItem, which, signature] : records) {
        // Without a target the item is only checked. It takes the reader to the volume with the
        // item's data in every round, so the record has to be found from there.
        reader->extractToStream(context, item, nullptr, ZuExtractFlag::verify);
        ZuPtr<ZuStream> const stream =
            interfaceOf<ZuZipExtractArchive>(&*reader)->getArchiveStream(context, ofItem ? item : nullptr, which);
        std::string found(4, 0);
        stream->read(found.data(), found.size());
        EXPECT_EQ(found, signature) << ofItem << ' ' << which;
    }
}

// That one only holds the end of the directory.
TEST_F(ZipVolumes, GiveTheirItemsWithoutTheLastOne)
{
    Files const files = writeSplit(100'000);
    // 3000 directory entries take more than 160,000 bytes, so they don't fit into one volume and
    // none of the items' data are in the last.
    EXPECT_EQ(difference(readAll(contextWithFinder(), ZU_ARCHIVE_ZIP_LOCAL), files), "");
    std::filesystem::remove(archive);
    // Without the last volume, reading starts at the first and goes from one local header to the
    // next.
    archive = folder / "test.z01";
    EXPECT_EQ(difference(readAll(contextWithFinder(), ZU_ARCHIVE_ZIP_LOCAL), files), "");
}

// Documents are archives, too, and one of them ends near the end of nearly every volume.
TEST_F(ZipVolumes, AreNotTakenForAnArchiveInThem)
{
    write(nullptr, {{"inside", incompressible(3'000)}}, itemOptions());
    // A complete archive of a little more than 3,000 bytes, with an end record of its own. Sixty
    // of them fill more than one volume.
    std::string const document = readFile(archive);
    Files files;
    for (int i = 0; i < 60; ++i)
        files[std::to_string(i)] = document;
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setSegmentSize(100'000);
    finder = makeObject<SegmentFinder>();
    for (bool const program : {true, false}) {
        SCOPED_TRACE(program);
        // The program makes test.exe the first volume; without it that is test.z01. Both names
        // have to lead to the right archive.
        options->setSfxEngine(program ? makeObject<Program>() : ZuPtr<Program>(), nullptr);
        archive = folder / "test.zip";
        std::filesystem::remove(archive);
        // Stored, the signatures in the documents stay readable, and a search from the end of a
        // volume soon meets one.
        write(options, files, itemOptions(ZU_METHOD_STORE));
        // Keeps the path of the last volume for its removal and opens by the first from here on.
        std::filesystem::path const last = std::exchange(archive, folder / (program ? "test.exe" : "test.z01"));
        EXPECT_EQ(difference(readAll(newContext()), files), "");
        std::filesystem::remove(last);
        // Now the end records of documents are the only ones left, and none may be taken for that
        // of the archive.
        EXPECT_THROW(readAll(newContext()), ZuException);
    }
}

TEST_F(ZipVolumes, OpenByTheFirstOfThem)
{
    Files const files = writeSplit(100'000);
    std::filesystem::path const whole = std::exchange(archive, folder / "test.z01");
    EXPECT_EQ(difference(readAll(newContext()), files), "");
    // A damaged archive that is only called alike.
    std::filesystem::copy_file(archive, folder / "test");
    // It has the bytes of the first volume and the real ones lie beside it, but its name isn't
    // that of a volume.
    EXPECT_THROW(zuOpenArchiveFile(session, newContext(), wide(folder / "test").c_str(), ZU_ARCHIVE_ZIP, nullptr),
                 ZuException);

    // A volume goes missing when the archive is open already; who extracts is asked for it.
    std::wstring const path = wide(whole);
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, newContext(), path.c_str(), ZU_ARCHIVE_ZIP, nullptr);
    std::filesystem::create_directory(folder / "elsewhere");
    for (auto const& entry : std::filesystem::directory_iterator(folder.path())) {
        // Leaves out the new folder, which is an entry of the same directory.
        if (entry.is_regular_file())
            std::filesystem::rename(entry.path(), folder / "elsewhere" / entry.path().filename());
    }
    ZuPtr<ZuArchiveContext> const context = contextWithFinder(folder / "elsewhere");
    ZuPtr<TestStream> const target = makeObject<TestStream>();
    // The noise runs through several volumes, so the finder of this context is needed; the one
    // that opened the archive had no such folder.
    reader->extractToStream(context, reader->findItem(L"noise", ZuItemFlag::any), target, ZuExtractFlag::verify);
    EXPECT_TRUE(target->data == files.at("noise"));
}
