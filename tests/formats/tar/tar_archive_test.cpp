/*
 * Exchanges TAR archives with tar, bsdtar and Python's tarfile in both directions. For reading,
 * expectRead() lets a tool pack a sample folder, extracts the archive and compares describe() of
 * both folders; for writing, the library packs a sample and the tools unpack it. Both directions
 * are tried with and without the sequential flag. One further test builds an archive with an
 * access list that bears the name of its file.
 */
#include "archive/extract_archive.h"
#include "formats/tar/tar_fixture.h"

class TarArchive : public TarTest {
protected:
    // The command runs inside the sample and must write to the fixture's tar path, which is read
    // afterwards. The sample is described only after that, so a command may also change it.
    void expectRead(std::filesystem::path const& sample, std::string const& command)
    {
        CommandResult const made = runCommand("cd '" + sample.native() + "' && " + command);
        ASSERT_EQ(made.status, 0) << made.output;
        for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
            ZuPtr<ZuArchiveContext> const context = newContext();
            TemporaryFolder const out;
            extractAll(context, open(context, tar, flags), out.path());
            EXPECT_EQ(describe(out.path()), describe(sample)) << command << ' ' << flags;
            EXPECT_TRUE(log->failures.empty()) << command << ' ' << flags;
        }
    }

    // The script has a real line break because Python allows no "with" behind a semicolon. The
    // format is the name of a constant in tarfile, such as GNU_FORMAT.
    std::string python(std::string const& format) const
    {
        return "python3 -c 'import tarfile\nwith tarfile.open(\"" + tar + "\", \"w\", format=tarfile." + format +
               ") as t: t.add(\".\")'";
    }
};

TEST_F(TarArchive, HoldsWhatOtherToolsPutIn)
{
    std::filesystem::path const simple = makeSimpleSample();
    // With * the shell passes the names themselves; with . the archive also gets an entry for the
    // folder, and "./" stands before each name. Both forms occur below. The old formats v7 and
    // ustar are tried with the simple sample only.
    expectRead(simple, "tar cf " + tar + " --format=v7 *");
    expectRead(simple, "tar cf " + tar + " --format=ustar *");
    expectRead(simple, "bsdtar cf " + tar + " --format=ustar .");
    std::filesystem::path const full = makeFullSample();
    expectRead(full, "tar cf " + tar + " --format=gnu .");
    expectRead(full, "tar cf " + tar + " --format=oldgnu *");
    expectRead(full, "tar cf " + tar + " --format=posix .");
    // An option of the form keyword=value makes tar write a global extended header, which belongs
    // to no single file and must not come out as one.
    expectRead(simple, "tar cf " + tar + " --format=posix --pax-option=comment=global .");
    expectRead(full, "bsdtar cf " + tar + " --format=pax .");
    expectRead(full, "bsdtar cf " + tar + " --format=gnutar .");
    expectRead(full, python("GNU_FORMAT"));
    expectRead(full, python("PAX_FORMAT"));
    // Time 0 is a valid date, 1 January 1970, and must not be taken for a missing one.
    expectRead(simple, "touch -d @0 empty && tar cf " + tar + " .");
}

TEST_F(TarArchive, GivesNoAccessListInThePlaceOfItsFile)
{
    // Writes two entries with the same name: first one of type A with the access list, then the
    // regular file. Python prints nothing if all went well.
    ASSERT_EQ(runCommand("python3 -c 'import tarfile, io\nwith tarfile.open(\"" + tar + R"(", "w") as t:
    for type, data in ((b"A", b"1000007\0user::rw-,group::r--"), (b"0", b"content")):
        entry = tarfile.TarInfo("file")
        entry.type, entry.size = type, len(data)
        t.addfile(entry, io.BytesIO(data))')")
                  .output,
              "");
    for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        TemporaryFolder const out;
        // Only the regular file counts, and it keeps its name: the entry before it must neither be
        // extracted nor push it aside.
        EXPECT_EQ(extractAll(context, open(context, tar, flags), out.path()), 1U);
        EXPECT_EQ(readFile(out / "file"), "content");
    }

    // Hosts give up archives that don't load well. This one lacks nothing until it is saved.
    struct LoadLog : ExtractionLog {
        // No end of loading has been reported yet. Since 0 means success, it can't be the value to
        // start with.
        unsigned int loaded = ~0U;
        unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                 unsigned int result) override
        {
            if (kind == ZU_PROGRESS_LOAD_DIRECTORY)
                loaded = result;
            return 0;
        }
    };
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<LoadLog> const loading = makeObject<LoadLog>();
    // The directory is loaded while the archive is being opened, so the listener has to be there
    // before.
    context->addProgressListener(loading);
    ZuPtr<ZuExtractArchiveFile> const reader = open(context, tar);
    EXPECT_EQ(loading->loaded, 0U);
    // The listener was told 0, but the archive itself still knows that it has something it can't
    // write back.
    EXPECT_EQ(interfaceOf<ExtractArchive>(&*reader)->getLoadStatus(), ZuStatus::invalidTarget);
}

TEST_F(TarArchive, GivesOtherToolsWhatItGot)
{
    // The path of the archive is appended directly, hence the space at the end of each command.
    std::string const readers[] = {"tar xpf ", "bsdtar xpf ", "python3 -m tarfile -e "};
    std::filesystem::path const simple = makeSimpleSample();
    std::filesystem::path const full = makeFullSample();
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_TAR_5, ZU_ARCHIVE_TAR_6, ZU_ARCHIVE_TAR_7}) {
        for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
            // As in the reading test, the oldest format gets the simple sample. Both operands are
            // lvalues of the same type, so the reference binds to one of them without a copy.
            std::filesystem::path const& sample = type == ZU_ARCHIVE_TAR_5 ? simple : full;
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(type);
            options->setFlags(flags);
            ZuPtr<ZuCreateArchiveFile> const writer = newTar(context, type, options);
            writer->addFile(context, wide(sample).c_str(), nullptr, nullptr, tarOptions(), nullptr, ZuAddFlag::recurse);
            ZuPtr<ZuExtractArchiveFile> const written = writer->saveFile(context, 0);
            // saveFile() hands back an open archive only without the sequential flag. With it, the
            // check is left to the other tools.
            EXPECT_EQ(!written, flags != 0);
            if (written) {
                TemporaryFolder const out;
                extractAll(context, written, out.path());
                // The folder was added under its own name, so its content lies one level deeper
                // than the target folder.
                EXPECT_EQ(describe(out / sample.filename()), describe(sample)) << type;
            }
            for (std::string const& reader : readers) {
                TemporaryFolder const out;
                EXPECT_EQ(runCommand("cd '" + out.path().native() + "' && " + reader + tar).output, "");
                EXPECT_EQ(describe(out / sample.filename()), describe(sample)) << reader << type << ' ' << flags;
            }
        }
    }
}
