/*
 * Reads TAR archives that are damaged, cut, spread over volumes, updated or made to use up memory,
 * and checks how many items remain, which status is reported and that no wrong data come out.
 * DamagedTar makes its archives with shell commands and usually extracts them both with and
 * without the sequential flag, as the two must agree. CompressedTar puts the archive into a
 * Deflate stream that can only go back to its start, to test reading in any order and in one pass.
 * Walk records the calls of that pass and answers them as a test wants.
 */
#include "archive/extract_archive.h"
#include "formats/tar/tar_archive_item.h"
#include "formats/tar/tar_fixture.h"
#include "helpers/test_stream.h"

#include <Brimcore/archive/delay_archive.h>
#include <Brimcore/codecs/compress_stream.h>

// What is damaged, cut or unknown never counts as extracted, and what lies beside it can be had.
class DamagedTar : public TarTest {
protected:
    // Any output counts as a failure, so the commands have to be silent or send their messages to
    // a file. The ASSERT leaves only this method; the test that called it goes on.
    void make(std::string const& commands)
    {
        ASSERT_EQ(runCommand("cd " + folder.path().native() + " && " + commands).output, "");
    }

    ZuPtr<ZuArchiveContext> const context = newContext();
};

TEST_F(DamagedTar, OpensWithWhatStandsBeforeTheDamage)
{
    make("for i in 1 2 3; do head -c 600 /dev/zero > $i; done; tar cf test.tar --format=ustar 1 2 3");
    std::string const whole = readFile(tar);
    // A header of 512 bytes and 600 bytes of data, which are padded to 1,024. So the three entries
    // begin at 0, 1,536 and 3,072.
    constexpr std::size_t entry = 1536;
    // The numbers follow from the size of an entry. "data cut" ends at 4,096, while the third
    // file's data run from 3,584 to 4,184, so 88 bytes are missing, yet the file is still listed.
    // "header cut" leaves 100 bytes of the third header, and the file isn't. In a TAR header the
    // mode is the eight bytes at offset 100. A wiped header looks like the end of the archive, and
    // only what follows it tells otherwise.
    struct {
        char const* what;
        std::string archive;
        unsigned int count, status;
    } const cases[] = {
        {"whole", whole, 3, 0},
        {"one block at the end", whole.substr(0, 3 * entry + 512), 3, 0},
        {"no end", whole.substr(0, 3 * entry), 3, 0},
        {"cut between the data of two files", whole.substr(0, 2 * entry - 100), 2, 1207},
        {"data cut", whole.substr(0, 3 * entry - 512), 3, 1207},
        {"header cut", whole.substr(0, 2 * entry + 100), 2, 1205},
        {"third header without a mode", std::string(whole).replace(2 * entry + 100, 8, "damaged!"), 2, 1204},
        {"second header wiped out", std::string(whole).replace(entry, 512, 512, '\0'), 1, 1005},
        {"another archive behind it", whole + whole, 3, 1005},
        {"something else behind it", whole + std::string(5000, 'x'), 3, 0},
        {"header of a long file wiped out", whole + std::string(17 << 20, 'x') + whole, 3, 1005},
    };
    for (auto const& [what, bytes, count, status] : cases) {
        writeFile(tar, bytes);
        ZuPtr<ZuDelayArchive> const archive =
            zuOpenDelayFile(session, context, wideFromNative(tar).c_str(), ZU_ARCHIVE_TAR, nullptr);
        EXPECT_EQ(archive->itemCount(ZuItemFlag::any, true), count) << what;
        // Nothing has been changed, but saving would write the archive without what couldn't be
        // read. So it must fail with the status of the damage.
        EXPECT_EQ(statusOf([&] { archive->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE); }), status)
            << what;
        // After a refusal the file must be the same byte for byte, so that whatever can still be
        // rescued isn't lost.
        EXPECT_TRUE(status == 0 || readFile(tar) == bytes) << what;
    }
    for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
        // Ends at 4,008, with 424 of the third file's 600 bytes.
        writeFile(tar, whole.substr(0, 3 * entry - 600));
        TemporaryFolder const out;
        EXPECT_EQ(extractAll(context, open(context, tar, flags), out.path()), 2U);
        EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"3", 1207}}));
    }
    // Nothing else tells that there were more.
    writeFile(tar, whole.substr(0, 2 * entry - 100));
    // Both files have all their data here: the second one's end at 2,648 and the archive at 2,972,
    // within the padding. No file can be reported as failed, so the extraction itself has to
    // throw.
    EXPECT_EQ(statusOf([&] { extractAll(context, open(context, tar, ZuArchiveOption::sequential), folder.path()); }),
              1207);
}

