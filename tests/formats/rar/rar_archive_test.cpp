/*
 * Checks how RAR archives are read through the library that UNRAR_DOUBLE names. The archives are a
 * mark followed by lines of text, which tell the library what to list, which data to give and
 * where to fail. Tests open them with the fixture's open(), then take items one by one with
 * readItem() or all together with extract(), since both ways move the library differently.
 * Passwords and missing volumes are asked for through listeners in the context. Volumes, links,
 * copies into other archives and listeners that throw or end the process have tests of their own.
 */
#include "formats/packed_files.h"
#include "formats/rar/rar_extract_archive.h"
#include "helpers/test_stream.h"

#include <sys/stat.h>

namespace {

// A line holds a name, a kind or an error code, a password and the data, with bars between them;
// for links the last part is the target. Lines such as "solid", "headers=" or "next=" concern the
// whole archive.
class RarFiles : public PackedFiles {
protected:
    // Set again for each test, because one of them points the path to a library that doesn't
    // exist.
    RarFiles() { UnrarLibrary::setPath(UNRAR_DOUBLE); }

    // The lines are told in unrar_double.cpp.
    void write(std::string const& name, std::string const& lines) { writeFile(folder / name, "Rar!\x1A\n" + lines); }

    // The name has to be that of a file in the archive. The context is new, so a password known to
    // an earlier context is of no help here.
    std::string readItem(ZuExtractArchiveFile* archive, wchar_t const* name)
    {
        ZuPtr<ZuStream> const stream =
            archive->extractStream(newContext(), archive->findItem(name, ZuItemFlag::file), 0);
        return readText(stream, 1000);
    }

