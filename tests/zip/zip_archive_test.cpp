/*
 * Lets the library write, read and copy ZIP archives and compares the outcome with the contents
 * that went in. What it writes is also judged by unzip, 7z, bsdtar or Python, and archives that
 * such tools make are read in turn. Tests of copies open a source, hand its items to a new writer,
 * as they are or encoded anew, and read the result with readAll. The fixture's archive path says
 * where newArchive writes and where readAll looks, so a source has to lie elsewhere before the
 * copy is begun. Damaged, cut and oddly dated archives have to fail or come out whole.
 */
#include "zip/zip_fixture.h"

#include "archive/archive_context.h"
#include "helpers/cancelling_listener.h"
#include "zip/reader/zip_extract_archive.h"

#include <zlib.h>

#include <algorithm>

namespace {

// Single quotes keep the shell from touching spaces and special characters. The path itself must
// not contain one, as that would end the quoting.
std::string quoted(std::filesystem::path const& path)
{
    return "'" + path.native() + "'";
}

// Names and contents as Python's reader finds them, or its complaint.
std::string pythonsView(std::filesystem::path const& archive)
{
    // The script stands in double quotes for the shell, so it uses only single ones itself.
    // testzip compares the checksums and returns None when they fit. Each entry gives a line like
    // "empty|0|0", in the order of the names.
    return runCommand("python3 -c \"\n"
                      "import sys, zipfile, zlib\n"
                      "z = zipfile.ZipFile(sys.argv[1])\n"
                      "assert z.testzip() is None\n"
                      "for i in sorted(z.infolist(), key=lambda i: i.filename):\n"
                      "    print(i.filename, i.file_size, zlib.crc32(z.read(i)), sep='|')\n"
                      "\" " +
                      quoted(archive))
        .output;
}

// The parameter is the set of flags for the archive's options, which decides how the output is
// laid out.
class WrittenArchive : public ZipTest, public testing::WithParamInterface<unsigned int> {};

} // namespace

