/*
 * Packs a small tree of files with command-line tools, reads the result through zuOpenArchiveFile
 * and compares what comes out with the tree or with what 7z itself unpacks. The fixture's
 * constructor builds the tree; unpack() opens an archive by way of open(), extracts it into "ours"
 * and leaves the failures in log. As unpack() starts a new log and empties "ours" first,
 * expectations about either must stand before its next call. Single items are read through
 * statusOfReading(), which turns a thrown error into a number to compare.
 */
#include "archive/extract_archive.h"
#include "formats/packed_files.h"
#include "helpers/full_disk.h"

#include <Brimcore/codecs/seven_zip_bridge.h>

#include <dlfcn.h>
#include <zlib.h>

namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

using ZuExtractFileFlag::wholeTree;

// Throws at a step of the work, or cancels it there.
class Spoiler : public ZuCounted<ZuProgressListener> {
public:
    Spoiler(ZU_PROGRESS kind, bool throws) : kind_(kind), throws_(throws) {}

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                               unsigned long long) override
    {
        return at(kind);
    }
    unsigned int progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*, unsigned long long,
                          unsigned long long) override
    {
        return at(kind);
    }
    // The kind is ignored here, so the work is spoiled at its beginning or under way, and not at
    // its end.
    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*, unsigned int) override
    {
        return 0;
    }

private:
    // For the chosen kind this throws or returns the status for cancelling; for other kinds it
    // returns 0 and the work goes on. Both callbacks share it, so the first one that comes for
    // that kind does the spoiling.
    unsigned int at(ZU_PROGRESS kind) const
    {
        if (kind == kind_ && throws_)
            throw std::runtime_error("a listener's own");
        return kind == kind_ ? +ZuStatus::cancelled : 0;
    }

    ZU_PROGRESS const kind_;
    bool const throws_;
};

class SevenZipFiles : public PackedFiles {
protected:
    SevenZipFiles()
    {
        // The names contain spaces, and one folder stays empty, so it can come out only if the
        // archive's own entry for it is followed.
        fs::create_directories(folder / "tree/docs/nothing inside");
        fs::create_directories(folder / "tree/closed");
        fs::create_directories(folder / "temporary");
        writeFile(folder / "tree/docs/text", text);
        writeFile(folder / "tree/docs/noise", noise);
        writeFile(folder / "tree/docs/empty", "");
        // On Linux a backslash is an ordinary character in a name. It must not split this one into
        // a folder and a file.
        writeFile(folder / "tree/closed/back\\slash", "1");
        // U+1F600 lies outside the 16-bit range, so UTF-16, as 7z stores names, needs a surrogate
        // pair for it.
        writeFile(folder / "tree/gr\u00FCn \U0001F600", "2");
        fs::create_symlink("docs/text", folder / "tree/link");
        // 0700 here and 0754 below differ from the usual modes of new folders and files, so a mode
        // that got lost shows up in listing().
        fs::permissions(folder / "tree/closed", fs::perms(0700));
        fs::permissions(folder / "tree/docs/text", fs::perms(0754));
        // This has to come last: each file created in a folder gives that folder a new
        // modification time. A date long past can't be mistaken for the time of unpacking.
        run("touch -d '2020-07-01 12:00:00 UTC' tree/docs/* tree/docs tree/closed");
    }

