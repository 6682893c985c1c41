/*
 * Exercises signatures in ZIP archives: signing new items and the central directory, keeping,
 * replacing or adding signatures when items are copied or edited, and what remains on disk when
 * signing fails. Outcomes are read from two sources: the library's own reports, which a listener
 * gathers as text, and a Python script that parses the archive itself and asks openssl who signed.
 * A typical test creates a context, writes an archive, reopens it and compares the collected text.
 * The fixture's current log belongs to the context made last, and tests empty it between steps so
 * that an expected string covers one step only.
 */
#include "crypto/test_certificates.h"
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"
#include "zip/signature/report_log.h"
#include "zip/signature/timestamp_authority.h"
#include "zip/zip_fixture.h"

#include <Brimcore/zip/evidence_record.h>
#include <Brimcore/zip/url_fetch.h>
#include <Brimcore/zip/zip_archive_item.h>

#include <atomic>
#include <thread>

namespace {

using namespace ZuAuthMethod;

// Takes the archive apart by itself, and has openssl tell who of some people made each signature.
constexpr char const* checkSignatures = R"(
import glob, os, struct, subprocess, sys
path, people = sys.argv[1:]
archive = open(path, 'rb').read()
end = archive.rfind(b'PK\5\6')
size, start = struct.unpack_from('<II', archive, end + 12)

def check(what, record, data):
    algorithm, issuer = struct.unpack_from('<HH', record, 2)
    length, = struct.unpack_from('<H', record, 6 + issuer)
    open(people + '/signature', 'wb').write(record[8 + issuer:8 + issuer + length][::-1])
    open(people + '/data', 'wb').write(data)
    digest = {0x8004: 'sha1', 0x800C: 'sha256', 0x800E: 'sha512'}[algorithm]
    signer = 'nobody'
    for key in glob.glob(people + '/*.key'):
        command = ['openssl', 'dgst', '-' + digest, '-verify', key, '-signature', people + '/signature', people + '/data']
        if subprocess.run(command, capture_output=True).returncode == 0:
            signer = os.path.basename(key)[:-4]
    print(what, digest, signer)

at = start
while archive[at:at + 4] == b'PK\1\2':
    name, extra, comment = struct.unpack_from('<HHH', archive, at + 28)
    field = at + 46 + name
    while field < at + 46 + name + extra:
        kind, length = struct.unpack_from('<HH', archive, field)
        if kind == 0x15:
            entry = archive[at + 46:at + 46 + name].decode()
            content = subprocess.run(['unzip', '-p', '-P', 'correct horse', path, entry], capture_output=True).stdout
            check(entry, archive[field + 4:field + 4 + length], content)
        field += 4 + length
    at += 46 + name + extra + comment
if archive[at:at + 4] == b'PK\5\5':
    length, = struct.unpack_from('<H', archive, at + 4)
    check('directory', archive[at + 6:at + 6 + length], archive[start:at])
    at += 6 + length
if archive[at:at + 4] == b'PK\5\4':
    length, = struct.unpack_from('<I', archive, at + 4)
    at += 8 + length
print('end' if at == end == start + size else 'not at the end')
)";

// Tests share two signers, so that an expected text can tell whose signature was kept, replaced or
// added.
class ZipSigning : public ZipTest {
protected:
    // Gives the base's context a fresh log and points signing at it. A test that calls this again,
    // as in readAll(newContext()), loses its hold on the earlier log, so it must compare the
    // earlier text first.
    ZuPtr<ZuArchiveContext> newContext()
    {
        ZuPtr<ZuArchiveContext> const context = ZipTest::newContext();
        signing = makeObject<ReportLog>();
        context->addProgressListener(signing);
        return context;
    }

    // The signer is set whatever the method says, so with 0 as the method an archive has a signer
    // and still gets no directory signature.
    static ZuPtr<ZuArchiveOptions> archiveOptions(unsigned short what, ZuCertificate* signer,
                                                  unsigned short algorithm = ZU_HASH_SHA256)
    {
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setAuthMethod(what);
        options->addSignature(signer, algorithm, nullptr, 0);
        return options;
    }