    // Gives only the status; an archive that did open is closed again at once.
    unsigned int statusOfOpening(std::string const& name, std::vector<std::string> passwords)
    {
        return statusOf([&] {
            zuOpenArchiveFile(session, newContext(std::move(passwords)), wide(folder / name).c_str(), ZU_ARCHIVE_DETECT,
                              nullptr);
        });
    }
};

TEST_F(RarFiles, AreListedWithAllThatTheLibraryTells)
{
    write("a.rar",
          "comment=of the archive\nsub|folder||\nsub/gr\xC3\xBCn|||content\nb.txt|windows||bb\nw|winfolder||\n");
    ZuPtr<ZuExtractArchiveFile> const archive = open("a.rar");
    EXPECT_EQ(ZuString(archive->getComment()), L"of the archive");
    ZuArchiveItem* const item = archive->findItem(L"sub/gr\xFCn", ZuItemFlag::file);
    ASSERT_TRUE(item);
    // The Unix mode stands in the upper 16 bits, with the type of the file.
    EXPECT_EQ(item->getAttributes(), (S_IFREG | 0640U) << 16);
    EXPECT_EQ(item->getSize(), 7);
    EXPECT_EQ(item->getCheckSum(), 0x12345678);
    EXPECT_EQ(item->getDate(ZU_DATE_MODIFY), ZuDate(2024, 2, 29, 12, 0, 0));
    EXPECT_EQ(item->getComment(), nullptr);
    ZuString method;
    EXPECT_EQ(ZuString(item->getCompressMethodName(method, 0)), L"RAR 3");
    // Entries from Windows have their own attributes in the lower bits, 0x20 for a file and 0x10
    // for a folder, and get a usual mode in the upper ones without a type.
    EXPECT_EQ(archive->findItem(L"b.txt", ZuItemFlag::file)->getAttributes(), 0666U << 16 | 0x20);
    EXPECT_EQ(archive->findItem(L"w", ZuItemFlag::folder)->getAttributes(), 0777U << 16 | 0x10);
    // "sub" and "w".
    EXPECT_EQ(archive->itemCount(ZuItemFlag::folder, true), 2);
}

TEST_F(RarFiles, GiveSingleItemsInAnyOrder)
{
    write("a.rar", "a|||first\nb|||second\nc|||third\n");
    ZuPtr<ZuExtractArchiveFile> const archive = open("a.rar");
    // Opened but not read yet. The items taken next move the library elsewhere, and the data of
    // this one must still be there.
    ZuPtr<ZuStream> const early = archive->extractStream(newContext(), archive->findItem(L"b", ZuItemFlag::file), 0);
    // First forward past b, then back to the start: the library reads front to back, so going back
    // means starting anew.
    EXPECT_EQ(readItem(archive, L"c"), "third");
    EXPECT_EQ(readItem(archive, L"a"), "first");
    EXPECT_EQ(readText(early, 100), "second") << "another item is no reason to lose this one";
    // The library then stands somewhere else.
    archive->extractFilePattern(newContext(), L"b", wide(folder / "target").c_str(), nullptr, nullptr, nullptr, 0);
    EXPECT_EQ(readFile(folder / "target/b"), "second");
    EXPECT_EQ(readItem(archive, L"b"), "second");

    ZuPtr<ZuArchiveContext> const context = newContext(), other = newContext();
    // The lock belongs to a context. The second one is refused until the first gives it back, and
    // then gets it.
    EXPECT_TRUE(archive->lock(context, ZU_LOCK_OWN_STREAM));
    EXPECT_FALSE(archive->lock(other, ZU_LOCK_OWN_STREAM)) << "the library serves one at a time";
    EXPECT_TRUE(archive->unlock(context, ZU_LOCK_OWN_STREAM));
    EXPECT_TRUE(archive->lock(other, ZU_LOCK_OWN_STREAM));
}

TEST_F(RarFiles, ExtractWholeWithoutWhatFails)
{
    // Between two good entries stand some that can't be given, each in its own way. None of them
    // may end the extraction, or z would be missing.
    write("a.rar", "sub/a|||first\nlink|link||/etc/passwd\nlost|lost||\nbad|12||\nlocked||secret|hidden\nz|||last\n");
    EXPECT_EQ(extract("a.rar"), Files({{"sub/a", "first"}, {"z", "last"}}));
    std::map<std::string, unsigned int> const expected{{"link", ZuStatus::notImplemented},
                                                       {"lost", ZuStatus::notImplemented},
                                                       {"bad", ZuStatus::notImplemented},
                                                       {"locked", ZuStatus::passwordNeeded}};
    EXPECT_EQ(log->failures, expected);
}

// The library would look for the other name in the folder where the process works.
TEST_F(RarFiles, GiveLinksTheDataOfTheArchivesOwnFile)
{
    writeFile(folder / "private", "secret");
    std::string const secret = (folder / "private").native();
    // "hard" leads to an entry in front of it and "copy" to "hard", so the data have to be
    // followed over two steps. "stolen" and "pointer" name a file outside the archive, whose
    // content must not turn up. "early" leads to an entry that comes only later, which is refused
    // although the name exists.
    write("a.rar", "sub/a|||first\nhard|hard||sub/a\ncopy|reference||hard\nb|||second\nold|outdated||b\nstolen|hard||" +
                       secret + "\npointer|link||" + secret + "\nearly|hard||late\nlate|||third\n");
    Files const whole{{"sub/a", "first"}, {"hard", "first"}, {"copy", "first"}, {"b", "second"}, {"late", "third"}};
    std::map<std::string, unsigned int> const expected{{"old", ZuStatus::notImplemented},
                                                       {"stolen", ZuStatus::notImplemented},
                                                       {"pointer", ZuStatus::notImplemented},
                                                       {"early", ZuStatus::notImplemented}};
    // Both ways of opening have to give the same files and the same failures.
    for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
        EXPECT_EQ(extract("a.rar", ZU_ARCHIVE_DETECT, flags), whole) << flags;
        EXPECT_EQ(log->failures, expected) << flags;
    }
    ZuPtr<ZuExtractArchiveFile> const archive = open("a.rar");
    EXPECT_EQ(readItem(archive, L"copy"), "first");
    EXPECT_EQ(statusOf([&] { readItem(archive, L"stolen"); }), ZuStatus::notImplemented);
    // Also without the entry that has the data.
    archive->extractFilePattern(newContext(), L"hard", wide(folder / "target").c_str(), nullptr, nullptr, nullptr, 0);
    // The pattern leaves out sub/a, so its data have to be fetched for the link alone.
    EXPECT_EQ(readFile(folder / "target/hard"), "first");
}

