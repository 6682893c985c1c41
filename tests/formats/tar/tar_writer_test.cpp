/*
 * Writes whole archives and lets tar, git and Python say what is in them. The first tests feed the
 * writer files that change, break off or can't be read, both where it can go back to correct a
 * header and in sequential mode, where it can't. The others copy items from a zip archive or edit
 * archives that other tools made, and check that links, records and headers of the whole archive
 * survive. A writer gets its items one after another, and the file is looked at from outside only
 * after saveFile or save.
 */
#include "formats/tar/tar_fixture.h"
#include "helpers/full_disk.h"
#include "helpers/test_stream.h"

#include <Brimcore/archive/delay_archive.h>

namespace {

// A file that isn't as long as was said, or can't be read to its end.
class ChangingFile : public TestStream {
public:
    ChangingFile(std::size_t size, unsigned int statusAtEnd = 0)
        : TestStream(std::string(size, 'c')), status_(statusAtEnd)
    {
        state = ZuStreamState::readable;
    }
    unsigned int read(void* buffer, unsigned int size) override
    {
        // All of the data come first, and the status is thrown only by the read that finds nothing
        // more. The writer has thus taken in the whole file before it learns of the failure.
        unsigned int const count = TestStream::read(buffer, size);
        if (count == 0 && status_ != 0)
            throw ZuException(status_);
        return count;
    }

private:
    unsigned int const status_;
};

} // namespace

class TarWriter : public TarTest {
protected:
    // With the sizes that tar finds.
    std::string list() { return runCommand("tar tvf " + tar + " | awk '{print $3, $6}'").output; }

    ZuPtr<ZuArchiveContext> const context = newContext();
};

TEST_F(TarWriter, CorrectsSizesWhereItCanGoBack)
{
    // An archive without entries is just the two blocks of zeros that mark its end.
    newTar(context)->saveFile(context, 0);
    EXPECT_EQ(readFile(tar), std::string(1024, 0));

    ZuPtr<ZuCreateArchiveFile> const writer = newTar(context, ZU_ARCHIVE_TAR_5);
    ZuStat one = fileStat(L"one", 1);
    writer->addItem(context, one, nullptr, makeObject<ChangingFile>(1), nullptr);
    ZuStat late = fileStat(L"late", 0);
    ZuPtr<ZuStream> out;
    // The size stated is 0, and the data come through out only afterwards, so the header has to be
    // corrected once the entry ends.
    writer->addItemBegin(context, late, nullptr, out, nullptr);
    out->write(std::string(700, 'x').data(), 700);
    ZuStat damaged = fileStat(L"damaged", 600);
    // Ends the one before, too.
    EXPECT_EQ(
        statusOf([&] { writer->addItem(context, damaged, nullptr, makeObject<ChangingFile>(600, 306), nullptr); }),
        306U);
    ZuStat unwanted = fileStat(L"unwanted", 0);
    // Begun and given up on purpose: false tells addItemEnd not to keep the entry, which then
    // can't be found any more.
    writer->addItemBegin(context, unwanted, nullptr, out, nullptr);
    out->write("x", 1);
    writer->addItemEnd(context, false);
    EXPECT_FALSE(writer->findItem(L"unwanted", ZuItemFlag::any));
    ZuStat shrunk = fileStat(L"shrunk", 600);
    writer->addItem(context, shrunk, nullptr, makeObject<ChangingFile>(100), nullptr);
    ZuPtr<ZuExtractArchiveFile> const reader = writer->saveFile(context, 0);
    EXPECT_EQ(list(), "1 one\n700 late\n100 shrunk\n");
    // A header and one block of data for one, a header and two blocks for the 700 bytes of late, a
    // header and one block for shrunk, and two blocks for the end. Nothing remains of damaged and
    // unwanted, and shrunk takes no room for the 600 bytes it was said to have.
    EXPECT_EQ(std::filesystem::file_size(tar), 1024U + 1536 + 1024 + 1024);
    EXPECT_EQ(reader->itemCount(ZuItemFlag::any, true), 3U);
}