    // The options are made for 7z, but the type passed is ZU_ARCHIVE_DETECT, so the same call
    // opens the disc images too.
    ZuPtr<ZuExtractArchiveFile> open(std::string const& name, ZuArchiveContext* context)
    {
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_7Z);
        // Temporary data go to a folder of the test's own, where a test can see whether any were
        // left behind.
        options->setTempPath(wide(folder / "temporary").c_str());
        return zuOpenArchiveFile(session, context, wide(folder / name).c_str(), ZU_ARCHIVE_DETECT, options);
    }

    // Into a folder "ours" of its own; log has what failed.
    unsigned int unpack(std::string const& name, ZuArchiveContext* context, wchar_t const* pattern = L"*")
    {
        // Files from an earlier call would otherwise pass for files of this one.
        fs::remove_all(folder / "ours");
        fs::create_directory(folder / "ours");
        log = makeObject<ExtractionLog>();
        context->addProgressListener(log);
        // Passes on the result of extractFilePattern, which the tests compare with the number of
        // files that came out. A file that fails doesn't throw, but is missing from the number and
        // stands in log.
        return open(name, context)
            ->extractFilePattern(context, pattern, wide(folder / "ours").c_str(), nullptr, nullptr, nullptr, wholeTree);
    }

    // Names, kinds, modes, dates and targets of links.
    std::string listing(std::string const& tree)
    {
        // A link is printed with its target only, anything else with type, octal mode, date and
        // hour, such as "./docs/text f 754 2020-07-01 12" where the local time is UTC. The sorting
        // is needed because find prints in the order of the directory, which may differ between
        // two equal trees.
        return run("cd " + tree +
                   " && find . -type l -printf '%p -> %l\\n' -o -printf '%p %y %m %TY-%Tm-%Td %TH\\n' | sort");
    }

    // What stands in "ours" with other data than the file that was packed.
    std::vector<std::string> incompleteFiles()
    {
        // Walks through "ours" and not through the tree, so a file that is missing is no fault
        // here; one that is there with other bytes is.
        std::vector<std::string> found;
        for (auto const& entry : fs::recursive_directory_iterator(folder / "ours")) {
            fs::path const name = entry.path().lexically_relative(folder / "ours");
            // is_regular_file() follows links, so "link" is compared by the data of its target and
            // skipped when that target is missing.
            if (entry.is_regular_file() && readFile(entry) != readFile(folder / "tree" / name))
                found.push_back(name);
        }
        return found;
    }

    // Gives 0 if the item could be read, or else the status of the error thrown on the way.
    static unsigned int statusOfReading(ZuExtractArchive* archive, ZuArchiveContext* context, wchar_t const* name,
                                        std::string const& content)
    {
        return statusOf([&] {
            ZuArchiveItem* const item = archive->findItem(name, ZuItemFlag::file);
            // One byte more than expected is asked for, so data that are too long are noticed as
            // well. EXPECT_TRUE keeps the whole content out of the message when the comparison
            // fails.
            EXPECT_TRUE(readText(archive->extractStream(context, item, 0), content.size() + 1) == content);
        });
    }
};

TEST_F(SevenZipFiles, ComeOutAs7zUnpacksThem)
{
    // Five names of 200 characters with their slashes make 1,004 characters below "tree/", and
    // "/text" brings that to 1,009. Each name by itself stays below the 255 bytes that Linux file
    // systems usually allow.
    std::string const deep = "tree/" + std::string(200, 'a') + '/' + std::string(200, 'b') + '/' +
                             std::string(200, 'c') + '/' + std::string(200, 'd') + '/' + std::string(200, 'e');
    // The descriptors of an ISO 9660 image begin at 32 KiB. Without its first 64 KiB the image can
    // no longer be taken for an ISO, and what remains has to be recognized as HFS+.
    std::string const cutOutHfs = " && dd if=both of=out bs=64K skip=1 status=none";
    // The cases build on each other: "boot", the deep folders and the odd name stay in the tree
    // for those that follow. Each 7z archive is renamed to "out", because "7z a" would add to an
    // out.7z that is still there.
    struct {
        char const* what;
        std::string command;
        ZU_ARCHIVE_TYPE type;
    } const cases[] = {
        {"ISO with Rock Ridge", "genisoimage -quiet -R -o out tree", ZU_ARCHIVE_ISO},
        {"ISO with Joliet", "genisoimage -quiet -J -o out tree 2>&1", ZU_ARCHIVE_ISO},
        {"ISO that starts a computer", "cp text tree/boot && genisoimage -quiet -R -b boot -no-emul-boot -o out tree",
         ZU_ARCHIVE_ISO},
        {"UDF", "genisoimage -quiet -udf -o out tree 2>&1", ZU_ARCHIVE_UDF},
        {"HFS+", "xorriso -as mkisofs -hfsplus -o both tree 2>&1" + cutOutHfs, ZU_ARCHIVE_HFS},
        {"bytes that are no UTF-8, and a path of more than 1,000 characters",
         "mkdir -p " + deep + " && cp text " + deep +
             "/text && touch tree/$'no \\xFF text' && 7z a -mx1 out.7z ./tree/* && "
             "mv out.7z out",
         ZU_ARCHIVE_7Z},
        {"7z, each file by itself", "rm out && 7z a -mx1 -ms=off out.7z ./tree/* && mv out.7z out", ZU_ARCHIVE_7Z},
    };
    for (auto const& [what, command, type] : cases) {
        SCOPED_TRACE(what);
        // The quoting with $'...' needs bash. As the command is put in double quotes, it may
        // contain single quotes but no double ones.
        run("bash -c \"" + command + '"');
        // genisoimage writes the UDF structures beside those of ISO 9660, so 7z is told which of
        // the two to read.
        std::string const asUdf = type == ZU_ARCHIVE_UDF ? " -tudf" : "";
        // The boot image isn't one of the disc's files.
        run("rm -rf expected && 7z x -oexpected" + asUdf + " out && rm -rf expected/\\[BOOT\\]");
        unpack("out", newContext());
        EXPECT_EQ(log->failures, decltype(log->failures)());
        // Modes, dates and link targets are compared here, as the diff below looks at names and
        // data only.
        EXPECT_EQ(listing("ours"), listing("expected"));
        run("diff -r --no-dereference expected ours");
        EXPECT_EQ(open("out", newContext())->getArchiveType(), type);
    }
}