TEST_F(RarFiles, MayHaveNoDate)
{
    write("a.rar", "a|undated||first\n");
    EXPECT_EQ(open("a.rar")->findItem(L"a", ZuItemFlag::file)->getDate(ZU_DATE_MODIFY), ZuDate());
}

TEST_F(RarFiles, AreCopiedIntoOtherArchives)
{
    write("a.rar", "sub/a|||first\nz|||last\n");
    ZuPtr<ZuArchiveContext> const context = newContext();
    // The opened archive lives only for this statement; the copy has to be complete when it ends.
    zuOpenDelayFile(session, context, wide(folder / "a.rar").c_str(), ZU_ARCHIVE_DETECT, nullptr)
        ->saveCopy(context, wide(archive).c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE);
    EXPECT_EQ(readAll(context), Files({{"sub/a", "first"}, {"z", "last"}}));
}

// The library gives their data only by way of files.
TEST_F(RarFiles, LeaveNothingOutOfOtherArchivesForWantOfATemporaryFile)
{
    // Code 16 lets the data of b fail when they are extracted, while a is all right.
    write("a.rar", "a|||first\nb|16||second\n");
    // Makes a new ZIP whose only item leads to an entry of a.rar. The entry is read while saving,
    // so that is where failures have to show.
    auto const saveLinkTo = [&](wchar_t const* item) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
        ZuStat name(item, ZuStatField::name);
        edited->addLink(context, name, zuCreateDataLinkMoniker(wide(folder / "a.rar").c_str(), item), nullptr,
                        itemOptions(), 0);
        return statusOf([&] { edited->save(context, wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE); });
    };
    // The failure of the entry has to reach whoever saves, instead of an archive without it.
    EXPECT_EQ(saveLinkTo(L"b"), ZuStatus::fileNotFound);
    // Kept to be put back below, as the environment belongs to all tests of this process.
    char const* const usual = std::getenv("TMPDIR");
    ::setenv("TMPDIR", (folder / "missing").c_str(), 1);
    EXPECT_EQ(saveLinkTo(L"a"), ZuStatus::fileNotFound);
    usual ? ::setenv("TMPDIR", usual, 1) : ::unsetenv("TMPDIR");
    // Neither of the two failed attempts may leave an archive behind.
    EXPECT_FALSE(std::filesystem::exists(archive));
    // The same call works once the folder for temporary files exists, so nothing but that folder
    // was in the way before.
    EXPECT_EQ(saveLinkTo(L"a"), 0);
    EXPECT_EQ(readAll(newContext()), (Files{{"a", "first"}}));
}

TEST_F(RarFiles, TellWhatKeepsThemOutOfAnotherArchive)
{
    // Takes no byte at all. The reason has to come out as it was thrown, not as a failure of the
    // RAR archive that was being read.
    struct FullDisk : TestStream {
        unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::diskFull); }
    };
    write("a.rar", "a|||first\n");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited =
        zuOpenDelayFile(session, context, wide(folder / "a.rar").c_str(), ZU_ARCHIVE_DETECT, nullptr);
    EXPECT_EQ(statusOf([&] {
                  edited->saveCopyStream(context, makeObject<FullDisk>(), ZU_ARCHIVE_TAR, nullptr, nullptr,
                                         ZU_SORT_NONE);
              }),
              ZuStatus::diskFull);
}

