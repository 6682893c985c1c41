// What archives hold that is damaged, hostile or merely odd.

#include "archive/extract_archive.h"
#include "helpers/test_stream.h"
#include "zip/reader/zip_extract_archive.h"
#include "zip/zip_fixture.h"

#include <Brimcore/archive/split_archive_listener.h>

#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace {

// The single quotes keep the shell from splitting or expanding a path in the commands below. The
// path itself must hold no single quote, as that would end the quoting early.
std::string quoted(std::filesystem::path const& path)
{
    return "'" + path.native() + "'";
}

// Passes for a reader of another format.
class ForeignReader : public ZipExtractArchive {
public:
    // Parsing stays that of ZipExtractArchive; only the answer about the format differs. A writer
    // that copies from this reader is thus told that the source is no ZIP.
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_TAR; }
};

// Refuses whatever it is asked, by returning 1, where SegmentFinder returns 0 once it has named a
// folder.
class NoFurtherVolumes : public ZuCounted<ZuSplitArchiveListener> {
public:
    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int onNeedSegment(unsigned int, unsigned int, wchar_t const*, ZuString&) override { return 1; }
    unsigned int onMediaProblem(unsigned int) override { return 1; }
    unsigned int onMediaInUse(wchar_t const*, bool&) override { return 1; }
};

class ZipFaults : public ZipTest {
protected:
    // Opens any path with a fresh context, whereas readAll is tied to the fixture's archive.
    ZuPtr<ZuExtractArchiveFile> open(std::filesystem::path const& path)
    {
        return zuOpenArchiveFile(session, newContext(), wide(path).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    }

    // Runs the script inside the test's folder, so relative names such as source.zip land beside
    // the archive. A failed assert in the script gives a status other than 0 and so fails the
    // test. ASSERT_EQ leaves only this helper, though: the calling test runs on.
    void python(std::string const& script)
    {
        writeFile(folder / "make.py", script);
        CommandResult const made = runCommand("cd " + quoted(folder.path()) + " && python3 make.py");
        ASSERT_EQ(made.status, 0) << made.output;
    }
};

} // namespace

TEST_F(ZipFaults, PipesWithContentAreFiles)
{
    // Given "-", zip reads its standard input and names the entry "-" too. The entry has to come
    // out as a regular file, since readAll collects nothing else.
    CommandResult const made = runCommand("cd " + quoted(folder.path()) + " && printf hello | zip -q test.zip -");
    ASSERT_EQ(made.status, 0) << made.output;
    EXPECT_EQ(difference(readAll(newContext()), {{"-", "hello"}}), "");
}

TEST_F(ZipFaults, AbandonedArchivesTakeNothingElseAlong)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    // The link dangles at first, so target.zip can only come from the writer. Aborting has to
    // remove that file and yet leave the link. The link is checked with is_symlink, because exists
    // would follow it and report false.
    std::filesystem::create_symlink("target.zip", archive);
    newArchive(context)->abort(context);
    EXPECT_FALSE(std::filesystem::exists(folder / "target.zip"));
    EXPECT_TRUE(std::filesystem::is_symlink(archive));

    // This removes the link itself, so the next writer creates a plain file under that name.
    std::filesystem::remove(archive);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    writeFile(folder / "other", "somebody else's");
    // The rename puts a different file under the archive's name while the writer is still at work.
    // Aborting must not delete by name alone, or the stranger's file would be lost.
    std::filesystem::rename(folder / "other", archive);
    writer->abort(context);
    EXPECT_EQ(readFile(archive), "somebody else's");

    // Only an administrator can make devices, and lose them.
    std::filesystem::remove(archive);
    // Users who may not create devices leave here with the test passed; the checks above have
    // already run for them.
    if (::mknod(archive.c_str(), S_IFCHR | 0600, makedev(1, 3)) != 0)
        return;
    for (unsigned long long const segmentSize : {0, 100'000}) {
        context->setSplitListener(makeObject<NoFurtherVolumes>());
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setSegmentSize(segmentSize);
        // Either outcome is allowed, a refusal to write to the device or a normal abort. Only the
        // survival of the device counts.
        try {
            newArchive(context, options)->abort(context);
        } catch (ZuException const&) {
        }
        EXPECT_TRUE(std::filesystem::is_character_file(archive)) << segmentSize;
    }
}