TEST_F(SevenZipFiles, TakeTheRightPasswordAfterAWrongOne)
{
    // With -ms=off each file is compressed by itself, so one can be read without the data of
    // another.
    run("cd tree && 7z a -mx1 -ms=off -p'sch\u00F6n \U0001F600' ../locked.7z docs");
    std::string const right = "sch\u00F6n \U0001F600";
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const archive = open("locked.7z", context);
    // Sets a new listener with a single answer on the same context. What the context already knows
    // is kept, and answers->requests counts from zero again.
    auto const answer = [&](std::string const& password) {
        answers = makeObject<PasswordAnswers>(std::vector{password});
        context->setPasswordListener(answers);
    };
    answer("wrong");
    EXPECT_EQ(statusOfReading(archive, context, L"docs/text", text), ZuStatus::passwordNeeded);
    answer(right);
    EXPECT_EQ(statusOfReading(archive, context, L"docs/text", text), 0U);
    EXPECT_EQ(statusOfReading(archive, context, L"docs/noise", noise), 0U);
    // Two files were read since the right answer was given, so the second one must have got by
    // without a request.
    EXPECT_EQ(answers->requests.size(), 1U) << "what was right is remembered";

    // The same for all files at once: nobody wants to be asked for each.
    unpack("locked.7z", newContext({"wrong"}));
    // docs/empty is in the archive too but not among the failures: it has no data to decrypt.
    EXPECT_EQ(log->failures, (decltype(log->failures){{"docs/text", 6}, {"docs/noise", 6}}));
    unpack("locked.7z", newContext({right}));
    EXPECT_EQ(answers->requests.size(), 1U);
    run("diff -r tree/docs ours/docs");

    // -mhe=on encrypts the directory as well, so the password is already needed for opening. No
    // answer and a wrong one are told apart there: after a wrong one the directory can't be made
    // out, and the file counts as an unknown format.
    run("cd tree && 7z a -mx1 -mhe=on -psecret ../hidden.7z docs");
    EXPECT_EQ(statusOf([&] { open("hidden.7z", newContext({})); }), ZuStatus::passwordNeeded);
    EXPECT_EQ(statusOf([&] { open("hidden.7z", newContext({"wrong"})); }), ZuStatus::unsupportedFormat);
    unpack("hidden.7z", newContext({"secret"}));
    run("diff -r tree/docs ours/docs");
}

// An archive may have been added to with another password.
TEST_F(SevenZipFiles, AskOnceMoreWhenAKnownPasswordFails)
{
    // The second call adds to the archive of the first, which leaves docs/text under one password
    // and docs/noise under the other.
    run("cd tree && 7z a -mx1 -pfirst ../mixed.7z docs/text && 7z a -mx1 -psecond ../mixed.7z docs/noise");
    ZuPtr<ZuArchiveContext> const context = newContext({"first"});
    ZuPtr<ZuExtractArchiveFile> const archive = open("mixed.7z", context);
    EXPECT_EQ(statusOfReading(archive, context, L"docs/text", text), 0U);
    // By now the context knows "first" from reading docs/text. That password fails for docs/noise,
    // and this must lead to a new request instead of an error.
    context->setPasswordListener(makeObject<PasswordAnswers>(std::vector{"second"s}));
    EXPECT_EQ(statusOfReading(archive, context, L"docs/noise", noise), 0U);
}