TEST_F(RarFiles, TurnTheLibrarysCodesIntoStatuses)
{
    // What the library returns while it extracts, and the status that callers get. Several codes
    // may lead to the same status.
    struct {
        int code;
        unsigned int status;
    } const codes[] = {{11, ZuStatus::outOfMemory},
                       {12, ZuStatus::wrongCheckValue},
                       {13, 1226},
                       {14, 1226},
                       {15, ZuStatus::fileNotFound},
                       {16, ZuStatus::fileNotFound},
                       {17, ZuStatus::fileError},
                       {18, 305},
                       {19, ZuStatus::writingFailed},
                       {22, ZuStatus::passwordNeeded},
                       {24, ZuStatus::passwordNeeded},
                       {21, ZuStatus::notImplemented}};
    for (auto const [code, status] : codes) {
        // The code takes the place of the kind, so listing works and only reading the data of a
        // fails.
        write("a.rar", "a|" + std::to_string(code) + "||\nb|||second\n");
        ZuPtr<ZuExtractArchiveFile> const archive = open("a.rar");
        EXPECT_EQ(statusOf([&] { readItem(archive, L"a"); }), status) << code;
        // After any of these failures the archive has to go on serving its other entries.
        EXPECT_EQ(readItem(archive, L"b"), "second") << code;
    }
    // Written without write(), so that the mark is a different one and the library refuses the
    // file when opening it.
    writeFile(folder / "other.rar", "Rar!\x1A\x07");
    EXPECT_EQ(statusOfOpening("other.rar", {}), 1226);
    write("damaged.rar", "damaged\n");
    EXPECT_EQ(statusOfOpening("damaged.rar", {}), ZuStatus::wrongCheckValue);
}

TEST_F(RarFiles, OpenWithTheRightPasswordOnly)
{
    // In the C locale, in which the tests run, neither the name nor the password has a narrow form.
    std::string const name = "\xC3\xA9.rar", right = "pass\xC3\xA9";
    // With "headers=" even the list is encrypted, so the password is needed to open and not only
    // to extract.
    write(name, "headers=" + right + "\na||" + right + "|first\nb||" + right + "|second\n");
    // A wrong password and none at all are told apart: the first was tried, the second never came.
    EXPECT_EQ(statusOfOpening(name, {"wrong"}), ZuStatus::passwordNeeded);
    EXPECT_EQ(statusOfOpening(name, {}), ZuStatus::noPasswordGiven);
    EXPECT_EQ(answers->requests.size(), 1) << "one question is enough";
    // A password of 512 characters is treated as if none had been given.
    EXPECT_EQ(statusOfOpening(name, {std::string(512, 'x')}), ZuStatus::noPasswordGiven);

    ZuPtr<ZuArchiveContext> const context = newContext({right});
    ZuPtr<ZuExtractArchiveFile> const archive =
        zuOpenArchiveFile(session, context, wide(folder / name).c_str(), ZU_ARCHIVE_DETECT, nullptr);
    // readItem() brings a new context without passwords, so the one from opening has to be
    // remembered by the archive.
    EXPECT_EQ(readItem(archive, L"b"), "second");
    EXPECT_TRUE(answers->requests.empty()) << "the archive's password is known";
}

TEST_F(RarFiles, AskForThePasswordOfAnEntry)
{
    write("a.rar", "a|||first\nb||right|second\nc|||third\n");
    ZuPtr<ZuExtractArchiveFile> const archive = open("a.rar");
    ZuArchiveItem* const item = archive->findItem(L"b", ZuItemFlag::file);
    EXPECT_TRUE(item->getFlags() & ZuItemFlag::encrypted);
    auto const read = [&](ZuArchiveContext* context) {
        return readText(archive->extractStream(context, item, 0), 100);
    };
    // The three refusals differ: a wrong answer, a listener without an answer, and a context
    // without a listener. The item is readable afterwards, so none of them may spoil the archive.
    EXPECT_EQ(statusOf([&] { read(newContext({"wrong"})); }), ZuStatus::passwordNeeded);
    EXPECT_EQ(statusOf([&] { read(newContext({})); }), ZuStatus::noPasswordGiven);
    EXPECT_EQ(statusOf([&] { read(zuCreateArchiveContext(session)); }), ZuStatus::noPasswordListener);
    EXPECT_EQ(read(newContext({"right"})), "second");
}