TEST_F(TarWriter, KeepsAPipeInStep)
{
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_TAR);
    options->setFlags(ZuArchiveOption::sequential);
    ZuPtr<ZuCreateArchiveFile> const writer = newTar(context, ZU_ARCHIVE_TAR, options);
    // Takes the stated size and the true one apart, and gives back the status with which addItem
    // ends, 0 if it doesn't throw.
    auto const add = [&](wchar_t const* name, std::size_t stated, std::size_t size, unsigned int status = 0) {
        ZuStat stat = fileStat(name, stated);
        return statusOf(
            [&] { writer->addItem(context, stat, nullptr, makeObject<ChangingFile>(size, status), nullptr); });
    };
    EXPECT_EQ(add(L"same", 600, 600), 0U);
    // The header with 600 is already out, so the 400 bytes beyond it are left off, and that is no
    // failure.
    EXPECT_EQ(add(L"grown", 600, 1000), 0U);
    // A stated size of 0 doesn't bind the writer. All 3000000 bytes are kept, and their number
    // stands in the header in front of them.
    EXPECT_EQ(add(L"unknown", 0, 3'000'000), 0U);
    // Too few bytes are a failure here, unlike above where the header could be corrected. The
    // entry still takes up the 3000 bytes it promised, or the next header would be looked for in
    // the wrong place.
    EXPECT_EQ(add(L"shrunk", 3000, 600), 1207U);
    EXPECT_EQ(add(L"unreadable", 3000, 600, 306), 306U);
    ZuStat stat = fileStat(L"unwanted", 3000);
    ZuPtr<ZuStream> out;
    writer->addItemBegin(context, stat, nullptr, out, nullptr);
    // The stream takes no more than was stated and says so by the count it returns.
    EXPECT_EQ(out->write(std::string(5000, 'x').data(), 5000), 3000U);
    writer->addItemEnd(context, false);
    EXPECT_EQ(add(L"last", 5, 5), 0U);
    // Only same, grown, unknown and last count as items, although tar lists seven entries below.
    EXPECT_EQ(writer->itemCount(ZuItemFlag::any, true), 4U);
    // No reader comes back in sequential mode, whereas the test above goes on with the one from
    // saveFile.
    EXPECT_FALSE(writer->saveFile(context, 0));
    // What failed can't be taken back, but nothing behind it is lost.
    EXPECT_EQ(list(), "600 same\n600 grown\n3000000 unknown\n3000 shrunk\n3000 unreadable\n3000 unwanted\n5 last\n");
}