// A device has room for far more than the archive on it.
TEST_F(DamagedTar, IsNotSoughtOnTheWholeDevice)
{
    // The 4 TiB behind the end are a hole that takes no room on the disk. A search through all of
    // it would keep the test from ever ending in reasonable time.
    make("echo text > file; tar cf test.tar file; truncate -s 4T test.tar");
    EXPECT_EQ(open(context, tar)->itemCount(ZuItemFlag::file, true), 1U);
}

TEST_F(DamagedTar, RefusesFilesOfWhichPartsAreMissing)
{
    // Writes seven pieces of four bytes at odd offsets from 1 to 13 MiB. An old GNU header has
    // room for four pieces, so the list has to go on in a further block.
    make("truncate -s 50M sparse; for i in 1 3 5 7 9 11 13; do printf data |"
         " dd of=sparse bs=1M seek=$i conv=notrunc status=none; done; echo a > a; echo z > z");
    // The forms differ in where the list of pieces is kept, and each must be recognized. An
    // unrecognized one would give a file with its pieces pushed together.
    for (char const* const form :
         {"gnu", "posix --sparse-version=0.0", "posix --sparse-version=0.1", "posix --sparse-version=1.0"}) {
        make("tar cSf test.tar --format=" + std::string(form) + " a sparse z");
        for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
            TemporaryFolder const out;
            EXPECT_EQ(extractAll(context, open(context, tar, flags), out.path()), 2U);
            EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"sparse", 5}})) << form;
            // The file z stands behind the sparse one. It comes out right only if the refused data
            // are skipped to the byte.
            EXPECT_EQ(readFile(out / "a") + readFile(out / "z"), "a\nz\n") << form;
        }
    }
}

TEST_F(DamagedTar, RefusesTheEndOfAFileFromAnotherVolume)
{
    // The numbers up to 9,000 take 43,893 bytes and a volume 30 KiB, so "long" begins in 1.tar and
    // ends in 2.tar. The lines from printf answer tar's questions for the next volume.
    make("seq 9000 > long; echo z > z; printf 'n 2.tar\\nn 3.tar\\n' | tar cM -L 30 -f 1.tar long z > log 2>&1");
    std::filesystem::rename(folder / "2.tar", tar);
    for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
        TemporaryFolder const out;
        // Only z is whole in this volume. The rest of "long" must not come out as if it were the
        // file.
        EXPECT_EQ(extractAll(context, open(context, tar, flags), out.path()), 1U);
        EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"long", 5}}));
    }
}

TEST_F(DamagedTar, KeepsBothFilesOfAnUpdatedArchive)
{
    // tar r appends without replacing, so both the folder and the file are in the archive twice.
    make("mkdir sub; echo old > sub/file; tar cf test.tar sub; echo newer > sub/file; tar rf test.tar sub");
    for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
        TemporaryFolder const out;
        extractAll(context, open(context, tar, flags), out.path());
        EXPECT_TRUE(log->failures.empty());
        // The earlier file keeps its name and the later one gets a number. The folder's two
        // entries make one folder, and neither is a failure.
        EXPECT_EQ(runCommand("cd " + out.path().native() + " && find . -type d; tail -n 1 sub/*").output,
                  ".\n./sub\n==> sub/file <==\nold\n\n==> sub/file(1) <==\nnewer\n");
    }
}

// The link stands behind the newer file, under whose name the tree has the older one.
TEST_F(DamagedTar, LinksToTheFileThatALinkWasMadeFor)
{
    // The archive holds c (old), b as a link to c, then ./c (newer), ./d as a link to ./c, and e.
    // The name alone doesn't tell which c is meant: it is the last one before the link.
    make(
        "echo old > c; ln c b; tar cf test.tar c b; rm c; echo newer > c; ln c d; echo > e; tar rf test.tar ./c ./d e");
    for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
        TemporaryFolder const out;
        extractAll(context, open(context, tar, flags), out.path());
        EXPECT_TRUE(log->failures.empty());
        EXPECT_EQ(readFile(out / "b") + readFile(out / "d"), "old\nnewer\n");
    }
    // Another entry is changed, and all are written anew.
    ZuPtr<ZuDelayArchive> const archive =
        zuOpenDelayFile(session, context, wideFromNative(tar).c_str(), ZU_ARCHIVE_TAR, nullptr);
    archive->renameItem(context, archive->findItem(L"e", ZuItemFlag::file), nullptr, L"f");
    archive->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
    make("mkdir out; tar xf test.tar -C out");
    // tar resolves links by name while it unpacks, so this holds only if names and order were
    // written such that d still follows the newer file.
    EXPECT_EQ(readFile(folder / "out/b") + readFile(folder / "out/d"), "old\nnewer\n");
}