    // Gives an item one signature per pair, in the order of the list. The signer and digest belong
    // together, so one item can be signed by several people with different digests.
    static ZuPtr<ZuItemOptions> signedBy(std::vector<std::pair<ZuCertificate*, unsigned short>> const& signers,
                                         ZU_COMPRESS_METHOD method = ZU_METHOD_DEFLATE)
    {
        ZuPtr<ZuItemOptions> const options = itemOptions(method);
        options->setAuthMethod(signItem);
        for (auto const& [certificate, algorithm] : signers)
            options->addSignature(certificate, algorithm, nullptr, 0);
        return options;
    }

    // Each signature with its signer.
    std::string signatures()
    {
        // This folder takes the script, the public keys and the two scratch files, signature and
        // data, that the script overwrites for each check.
        TemporaryFolder const people;
        writeFile(people / "check.py", checkSignatures);
        // The script tries every *.key file and prints its name without the last four characters,
        // so Anna.key yields the signer "Anna". The certificate file can be reused in the second
        // round because the first key has been extracted by then.
        for (auto const& [name, person] : {std::pair("Anna", &anna), std::pair("Bert", &bert)})
            runCommand("openssl x509 -pubkey -noout -in " +
                       writePem(people / "certificate", {person->certificate.get()}) + " > " +
                       (people / (name + ".key"s)).native());
        // The script prints a line for each signature in the order of the central directory;
        // unsigned items leave none, and a signature that fits no key is shown with "nobody". It
        // checks item signatures against the unpacked, decrypted content, and the directory's
        // against the headers that stand before the signature record. Records store signatures in
        // reverse byte order, so they are turned round for openssl. The last line is "end" only if
        // the records fill exactly the size that the end record gives for the directory.
        return runCommand("python3 " + (people / "check.py").native() + " '" + archive.native() + "' " +
                          people.path().native())
            .output;
    }

    // The two serials differ in their encoding: in DER 0x8001 needs a leading zero byte to stay
    // positive, 00 80 01, while 2 fits in one byte.
    TestCertificate anna = makeCertificate({.subject = {{NID_commonName, "Anna"}}, .serial = 0x8001});
    TestCertificate bert = makeCertificate({.subject = {{NID_commonName, "Bert"}}, .serial = 2});
    // These come with the private key, unlike the result of object() without an argument, which
    // tests use for a signer that can't sign. They are initialised from anna and bert and so must
    // be declared after them.
    ZuPtr<ZuCertificate> annaSigns = anna.object(true), bertSigns = bert.object(true);
    ZuPtr<ReportLog> signing;
};

} // namespace

TEST_F(ZipSigning, ExtractionsTellWhetherTheArchiveIsGenuine)
{
    // The plus turns the constant into an int, so that both elements of the list have the same
    // type, as the loop needs.
    for (unsigned short const what : {0, +signDirectory}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, archiveOptions(what, annaSigns));
        add(context, writer, L"file", "content", itemOptions());
        ASSERT_TRUE(writer->saveFile(context, 0));
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        // Saving and opening have left their own entries. Without them the text shows that the
        // extraction reports the directory's signature itself.
        signing->text.clear();
        reader->extractFilePattern(context, L"*", wide(folder / "out").c_str(), nullptr, nullptr, nullptr, 0);
        // An entry is a number, a name in brackets where there is one, and a result. With method 0
        // there is nothing to check, so the text stays empty.
        EXPECT_EQ(signing->text, what ? "21=0 22=40 20(Anna)=0 " : "");
    }
}