TEST_F(ZipFaults, CommentsWithoutRoomFailAlone)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    // ZIP keeps the length of a comment in 16 bits, so 65,535 one-byte characters just fit and one
    // more doesn't.
    for (std::size_t const length : {65'535, 65'536}) {
        ZuStat stat = fileStat(L"a" + std::to_wstring(length), 0);
        stat.setComment(std::wstring(length, L'c').c_str());
        if (length == 65'535)
            writer->addItem(context, stat, nullptr, nullptr, itemOptions());
        else
            EXPECT_THROW(writer->addItem(context, stat, nullptr, nullptr, itemOptions()), ZuException);
    }
    // The archive's own comment has the same limit. After both refusals the writer must still be
    // able to save, and the result must hold a65535 alone, with no trace of the rejected item.
    EXPECT_THROW(writer->setComment(std::wstring(65'536, L'c').c_str()), ZuException);
    ASSERT_TRUE(writer->saveFile(context, 0));
    EXPECT_EQ(difference(readAll(newContext()), {{"a65535", ""}}), "");
}

// As UTF-8 they are longer, and then may have no room any more.
TEST_F(ZipFaults, OldCommentsSurviveACopy)
{
    // Byte 0x82 is é in code page 437. In UTF-8 it takes two bytes, so 40,000 of them would grow
    // to 80,000 and exceed the 65,535 that a comment may have. Python would store a non-ASCII name
    // as UTF-8, so the script writes caf_ first and swaps the byte in afterwards. The length stays
    // the same, which keeps all offsets valid.
    python("import zipfile\n"
           "with zipfile.ZipFile('source.zip', 'w') as z:\n"
           "    i = zipfile.ZipInfo('caf_')\n"
           "    i.create_system = 0\n"
           "    i.comment = z.comment = b'\\x82' * 40000\n"
           "    z.writestr(i, b'x')\n"
           "bytes = open('source.zip', 'rb').read().replace(b'caf_', b'caf\\x82')\n"
           "open('source.zip', 'wb').write(bytes)\n");
    ZuPtr<ZuExtractArchiveFile> const reader = open(folder / "source.zip");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    writer->addExistingItem(context, reader, reader->getItem(0, ZuItemFlag::any), nullptr, nullptr, nullptr);
    writer->setComment(reader->getComment());
    ASSERT_TRUE(writer->saveFile(context, 0));
    // Python shows comments as raw bytes, so this proves that both still have their 40,000 old
    // bytes, while the name must decode to café.
    python("import zipfile\n"
           "z = zipfile.ZipFile('test.zip')\n"
           "i = z.infolist()[0]\n"
           "assert i.filename == 'caf\\u00e9' and i.comment == z.comment == b'\\x82' * 40000\n"
           "assert z.read(i) == b'x'\n");
    EXPECT_EQ(difference(readAll(newContext()), {{"café", "x"}}), "");
}

TEST_F(ZipFaults, CopiesFromOtherFormatsAreChecked)
{
    write(nullptr, {{"damaged", incompressible(5000)}, {"good", compressible(5000)}}, itemOptions());
    std::string bytes = readFile(archive);
    // Files is a sorted map, so "damaged" is written first. Its 5000 random bytes hardly shrink,
    // which puts offset 2000 well inside its data and far from "good". A single flipped bit leaves
    // the headers readable and spoils only the content.
    bytes[2000] ^= 1;
    writeFile(folder / "foreign", bytes);
    // The reader is set up by hand, because zuOpenArchiveFile offers no way to pass in a class of
    // one's own. The stream has to be in place before the directory can be loaded from it.
    ZuPtr<ForeignReader> const reader = makeObject<ForeignReader>();
    reader->initialize(session, nullptr, nullptr, nullptr, nullptr);
    reader->initializeStream(zuCreateFileStream(wide(folder / "foreign").c_str(), 1, 1, 3));
    reader->loadDirectory(nullptr);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    auto const copy = [&](wchar_t const* name) {
        writer->addExistingItem(context, reader, reader->findItem(name, ZuItemFlag::any), nullptr, nullptr, nullptr);
    };
    // The damage must be noticed during the copy, not when someone reads the new archive. The
    // writer has to stay usable afterwards, and the final comparison would report any remains of
    // the failed item.
    EXPECT_THROW(copy(L"damaged"), ZuException);
    copy(L"good");
    ASSERT_TRUE(writer->saveFile(context, 0));
    EXPECT_EQ(difference(readAll(newContext()), {{"good", compressible(5000)}}), "");
}

// A small archive could fill any disk with an entry that the listing shows as harmless.
TEST_F(ZipFaults, NothingIsWrittenBeyondTheStatedSize)
{
    // In a ZIP directory header the uncompressed size starts at byte 24, after the signature,
    // versions, flags, method, time, checksum and compressed size. It has four bytes, lowest
    // first, so 10 becomes 10, 0, 0, 0.
    constexpr unsigned int sizeField = 24, stated = 10;
    // Each method has a decoder of its own, and each has to stop at the limit.
    for (ZU_COMPRESS_METHOD const method : {ZU_METHOD_DEFLATE, ZU_METHOD_BZIP2, ZU_METHOD_LZMA, ZU_METHOD_PPMD}) {
        SCOPED_TRACE(method);
        write(nullptr, {{"a", compressible(1'000'000)}}, itemOptions(method));
        std::string bytes = readFile(archive);
        bytes.replace(bytes.find("PK\1\2") + sizeField, 4, std::string{stated, 0, 0, 0});
        writeFile(archive, bytes);
        // readAll leaves out entries that were logged as failures, so an empty result means that
        // the entry didn't pass as intact.
        EXPECT_TRUE(readAll(newContext()).empty());

        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuExtractArchiveFile> const reader = open(archive);
        ZuPtr<TestStream> const target = makeObject<TestStream>();
        reader->extractToStream(context, reader->getItem(0, ZuItemFlag::any), target, ZuExtractFlag::verify);
        // The checksum still belongs to the full million bytes, so the ten that are let through
        // can't match it. The stream shows that exactly those ten arrived, which the files left
        // out by readAll could not.
        EXPECT_EQ(ownContext(context)->takeCheckResult(), ZuStatus::wrongCheckValue);
        EXPECT_EQ(target->data.size(), stated);
    }
}

TEST_F(ZipFaults, FolderInWhichTheArchiverStoodIsNoEntry)
{
    writeFile(folder / "a", "x");
    // Archiving "." makes bsdtar store an entry for the folder itself besides the file. The
    // archive lies in that same folder and is excluded so that it doesn't take in itself. Only "a"
    // may be counted.
    CommandResult const made =
        runCommand("cd " + quoted(folder.path()) + " && bsdtar --format zip -cf test.zip --exclude test.zip .");
    ASSERT_EQ(made.status, 0) << made.output;
    EXPECT_EQ(open(archive)->itemCount(ZuItemFlag::any, true), 1U);
}

TEST_F(ZipFaults, NamedPipesAreReadFrontToBack)
{
    Files const files = {{"a", compressible(100'000)}, {"b", "x"}};
    write(nullptr, files, itemOptions());
    std::filesystem::rename(archive, folder / "source.zip");
    ASSERT_EQ(::mkfifo(archive.c_str(), 0600), 0);
    // Opening a pipe for writing blocks until someone reads, so cat has to run beside the test.
    // The reader can't seek to the directory at the end and gets each byte just once.
    std::FILE* const feeder = ::popen(("cat " + quoted(folder / "source.zip") + " > " + quoted(archive)).c_str(), "r");
    EXPECT_EQ(difference(readAll(newContext()), files), "");
    // This waits for cat, whose status is 0 only if it could write the whole archive into the
    // pipe.
    EXPECT_EQ(::pclose(feeder), 0);
}

// Deflated, thousands of headers take as much room as one. Nobody may open a small file and find his memory full.
TEST_F(ZipFaults, DirectoriesDontOutgrowTheirArchive)
{
    // The scripts build ZIP64 archives that consist of a directory and zero bytes in front as
    // padding. Unpacked, names.zip has 3000 headers with names of some 4000 bytes, about 12 MB;
    // fields.zip has 600 with 65,000 bytes of extra data, about 39 MB; entries.zip has 50,000 tiny
    // ones. plain.zip isn't deflated, but each of its 1000 names opens 1901 nested folders,
    // 1,901,000 in all.
    python("import struct, zlib\n"
           "def header(name, extra=b''):\n"
           "    return struct.pack('<4s6H3L5H2L', b'PK\\1\\2', 20, 20, 0, 0, 0, 33, 0, 0, 0, len(name), len(extra),\n"
           "                       0, 0, 0, 0, 0) + name + extra\n"
           "def end(offset, directory, count, coding=b''):\n"
           "    record = struct.pack('<2H2L4Q', 65, 62, 0, 0, count, count, len(directory), offset) + coding\n"
           "    at = offset + len(directory)\n"
           "    return (struct.pack('<4sQ', b'PK\\6\\6', len(record)) + record + struct.pack('<4sLQL', b'PK\\6\\7', 0, "
           "at, 1) +\n"
           "            struct.pack('<4s4H2LH', b'PK\\5\\6', 0, 0, 0, 65535, len(directory), offset, 0))\n"
           "def coded(name, headers, padding):\n"
           "    plain = b''.join(headers)\n"
           "    c = zlib.compressobj(9, zlib.DEFLATED, -15)\n"
           "    packed = c.compress(plain) + c.flush()\n"
           "    coding = struct.pack('<HQQ5H', 8, len(packed), len(plain), 0, 0, 0, 1, 0)\n"
           "    open(name, 'wb').write(bytes(padding) + packed + end(padding, packed, len(headers), coding))\n"
           "folders = [header(b'a/' * 2000 + b'%d' % i) for i in range(3000)]\n"
           "coded('names.zip', folders, 0)\n"
           "coded('entries.zip', [header(b'%d' % i) for i in range(50000)], 20000)\n"
           "coded('fields.zip', [header(b'%d' % i, b'\\0' * 65000) for i in range(600)], 30000)\n"
           "coded('good.zip', [header(b'%d' % i) for i in range(600)], 30000)\n"
           "unique = [header(b'%d/' % i + b'a/' * 1900) for i in range(1000)]\n"
           "plain = b''.join(unique)\n"
           "open('plain.zip', 'wb').write(plain + end(0, plain, len(unique)))\n");
    // The second value is a bound, not an exact count: the reader may keep what it had read before
    // it gave up. Opening succeeds all the same, and the damage shows in the load status.
    for (auto const& [name, most] : {std::pair("names.zip", 100U), {"entries.zip", 2000U}, {"fields.zip", 100U}}) {
        ZuPtr<ZuExtractArchiveFile> const reader = open(folder / name);
        EXPECT_LT(reader->itemCount(ZuItemFlag::file, true), most) << name;
        EXPECT_EQ(interfaceOf<ExtractArchive>(static_cast<ZuExtractArchive*>(reader))->getLoadStatus(),
                  ZuStatus::damagedDirectory);
    }
    // The counterpart: a deflated directory of modest size must be read in full, so the limit
    // can't simply reject compressed directories.
    EXPECT_EQ(open(folder / "good.zip")->itemCount(ZuItemFlag::file, true), 600U);
    EXPECT_LT(open(folder / "plain.zip")->itemCount(ZuItemFlag::folder, true), 300'000U);
}

// Which extra fields an archive has is the caller's choice; what it holds mustn't depend on that.
TEST_F(ZipFaults, LinksFoldersAndNamesSurviveEveryChoiceOfExtraFields)
{
    // The values 0 to 7 cover each combination of the three lowest bits.
    for (unsigned short mode = 0; mode < 8; ++mode) {
        SCOPED_TRACE(mode);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setExtraData(mode);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        add(context, writer, L"été", "x", itemOptions());
        ZuStat stat(L"link", ZuStatField::name);
        // 0120777 is the Unix mode of a symbolic link. ZIP keeps such modes in the upper 16 bits
        // of the attributes, hence the shift.
        stat.setAttributes(0120777u << 16);
        stat.setLinkCount(1);
        stat.setLinkName(L"été");
        writer->addItem(context, stat, nullptr, nullptr, itemOptions());
        // Without attributes of its own.
        ZuStat folderStat(L"empty", ZuStatField::name | ZuStatField::modifyDate);
        writer->addFolder(context, folderStat, nullptr, itemOptions());
        ASSERT_TRUE(writer->saveFile(context, 0));
        ZuString target;
        ZuPtr<ZuExtractArchiveFile> const reader = open(archive);
        // The folder was added without attributes, so its kind has to be recognised by other
        // means.
        EXPECT_TRUE(reader->findItem(L"empty", ZuItemFlag::folder));
        auto* const link = interfaceOf<ZuSHLink>(reader->findItem(L"link", ZuItemFlag::any));
        ASSERT_TRUE(link);
        EXPECT_EQ(link->getLinkInfo(target), +ZU_LINK_SYMBOLIC);
        EXPECT_EQ(target, L"été");
        // With the lowest bit set, unzip must arrive at the same name as well. ls runs only if
        // unzip succeeded, and the line breaks around the name demand a whole line.
        if (mode & 1) {
            CommandResult const listed = runCommand("LC_ALL=C.UTF-8 unzip -o -d " + quoted(folder / "out") + " " +
                                                    quoted(archive) + " && ls " + quoted(folder / "out"));
            EXPECT_NE(listed.output.find("\nété\n"), std::string::npos) << listed.output;
            // Otherwise a file from this round could satisfy the check of a later one.
            std::filesystem::remove_all(folder / "out");
        }
    }
}