// Compressed, all of these are tiny.
TEST_F(DamagedTar, EndsWhereItWouldFillTheMemory)
{
    std::wstring deep, text(60'000, L'x');
    for (unsigned int i = 0; i < 1900; ++i)
        deep += L"/a";
    // Each name gets its number in front, so no two files share a folder. The first case makes
    // 2,000 times 7 folders, and the third 9 times 1,900. In the last one, 300 names and 300
    // targets of 60,000 characters come to 36 million, against about one million in the case
    // before.
    struct {
        char const* what;
        std::wstring name, target;
        unsigned int count, status;
    } const cases[] = {
        {"files in folders of their own", L"/a/b/c/d/e/f/g", L"", 2000, 0},
        {"a few in deep ones", deep, L"", 2, 0},
        {"many in deep ones", deep, L"", 9, 1205},
        {"a few long texts", text, text, 9, 0},
        {"many long texts", text, text, 300, 1205},
    };
    for (auto const& [what, name, target, count, status] : cases) {
        ZuPtr<TestStream> const archive = makeObject<TestStream>();
        for (unsigned int i = 0; i < count; ++i) {
            ZuPtr<TarArchiveItem> const item = TarArchiveItem::create();
            item->setName((std::to_wstring(i) + name).c_str());
            // The Unix mode stands in the upper 16 bits: 0100644 is a regular file, 0120777 a
            // symbolic link. An entry with a target has to be a link.
            item->setAttributes((target.empty() ? 0100644U : 0120777U) << 16);
            item->setLinkName(target.c_str());
            item->writeHeader(archive, ZU_ARCHIVE_TAR_6, i);
        }
        archive->position = 0;
        ZuPtr<ZuExtractArchive> reader = zuOpenArchiveStream(session, context, archive, ZU_ARCHIVE_TAR, nullptr);
        EXPECT_EQ(interfaceOf<ExtractArchive>(&*reader)->getLoadStatus(), status) << what;
        // All items are there exactly when the status is 0, so a limit that was reached can't go
        // unnoticed.
        EXPECT_EQ(reader->itemCount(ZuItemFlag::file, true) == count, status == 0) << what;

        archive->position = 0;
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_TAR);
        options->setFlags(ZuArchiveOption::sequential);
        reader = zuOpenArchiveStream(session, context, archive, ZU_ARCHIVE_TAR, options);
        // The answer 1 skips an item, so nothing is written to the disk, yet the headers are all
        // read and the limit must hold in this mode too.
        auto const skip = [](auto...) { return 1U; };
        EXPECT_EQ(statusOf([&] { reader->extractArchive(context, skip, nullptr, 0); }), status) << what;
    }
}

class CompressedTar : public TarTest {
protected:
    // The codec goes back to its start, and nowhere else.
    ZuPtr<ZuStream> newDecoder()
    {
        // Each call gives a new decoder with a stream of its own over "packed", so make() must
        // have filled that before.
        return zuCreateCompressStreamEx(session, makeObject<TestStream>(packed), false, ZU_METHOD_DEFLATE, 0, 2, 0);
    }
    ZuPtr<ZuExtractArchive> make(unsigned int files)
    {
        EXPECT_EQ(runCommand("cd " + folder.path().native() + " && rm -rf d && mkdir d && cd d && for i in $(seq " +
                             std::to_string(files) + "); do seq $i > $i; done; tar cf " + tar + " *")
                      .output,
                  "");
        ZuPtr<TestStream> const target = makeObject<TestStream>();
        ZuPtr<ZuStream> const encoder = zuCreateCompressStreamEx(session, target, true, ZU_METHOD_DEFLATE, 5, 0, 0);
        std::string const text = readFile(tar);
        encoder->write(text.data(), text.size());
        // The compressed data are complete only after closing, so they are taken from the target
        // after this.
        encoder->close();
        packed = target->data;
        return zuOpenArchiveStream(session, context, newDecoder(), ZU_ARCHIVE_TAR, nullptr);
    }
    // The context may be null, which one test makes use of.
    std::string read(ZuExtractArchive* archive, wchar_t const* name, ZuArchiveContext* own)
    {
        ZuPtr<TestStream> const text = makeObject<TestStream>();
        archive->extractToStream(own, archive->findItem(name, ZuItemFlag::any), text, ZuExtractFlag::verify);
        return text->data;
    }

    ZuPtr<ZuArchiveContext> const context = newContext();
    std::string packed;
};