// What comes behind the cut, as in a log that is begun anew, doesn't belong to what was read before.
TEST_F(TarWriter, LeavesOutAFileThatIsCutMeanwhile)
{
    class Cutter : public ExtractionLog {
    public:
        explicit Cutter(std::filesystem::path file) : file_(std::move(file)) {}
        unsigned int result = 0;

        unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                   unsigned long long) override
        {
            // Cuts the file from 200000 to 1000 bytes when the item is begun, that is, in the
            // middle of addFile.
            if (kind == ZU_PROGRESS_ADD_ITEM)
                std::filesystem::resize_file(file_, 1000);
            return 0;
        }
        unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                 unsigned int status) override
        {
            // Keeps only the status of the whole addFile; the ends of other steps leave it as it
            // is.
            result = kind == ZU_PROGRESS_ADD_FILE ? status : result;
            return 0;
        }

    private:
        std::filesystem::path const file_;
    };
    struct {
        ZU_ARCHIVE_TYPE type;
        unsigned int flags;
    } const cases[] = {{ZU_ARCHIVE_TAR, 0}, {ZU_ARCHIVE_TAR, ZuArchiveOption::sequential}, {ZU_ARCHIVE_ZIP, 0}};
    for (auto const& [type, flags] : cases) {
        // Written anew for every case, as the one before has cut it.
        writeFile(folder / "log", std::string(200'000, 'x'));
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(type);
        options->setFlags(flags);
        // A context for each case, so that the listener of one case isn't called in the next.
        ZuPtr<ZuArchiveContext> const own = newContext();
        ZuPtr<Cutter> const cutter = makeObject<Cutter>(folder / "log");
        own->addProgressListener(cutter);
        // The zip case writes to the same path, as newTar takes the type but not the name from its
        // caller.
        ZuPtr<ZuCreateArchiveFile> const writer = newTar(own, type, options);
        EXPECT_FALSE(writer->addFile(own, wide(folder / "log").c_str(), nullptr, nullptr, nullptr, nullptr, 0));
        EXPECT_EQ(cutter->result, ZuStatus::missingData) << type << ' ' << flags;
        EXPECT_EQ(writer->itemCount(ZuItemFlag::any, true), 0U);
    }
}

TEST_F(TarWriter, LeavesNothingOfAnArchiveThatFailed)
{
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_TAR);
    // With this flag an archive without entries isn't saved: saveFile fails with 1012 and the file
    // is gone.
    constexpr unsigned int refuseEmpty = 4;
    options->setFlags(refuseEmpty);
    EXPECT_EQ(statusOf([&] { newTar(context, ZU_ARCHIVE_TAR, options)->saveFile(context, 0); }), 1012U);
    EXPECT_FALSE(std::filesystem::exists(tar));

    // Declared before the writer and so destroyed after it: the limit holds for as long as the
    // writer lives.
    FullDisk const disk(100'000);
    ZuPtr<ZuCreateArchiveFile> const writer = newTar(context);
    ZuStat stat = fileStat(L"large", 1'000'000);
    // Whether the lack of room shows while the data are added or only when the archive is saved is
    // left open, so both calls stand in one block and any status but 0 will do.
    EXPECT_NE(statusOf([&] {
                  writer->addItem(context, stat, nullptr, makeObject<ChangingFile>(1'000'000), nullptr);
                  writer->saveFile(context, 0);
              }),
              0U);
    EXPECT_FALSE(std::filesystem::exists(tar));
}

TEST_F(TarWriter, TakesOnlyWholeItemsOfOtherArchives)
{
    std::string const zip = archive.native();
    // The option y keeps the link as a link instead of the file it points to. The second call adds
    // an item that is encrypted.
    ASSERT_EQ(runCommand("cd " + folder.path().native() +
                         " && printf content > file && ln -s file link && mkdir sub && zip -qyr " + zip +
                         " file link sub && printf hidden > locked && zip -q -P secret " + zip + " locked")
                  .status,
              0);
    std::string bytes = readFile(zip);
    // Finding the text shows that zip has stored the seven bytes as they are. One changed letter
    // leaves the archive readable, but the check sum of file no longer fits.
    writeFile(folder / "damaged.zip", bytes.replace(bytes.find("content"), 1, "C"));
    auto const copyAll = [&](std::filesystem::path const& from, unsigned int flags) {
        ZuPtr<ZuArchiveContext> const own = newContext({});
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_TAR);
        options->setFlags(flags);
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, own, wide(from).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        ZuPtr<ZuCreateArchiveFile> const writer = newTar(own, ZU_ARCHIVE_TAR, options);
        std::string failures;
        ZuPtr<ZuIterator> const items = reader->itemIterator(ZuItemFlag::any, false, ZU_SORT_NONE, 0);
        while (ZuArchiveItem* const item = items->next()) {
            // A failure is noted by name and the loop goes on, so the test also shows that the
            // items behind a failed one arrive whole.
            if (statusOf([&] { writer->addExistingItem(own, reader, item, nullptr, nullptr, tarOptions()); }) != 0)
                failures += nativeFromWide(item->getName()) + ' ';
        }
        writer->saveFile(own, 0);
        return failures;
    };
    // The result has to be the same in sequential mode. A damaged item must therefore be found out
    // before its header is written, since an entry that has been begun there would stay in the
    // list.
    for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
        EXPECT_EQ(copyAll(archive, flags), "locked ");
        EXPECT_EQ(list(), "0 sub/\n7 file\n0 link\n");
        EXPECT_EQ(copyAll(folder / "damaged.zip", flags), "file locked ");
        EXPECT_EQ(list(), "0 sub/\n0 link\n");
        // In a zip archive the target of a link is its data, in tar it stands in the header. So
        // the link has size 0 above and its target is checked here, even though file itself is
        // missing.
        EXPECT_EQ(runCommand("tar tvf " + tar + " link | sed 's/.* link/link/'").output, "link -> file\n");
    }
}

TEST_F(TarWriter, ChangesArchivesOfOtherTools)
{
    std::filesystem::path const sample = makeFullSample();
    for (char const* const form : {"gnu", "posix"}) {
        ASSERT_EQ(runCommand("cd " + sample.native() + " && tar cf " + tar + " --format=" + form + " *").output, "");
        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, context, wideFromNative(tar).c_str(), ZU_ARCHIVE_DETECT, nullptr);
        // Links to it keep the data.
        edited->modifyItemFlags(context, edited->findItem(L"plain", ZuItemFlag::any), ZuItemFlag::deleted, 0, false);
        edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
        // New folders for each form, since the expected one is a copy of the sample from which
        // plain is removed. That also lowers the link count of its other name, just as it must be
        // in the unpacked folder. Removing it changes the date of the top too, but describe leaves
        // the top out.
        TemporaryFolder const out, expected;
        EXPECT_EQ(runCommand("cp -a " + sample.native() + "/. " + expected.path().native() + " && rm " +
                             (expected / "plain").native() + " && tar xpf " + tar + " -C " + out.path().native())
                      .output,
                  "");
        EXPECT_EQ(describe(out.path()), describe(expected.path())) << form;

        // Only the user is set, so the other properties of the entry are meant to stay.
        ZuStat owner(nullptr, 0);
        owner.setUserID(4321);
        edited->modifyItem(context, edited->getItem(0, ZuItemFlag::file), &owner, nullptr, nullptr, nullptr);
        edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
        // tar prints a user's name if the header has one, and the number only without it. Finding
        // 4321 thus also shows that the name of the former owner is gone.
        EXPECT_NE(runCommand("tar tvf " + tar).output.find(" 4321/"), std::string::npos) << form;
    }
}