// Each entry may have a password of its own.
class PasswordsByName : public ZuCounted<ZuPasswordListener> {
public:
    explicit PasswordsByName(std::map<std::string, std::string> passwords) : passwords_(std::move(passwords)) {}

    // The names asked for, in order and put together, which is readable as long as they have one
    // letter.
    std::string asked;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const& stat, unsigned int, unsigned int, unsigned int,
                                ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        std::string const name = nativeFromWide(stat.getName().view());
        asked += name;
        auto const known = passwords_.find(name);
        // No answer for an unknown name. The entry then fails, and the extraction goes on behind
        // it.
        if (known == passwords_.end())
            return none;
        // Bytes and length, without a zero at the end.
        password.assign(known->second.data(), known->second.size());
        return given;
    }

private:
    std::map<std::string, std::string> passwords_;
};

TEST_F(RarFiles, GoOnBehindAnEntryWithoutItsPassword)
{
    write("a.rar", "a||one|1\nb||one|2\nc|||3\nd||two|4\ne||three|5\nf||one|6\ng|||7\n");
    ZuPtr<PasswordsByName> const passwords =
        makeObject<PasswordsByName>(std::map<std::string, std::string>{{"a", "one"}, {"d", "two"}, {"f", "one"}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    context->setPasswordListener(passwords);
    open("a.rar")->extractFilePattern(context, L"*", wide(folder / "target").c_str(), nullptr, nullptr, nullptr, 0);
    std::string found;
    for (char const* const name : {"a", "b", "c", "d", "f", "g"})
        found += readFile(folder / "target" / name);
    // Traced: a asks and gets "one", which also opens b. For d it is wrong, so d asks and gets
    // "two". This is wrong for e, which asks in vain and fails. f needs "one" again and has to
    // ask, as an older password is not tried once more. c and g need none.
    EXPECT_EQ(found, "123467");
    EXPECT_FALSE(std::filesystem::exists(folder / "target/e"));
    EXPECT_EQ(passwords->asked, "adef") << "a password is good for the next entry, too";
}

// There the library can't reach the rest, which must not be missing without a word.
TEST_F(RarFiles, EndAtAMissingPasswordWhenTheyAreSolid)
{
    // In a solid archive an entry builds on those in front of it, so the library can't pass over
    // one it can't unpack.
    write("a.rar", "solid\na||right|first\nb||right|second\n");
    ZuPtr<ZuExtractArchiveFile> const archive = open("a.rar");
    auto const extractAll = [&](std::vector<std::string> passwords) {
        return statusOf([&] {
            archive->extractFilePattern(newContext(std::move(passwords)), L"*", wide(folder / "target").c_str(),
                                        nullptr, nullptr, nullptr, 0);
        });
    };
    // Thrown by the whole call, not just logged for one entry, as all behind it is lost as well.
    EXPECT_EQ(extractAll({}), ZuStatus::passwordNeeded);
    // The same archive object works with the right password, so the failure before has left
    // nothing behind.
    EXPECT_EQ(extractAll({"right"}), 0);
    EXPECT_EQ(readFile(folder / "target/b"), "second");
}

class RarVolumes : public RarFiles {
protected:
    // Two volumes with b across the border: "sec" in the first and "ond" in the second. The line
    // "next=" names the volume the library goes on with.
    void writeSet(std::string const& first, std::string const& second)
    {
        write(first, "a|||first\nb|to||sec\nnext=" + second + "\n");
        write(second, "b|from||ond\nc|||third\n");
    }

    Files const files{{"a", "first"}, {"b", "second"}, {"c", "third"}};
};

TEST_F(RarVolumes, AreFoundThroughTheListener)
{
    // The index counts volumes from 0 and is that of the second file: 1 for part2 and 9 for
    // part10. The second name also gets longer than the first there. "department" has "part" in
    // its own name, which must not be taken for the number. The last pair has the older naming
    // with .r00.
    struct {
        char const *first, *second;
        unsigned int index;
    } const names[] = {
        {"arc.part1.rar", "arc.part2.rar", 1},
        {"arc.part9.rar", "arc.part10.rar", 9},
        {"department.part2.rar", "department.part3.rar", 2},
        {"arc.rar", "arc.r00", 1},
    };
    for (auto const& [first, second, index] : names) {
        SCOPED_TRACE(second);
        writeSet(first, second);
        // Without a finder the next volume has to be found beside the first.
        finder = nullptr;
        EXPECT_EQ(extract(first), files);
        std::filesystem::create_directory(folder / "elsewhere");
        std::filesystem::rename(folder / second, folder / "elsewhere" / second);
        finder = makeObject<SegmentFinder>(folder / "elsewhere");
        EXPECT_EQ(extract(first), files) << "the second time nobody is asked";
        // Listing and extracting both cross the border, but the place found the first time has to
        // do for the second.
        EXPECT_EQ(finder->requests, std::vector<unsigned>{index});
    }
}

// The library doesn't skip an entry as a whole, but volume by volume.
TEST_F(RarVolumes, GiveWhatStandsBehindASkippedEntry)
{
    writeSet("arc.part1.rar", "arc.part2.rar");
    ZuPtr<ZuExtractArchiveFile> const archive = open("arc.part1.rar");
    // To get to c the library has to pass b, whose rest stands in the other volume. Then b needs a
    // new start from the first.
    EXPECT_EQ(readItem(archive, L"c"), "third");
    EXPECT_EQ(readItem(archive, L"b"), "second");
    archive->extractFilePattern(newContext(), L"c", wide(folder / "target").c_str(), nullptr, nullptr, nullptr, 0);
    EXPECT_EQ(readFile(folder / "target/c"), "third");
}

TEST_F(RarVolumes, ThatAreMissingAreReported)
{
    writeSet("arc.part1.rar", "arc.part2.rar");
    std::filesystem::remove(folder / "arc.part2.rar");
    ZuPtr<ZuExtractArchiveFile> const archive = open("arc.part1.rar");
    // The first volume already names b, so it is listed although its data are not complete.
    EXPECT_EQ(archive->itemCount(ZuItemFlag::file, true), 2);
    // Opening succeeds with what is there, and this status tells that a volume was not found.
    EXPECT_EQ(interfaceOf<ExtractArchive>(&*archive)->getLoadStatus(), ZuStatus::fileNotFound);
    EXPECT_EQ(readItem(archive, L"a"), "first");
    EXPECT_EQ(statusOf([&] { readItem(archive, L"b"); }), ZuStatus::fileNotFound);
    // The library can't go on behind b, so extracting everything fails as a whole. Only a could be
    // taken alone.
    EXPECT_EQ(statusOf([&] { extract("arc.part1.rar"); }), ZuStatus::fileNotFound);
}

TEST_F(RarVolumes, TellThatThoseInFrontAreMissing)
{
    writeSet("arc.part1.rar", "arc.part2.rar");
    // The volume begins in the middle of b. Half an entry must not be given as a file, while c is
    // complete.
    EXPECT_EQ(extract("arc.part2.rar"), Files({{"c", "third"}}));
    ZuPtr<ZuExtractArchiveFile> const archive = open("arc.part2.rar");
    EXPECT_EQ(interfaceOf<ExtractArchive>(&*archive)->getLoadStatus(), ZuStatus::missingSegment);
}

TEST_F(RarVolumes, GoOnBehindAnEntryThatFails)
{
    // The entry that fails reaches into the second volume, so its rest has to be passed over there
    // before b can be read.
    write("arc.part1.rar", "a|to|secret|hid\nnext=arc.part2.rar\n");
    write("arc.part2.rar", "a|from||den\nb|||second\n");
    EXPECT_EQ(extract("arc.part1.rar"), Files({{"b", "second"}}));
    EXPECT_EQ(log->failures["a"], ZuStatus::passwordNeeded);
}

TEST_F(RarFiles, NeedTheLibraryAndAFile)
{
    write("a.rar", "a|||first\n");
    std::string archive = readFile(folder / "a.rar");
    // The library opens files by their names, so an archive that is only a stream has to be
    // refused.
    EXPECT_EQ(
        statusOf([&] { zuOpenArchiveStream(session, newContext(), streamOver(archive), ZU_ARCHIVE_RAR, nullptr); }),
        1228);
    UnrarLibrary::setPath("libnowhere.so");
    // Written out instead of using statusOf, because the text of the exception is checked, too. It
    // has to name the library that is missing.
    try {
        open("a.rar");
        FAIL();
    } catch (ZuException const& failure) {
        EXPECT_EQ(failure.getStatus(), ZuStatus::emptyObject);
        EXPECT_EQ(ZuString(failure.getText()), L"libnowhere.so");
    }
}

// Does something else than to answer, while the library is at work.
class Unwilling : public ZuCounted<ZuPasswordListener> {
public:
    // Takes a plain function, so only lambdas without captures will do.
    explicit Unwilling(void (*action)()) : action_(action) {}

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int,
                                ZuBuffer&, ZuPtr<ZuCertificateStore>*) override
    {
        action_();
        // Reached only if the action returns, which those used below don't.
        return given;
    }

private:
    void (*action_)();
};

TEST_F(RarFiles, SurviveAListenerThatThrows)
{
    write("a.rar", "a||secret|first\n");
    // Used for both exceptions, so the first must leave the archive in a state in which the second
    // can be tried.
    ZuPtr<ZuExtractArchiveFile> const archive = open("a.rar");
    ZuPtr<ZuArchiveContext> const context = newContext();
    auto const status = [&](void (*action)()) {
        context->setPasswordListener(makeObject<Unwilling>(action));
        return statusOf([&] { archive->extractStream(context, archive->findItem(L"a", ZuItemFlag::file), 0); });
    };
    // An exception of the toolkit keeps its status on the way through the library, any other one
    // is turned into a status of its own.
    EXPECT_EQ(status([] { throw ZuException(ZuStatus::timedOut); }), ZuStatus::timedOut);
    EXPECT_EQ(status([] { throw std::runtime_error("no window"); }), ZuStatus::foreignException);
}

TEST_F(RarFiles, LeaveNothingBehindWhenTheProcessEnds)
{
    write("a.rar", "a|||first\nb||secret|second\n");
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_RAR);
    std::filesystem::create_directory(folder / "temporary");
    // A folder for this test alone, so anything found in it at the end is from this archive.
    options->setTempPath(wide(folder / "temporary").c_str());
    ZuPtr<ZuExtractArchiveFile> const archive = open("a.rar", ZU_ARCHIVE_DETECT, options);
    ZuPtr<ZuArchiveContext> const context = newContext();
    // Entry b needs a password, so the process ends from within the library's call, when temporary
    // files may exist. std::exit unwinds no stack, so destructors of local objects don't run and
    // can't clean up.
    context->setPasswordListener(makeObject<Unwilling>([] { std::exit(7); }));
    // Runs in a child process, so the end with code 7 doesn't take the tests along.
    EXPECT_EXIT(archive->extractStream(context, archive->findItem(L"b", ZuItemFlag::file), 0),
                testing::ExitedWithCode(7), "");
    // Checked by the parent, which sees what the child has left on the disk.
    EXPECT_TRUE(std::filesystem::is_empty(folder / "temporary"));
}

} // namespace