TEST_F(CompressedTar, GivesEachFileInAnyOrder)
{
    for (unsigned int const files : {5U, 6U}) {
        ZuPtr<ZuExtractArchive> const archive = make(files);
        EXPECT_EQ(archive->getArchiveType(), ZU_ARCHIVE_TAR_GZIP);
        for (ZuArchiveContext* const own : {&*context, static_cast<ZuArchiveContext*>(nullptr)}) {
            // File 1 stands before file 3, so the decoder has to start again for it; file 5 lies
            // further on.
            EXPECT_EQ(read(archive, L"3", own), "1\n2\n3\n");
            EXPECT_EQ(read(archive, L"1", own), "1\n");
            EXPECT_EQ(read(archive, L"5", own), "1\n2\n3\n4\n5\n");
        }
    }
}

// Answers what the test wants, and notes what it was asked.
struct Walk {
    std::map<std::string, unsigned int> answers;
    std::string log;

    static unsigned int step(ZuArchiveContext*, ZuArchiveItem* item, unsigned int phase, ZuPtr<ZuStream>&,
                             unsigned int result, void* self)
    {
        auto& walk = *static_cast<Walk*>(self);
        // The key is the item's name and a letter for the phase, 0 to 2: "2b" is the second phase
        // of item 2. Another letter is needed here if a phase is added.
        std::string const key = nativeFromWide(item->getName()) + "abc"[phase];
        // A result other than 0 is appended, so "2c7" says that the third phase of item 2 was told
        // 7.
        walk.log += key + (result != 0 ? std::to_string(result) : "") + ' ';
        auto const answer = walk.answers.find(key);
        return answer == walk.answers.end() ? 0 : answer->second;
    }
};

TEST_F(CompressedTar, IsWalkedThroughInOnePass)
{
    ZuPtr<ZuExtractArchive> const archive = make(3);
    auto const walk = [&](std::map<std::string, unsigned int> answers, unsigned int expected) {
        Walk walk{std::move(answers), {}};
        EXPECT_EQ(archive->extractArchive(context, Walk::step, &walk, 0), expected);
        return walk.log;
    };
    EXPECT_EQ(walk({}, 3), "1a 1b 1c 2a 2b 2c 3a 3b 3c ");
    // The answer 1 in the first phase skips the item and its other phases. The 7 from the second
    // phase is handed to the third as the result, and that item isn't counted, which leaves only
    // item 3.
    EXPECT_EQ(walk({{"1a", 1}, {"2b", 7}}, 1), "1a 2a 2b 2c7 3a 3b 3c ");
    // The answer 3 ends the walk without an error. In the first phase its item doesn't count; in
    // the last, as in the next line, it does.
    EXPECT_EQ(walk({{"2a", 3}}, 1), "1a 1b 1c 2a ");
    EXPECT_EQ(walk({{"2c", 3}}, 2), "1a 1b 1c 2a 2b 2c ");
    EXPECT_EQ(statusOf([&] { walk({{"2b", 4}}, 0); }), ZuStatus::cancelled);
}

TEST_F(CompressedTar, TellsDamageBehindItsEnd)
{
    // Only the plain archive in the fixture's tar path is wanted here; the compressed one that is
    // returned is dropped.
    make(3);
    ZuPtr<ZuExtractArchive> archive;
    // As the check value of a wrapper, which is known when all has been read.
    class Checked : public TestStream {
    public:
        using TestStream::TestStream;
        unsigned int read(void* buffer, unsigned int size) override
        {
            // Data come through unchanged. The error appears only when a read finds nothing left,
            // so a reader that stops at the archive's end mark would never see it.
            unsigned int const count = TestStream::read(buffer, size);
            return count != 0 ? count : throw ZuException(ZuStatus::wrongCheckValue);
        }
    };
    std::string const whole = readFile(tar);
    // Damage may also be met in a header, long before that end.
    std::string const withoutThird = std::string(whole).replace(4 * 512 + 100, 8, "damaged!");
    for (auto const& [bytes, count] : {std::pair(withoutThird, 2U), {whole, 3U}}) {
        ZuPtr<Checked> const stream = makeObject<Checked>(bytes);
        // Like a decoder, the stream can go back to its start but is not said to seek elsewhere.
        stream->state = ZuStreamState::readable | ZuStreamState::canRewind;
        archive = zuOpenArchiveStream(session, context, stream, ZU_ARCHIVE_TAR, nullptr);
        EXPECT_EQ(archive->itemCount(ZuItemFlag::any, true), count);
        // File 1 lies far before the damage, but its data can't be vouched for once the check
        // value is wrong. Opening still works, so the names can be seen.
        EXPECT_EQ(statusOf([&] { read(archive, L"1", context); }), ZuStatus::wrongCheckValue);
    }
    Walk walk;
    EXPECT_EQ(statusOf([&] { archive->extractArchive(context, Walk::step, &walk, 0); }), ZuStatus::wrongCheckValue);
}