// Collects the kinds of input that a writer meets, such as empty, stored, of unknown size and
// wrongly announced, and has the archive confirmed by three other readers before its own.
TEST_P(WrittenArchive, IsReadByOtherTools)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setFlags(GetParam());
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
    Files const files = {{"empty", ""},
                         {"text.txt", compressible(300'000)},
                         {"noise.bin", incompressible(2'000'000)},
                         {"folder/deeper/name with spaces", "x"},
                         {"été/中文/Ω.txt", compressible(1000)}};
    for (auto const& [name, content] : files)
        add(context, writer, wideFromNative(name), content, itemOptions());
    add(context, writer, L"stored.txt", compressible(5000), itemOptions(ZU_METHOD_STORE));
    // The folder claims 4096 bytes, as folders on disk do, but has to be written with a size of 0,
    // which Python's line "lonely/|0|0" confirms.
    ZuStat folderStat = fileStat(L"lonely", 4096);
    writer->addFolder(context, folderStat, nullptr, itemOptions());
    // The size isn't known beforehand.
    ZuStat streamed(L"streamed.txt", ZuStatField::name);
    // Beginning the item hands back the stream to write to. Twenty pieces of 100,000 bytes give
    // the 2,000,000 that Python has to report.
    ZuPtr<ZuStream> out;
    writer->addItemBegin(context, streamed, nullptr, out, itemOptions());
    std::string const piece = compressible(100'000);
    for (int i = 0; i < 20; ++i)
        out->write(piece.data(), piece.size());
    // True keeps the item, while false, as in MayBeEmpty, drops it.
    writer->addItemEnd(context, true);
    // Files change while they are read.
    for (std::size_t const claimed : {10, 100'000'000}) {
        // One claim is far below the 1,500,000 bytes that the source delivers and one far above.
        // In both cases the archive must hold what was really read.
        ZuStat stat = fileStat(L"changing" + std::to_wstring(claimed), claimed);
        std::string content = incompressible(1'500'000);
        // The content is declared first and so outlives the stream over its buffer.
        ZuPtr<ZuStream> const source =
            zuCreateMemoryStream(reinterpret_cast<unsigned char*>(content.data()), content.size());
        writer->addItem(context, stat, nullptr, source, itemOptions());
    }
    writer->setComment(L"a comment, été");
    ASSERT_TRUE(writer->saveFile(context, 0));

    CommandResult const unzip = runCommand("unzip -t " + quoted(archive));
    EXPECT_EQ(unzip.status, 0) << unzip.output;
    CommandResult const sevenZip = runCommand("7z t " + quoted(archive));
    EXPECT_EQ(sevenZip.status, 0) << sevenZip.output;
    // The first letter is left out so that both spellings, "Warning" and "warning", are found. 7z
    // can warn and still end with status 0.
    EXPECT_EQ(sevenZip.output.find("arning"), std::string::npos) << sevenZip.output;
    std::string const found = pythonsView(archive);
    // Checksums are given only for the empty entries, where they are 0; for the others the size
    // has to do.
    for (auto const* const line : {"empty|0|0\n", "lonely/|0|0\n", "streamed.txt|2000000|", "été/中文/Ω.txt|1000|"})
        EXPECT_NE(found.find(line), std::string::npos) << found;

    // The folder isn't added here, because readAll returns files only.
    Files expected = files;
    expected["stored.txt"] = compressible(5000);
    expected["changing10"] = expected["changing100000000"] = incompressible(1'500'000);
    for (int i = 0; i < 20; ++i)
        expected["streamed.txt"] += piece;
    EXPECT_EQ(difference(readAll(newContext()), expected), "");
}

TEST_P(WrittenArchive, MayBeEmpty)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setFlags(GetParam());
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
    ZuStat stat(L"dropped", ZuStatField::name);
    ZuPtr<ZuStream> out;
    // What went out before its data can't be taken back.
    if (GetParam() != 0x80)
        writer->addItemBegin(context, stat, nullptr, out, itemOptions());
    // False throws the item away, so no entry remains. With 0x80 none was begun, and the call has
    // to put up with that.
    writer->addItemEnd(context, false);
    ASSERT_TRUE(writer->saveFile(context, 0));
    // An archive without entries consists of little more than its end record, and 7z must still
    // accept it.
    CommandResult const test = runCommand("7z t " + quoted(archive));
    EXPECT_EQ(test.status, 0) << test.output;
}

// As usual, without going back, and with every header before its data.
INSTANTIATE_TEST_SUITE_P(Outputs, WrittenArchive, testing::Values(0x00, 0x02, 0x80));

// Hosts show how far an item is: with a total of 0, one that a caller writes would be past its end from the start.
TEST_F(ZipTest, ItemsOfUnknownSizeHaveRoomForMore)
{
    // Notes the total with which each compression begins and passes over the other kinds of
    // progress.
    struct Totals : CancellingListener {
        std::vector<unsigned long long> seen;
        unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                   unsigned long long total) override
        {
            if (kind == ZU_PROGRESS_COMPRESS)
                seen.push_back(total);
            return 0;
        }
    };
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<Totals> const totals = makeObject<Totals>();
    // The listener has to be in place before the item begins, since that is when the total is
    // announced.
    context->addProgressListener(totals);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    ZuStat stat(L"item", ZuStatField::name);
    ZuPtr<ZuStream> out;
    writer->addItemBegin(context, stat, nullptr, out, itemOptions());
    out->write("text", 4);
    writer->addItemEnd(context, true);
    // Four bytes are written, but the total announced is 4,294,967,295. Comparing the whole list
    // also makes sure that compression began exactly once.
    EXPECT_EQ(totals->seen, std::vector<unsigned long long>{0xFFFFFFFF});
}