TEST_F(SevenZipFiles, NeverGiveWrongDataForGood)
{
    // -mx0 stores the data uncompressed, so a piece of noise can be found in the archive as it is.
    run("cd tree && 7z a -mx0 ../whole.7z docs/text docs/noise");
    std::string const whole = readFile(folder / "whole.7z");
    std::string damaged = whole;
    // Flips one bit at byte 1,000 of the noise. The sizes and the directory stay right, and only
    // the check value can tell.
    damaged[whole.find(noise.substr(1000, 100))] ^= 1;
    writeFile(folder / "damaged.7z", damaged);
    EXPECT_EQ(unpack("damaged.7z", newContext()), 1U);
    EXPECT_EQ(log->failures, (decltype(log->failures){{"docs/noise", ZuStatus::wrongCheckValue}}));
    // A file whose check value is wrong must not stay on the disk, not even under its own name
    // with a failure reported.
    EXPECT_FALSE(fs::exists(folder / "ours/docs/noise"));
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const archive = open("damaged.7z", context);
    EXPECT_EQ(statusOfReading(archive, context, L"docs/noise", noise), ZuStatus::wrongCheckValue);
    EXPECT_EQ(statusOfReading(archive, context, L"docs/text", text), 0U);

    // A 7z archive has its directory at the end, so a single missing byte makes it unreadable as a
    // whole.
    writeFile(folder / "cut.7z", whole.substr(0, whole.size() - 1));
    EXPECT_EQ(statusOf([&] { open("cut.7z", newContext()); }), ZuStatus::unsupportedFormat);

    // The directory stands at the start of an image, whose end may be missing.
    run("genisoimage -quiet -R -o whole.iso tree && truncate -s 400K whole.iso");
    unpack("whole.iso", newContext());
    EXPECT_FALSE(log->failures.empty());
    // Which files are lost depends on where the image was cut, so only this is asked: what is
    // there is complete.
    EXPECT_EQ(incompleteFiles(), std::vector<std::string>());
}

// Compressed, the same folders again take no room.
TEST_F(SevenZipFiles, EndWhereTheirFoldersWouldFillTheMemory)
{
    // printf repeats "/a" for each of the 1,900 numbers and prints none of them, so file 1 becomes
    // "1/a/a.../f" with 1,901 folders above it. "|| exit" ends the loop at the first renaming that
    // fails.
    run("touch 1 2 3 4 && 7z a out.7z 1 2 3 4 && for i in 1 2 3 4; do"
        " 7z rn out.7z $i $i$(printf '/a%.0s' $(seq 1900))/f || exit; done");
    ZuPtr<ZuExtractArchiveFile> const archive = open("out.7z", newContext());
    // The three files loaded before the limit was reached can still be had; the fourth is left
    // out, and the load status tells that something is missing.
    EXPECT_EQ(archive->itemCount(ZuItemFlag::file, true), 3U);
    EXPECT_EQ(interfaceOf<ExtractArchive>(&*archive)->getLoadStatus(), ZuStatus::damagedDirectory);
}