TEST_F(ZipSigning, OpensslConfirmsEachSignature)
{
    constexpr unsigned int withDescriptors = 0x208;
    for (unsigned int const flags : {0U, +ZuArchiveFlag::threaded, +ZuArchiveFlag::sequential, withDescriptors}) {
        SCOPED_TRACE(flags);
        Files files = {{"empty", ""},
                       {"large", compressible(2'000'000)},
                       {"noise", incompressible(5'000)},
                       {"text", compressible(5'000)}};
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFileEx(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr,
                                  archiveOptions(signDirectory, annaSigns, ZU_HASH_SHA512), flags);
        // Signers and digests are spread so that a mix-up shows in the output: "text" is unsigned,
        // "noise" is Bert's, the others are Anna's with SHA-256, and the directory is Anna's with
        // SHA-512.
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content,
                name == "text" ? itemOptions() : signedBy({{name == "noise" ? bertSigns : annaSigns, ZU_HASH_SHA256}}));
        // The item that is written through a stream is left out of the threaded round, and its
        // line in the expected output goes with it.
        bool const takesPieces = !(flags & ZuArchiveFlag::threaded);
        if (takesPieces) {
            files["written"] = "content";
            // The 7 is the length of "content", here and in the write below.
            ZuStat stat = fileStat(L"written", 7);
            ZuPtr<ZuStream> out;
            // Hands out the stream in out, so the data can only follow this call, and addItemEnd
            // closes the item before the archive is saved. SHA-1 here sets this item apart from
            // the other signed ones.
            writer->addItemBegin(context, stat, nullptr, out, signedBy({{annaSigns, ZU_HASH_SHA1}}));
            out->write("content", 7);
            writer->addItemEnd(context, true);
        }
        ASSERT_TRUE(writer->saveFile(context, 0));
        // Item signatures that succeed leave no entry, so the directory's stands alone although
        // several items were signed.
        EXPECT_EQ(signing->text, "29(Anna)=0 ");
        // "text" has no line because it has no signature; "written" comes last among the items
        // because it was added last.
        EXPECT_EQ(signatures(), "empty sha256 Anna\nlarge sha256 Anna\nnoise sha256 Bert\n"s +
                                    (takesPieces ? "written sha1 Anna\n" : "") + "directory sha512 Anna\nend\n");
        // This replaces signing, which is why the log was compared above.
        EXPECT_EQ(difference(readAll(newContext()), files), "");

        // They complain of what stands behind the directory, and go on.
        CommandResult const same = runCommand("cd '" + folder.path().native() +
                                              "' && (unzip -oqq test.zip -d unzip; 7z x -y -o7z test.zip) > messages; "
                                              "diff -r unzip 7z");
        // The commands are separated by semicolons, so the status is that of diff alone, and
        // warnings from unzip or 7z don't count. It shows only that both unpacked the same; the
        // next check compares one file with the original.
        EXPECT_EQ(same.status, 0) << same.output;
        EXPECT_EQ(readFile(folder / "unzip/large"), files.at("large"));
        std::filesystem::remove(archive);
    }
}

TEST_F(ZipSigning, CopiesKeepTheirSignaturesAndGetNewOnes)
{
    std::string const content = compressible(50'000);
    // The helpers write to the path in archive, so it is pointed at old.zip while the source is
    // made and set back before the copies are written.
    std::filesystem::path const target = archive, old = folder / "old.zip";
    // The expected signers are the same with and without encryption, since a signature covers the
    // plain content and not the stored bytes.
    for (ZU_ENCRYPT_METHOD const encryption : {ZU_ENCRYPT_NONE, ZU_ENCRYPT_TRADITIONAL}) {
        archive = old;
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        ZuPtr<ZuItemOptions> const byAnna = signedBy({{annaSigns, ZU_HASH_SHA256}});
        byAnna->setEncryptMethod(encryption, 0, 0);
        // An item without any bytes is signed and copied too, and must report the same signers as
        // the one with content.
        add(context, writer, L"empty", "", byAnna);
        add(context, writer, L"text", content, byAnna);
        ASSERT_TRUE(writer->saveFile(context, 0));
        archive = target;

        using namespace ZuItemOption;
        constexpr unsigned short addsOne = signCopies | keepSignatures;
        // These texts hide the fixture's certificates of the same names within the loop; the
        // signers are still reached through annaSigns and bertSigns.
        std::string const anna = "21=0 22=40 20(Anna)=0 ", bert = "21=0 22=40 20(Bert)=0 ";
        // The field copy holds the option flags for the copied items, signers the expected reports
        // of each item when it is extracted, and archiveMethod and algorithm what the new archive
        // itself asks for.
        struct {
            char const* what;
            unsigned short copy;
            std::string signers;
            unsigned short archiveMethod = 0;
            unsigned short algorithm = ZU_HASH_SHA256;
        } const cases[] = {
            {"as they are", 0, anna},
            {"encrypted again", encryptCopies, anna},
            {"signed instead", signCopies, bert},
            {"signed instead and encrypted", signCopies | encryptCopies, bert},
            {"signed besides", addsOne, anna + bert},
            {"signed besides and compressed", compressCopies | addsOne, anna + bert},
            {"all must be signed, and are", signCopies, anna, signEverything},
            {"all must be signed, and are compressed again", compressCopies, anna, signEverything},
            {"all must be signed with another digest", 0, anna + bert, signEverything, ZU_HASH_SHA512},
        };
        // Bert is offered as signer both by the item's options and by the archive, yet signs only
        // where it is called for. Without signCopies Anna's signature stays; with it Bert's takes
        // its place, or joins it if keepSignatures is set. Under signEverything Anna's SHA-256
        // signature is enough when the archive asks for SHA-256, even with signCopies. When it
        // asks for SHA-512, that digest is missing, so Bert's is added and the text becomes anna +
        // bert.
        for (auto const& c : cases) {
            SCOPED_TRACE(c.what);
            ZuPtr<ZuArchiveContext> const copying = newContext();
            ZuPtr<ZuExtractArchiveFile> const source =
                zuOpenArchiveFile(session, copying, wide(old).c_str(), ZU_ARCHIVE_ZIP, nullptr);
            ZuPtr<ZuCreateArchiveFile> const copies =
                newArchive(copying, archiveOptions(c.archiveMethod, bertSigns, c.algorithm));
            ZuPtr<ZuItemOptions> const options = signedBy({{bertSigns, ZU_HASH_SHA256}});
            // The flags alone differ between the cases here; the signature that the options carry
            // is Bert's with SHA-256 throughout.
            options->setOptionFlags(c.copy);
            for (unsigned int i : {0, 1})
                copies->addExistingItem(copying, source, source->getItem(i, ZuItemFlag::any), nullptr, nullptr,
                                        options);
            ASSERT_TRUE(copies->saveFile(copying, 0));

            signing->text.clear();
            ZuPtr<ZuExtractArchiveFile> const reader =
                zuOpenArchiveFile(session, copying, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
            // Opening reports the directory's signature, which signEverything brings along. The
            // exchange also empties the log, so that the loop below sees the entries of one item
            // at a time.
            EXPECT_EQ(std::exchange(signing->text, ""), c.archiveMethod ? bert : "");
            for (unsigned int i : {0, 1}) {
                reader->extractToStream(copying, reader->getItem(i, ZuItemFlag::any), makeObject<TestStream>(),
                                        ZuExtractFlag::verify);
                EXPECT_EQ(std::exchange(signing->text, ""), c.signers);
            }
            std::filesystem::remove(archive);
        }
        std::filesystem::remove(old);
    }
}

// Not even when the archive says that it was checked already.
TEST_F(ZipSigning, ForgedSignaturesDontKeepItemsFromBeingSigned)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    std::filesystem::path const target = archive, old = folder / "old.zip";
    archive = old;
    write(nullptr, {{"text", compressible(50'000)}}, signedBy({{annaSigns, ZU_HASH_SHA256}}));
    archive = target;
    std::string forged = readFile(old);
    // The search starts at the first central header, as that is where the record is read from. The
    // s suffix keeps the zero byte in the pattern; as a plain literal it would end after \x15. The
    // 4 skips the field's kind and length, two bytes each, so record is where the signature's data
    // begin.
    std::size_t const record = forged.find("\x15\0"s, forged.find("PK\1\2")) + 4;
    // This byte makes the record claim a check that never took place.
    forged[record + 1] = 1;
    // The flipped bit spoils the signature but leaves its signer recognisable: the expected text
    // still names Anna, with 1105 where a good signature has 0.
    forged[record + 200] ^= 1;
    writeFile(old, forged);

    std::string const anna = "21=0 22=40 20(Anna)=0 ", bert = "21=0 22=40 20(Bert)=0 ";
    // A copy can take over the packed data or be compressed anew; the forgery must be noticed
    // either way.
    for (unsigned short const copy : {0, +ZuItemOption::compressCopies}) {
        // If Anna signs the new archive, her broken signature gives way to a good one, and a
        // single clean set of entries is left. If Bert signs, Anna's stays with its failing
        // result, and Bert's is added so that the item has one that holds.
        for (auto const& [signer, signers] :
             {std::pair(annaSigns, anna), std::pair(bertSigns, "21=1105 22=40 20(Anna)=0 " + bert)}) {
            ZuPtr<ZuExtractArchiveFile> const source =
                zuOpenArchiveFile(session, context, wide(old).c_str(), ZU_ARCHIVE_ZIP, nullptr);
            unsigned short status = 0;
            // The claim written into the record must not come back as the status.
            interfaceOf<ZuSignatureList>(source->getItem(0, ZuItemFlag::any))->getSignature(0, nullptr, &status);
            EXPECT_EQ(status, 0);
            ZuPtr<ZuCreateArchiveFile> const copies = newArchive(context, archiveOptions(signEverything, signer));
            // The item's own options ask for no signature; the demand comes from the archive
            // alone.
            ZuPtr<ZuItemOptions> const options = itemOptions();
            options->setOptionFlags(copy);
            copies->addExistingItem(context, source, source->getItem(0, ZuItemFlag::any), nullptr, nullptr, options);
            ASSERT_TRUE(copies->saveFile(context, 0));
            ZuPtr<ZuExtractArchiveFile> const reader =
                zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
            signing->text.clear();
            reader->extractToStream(context, reader->getItem(0, ZuItemFlag::any), makeObject<TestStream>(),
                                    ZuExtractFlag::verify);
            EXPECT_EQ(signing->text, signers) << copy;
            std::filesystem::remove(archive);
        }
    }
}

// Some items come out, some can't be signed.
TEST_F(ZipSigning, NothingStaysOfAnArchiveWithUnsignedItemsWhereAllMustBeSigned)
{
    // A certificate without its private key: it can be named as signer, but signing with it fails.
    ZuPtr<ZuCertificate> const keyless = anna.object();
    std::string const content = compressible(50'000);
    for (unsigned int const flags : {0U, +ZuArchiveFlag::threaded}) {
        SCOPED_TRACE(flags);
        auto const create = [&](ZuArchiveContext* context, unsigned short method, ZuCertificate* signer) {
            return zuCreateArchiveFileEx(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr,
                                         archiveOptions(method, signer), flags);
        };
        // Where it isn't a must, it is only reported.
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> writer = create(context, signDirectory, keyless);
        add(context, writer, L"text", content, signedBy({{keyless, ZU_HASH_SHA256}, {bertSigns, ZU_HASH_SHA256}}));
        ASSERT_TRUE(writer->saveFile(context, 0));
        // The failed item signature and the failed directory signature are each reported, and
        // saving succeeds nonetheless. Bert's signature of the item causes no entry.
        EXPECT_EQ(std::exchange(signing->text, ""), "30(Anna)=500 29(Anna)=500 ");
        EXPECT_EQ(difference(readAll(newContext()), {{"text", content}}), "");

        std::string damaged = readFile(archive);
        // The first "text" is the name in the local header, so 200 bytes further on lie the item's
        // packed data. The directory stays intact, and the archive can still be opened below.
        damaged[damaged.find("text") + 200] ^= 1;
        std::filesystem::path const old = folder / "old.zip";
        writeFile(old, damaged);
        std::filesystem::remove(archive);

        writer = create(context, signEverything, keyless);
        // The failure comes from adding the item, in the threaded round as well, and not only from
        // saving. The file is already gone at that point, and a later save must fail rather than
        // produce an archive without the item.
        EXPECT_EQ(statusOf([&] { add(context, writer, L"text", content, itemOptions()); }), 1120);
        EXPECT_FALSE(std::filesystem::exists(archive));
        EXPECT_NE(statusOf([&] { writer->saveFile(context, 0); }), 0);

        // Damaged data get no signature, and aren't left out silently.
        ZuPtr<ZuExtractArchiveFile> const source =
            zuOpenArchiveFile(session, context, wide(old).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        ZuPtr<ZuItemOptions> const options = signedBy({{annaSigns, ZU_HASH_SHA256}});
        options->setOptionFlags(ZuItemOption::signCopies);
        for (unsigned short const method : {0, +signEverything}) {
            writer = zuCreateArchiveFileEx(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr,
                                           archiveOptions(method, annaSigns, ZU_HASH_SHA512), flags);
            // A good item goes in first, so there is something to keep or to lose when the copy
            // fails.
            add(context, writer, L"other", content, itemOptions());
            unsigned int const status = statusOf([&] {
                writer->addExistingItem(context, source, source->getItem(0, ZuItemFlag::any), nullptr, nullptr,
                                        options);
            });
            // Where signatures aren't a must, the copy fails but the writer stays usable and saves
            // "other" alone. Where they are, the same failure takes the whole archive with it,
            // including the item that was fine.
            if (method == 0) {
                EXPECT_NE(status, 0);
                ASSERT_TRUE(writer->saveFile(context, 0));
                EXPECT_EQ(difference(readAll(newContext()), {{"other", content}}), "");
                std::filesystem::remove(archive);
            } else {
                EXPECT_EQ(status, 1120);
                EXPECT_FALSE(std::filesystem::exists(archive));
            }
        }
    }
}

TEST_F(ZipSigning, NothingStaysOfAnArchiveThatLacksACopyWhereAllMustBeSigned)
{
    write(nullptr, {{"text", incompressible(50'000)}}, itemOptions());
    std::string const packed = readFile(archive);
    // The bytes live on in packed, so the checks for the file below speak of the new archive only.
    std::filesystem::remove(archive);
    for (unsigned int const failure : {ZuStatus::outOfMemory, ZuStatus::accessDenied}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<TestStream> const stream = makeObject<TestStream>(packed);
        ZuPtr<ZuExtractArchive> const source = zuOpenArchiveStream(session, context, stream, ZU_ARCHIVE_ZIP);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, archiveOptions(signEverything, annaSigns));
        // Set only now, because opening the source has to succeed; from here on the copy fails
        // when it reads the data.
        stream->failure = failure;
        // Whatever made the reading fail, the caller is told that the archive isn't signed: both
        // statuses turn into notSigned.
        EXPECT_EQ(statusOf([&] {
                      writer->addExistingItem(context, source, source->getItem(0, ZuItemFlag::any), nullptr, nullptr,
                                              nullptr);
                  }),
                  ZuStatus::notSigned);
        EXPECT_FALSE(std::filesystem::exists(archive));
    }
}

TEST_F(ZipSigning, ThreadsSignTogether)
{
    constexpr int threadCount = 8, itemsOfEach = 10;

    // Answers how many items could not be added.
    auto const addFrom = [&](ZuArchiveContext* context, ZuCreateArchive* writer) {
        // Counted by all threads at once, hence atomic.
        std::atomic<int> failures = 0;
        std::vector<std::thread> threads;
        for (int thread = 0; thread < threadCount; ++thread) {
            // The thread's number is captured by value, since the loop changes it while the
            // threads run. The rest is shared by reference, which holds because they are joined
            // before the lambda returns.
            threads.emplace_back([&, thread] {
                for (int item = 0; item < itemsOfEach; ++item)
                    failures += statusOf([&] {
                                    // The names are unique across threads: thread 3 adds its item
                                    // 4 as "34", with 4000 bytes. Item 0 of every thread is empty.
                                    add(context, writer, std::to_wstring(thread * itemsOfEach + item),
                                        compressible(item * 1000), itemOptions());
                                }) != 0;
            });
        }
        for (std::thread& thread : threads)
            thread.join();
        // The plus reads the number as an int; without it the return type would be the atomic
        // itself, which can't be copied.
        return +failures;
    };
    ZuPtr<ZuArchiveContext> const context = newContext();
    auto const create = [&](ZuCertificate* signer) {
        return zuCreateArchiveFileEx(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr,
                                     archiveOptions(signEverything, signer), ZuArchiveFlag::threaded);
    };
    ZuPtr<ZuCreateArchiveFile> writer = create(anna.object());
    // All 80 calls must fail, those after the first failure too, and none may bring the file back.
    EXPECT_EQ(addFrom(context, writer), threadCount * itemsOfEach);
    EXPECT_FALSE(std::filesystem::exists(archive));

    writer = create(annaSigns);
    EXPECT_EQ(addFrom(context, writer), 0);
    ASSERT_TRUE(writer->saveFile(context, 0));
    signing->text.clear();
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    // Each round checks the entries of the step before it: round 0 those of opening the archive,
    // round 1 those of item 0, and round 80 those of item 79. That is why the loop runs one round
    // past the last item, which extracts nothing.
    for (int i = 0; i <= threadCount * itemsOfEach; ++i) {
        EXPECT_EQ(std::exchange(signing->text, ""), "21=0 22=40 20(Anna)=0 ") << i;
        if (i < threadCount * itemsOfEach)
            reader->extractToStream(context, reader->getItem(i, ZuItemFlag::any), makeObject<TestStream>(),
                                    ZuExtractFlag::verify);
    }
}

// The archive is signed and saved in any case, in bounded time.
TEST_F(ZipSigning, TimestampsAreGotWhileTheArchiveIsSaved)
{
    TimestampAuthority authority;
    ScriptedServer silent({"silence"}), refusing({"HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n"}),
        confused({httpAnswer("nonsense")});
    auto const addressOf = [](ScriptedServer const& server) {
        return L"http://127.0.0.1:" + wideFromNative(server.port) + L"/";
    };
    // The field result is what the log must show for the request; only 0 comes with a timestamp in
    // the archive.
    struct {
        char const* what;
        std::wstring url;
        unsigned int result;
    } const cases[] = {{"an authority", authority.getUrl(), 0},
                       {"nobody there", L"http://127.0.0.1:1/", 5},
                       {"silence", addressOf(silent), 5},
                       {"a refusal", addressOf(refusing), 5},
                       {"nonsense", addressOf(confused), 5}};
    // Limits the wait for a server that doesn't answer. It must be set before saving, as that is
    // when the request is made, and is put back to 0 at the end.
    fetchTimeout = 1;
    for (auto const& c : cases) {
        SCOPED_TRACE(c.what);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuArchiveOptions> const options = archiveOptions(signEverything, annaSigns);
        interfaceOf<ZuArchiveOptions2>(&*options)->setTimestampURL(c.url.c_str());
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        add(context, writer, L"text", "content", itemOptions());
        ASSERT_TRUE(writer->saveFile(context, 0));
        // The request's entry precedes that of the directory's signature, which succeeds whatever
        // became of the timestamp.
        EXPECT_EQ(std::exchange(signing->text, ""),
                  "44(" + nativeFromWide(c.url) + ")=" + std::to_string(c.result) + " 29(Anna)=0 ");
        // The script steps over the PK\5\4 record if there is one, so the output is the same with
        // and without a timestamp.
        EXPECT_EQ(signatures(), "text sha256 Anna\ndirectory sha256 Anna\nend\n");
        // The record in the file and the count that the writer gives must agree: one after a
        // successful request, none otherwise.
        EXPECT_EQ(readFile(archive).find("PK\5\4") != std::string::npos, c.result == 0);
        EXPECT_EQ(interfaceOf<ZuZipEvidenceRecordList>(&*writer)->getEvidenceRecordCount(), c.result == 0 ? 1U : 0U);
        std::filesystem::remove(archive);
    }
    fetchTimeout = 0;
}

TEST_F(ZipSigning, NobodyHasToWaitForATimestamp)
{
    ScriptedServer const silent({"silence"});
    ZuPtr<ZuArchiveContext> const context = newContext();
    // Has to follow newContext, which makes the log that this flag belongs to.
    signing->isImpatient = true;
    ZuPtr<ZuArchiveOptions> const options = archiveOptions(signEverything, annaSigns);
    interfaceOf<ZuArchiveOptions2>(&*options)->setTimestampURL(
        (L"http://127.0.0.1:" + wideFromNative(silent.port) + L"/").c_str());
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
    add(context, writer, L"text", "content", itemOptions());
    // Unlike a failed request, which leaves the archive signed and saved, a listener that won't
    // wait ends the save itself, and no file stays behind.
    EXPECT_EQ(statusOf([&] { writer->saveFile(context, 0); }), 4);
    EXPECT_FALSE(std::filesystem::exists(archive));
}

// The second save takes its items from the archive that the first one made.
TEST_F(ZipSigning, EditedArchivesKeepTheSignaturesOfWhatStaysTheSame)
{
    std::string const anna = "21=0 22=40 20(Anna)=0 ", bert = "21=0 22=40 20(Bert)=0 ";
    writeFile(folder / "new content", compressible(30'000));
    for (unsigned int const flags : {0U, +ZuArchiveFlag::threaded}) {
        SCOPED_TRACE(flags);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, archiveOptions(signEverything, annaSigns));
        for (wchar_t const* const name : {L"kept", L"renamed", L"replaced"})
            add(context, writer, name, compressible(50'000), itemOptions());
        ASSERT_TRUE(writer->saveFile(context, 0));

        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        // Adds the flag to those the archive has, so the round with 0 leaves them as they are.
        edited->setArchiveFlags(edited->getArchiveFlags() | flags);
        edited->renameItem(context, edited->findItem(L"renamed", ZuItemFlag::file), nullptr, L"new name");
        // The new content comes without a signature of its own, so the one it gets is made because
        // the archive demands it.
        edited->modifyItem(context, edited->findItem(L"replaced", ZuItemFlag::file), nullptr, nullptr,
                           zuCreateDataLinkFile(wide(folder / "new content").c_str()), itemOptions());
        // The first save demands signatures, with Bert as signer: the replaced item gets his,
        // while the kept and the renamed one stay with Anna's, as a new name doesn't change the
        // signed content. The second demands none, so the directory's signature is gone, but the
        // items keep what they had after the first.
        for (unsigned short const method : {+signEverything, 0}) {
            edited->save(context, nullptr, nullptr, archiveOptions(method, bertSigns), nullptr, ZU_SORT_NONE);
            signing->text.clear();
            ZuPtr<ZuExtractArchiveFile> const reader =
                zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
            EXPECT_EQ(std::exchange(signing->text, ""), method ? bert : "");
            for (auto const& [name, signer] :
                 {std::pair(L"kept", anna), std::pair(L"new name", anna), std::pair(L"replaced", bert)}) {
                reader->extractToStream(context, reader->findItem(name, ZuItemFlag::file), makeObject<TestStream>(),
                                        ZuExtractFlag::verify);
                EXPECT_EQ(std::exchange(signing->text, ""), signer);
            }
            // The two renames cancel out, so the second save follows an edit, and the item is
            // still found as "kept".
            edited->renameItem(context, edited->findItem(L"kept", ZuItemFlag::file), nullptr, L"kept too");
            edited->renameItem(context, edited->findItem(L"kept too", ZuItemFlag::file), nullptr, L"kept");
        }
        std::filesystem::remove(archive);
    }
}