TEST_F(ZipTest, EncryptedItemsOpenWithTheirPasswordOnly)
{
    struct Scheme {
        ZU_ENCRYPT_METHOD method;
        unsigned int flags;
    };
    // The first member names its type, and from that the type of the list is deduced; the others
    // can then do with braces.
    for (Scheme const scheme :
         {Scheme{ZU_ENCRYPT_TRADITIONAL, 1}, {ZU_ENCRYPT_AES_256, 0x4101}, {ZU_ENCRYPT_AES_256, 1}}) {
        SCOPED_TRACE(testing::Message() << std::hex << scheme.method << ' ' << scheme.flags);
        Files files;
        // The sizes lie on and around 16, the block of AES, and around 4096 and 65,536, where an
        // error at the border of a buffer would show. The largest needs many buffers.
        for (std::size_t const size : {0, 1, 15, 16, 17, 4095, 4096, 65'535, 65'536, 65'537, 1'500'000})
            files["noise" + std::to_string(size)] = incompressible(size);
        files["text"] = compressible(2'000'000);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content,
                itemOptions(ZU_METHOD_DEFLATE, scheme.method, scheme.flags));
        // One item without encryption stands among the others, so that a wrong password can be
        // seen to close only what it should.
        add(context, writer, L"plain", "open to all", itemOptions());
        ASSERT_TRUE(writer->saveFile(context, 0));

        // The password is appended directly to the option, since 7z takes what follows -p without
        // a space.
        std::string const test = "7z t " + quoted(archive) + " -p";
        CommandResult const right = runCommand(test + "'" + password + "'");
        EXPECT_EQ(right.status, 0) << right.output;
        EXPECT_NE(runCommand(test + "wrong").status, 0);
        files["plain"] = "open to all";
        EXPECT_EQ(difference(readAll(newContext()), files), "");
        // One question must be enough for the whole archive, however many items are encrypted.
        EXPECT_EQ(answers->requests.size(), 1U);
        // The first answer is wrong, so the reader has to ask again and go on with the second.
        EXPECT_EQ(difference(readAll(newContext({"wrong", password})), files), "");
        files = {{"plain", "open to all"}};
        // An empty item may open too, as it has no content that a wrong password could spoil.
        // Neither item has to appear; only others are forbidden.
        for (auto const& [name, content] : readAll(newContext({"wrong"})))
            EXPECT_TRUE(name == "plain" || name == "noise0") << name;
    }
}

class HiddenDirectory : public ZipTest, public testing::WithParamInterface<unsigned int> {};

// Descriptors come behind the data, when the headers are long written.
INSTANTIATE_TEST_SUITE_P(Outputs, HiddenDirectory, testing::Values(0x00, 0x80));

// Looks for names, contents and checksums in the raw bytes of the archive, then makes sure that
// the password brings everything back.
TEST_P(HiddenDirectory, ShowsNothing)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setFlags(GetParam());
    // The directory is compressed and encrypted through an interface of its own, apart from the
    // options of the items.
    auto* const directory = interfaceOf<ZuArchiveOptionsCD>(static_cast<ZuArchiveOptions*>(options));
    directory->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, 1);
    directory->setCompressMethodID(ZU_METHOD_DEFLATE, 5, 0);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
    Files const files = {{"secret plans.txt", compressible(100'000)}, {"más.txt", "x"}};
    for (auto const& [name, content] : files)
        add(context, writer, wideFromNative(name), content, itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));

    std::string const bytes = readFile(archive);
    EXPECT_EQ(bytes.find("secret"), std::string::npos);
    EXPECT_EQ(bytes.find("line 1"), std::string::npos);
    for (auto const& [name, content] : files) {
        // The checksum of the plain content would let anyone test a guess at it. ZIP stores it
        // with the lowest byte first, which is also how a little-endian machine has it in memory:
        // 0x11223344 is looked for as 44 33 22 11.
        auto const checksum = ::crc32(0, reinterpret_cast<Bytef const*>(content.data()), content.size());
        EXPECT_EQ(bytes.find(std::string(reinterpret_cast<char const*>(&checksum), 4)), std::string::npos);
    }
    EXPECT_EQ(difference(readAll(newContext()), files), "");
    // With the directory closed not even a list of items can be had, so reading fails as a whole
    // instead of leaving out single items.
    EXPECT_THROW(readAll(newContext({"wrong"})), ZuException);
}

TEST_F(ZipTest, ArchivesOfOtherToolsAreRead)
{
    // A folder apart from the one for archives, so that the tools don't pack their own output.
    TemporaryFolder const source;
    Files const files = {{"text.txt", compressible(200'000)},
                         {"noise.bin", incompressible(70'000)},
                         {"empty", ""},
                         {"sub/été.txt", "ä"}};
    std::filesystem::create_directory(source / "sub");
    for (auto const& [name, content] : files)
        writeFile(source / name, content);
    // The old archive must go first: zip and 7z add to one that exists, and entries of the
    // previous command would hide what the next one does wrong.
    std::string const inSource = "cd " + quoted(source.path()) + " && rm -f " + quoted(archive) + " && ";
    std::string const target = quoted(archive);
    std::string const secret = " '-p" + std::string(password) + "' ";
    // Python gets an open file instead of a path, and the names are those found below the current
    // folder.
    std::string const python = "python3 -c \"\n"
                               "import os, sys, zipfile\n"
                               "with open(sys.argv[1], 'wb') as f:\n"
                               "    z = zipfile.ZipFile(f, 'w', zipfile.ZIP_DEFLATED)\n"
                               "    for d, _, names in os.walk('.'):\n"
                               "        for n in names: z.write(os.path.join(d, n))\n"
                               "    z.close()\n\" ";
    // The commands cover deflated and stored data, output to a pipe or file, Deflate64 and three
    // kinds of encryption. The last one puts 70,000 zero bytes in front, so the recorded offsets
    // are too small by that much. Its file x is made after packing and moved away, so it gets into
    // no archive.
    for (std::string const& command :
         {"zip -qr " + target + " .", "zip -qr0 " + target + " .",
          "zip -qrP '" + std::string(password) + "' " + target + " .", "zip -qr - . > " + target,
          "7z a -tzip " + target + " .", "7z a -tzip -mm=Deflate64 " + target + " .",
          "7z a -tzip -mem=AES128" + secret + target + " .", "7z a -tzip -mem=AES256" + secret + target + " .",
          "7z a -tzip -mem=ZipCrypto" + secret + target + " .", python + target,
          "zip -qr " + target + " . && { head -c 70000 /dev/zero; cat " + target + "; } > x && mv x " + target}) {
        SCOPED_TRACE(command);
        CommandResult const made = runCommand(inSource + command);
        // Going on would be pointless, because the command has removed the archive of the round
        // before.
        ASSERT_EQ(made.status, 0) << made.output;
        EXPECT_EQ(difference(readAll(newContext()), files), "");
    }
}

// Copies items of each kind of encryption in three ways, and the content must be the same after
// each of them.
TEST_F(ZipTest, CopiesOfItemsStayWhole)
{
    Files const files = {{"plain", compressible(100'000)},
                         {"traditional", compressible(70'000)},
                         {"strong", incompressible(70'000)},
                         {"large", incompressible(9'000'000)},
                         {"empty", ""}};
    std::filesystem::path const first = folder / "first.zip";
    std::swap(archive, const_cast<std::filesystem::path&>(first));
    ZuPtr<ZuArchiveContext> context = newContext();
    ZuPtr<ZuCreateArchiveFile> writer = newArchive(context);
    for (auto const& [name, content] : files)
        add(context, writer, wideFromNative(name), content,
            itemOptions(ZU_METHOD_DEFLATE, name == "traditional" ? ZU_ENCRYPT_TRADITIONAL
                                           : name == "strong"    ? ZU_ENCRYPT_AES_256
                                                                 : ZU_ENCRYPT_NONE));
    ASSERT_TRUE(writer->saveFile(context, 0));
    std::string const original = readFile(archive);
    // The path of the source is kept here, since the next line points the fixture to the copy.
    std::wstring const source = wide(archive);
    archive = folder / "second.zip";

    constexpr unsigned short raw = 0x1, encryptAgain = 0x1000, encodeAgain = 0x2000;
    for (unsigned short const how : {raw, encryptAgain, encodeAgain}) {
        SCOPED_TRACE(how);
        // Copying as it is takes no password.
        context = newContext(how == raw ? std::vector<std::string>() : std::vector<std::string>{password});
        // The reader uses the context of this round, so in the raw round there is no password it
        // could get.
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, context, source.c_str(), ZU_ARCHIVE_ZIP, nullptr);
        writer = newArchive(context);
        // These options ask for AES even in the raw round, where the data must nevertheless be
        // taken over as it stands.
        ZuPtr<ZuItemOptions> const options = itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_AES_256);
        options->setOptionFlags(how | 1);
        for (unsigned int i = 0; i < reader->itemCount(ZuItemFlag::any, true); ++i)
            writer->addExistingItem(context, reader, reader->getItem(i, ZuItemFlag::any), nullptr, nullptr, options);
        ASSERT_TRUE(writer->saveFile(context, 0));
        // The new context knows the password, which the copies still need, whether they kept their
        // encryption or got another.
        EXPECT_EQ(difference(readAll(newContext()), files), "");
        CommandResult const test = runCommand("7z t " + quoted(archive) + " '-p" + password + "'");
        EXPECT_EQ(test.status, 0) << test.output;
        if (how == raw) {
            std::string const copy = readFile(archive);
            // With 9,000,000 bytes "large" makes up nearly the whole archive, so the middle of the
            // file lies in its data. If those 10,000 bytes are in the copy too, they weren't
            // encoded again.
            EXPECT_NE(copy.find(original.substr(original.size() / 2, 10'000)), std::string::npos);
        }
    }
}

// The copy has the order of the tree, so that the source is read here and there.
TEST_F(ZipTest, CopiesStayWholeWhateverTheirOrder)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> writer = newArchive(context);
    Files files;
    for (unsigned int i = 0; i < 300; ++i) {
        // 101 and 300 have no common divisor, so each number from 0 to 299 comes up once: 0, 101,
        // 202, 3, 104 and so on.
        unsigned int const number = i * 101 % 300;
        // The sizes go up and down as well: item 207 has 207 * 97 % 20,000 = 79 bytes, and item 0
        // is empty.
        std::string const& content = files[std::to_string(number)] = incompressible(number * 97 % 20'000);
        add(context, writer, std::to_wstring(number), content, itemOptions(ZU_METHOD_STORE));
    }
    ASSERT_TRUE(writer->saveFile(context, 0));
    // The source moves out of the way, since the copy is written to the path it had.
    std::filesystem::rename(archive, folder / "source.zip");
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(folder / "source.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr);
    writer = newArchive(context);
    ZuPtr<ZuItemOptions> const asIs = itemOptions();
    // Setting the flags replaces the former ones. With neither compressCopies nor encryptCopies
    // among them the data is taken over without being decoded.
    asIs->setOptionFlags(ZuItemOption::storeFolders);
    for (unsigned int i = 0; i < reader->itemCount(ZuItemFlag::any, true); ++i)
        writer->addExistingItem(context, reader, reader->getItem(i, ZuItemFlag::any), nullptr, nullptr, asIs);
    ASSERT_TRUE(writer->saveFile(context, 0));
    EXPECT_EQ(difference(readAll(newContext()), files), "");
}

// Writers in the manner of Java compress even folders, and with more than 65,535 entries only ZIP64 records tell where
// the directory is. A program in front of the archive moves both.
TEST_F(ZipTest, ManyEntriesBehindAProgramAreReadAndCopied)
{
    // With the two folders that makes 65,602 entries, more than the 16 bits of the ordinary end
    // record can count.
    constexpr unsigned int fileCount = 65'600;

    // Deflating nothing still gives a few bytes, so "compressed/" is a folder with data, and
    // "full/" even has content. The 2 << 20 zero bytes, two megabytes, play the program in front.
    CommandResult const made =
        runCommand("python3 -c \"\n"
                   "import io, sys, zipfile\n"
                   "made = io.BytesIO()\n"
                   "with zipfile.ZipFile(made, 'w') as z:\n"
                   "    z.writestr('compressed/', b'', zipfile.ZIP_DEFLATED)\n"
                   "    z.writestr('full/', b'content')\n"
                   "    for i in range(int(sys.argv[2])): z.writestr(str(i), b'')\n"
                   "with open(sys.argv[1], 'wb') as f: f.write(bytes(2 << 20) + made.getvalue())\n\" " +
                   quoted(folder / "source.zip") + " " + std::to_string(fileCount));
    ASSERT_EQ(made.status, 0) << made.output;
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(folder / "source.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr);
    // The two folders aren't counted here, although they are entries like the files.
    EXPECT_EQ(reader->itemCount(ZuItemFlag::file, true), fileCount);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    ZuPtr<ZuItemOptions> const asIs = itemOptions();
    asIs->setOptionFlags(ZuItemOption::storeFolders);
    // Both odd folders and one ordinary file are enough for the copy, which unzip then has to
    // accept without complaint.
    for (wchar_t const* const name : {L"compressed", L"full", L"0"}) {
        ZuArchiveItem* const item = reader->findItem(name, ZuItemFlag::any);
        ASSERT_TRUE(item);
        writer->addExistingItem(context, reader, item, nullptr, nullptr, asIs);
    }
    ASSERT_TRUE(writer->saveFile(context, 0));
    CommandResult const unzip = runCommand("unzip -t " + quoted(archive));
    EXPECT_EQ(unzip.status, 0) << unzip.output;
}

// Some readers believe the local header, some the directory. Nobody may smuggle one past the other.
TEST_F(ZipTest, CopiesTellTheSameInBothHeaders)
{
    // The offsets are those in the local header. It begins at the start of the archive, so they
    // can be used as positions in the file.
    constexpr struct {
        char const* what;
        unsigned int offset;
    } cases[] = {{"version", 4}, {"method", 8}, {"date", 10}, {"check sum", 14}, {"size", 22}, {"name", 30}};

    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const first = newArchive(context);
    add(context, first, L"folder/plain", "content", itemOptions(ZU_METHOD_STORE));
    ASSERT_TRUE(first->saveFile(context, 0));
    std::string const original = readFile(archive);
    ZuPtr<ZuItemOptions> const asIs = itemOptions();
    asIs->setOptionFlags(ZuItemOption::storeFolders);
    // Writes the bytes as a source, copies its one item to a new archive and returns that archive
    // whole, so that two copies can be compared byte for byte.
    auto const copyOf = [&](std::string const& bytes) {
        writeFile(folder / "source.zip", bytes);
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, context, wide(folder / "source.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        ZuArchiveItem* const item = reader->findItem(L"folder/plain", ZuItemFlag::file);
        ZuStat stat;
        item->getStat(stat, ZuStatMode::fullName, nullptr);
        // The stat is filled completely and then reduced to its name, so everything else has to
        // come from the source.
        stat.setUsageMask(ZuStatField::name);
        writer->addExistingItem(context, reader, item, nullptr, &stat, asIs);
        writer->saveFile(context, 0);
        return readFile(archive);
    };
    // The copy of the undamaged archive is the measure. This works only as long as copying adds
    // nothing that changes between two runs, such as the current time.
    std::string const expected = copyOf(original);
    for (auto const& [what, offset] : cases) {
        std::string changed = original;
        // Flipping the lowest bit is enough to make the headers disagree: the method 0 becomes 1,
        // and the name begins with "g" instead of "f". The directory stays as it was, and the copy
        // must follow it.
        changed[offset] ^= 1;
        EXPECT_EQ(copyOf(changed), expected) << what;
    }
}

// Beside a name in an old encoding stands the right one, which readers of pipes go by.
TEST_F(ZipTest, RenamedCopiesHaveNoOldName)
{
    // The extra field holds a version byte, the checksum of the old name and the right name in
    // UTF-8: 1 + 4 + 5 bytes make the 10 given as its length, because "é" takes two. The checksum
    // ties it to the name in the header.
    CommandResult const made =
        runCommand("python3 -c \"\n"
                   "import struct, sys, zipfile, zlib\n"
                   "with zipfile.ZipFile(sys.argv[1], 'w') as z:\n"
                   "    i = zipfile.ZipInfo('caf_')\n"
                   "    i.extra = struct.pack('<HHBL', 0x7075, 10, 1, zlib.crc32(b'caf_')) + 'café'.encode()\n"
                   "    z.writestr(i, b'content')\n\" " +
                   quoted(folder / "source.zip"));
    ASSERT_EQ(made.status, 0) << made.output;
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(folder / "source.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr);
    // The item is found under the name in the extra field, not under the one in the header.
    ZuArchiveItem* const item = reader->findItem(L"café", ZuItemFlag::file);
    ASSERT_TRUE(item);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    // It says that the size is 0, and nothing else of the item.
    ZuStat stat;
    // The new name is the same as the old one in the header. If the extra field were copied, its
    // checksum would still fit and readers would go on showing "café".
    stat.setName(L"caf_");
    writer->addExistingItem(context, reader, item, nullptr, &stat, nullptr);
    ASSERT_TRUE(writer->saveFile(context, 0));
    // Through a pipe bsdtar can't jump to the directory at the end and has to go by what stands in
    // front of the data.
    EXPECT_EQ(runCommand("cat " + quoted(archive) + " | bsdtar -tf -").output, "caf_\n");
    EXPECT_EQ(difference(readAll(newContext()), {{"caf_", "content"}}), "");
}

TEST_F(ZipTest, CopiesOfCutItemsFail)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> writer = newArchive(context);
    add(context, writer, L"cut", incompressible(2'000'000), itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));
    std::string bytes = readFile(archive);
    // The size that the directory claims; there is far less.
    bytes.replace(bytes.find("PK\1\2") + 20, 4, std::string("\0\0\0\x70", 4));
    // The four bytes are read with the lowest first, so the directory now claims 0x70000000 bytes,
    // nearly 1.9 billion, for an item of about two million.
    writeFile(folder / "cut.zip", bytes);
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(folder / "cut.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr);
    writer = newArchive(context);
    // Both ways of copying are tried, as one takes the data over unseen and the other has to
    // decode it first.
    for (unsigned short const how : {ZuItemOption::storeFolders, ZuItemOption::encryptCopies}) {
        ZuPtr<ZuItemOptions> const options = itemOptions();
        options->setOptionFlags(how);
        EXPECT_THROW(
            writer->addExistingItem(context, reader, reader->getItem(0, ZuItemFlag::any), nullptr, nullptr, options),
            ZuException);
    }
    // Two failed copies must not spoil the writer: it takes another item, saves, and shows nothing
    // of "cut".
    add(context, writer, L"next", "x", itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));
    EXPECT_EQ(difference(readAll(newContext()), {{"next", "x"}}), "");
}

// The rest of the data would be gone with the old archive.
TEST_F(ZipTest, ItemsThatOneHeaderCutsStayInTheirArchive)
{
    // Where the compressed size stands in each of the two headers, counted from the header's
    // start.
    constexpr std::size_t localSize = 18, centralSize = 20;

    Files files = {{"item", incompressible(5'000)}};
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchive> const writer = newArchive(context);
    add(context, writer, L"item", files["item"], itemOptions(ZU_METHOD_STORE));
    ASSERT_TRUE(writer->save(context));
    std::string const whole = readFile(archive);
    // The same assignment provides the content on disk and the one expected later.
    writeFile(folder / "more", files["more"] = "more");
    // Changes the second byte of a size, then edits the archive in its place by adding a file. The
    // item itself is copied as it is or, if asked for, encrypted anew.
    auto const addToDamaged = [&](std::size_t at, char high, bool encryptsAnew) {
        std::string damaged = whole;
        // The size of 5,000 is 0x1388. With 1 as its second byte it becomes 0x0188, only 392, and
        // with 0x7F it becomes 0x7F88, or 32,648.
        damaged[at + 1] = high;
        writeFile(archive, damaged);
        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        edited->addFile(context, wide(folder / "more").c_str(), nullptr, L"more", itemOptions(), nullptr, 0);
        ZuPtr<ZuItemOptions> const options = itemOptions(ZU_METHOD_STORE, ZU_ENCRYPT_AES_256);
        options->setOptionFlags(ZuItemOption::encryptCopies);
        if (encryptsAnew)
            edited->modifyItem(context, edited->findItem(L"item", ZuItemFlag::any), nullptr, nullptr, nullptr, options);
        edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
    };
    for (bool const encryptsAnew : {false, true}) {
        EXPECT_THROW(addToDamaged(whole.find("PK\1\2") + centralSize, 1, encryptsAnew), ZuException);
        // The size shows that the old file wasn't replaced by a shorter one. The content can't be
        // compared with the original, as one byte of it was changed on purpose.
        EXPECT_EQ(readFile(archive).size(), whole.size());
        // Readers don't mind what the header in front of the data says.
        addToDamaged(localSize, 0x7F, encryptsAnew);
        EXPECT_EQ(difference(readAll(newContext()), files), "");
    }
}

// One wrong password in 256 seems to be right. The data must not get another encryption on top of that.
TEST_F(ZipTest, WrongPasswordDoesntCostTheData)
{
    std::string const content = compressible(1000);
    writeFile(folder / "a", content);
    CommandResult const made =
        runCommand("cd " + quoted(folder.path()) + " && zip -qP '" + std::string(password) + "' first.zip a");
    ASSERT_EQ(made.status, 0) << made.output;
    ZuPtr<ZuItemOptions> const options = itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_AES_256);
    options->setOptionFlags(ZuItemOption::encryptCopies);
    // The context has just one password to offer, and encrypting the copy anew forces the reader
    // to use it.
    auto const copy = [&](std::string const& tried) {
        ZuPtr<ZuArchiveContext> const context = newContext({tried});
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, context, wide(folder / "first.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        writer->addExistingItem(context, reader, reader->getItem(0, ZuItemFlag::any), nullptr, nullptr, options);
        writer->saveFile(context, 0);
    };
    // With one in 256 passing the first check, about eight of these 2,000 get that far. They have
    // to be found out by the data itself.
    for (int i = 0; i < 2000; ++i)
        EXPECT_THROW(copy(std::to_string(i)), ZuException) << i;
    // The writers before this one failed at the same path, and the right password must still give
    // a whole archive there.
    copy(password);
    EXPECT_EQ(difference(readAll(newContext()), {{"a", content}}), "");
}

// Against the date in the header some tools check the password, so copies keep it, whatever the time zone says.
TEST_F(ZipTest, CopiesWithAnotherDateStillTakeTheirPassword)
{
    Files const files = {{"a", compressible(10'000)}, {"empty", ""}};
    for (auto const& [name, content] : files)
        writeFile(folder / name, content);
    // zip writes the local time of New York into the header, which says nothing of the zone. Most
    // readers elsewhere take it for another moment.
    CommandResult const made = runCommand("cd " + quoted(folder.path()) + " && TZ=America/New_York zip -qP '" +
                                          std::string(password) + "' first.zip a empty");
    ASSERT_EQ(made.status, 0) << made.output;
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(folder / "first.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    for (unsigned int i = 0; i < files.size(); ++i) {
        ZuArchiveItem* const item = reader->getItem(i, ZuItemFlag::any);
        ZuStat stat;
        // Here the stat isn't cut down to the name as elsewhere, so it brings along a date that
        // could take the place of the one in the header.
        item->getStat(stat, 0, nullptr);
        writer->addExistingItem(context, reader, item, nullptr, &stat, nullptr);
    }
    ASSERT_TRUE(writer->saveFile(context, 0));
    EXPECT_EQ(difference(readAll(newContext()), files), "");
    // 7z does its own check of the password, so it would notice a date that the library's reader
    // lets pass.
    CommandResult const test = runCommand("7z t " + quoted(archive) + " '-p" + password + "'");
    EXPECT_EQ(test.status, 0) << test.output;
}

// In spring an hour is skipped, but files from elsewhere may be dated then.
TEST_F(ZipTest, PasswordIsRightAtAnyHour)
{
    writeFile(folder / "a", "content");
    // The archive is made right at the path where readAll looks for it. Its header says 02:30,
    // written in UTC, where that hour exists.
    CommandResult const made =
        runCommand("cd " + quoted(folder.path()) + " && export TZ=UTC && touch -d '2024-03-31 02:30' a && zip -qP '" +
                   std::string(password) + "' test.zip a");
    ASSERT_EQ(made.status, 0) << made.output;
    ::setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    ::tzset();
    // In the zone just set, clocks go from 02:00 to 03:00 on that day. If 02:30 were turned into a
    // time and back, it could become 03:30, and the header's 0x13C0 would become 0x1BC0. The upper
    // byte, which serves to check the password, would differ, so it has to come from the header
    // unconverted.
    Files const found = readAll(newContext());
    ::unsetenv("TZ");
    ::tzset();
    EXPECT_EQ(difference(found, {{"a", "content"}}), "");
}

// For AES the real compression method and the strength of the key stand in an extra field. It has
// to be written even when extra fields are turned off, for copied items as well as for new ones.
TEST_F(ZipTest, EncryptedItemsStayReadableWithoutExtraFields)
{
    Files const files = {{"copied", compressible(10'000)}, {"new", compressible(20'000)}};
    writeFile(folder / "copied", files.at("copied"));
    std::string const secret = " '-p" + std::string(password) + "'";
    CommandResult const made =
        runCommand("cd " + quoted(folder.path()) + " && 7z a -tzip -mem=AES256 first.zip copied" + secret);
    ASSERT_EQ(made.status, 0) << made.output;
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(folder / "first.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr);
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    // Must be set before the archive is created, as the options are handed over there.
    options->setExtraData(0);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
    writer->addExistingItem(context, reader, reader->getItem(0, ZuItemFlag::any), nullptr, nullptr, nullptr);
    add(context, writer, L"new", files.at("new"), itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_AES_256));
    ASSERT_TRUE(writer->saveFile(context, 0));
    EXPECT_EQ(difference(readAll(newContext()), files), "");
    // 7z confirms that another reader finds in the entries what it needs for decrypting.
    CommandResult const test = runCommand("7z t " + quoted(archive) + secret);
    EXPECT_EQ(test.status, 0) << test.output;
}

// Whatever is changed: content comes out as it was, or not at all.
TEST_F(ZipTest, DamageNeverGoesUnnoticed)
{
    // One item is compressed, one hardly compressible and one encrypted, so that damage meets
    // different kinds of data.
    Files const files = {{"a", compressible(300)}, {"b", incompressible(50)}, {"c", "strong"}};
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    for (auto const& [name, content] : files)
        add(context, writer, wideFromNative(name), content,
            itemOptions(ZU_METHOD_DEFLATE, name == "c" ? ZU_ENCRYPT_AES_256 : ZU_ENCRYPT_NONE));
    ASSERT_TRUE(writer->saveFile(context, 0));
    // It has no checksum, only an authentication code over the encrypted data.
    writeFile(folder / "a", files.at("a"));
    CommandResult const made = runCommand("cd " + quoted(folder.path()) + " && 7z a -tzip -mem=AES256 other.zip a '-p" +
                                          std::string(password) + "'");
    ASSERT_EQ(made.status, 0) << made.output;

    // Giving up with an exception is fine, and so is finding fewer items. Names may have changed
    // too, since nothing protects them; but content that does appear must be one of the originals.
    // An assertion that fails only leaves this function, so it has to return nothing.
    auto const check = [&](std::string const& damaged) {
        writeFile(archive, damaged);
        Files found;
        try {
            found = readAll(newContext());
        } catch (ZuException const&) {
            return;
        }
        for (auto const& [name, content] : found)
            ASSERT_TRUE(std::ranges::any_of(files, [&](auto const& file) { return file.second == content; })) << name;
    };
    // Both archives are read into memory before the loop begins, because the first check already
    // writes over one of them.
    for (std::string const& whole : {readFile(archive), readFile(folder / "other.zip")}) {
        for (std::size_t i = 0; i < whole.size(); ++i) {
            SCOPED_TRACE(i);
            std::string damaged = whole;
            // Two bits of each byte are flipped in turn, so the "P" at the start, 0x50, becomes
            // 0x11.
            damaged[i] = static_cast<char>(damaged[i] ^ 0x41);
            check(damaged);
            // At each seventh position the archive is also cut off, beginning with a file of no
            // bytes at all.
            if (i % 7 == 0)
                check(whole.substr(0, i));
        }
    }
}

TEST_F(ZipTest, FailedSaveLeavesNoArchive)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> writer = newArchive(context);
    add(context, writer, L"a", compressible(1000), itemOptions());
    // Aborting has to remove the file that was begun, so that nobody takes the torso for an
    // archive.
    writer->abort(context);
    EXPECT_FALSE(std::filesystem::exists(archive));
    // The writer is finished after that and must refuse further items instead of starting the file
    // again.
    EXPECT_THROW(add(context, writer, L"b", "x", itemOptions()), ZuException);
}
