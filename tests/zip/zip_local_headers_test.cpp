// Archives whose end is missing.

#include "archive/extract_archive.h"
#include "zip/zip_fixture.h"

#include <Brimcore/crypto/crypto_method.h>

namespace {

// The tests write these items into an archive, cut it off at some byte and compare what can still
// be read with the map kept here.
class ZipLocalHeaders : public ZipTest {
protected:
    // There is one item each for compressible, incompressible, empty and very short data. zip gets
    // the names in this order, so b/stored lies behind a and in front of c.
    Files const files = {{"a", compressible(20'000)}, {"b/stored", incompressible(5'000)}, {"c", ""}, {"d", "last"}};

    // Written into a pipe, an archive has sizes only behind the data.
    void zip(bool streamed)
    {
        for (auto const& [name, content] : files) {
            std::filesystem::create_directories((folder / "files" / name).parent_path());
            writeFile(folder / "files" / name, content);
        }
        // With - as its target zip writes to standard output, and cat makes that a pipe.
        // Redirected straight into a file, zip could go back and put the sizes into the local
        // headers.
        std::string const target =
            streamed ? " - a b b/stored c d | cat > ../test.zip" : " ../test.zip a b b/stored c d";
        CommandResult const made = runCommand("cd '" + (folder / "files").native() + "' && zip -qX" + target);
        ASSERT_EQ(made.status, 0) << made.output;
    }
};

TEST_F(ZipLocalHeaders, GiveAllWholeItems)
{
    for (bool const streamed : {false, true}) {
        // zip updates an archive that exists already, so the second round needs an empty place.
        std::filesystem::remove(archive);
        zip(streamed);
        std::string const whole = readFile(archive);
        std::size_t const directory = whole.find("PK\1\2"), end = whole.find("PK\5\6");
        // The first cut takes only the end record, the second also the last ten bytes of the
        // directory, so that its entry for d is incomplete, and the third the whole directory. All
        // four items have to come out each time, because their own data are untouched.
        for (std::size_t const size : {end, end - 10, directory}) {
            writeFile(archive, whole.substr(0, size));
            EXPECT_EQ(difference(readAll(newContext(), ZU_ARCHIVE_DETECT), files), "") << streamed << size;
        }
        // In the middle of the second one.
        writeFile(archive, whole.substr(0, whole.find("b/stored") + 2'000));
        // The cut lies 2,000 bytes behind the beginning of the name, so b/stored has less than
        // half of its 5,000 bytes. It must be reported as a failure and not be given in part. c
        // and d never begin, hence exactly one failure.
        EXPECT_EQ(readAll(newContext(), ZU_ARCHIVE_DETECT), Files({{"a", files.at("a")}})) << streamed;
        EXPECT_EQ(log->failures.size(), 1u) << streamed;
        EXPECT_TRUE(log->failures.contains("b/stored")) << streamed;
    }
}

// Wherever the archive was cut, and whatever the data look like.
TEST_F(ZipLocalHeaders, AreFoundBehindDataThatLookLikeThem)
{
    // A local header has 30 fixed bytes, and each name here has one letter.
    constexpr unsigned int headerSize = 31;

    // The first content imitates a header full of 0xFF. The third one is more believable: its name
    // length is 0x80, so the name would take 128 bytes and reach beyond the content. The fourth
    // has beginnings of signatures right behind each other and a whole directory signature.
    Files const contents = {
        {"1", "PK\3\4" + std::string(26, '\xFF') + "no header"},
        {"2", compressible(3'000)},
        {"3", "PK\3\4" + std::string(22, '\n') + std::string("\200\0\0\0a name that would reach far", 30)},
        {"4", "PKPK\3PK\1\2PK\1"},
        {"5", "last"},
    };
    for (auto const& [name, content] : contents)
        writeFile(folder / name, content);
    for (char const* const command : {"zip -qX test.zip 1 2 3 4 5", "zip -qX - 1 2 3 4 5 | cat > test.zip"}) {
        std::filesystem::remove(archive);
        ASSERT_EQ(runCommand("cd '" + folder.path().native() + "' && " + command).status, 0);
        std::string const whole = readFile(archive);
        std::map<std::string, std::size_t> ends;
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        // An item is taken to end where the next one begins, so item number 1, counted from zero,
        // gives the end of "1". That includes sizes written behind the data.
        for (unsigned int i = 1; i < contents.size(); ++i)
            ends[std::to_string(i)] = reader->getItem(i, ZuItemFlag::file)->getStreamOffset(0);
        // Nothing follows "5" but the directory. The search begins behind the header of "5",
        // because the content of "4" has the directory's signature in it, too.
        ends["5"] = whole.find("PK\1\2", ends["4"] + headerSize);
        // Steps of 13 bytes let the cuts fall into headers, names, data and directory alike: 31,
        // 44, 57 and so on.
        for (std::size_t size = headerSize; size < whole.size(); size += 13) {
            writeFile(archive, whole.substr(0, size));
            Files expected;
            std::ranges::copy_if(contents, std::inserter(expected, expected.end()),
                                 [&](auto const& file) { return ends.at(file.first) <= size; });
            // Entries with foreign names are tolerated, but the real ones must be there with the
            // right content, and none that is cut may appear.
            Files found = readAll(newContext(), ZU_ARCHIVE_DETECT);
            // What looked like a header became an entry.
            std::erase_if(found, [&](auto const& file) { return !contents.contains(file.first); });
            EXPECT_EQ(found, expected) << command << ", " << size;
        }
    }
}

TEST_F(ZipLocalHeaders, GiveEncryptedItems)
{
    // Each encryption is combined with each set of writer options, which are added to the default
    // flags.
    for (ZU_ENCRYPT_METHOD const encryption : {ZU_ENCRYPT_NONE, ZU_ENCRYPT_TRADITIONAL, ZU_ENCRYPT_AES_256}) {
        for (unsigned int const flags : {0u, +ZuArchiveOption::sequential, 0x80u}) {
            SCOPED_TRACE(testing::Message() << "encryption: " << encryption << ", options: " << flags);
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
            options->setFlags(options->getFlags() | flags);
            ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
            for (auto const& [name, content] : files)
                add(context, writer, wideFromNative(name), content, itemOptions(ZU_METHOD_DEFLATE, encryption));
            writer->saveFile(context, 0);
            std::string const whole = readFile(archive);
            // Encrypted data could contain these four bytes by chance; the last place is the real
            // end record.
            writeFile(archive, whole.substr(0, whole.rfind("PK\5\6")));
            EXPECT_EQ(difference(readAll(newContext(), ZU_ARCHIVE_DETECT), files), "") << "end cut";
            writeFile(archive, whole.substr(0, whole.find("PK\1\2")));
            EXPECT_EQ(difference(readAll(newContext(), ZU_ARCHIVE_DETECT), files), "") << "directory cut";
        }
    }
}

TEST_F(ZipLocalHeaders, LetOnlyWholeArchivesBeReplaced)
{
    zip(false);
    std::string const whole = readFile(archive);
    std::string const noEnd = whole.substr(0, whole.find("PK\5\6"));
    // Its data are still there, for a tool that repairs archives.
    std::string lostItem = noEnd;
    // The last local header is that of d. Without its P it is no header any more, while the
    // directory still lists the item.
    lostItem[lostItem.rfind("PK\3\4")] = 0;
    // Only when all directory entries are there and match the local headers is the status 0.
    // Without a directory it isn't, though every item can be read. The unary plus gives plain
    // numbers, so that the three pairs have one type.
    for (auto const& [content, status] :
         {std::pair(noEnd, 0u), std::pair(lostItem, +ZuStatus::damagedDirectory),
          std::pair(whole.substr(0, whole.find("PK\1\2")), +ZuStatus::damagedDirectory)}) {
        writeFile(archive, content);
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_ZIP_LOCAL, nullptr);
        EXPECT_EQ(interfaceOf<ExtractArchive>(static_cast<ZuExtractArchiveFile*>(reader))->getLoadStatus(), status);
        // zip got no entry for the folder b; it follows from the name b/stored.
        EXPECT_EQ(reader->itemCount(ZuItemFlag::folder, true), 1u);
    }
}

// That is how one is repaired.
TEST_F(ZipLocalHeaders, AreEnoughForAWholeCopy)
{
    // This is called for the files it creates; its archive is overwritten by the first command
    // below.
    zip(false);
    std::string const secret = " '" + std::string(password) + "' ";
    // The four commands give packed, uncompressed, traditionally encrypted and AES encrypted
    // items, all written into a pipe.
    for (std::string const& command :
         {std::string("zip -qX -"), std::string("zip -qX0 -"), "zip -qXP" + secret + "-",
          "bsdtar --format zip --options zip:encryption=aes256 --passphrase" + secret + "-cf -"}) {
        SCOPED_TRACE(command);
        CommandResult const made = runCommand("cd '" + (folder / "files").native() + "' && " + command +
                                              " a b/stored c d | cat > ../test.zip");
        ASSERT_EQ(made.status, 0) << made.output;
        // The round before has left the path of its copy here.
        archive = folder / "test.zip";
        std::string const whole = readFile(archive);
        writeFile(archive, whole.substr(0, whole.find("PK\1\2")));
        std::filesystem::path const copy = folder / "copy.zip";
        // The copy goes to another path, and is then read as an ordinary archive, with a directory
        // and an end of its own.
        zuOpenDelayFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_ZIP_LOCAL, nullptr)
            ->saveCopy(newContext(), wide(copy).c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE);
        archive = copy;
        EXPECT_EQ(difference(readAll(newContext()), files), "");
    }
}

// Where an encrypted directory tells the sizes, they have none: no file may come out empty.
TEST_F(ZipLocalHeaders, AreOfNoUseWhenTheyHideEverything)
{
    ZuPtr<ZuArchiveOptions> const hidden = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    interfaceOf<ZuArchiveOptionsCD>(&*hidden)->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, ZuEncryptFlag::password);
    write(hidden, {{"stored", incompressible(5'000)}}, itemOptions());
    std::string const whole = readFile(archive);
    // The cut takes the ZIP64 end record and all behind it. The encrypted directory stays, but
    // nothing tells any more where it is or how to read it.
    std::string const cut = whole.substr(0, whole.rfind("PK\6\6"));
    writeFile(archive, cut);
    EXPECT_THROW(readAll(newContext(), ZU_ARCHIVE_DETECT), ZuException);
    // It may stand in another one.
    std::filesystem::remove(archive);
    // Now the header without sizes is part of an item's data. It must neither make the outer
    // archive fail nor show up as an item.
    write(nullptr, {{"cut.zip", cut}, {"last", "x"}}, itemOptions());
    EXPECT_EQ(difference(readAll(newContext(), ZU_ARCHIVE_ZIP_LOCAL), {{"cut.zip", cut}, {"last", "x"}}), "");
}

TEST_F(ZipLocalHeaders, AreNotThoseOfAnotherArchive)
{
    zip(false);
    std::string const whole = readFile(archive);
    write(nullptr, {{"other", "x"}}, itemOptions());
    // The cut archive gets the name test, right beside a whole test.zip with other content. The
    // items have to come from the file that was asked for.
    archive = folder / "test";
    writeFile(archive, whole.substr(0, whole.find("PK\1\2")));
    EXPECT_EQ(difference(readAll(newContext(), ZU_ARCHIVE_ZIP_LOCAL), files), "");
}

// Documents are archives, too. Of a cut archive the last end is that of one of them.
TEST_F(ZipLocalHeaders, GiveDocumentsAndNotOnlyWhatIsInOneOfThem)
{
    write(nullptr, {{"inside", "x"}}, itemOptions());
    std::string const document = readFile(archive);
    std::filesystem::remove(archive);
    // Stored documents appear byte by byte in the archive, with their own headers, directories and
    // end records.
    write(nullptr, {{"first", document}, {"second", document}, {"third", "cut"}}, itemOptions(ZU_METHOD_STORE));
    std::string const whole = readFile(archive);
    // This removes the data of the third item and all that follows, so the last end record left is
    // the one inside "second".
    writeFile(archive, whole.substr(0, whole.rfind("cut")));
    Files const found = readAll(newContext(), ZU_ARCHIVE_DETECT);
    // Items from inside the documents may be found as well; what counts is that both documents are
    // there unharmed.
    for (char const* const name : {"first", "second"})
        EXPECT_TRUE(found.contains(name) && found.at(name) == document) << name;
}

// Its end is the only one left, and the items around it would be gone.
TEST_F(ZipLocalHeaders, ArchiveInsideACutOneDoesntReplaceIt)
{
    zip(false);
    // The inner archive is stored, so its end record can be found in the outer one. The second
    // call adds an item behind it.
    CommandResult const made = runCommand("cd '" + folder.path().native() + "' && zip -qX0 outer.zip test.zip && " +
                                          "cd files && zip -qX ../outer.zip a");
    ASSERT_EQ(made.status, 0) << made.output;
    std::string const whole = readFile(folder / "outer.zip");
    // The first size cuts through the outer end record, the second ends 100 bytes after the last
    // local header begins, which is that of a. Either way only the inner end record is whole.
    for (std::size_t const size : {whole.size() - 5, whole.rfind("PK\3\4") + 100}) {
        writeFile(archive, whole.substr(0, size));
        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_DETECT, nullptr);
        // Without a change there might be nothing to save.
        edited->setComment(L"changed");
        EXPECT_THROW(edited->save(newContext(), nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE), ZuException);
        EXPECT_EQ(readFile(archive).size(), size);
    }
}

// Each of them would have a name of its own that takes the rest of the archive.
TEST_F(ZipLocalHeaders, MayNotAllLieInEachOther)
{
    constexpr unsigned int headerSize = 30, headerCount = 10'000;

    // The bytes at 26 and 27 are the name length, 65,535, so each name would run over more than
    // 2,000 of the following headers. As items, 10,000 of them would need some 655 MB for names
    // alone.
    std::string const header = "PK\3\4\n" + std::string(21, '\1') + "\xFF\xFF" + std::string(2, '\0');
    ASSERT_EQ(header.size(), headerSize);
    std::string content;
    for (unsigned int i = 0; i < headerCount; ++i)
        content += header;
    writeFile(archive, content);
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_ZIP_LOCAL, nullptr);
    EXPECT_EQ(interfaceOf<ExtractArchive>(static_cast<ZuExtractArchiveFile*>(reader))->getLoadStatus(), 1101);
    // The file has 300,000 bytes. Headers with such names, one behind the other, would fit into it
    // fewer than five times.
    EXPECT_LT(reader->itemCount(ZuItemFlag::any, true), 100u);
}

} // namespace