// Git writes the commit into a header of the whole archive.
TEST_F(TarWriter, KeepsHeadersOfTheWholeArchiveWhereTheyStood)
{
    std::string const in = "cd " + folder.path().native() + " && ";
    // The name and address are given on the command line, so the commit doesn't depend on the
    // settings of the machine.
    std::string const git = "git -c user.name=x -c user.email=x@example.org ";
    ASSERT_EQ(runCommand(in + "git init -q . && touch a b && mkdir c && touch c/d && git add a b c && " + git +
                         "commit -qm x && git archive -o " + tar + " HEAD")
                  .output,
              "");
    std::string const commit = runCommand(in + "git rev-parse HEAD").output;
    // Another one in front of the last file, as a tool may write that joins archives.
    std::string bytes = readFile(tar);
    // One block for the header and one for its data, the record with the commit.
    std::string const header = bytes.substr(0, 1024);
    // The name stands at the very start of a header, so the place where c/d is found is also where
    // its header begins, and the copy lands between two entries.
    writeFile(tar, bytes.insert(bytes.find("c/d"), header));
    ASSERT_EQ(runCommand("gzip -k " + tar).output, "");
    for (std::string const& path : {tar, tar + ".gz"}) {
        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, context, wideFromNative(path).c_str(), ZU_ARCHIVE_DETECT, nullptr);
        // The first entry goes, and a later save goes on from what the first one wrote.
        for (wchar_t const* const name : {L"a", L"b"}) {
            // After a the archive begins with b, and after b with c, but the header in front must
            // not go away with the entry that followed it.
            edited->modifyItemFlags(context, edited->findItem(name, ZuItemFlag::any), ZuItemFlag::deleted, 0, false);
            edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
            std::string const unpacked = runCommand("zcat -f " + path).output;
            EXPECT_EQ(runCommand("zcat -f " + path + " | git get-tar-commit-id").output, commit) << path;
            // The search starts at 1 to pass over the copy at the very beginning. The second one
            // must end exactly where the header of c/d begins, even though entries in front of it
            // have gone and both have moved.
            EXPECT_EQ(unpacked.find(header, 1), unpacked.find("c/d") - header.size()) << path;
        }
    }
}

// Such as the rights of programs and the labels that guard a system's files.
TEST_F(TarWriter, KeepsWhatItDoesntKnowOfAnEntry)
{
    // The code stands between single quotes for the shell, so it can only use double quotes
    // itself.
    auto const python = [&](std::string const& mode, std::string const& code) {
        return runCommand("python3 -c 'import tarfile\nt = tarfile.open(\"" + tar + "\", \"" + mode + "\")\n" + code +
                          "\nt.close()'")
            .output;
    };
    // A compressed archive is copied in one pass of its reader.
    for (std::string const mode : {"w", "w:gz"}) {
        // The note differs between the two entries, so a record that ends up at the wrong one
        // shows.
        ASSERT_EQ(python(mode, "for name in \"ab\":\n"
                               " entry = tarfile.TarInfo(name)\n"
                               " entry.uname = \"owner\"\n"
                               " entry.pax_headers = {\"SCHILY.xattr.user.note\": \"of \" + name}\n"
                               " t.addfile(entry)"),
                  "");
        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, context, wideFromNative(tar).c_str(), ZU_ARCHIVE_DETECT, nullptr);
        // Only a is changed and gets a new header, while b stays as it was. The note and the owner
        // must survive in both.
        edited->renameItem(context, edited->findItem(L"a", ZuItemFlag::any), nullptr, L"renamed");
        edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
        // Date 0 is that of archives which are to be the same whenever they are made.
        EXPECT_EQ(python("r", "for entry in sorted(t, key=lambda entry: entry.name):\n"
                              " print(entry.name, entry.uname, entry.mtime, "
                              "entry.pax_headers[\"SCHILY.xattr.user.note\"])"),
                  "b owner 0 of b\nrenamed owner 0 of a\n")
            << mode;
    }
}