// The plug-in has no way to pass on an exception, and wouldn't clean up after one.
TEST_F(SevenZipFiles, SurviveFullDisksAndBadListeners)
{
    run("cd tree && 7z a -mx1 ../all.7z ./*");
    ZuPtr<ZuArchiveContext> context = newContext();
    // Opened before the disk is filled, so that the extractStream() below fails for want of room
    // and not for want of an archive.
    ZuPtr<ZuExtractArchiveFile> const archive = open("all.7z", context);
    ZuArchiveItem* const item = archive->findItem(L"docs/text", ZuItemFlag::file);
    {
        FullDisk const disk(100'000);
        unpack("all.7z", newContext());
        EXPECT_TRUE(log->failures.contains("docs/text"));
        EXPECT_TRUE(log->failures.contains("docs/noise"));
        EXPECT_NE(statusOf([&] { archive->extractStream(context, item, 0); }), 0U);
    }
    // The small file still had room. Failures of the large ones must not end the extraction or
    // spoil their neighbours.
    EXPECT_EQ(readFile(folder / "ours/gr\u00FCn \U0001F600"), "2");
    for (ZU_PROGRESS const kind : {ZU_PROGRESS_LOAD_DIRECTORY, ZU_PROGRESS_EXTRACT_ITEM, ZU_PROGRESS_EXTRACT_DATA}) {
        for (bool const throws : {false, true}) {
            SCOPED_TRACE(kind);
            context = newContext();
            context->addProgressListener(makeObject<Spoiler>(kind, throws));
            // Whether the listener cancels or throws, the caller of the extraction has to get an
            // exception, in each of the three phases.
            EXPECT_ANY_THROW(unpack("all.7z", context));
            EXPECT_EQ(incompleteFiles(), std::vector<std::string>());
        }
    }
    // Each stream has its data for itself, for as long as it lives.
    ZuPtr<ZuStream> const first = archive->extractStream(context, item, 0);
    // Nobody keeps this stream, so it is destroyed at the end of the statement, while the first
    // one is still to be read.
    archive->extractStream(context, archive->findItem(L"docs/noise", ZuItemFlag::file), 0);
    EXPECT_TRUE(readText(first, text.size() + 1) == text);
    first->close();
    // Once the last stream is closed nothing may be left, neither from the streams nor from the
    // failed extractions above.
    EXPECT_TRUE(fs::is_empty(folder / "temporary"));
}

TEST_F(SevenZipFiles, MayLieInSeveralVolumes)
{
    run("cd tree && 7z a -mx1 -v50k ../cut.7z ./*");
    // Volume 4 has to exist, as the part below needs more than one volume to move away. Without it
    // the rest would prove nothing, hence ASSERT.
    ASSERT_TRUE(fs::exists(folder / "cut.7z.004"));
    ZuPtr<ZuArchiveContext> const context = newContext();
    unpack("cut.7z.001", context);
    EXPECT_EQ(log->failures, decltype(log->failures)());
    run("diff -r --no-dereference tree ours");
    EXPECT_TRUE(open("cut.7z.001", context)->getArchiveFlags() & ZuArchiveFlag::segmented);

    // The first two volumes stay where they were, so the gap is met only at the third.
    run("mkdir elsewhere && mv cut.7z.00[3-9] elsewhere");
    EXPECT_EQ(statusOf([&] { open("cut.7z.001", newContext()); }), ZuStatus::unsupportedFormat);
    ZuPtr<SegmentFinder> const finder = makeObject<SegmentFinder>(folder / "elsewhere");
    context->setSplitListener(finder);
    unpack("cut.7z.001", context);
    // Counted from 0, cut.7z.003 is volume 2. It is asked for once, and the volumes after it must
    // be found without another request.
    EXPECT_EQ(finder->requests, std::vector{2U});
    run("diff -r --no-dereference tree ours");
}

TEST_F(SevenZipFiles, StopWhenAllWantedItemsAreThere)
{
    run("cd tree && 7z a -mx1 ../all.7z ./*");
    // Only docs/empty matches the pattern. The other items are neither counted nor reported as
    // failures.
    EXPECT_EQ(unpack("all.7z", newContext(), L"docs/e*"), 1U);
    EXPECT_EQ(log->failures, decltype(log->failures)());
    EXPECT_TRUE(fs::exists(folder / "ours/docs/empty"));
}

TEST_F(SevenZipFiles, NeedThePlugIn)
{
    run("7z a -mx1 all.7z tree");
    Dl_info anyLibrary;
    // Finds the file that zlibVersion was loaded from, as an example of a library that exists but
    // isn't the plug-in.
    ASSERT_TRUE(::dladdr(reinterpret_cast<void*>(zlibVersion), &anyLibrary));
    fs::copy_file(anyLibrary.dli_fname, folder / "7z.so");
    std::string const program = folder / "program";
    // The library is looked for beside the program, whose path _pgmptr tells. The new pointer
    // leads into the string above, which must live until the old one is put back.
    char const* const before = std::exchange(_pgmptr, program.c_str());
    EXPECT_EQ(statusOf([&] { open("all.7z", newContext()); }), ZuStatus::emptyObject);
    // statusOf() catches what open() throws, so this line is reached. Without it, later tests
    // would find a pointer to a destroyed string.
    _pgmptr = before;
}

} // namespace
