// What a reader makes of signed archives.

#include "archive/create_archive.h"
#include "archive/extract_archive.h"
#include "archive/format_extras.h"
#include "crypto/test_certificates.h"
#include "helpers/test_stream.h"
#include "zip/signature/report_log.h"
#include "zip/signature/timestamp_authority.h"
#include "zip/zip_fixture.h"

#include <Brimcore/zip/evidence_record.h>
#include <Brimcore/zip/zip_archive_item.h>
#include <Brimcore/zip/zip_extract_archive.h>

#include <zlib.h>

#include <thread>

namespace {

using namespace ZuAuthMethod;

// A test writes a signed archive, opens it with open() and takes items out with extract(). Both
// return what the listener heard in the meantime, as a text that is compared as a whole, so a
// missing, additional or misplaced report fails, too.
class SignedArchives : public ZipTest {
protected:
    // These are the reports for an unchanged archive whose signer is trusted: three numbers with
    // status 0, the last one with the signer's name.
    static constexpr char const* genuine = "21=0 22=0 20(Anna)=0 ";

    SignedArchives()
    {
        // The certificates are members and exist before this body runs. The first variable keeps
        // what is stored for a user inside the test's folder; the second makes the test's root the
        // one that OpenSSL trusts by default.
        setenv("XDG_DATA_HOME", (folder / "data").native().c_str(), 1);
        setenv("SSL_CERT_FILE", writePem(folder / "root.pem", {root.certificate.get()}).c_str(), 1);
    }

    static ZuPtr<ZuArchiveOptions> signedBy(TestCertificate const& signer, unsigned short what = signEverything)
    {
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        // By default all is signed, the items as well as the directory.
        options->setAuthMethod(what);
        options->addSignature(signer.object(true), ZU_HASH_SHA256, nullptr, 0);
        return options;
    }

    // What is reported when the archive is opened.
    std::string open(ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_ZIP)
    {
        // The listener must be in the context before the archive is opened, because the directory
        // is checked during that call.
        context = newContext();
        reports = makeObject<ReportLog>();
        context->addProgressListener(reports);
        reader = zuOpenArchiveFile(session, context, wide(archive).c_str(), type, nullptr);
        // This pointer owns nothing. It is good as long as reader holds the archive, and is set
        // again with each call.
        asZip = interfaceOf<ZuZipExtractArchive>(&*reader);
        // Returning the text also empties it, so that the next call gets only its own reports.
        return std::exchange(reports->text, "");
    }

    // What is reported when an item is extracted.
    std::string extract(std::string const& name)
    {
        ZuArchiveItem* const item = reader->findItem(wideFromNative(name).c_str(), ZuItemFlag::file);
        if (!item)
            return "missing";
        // An item that isn't found returns before this, with a word that no report can be equal
        // to.
        ZuPtr<TestStream> const target = makeObject<TestStream>();
        // The context is that of open(), whose listener hears about this item, too.
        reader->extractToStream(context, item, target, ZuExtractFlag::verify);
        extracted = target->data;
        return std::exchange(reports->text, "");
    }

    // The noise is longer than the places that are changed in it, and can be found in an archive
    // as it is when stored.
    Files const files = {{"empty", ""}, {"noise", incompressible(5'000)}, {"text", compressible(100'000)}};
    // It signs the other certificates, hence the CA constraint. Its validity begins before the
    // test and ends after it.
    TestCertificate root = makeCertificate({.subject = {{NID_commonName, "root"}},
                                            .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}},
                                            .from = -100,
                                            .until = 100});
    // It is made with the root's key, so it must be declared behind root: members are initialised
    // in that order.
    TestCertificate anna = makeCertificate({.subject = {{NID_commonName, "Anna"}}, .serial = 2}, &root);
    ZuPtr<ZuArchiveContext> context;
    ZuPtr<ReportLog> reports;
    ZuPtr<ZuExtractArchiveFile> reader;
    ZuZipExtractArchive* asZip = nullptr;
    std::string extracted;
};

} // namespace

TEST_F(SignedArchives, AreGenuineInAllTheirForms)
{
    // Its certificate takes more than a reader's buffer.
    std::string const comment(40'000, 'c');
    // The subject is Anna's, so that the expected reports are the same for both signers.
    TestCertificate const longWinded = makeCertificate(
        {.subject = {{NID_commonName, "Anna"}}, .extensions = {{NID_netscape_comment, comment.c_str()}}, .serial = 3},
        &root);
    // With the three from above there are 203 items, each with its own signature to check.
    Files many = files;
    for (int i = 0; i < 200; ++i)
        many["many/" + std::to_string(i)] = std::to_string(i);
    auto const directory = [](ZuArchiveOptions* options) { return interfaceOf<ZuArchiveOptionsCD>(options); };
    // Whatever a form leaves out is default: nothing to prepare, no encryption, no program in
    // front. The signers are only referred to and must outlive the table.
    struct {
        char const* what;
        TestCertificate const& signer;
        std::function<void(ZuArchiveOptions*)> prepare = [](ZuArchiveOptions*) {};
        ZU_ENCRYPT_METHOD encryption = ZU_ENCRYPT_NONE;
        std::string program = {};
    } const forms[] = {
        {"plain", anna},
        {"a large first header", longWinded},
        {"a compressed directory", anna,
         [&](ZuArchiveOptions* options) { directory(options)->setCompressMethodID(ZU_METHOD_DEFLATE, 5, 0); }},
        {"an encrypted directory", anna,
         [&](ZuArchiveOptions* options) { directory(options)->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, 1); }},
        {"traditional encryption", anna, [](ZuArchiveOptions*) {}, ZU_ENCRYPT_TRADITIONAL},
        {"strong encryption", anna, [](ZuArchiveOptions*) {}, ZU_ENCRYPT_AES_256},
        {"behind a program that nobody counted", anna, [](ZuArchiveOptions*) {}, ZU_ENCRYPT_NONE,
         incompressible(50'000)},
    };
    for (auto const& form : forms) {
        SCOPED_TRACE(form.what);
        ZuPtr<ZuArchiveOptions> const options = signedBy(form.signer);
        form.prepare(options);
        write(options, many, itemOptions(ZU_METHOD_DEFLATE, form.encryption));
        // The program is put in front after the archive was written. All offsets in it are
        // therefore too small by 50,000, and the reader has to find that out itself.
        writeFile(archive, form.program + readFile(archive));

        ASSERT_EQ(open(), genuine);
        // Items were signed as well, but the archive as a whole tells only of its directory.
        EXPECT_EQ(asZip->getAuthMethod(), signDirectory);
        ZuCertificate* signer = nullptr;
        EXPECT_EQ(asZip->getZuDSInfo(&signer), 1);
        ASSERT_TRUE(signer);
        EXPECT_TRUE(signer->isEqual(form.signer.object()));
        unsigned short algorithm = 0, status = 0;
        auto* const list = interfaceOf<ZuSignatureList>(&*reader);
        EXPECT_EQ(list->getSignatureCount(), 1U);
        // Both interfaces must give the very same certificate object, not just an equal one.
        EXPECT_EQ(list->getSignature(0, &algorithm, &status), signer);
        EXPECT_EQ(algorithm, ZU_HASH_SHA256);
        EXPECT_EQ(status, 9);
        for (auto const& [name, content] : many) {
            ASSERT_EQ(extract(name), genuine) << name;
            ASSERT_TRUE(extracted == content) << name;
        }
        // Each form starts without the archive of the one before.
        std::filesystem::remove(archive);
    }
}

TEST_F(SignedArchives, UnsignedOnesReportNothing)
{
    write(nullptr, files, itemOptions());
    EXPECT_EQ(open(), "");
    // The null must survive the call below: without a signature the pointer is not to be set.
    ZuCertificate* signer = nullptr;
    EXPECT_EQ(asZip->getAuthMethod(), 0);
    EXPECT_EQ(asZip->getZuDSInfo(&signer), 0);
    EXPECT_FALSE(signer);
    EXPECT_FALSE(asZip->getCertificateStore());
    EXPECT_EQ(interfaceOf<ZuSignatureList>(&*reader)->getSignatureCount(), 0U);
    EXPECT_EQ(interfaceOf<ZuZipEvidenceRecordList>(&*reader)->getEvidenceRecordCount(), 0U);
    EXPECT_EQ(extract("text"), "");
}

// Also where whoever changed something has put the checksums right.
TEST_F(SignedArchives, ChangesAreNeverGenuine)
{
    // All places are changed, since names and checksums stand in the local header and in the
    // directory. Going on behind the inserted text keeps it from being replaced again.
    auto const replace = [](std::string& bytes, std::string const& from, std::string const& to) {
        for (std::size_t at = 0; (at = bytes.find(from, at)) != bytes.npos; at += to.size())
            bytes.replace(at, from.size(), to);
    };
    // The bytes are taken as they lie in memory, which on a little-endian machine is the order
    // they have in an archive.
    auto const checkSum = [](std::string const& data) {
        unsigned int const sum = crc32(0, reinterpret_cast<unsigned char const*>(data.data()), data.size());
        return std::string(reinterpret_cast<char const*>(&sum), sizeof sum);
    };
    std::string const noise = files.at("noise");
    std::string changed = noise;
    // One bit is enough, and the size stays the same.
    changed[2'000] ^= 1;

    // The same files, signed by somebody whose records have the same size.
    TestCertificate const mallory = makeCertificate({.subject = {{NID_commonName, "Mall"}}, .serial = 4}, &root);
    // Stored items can be found and changed in the archive as they are. "Mall" is as long as
    // "Anna", so all records keep their places.
    write(signedBy(mallory), files, itemOptions(ZU_METHOD_STORE));
    std::string const others = readFile(archive);
    std::filesystem::remove(archive);
    write(signedBy(anna), files, itemOptions(ZU_METHOD_STORE));
    std::string const original = readFile(archive);
    // The cases below cut a piece out of one archive and put it into the other at the same offset,
    // which works only with equal sizes.
    ASSERT_EQ(others.size(), original.size());
    // The signature record lies between the directory and the end record, so these two places
    // enclose it.
    std::size_t const record = original.find("PK\5\5"), end = original.find("PK\5\6");

    // For each change there is the report on opening and that on extracting "noise". They are
    // independent: changed data alone leave the directory genuine, and another item's new name
    // spoils the directory but not the noise.
    struct {
        char const* what;
        std::function<void(std::string&)> change;
        char const* directory;
        char const* noise;
    } const cases[] = {
        {"nothing", [](std::string&) {}, genuine, genuine},
        {"the data", [&](std::string& bytes) { replace(bytes, noise, changed); }, genuine, "21=1105 22=0 20(Anna)=0 "},
        {"the data and their checksum",
         [&](std::string& bytes) {
             // The checksum is in the directory, which is signed. Putting it right hides the
             // change from a CRC check, but now the directory fails as well.
             replace(bytes, noise, changed);
             replace(bytes, checkSum(noise), checkSum(changed));
         },
         "21=5 22=0 20(Anna)=0 ", "21=1105 22=0 20(Anna)=0 "},
        {"another item's name", [&](std::string& bytes) { replace(bytes, "text", "test"); }, "21=5 22=0 20(Anna)=0 ",
         genuine},
        {"the signature of somebody else",
         [&](std::string& bytes) { bytes.replace(record, end - record, others, record, end - record); }, "20=5 ",
         genuine},
        {"no signature, though announced", [&](std::string& bytes) { bytes.replace(record, 4, "PK\5\7"); }, "20=1117 ",
         genuine},
        {"a directory of somebody else around the old data",
         [&](std::string& bytes) {
             // Directory and signature are both Mall's and fit together, so opening reports a good
             // signature, only with another name. The data are what gives it away: their hash is
             // not the signed one.
             replace(bytes, noise, changed);
             std::size_t const start = original.find("PK\1\2");
             bytes.replace(start, end - start, others, start, end - start);
         },
         "21=0 22=0 20(Mall)=0 ", "21=1105 22=0 20(Mall)=0 "},
    };
    for (auto const& c : cases) {
        SCOPED_TRACE(c.what);
        // The changes must not add up, so each begins with the original.
        std::string bytes = original;
        c.change(bytes);
        writeFile(archive, bytes);
        EXPECT_EQ(open(), c.directory);
        // The signature counts only if the directory's hash matches. "21=5" and "20=5" both give 0
        // here, Mall's own directory gives 1.
        EXPECT_EQ(asZip->getZuDSInfo(nullptr), std::string_view(c.directory).starts_with("21=0"));
        EXPECT_EQ(extract("noise"), c.noise);
    }
}

TEST_F(SignedArchives, TellWhetherTheSignerIsTrusted)
{
    // No issuer is given, so the certificate doesn't lead to the trusted root. The content is
    // unharmed: only the second number changes, from 0 to 40, for the directory and for the items.
    write(signedBy(makeCertificate({.subject = {{NID_commonName, "Anna"}}})), files, itemOptions());
    EXPECT_EQ(open(), "21=0 22=40 20(Anna)=0 ");
    EXPECT_EQ(extract("text"), "21=0 22=40 20(Anna)=0 ");
}

// What stands in front of the entries may be compressed, too: certificates, and whatever else somebody puts there.
TEST_F(SignedArchives, NobodyGetsLostAmongMillionsOfCertificates)
{
    // The certificate gets larger than a megabyte, but is small in the archive once the directory
    // is compressed.
    std::string const comment = compressible(1'200'000);
    TestCertificate const large = makeCertificate(
        {.subject = {{NID_commonName, "Anna"}}, .extensions = {{NID_netscape_comment, comment.c_str()}}, .serial = 3},
        &root);
    ZuPtr<ZuArchiveOptions> const options = signedBy(large);
    interfaceOf<ZuArchiveOptionsCD>(&*options)->setCompressMethodID(ZU_METHOD_DEFLATE, 5, 0);
    write(options, files, itemOptions());
    // Nothing was changed in this archive, and still it may not pass for genuine: the report comes
    // without a signer's name.
    EXPECT_EQ(open(), "20=5 ");
    EXPECT_EQ(extract("text"), "20=1105 ");

    ZuPtr<ZuArchiveContext> const writing = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(writing, options);
    add(writing, writer, L"file", "content", itemOptions());
    // The field has a two-byte number and a four-byte size. Read from the lowest byte on, 0, 0, 0,
    // 2 is 0x2000000, the 32 MB of x that follow. The explicit length keeps the zeros from ending
    // the string.
    std::string const field = "\x77\x77"s + std::string("\0\0\0\x02", 4) + std::string(0x2000000, 'x');
    // This has to be set before saveFile, which writes the directory.
    dynamic_cast<TakesCentralExtraData*>(interfaceOf<CreateArchive>(&*writer))
        ->setCentralExtraData(reinterpret_cast<unsigned char const*>(field.data()), field.size());
    writer->saveFile(writing, 0);
    open();
    // The reader has to give up on such an amount and say so, not go on with what it has.
    EXPECT_EQ(interfaceOf<ExtractArchive>(&*reader)->getLoadStatus(), ZuStatus::damagedDirectory);
}

// A wrapper proves since when the archive in it exists, and has a signature of its own.
TEST_F(SignedArchives, AreReportedTogetherWithTheirStampedWrapper)
{
    // Its certificate comes from the same root, so the stamps are trusted as well.
    TimestampAuthority authority(authorityPlan("authority"), &root);
    write(signedBy(anna), files, itemOptions());
    std::string const inside = readFile(archive);
    ZuPtr<ZuArchiveOptions> const options = signedBy(anna);
    interfaceOf<ZuArchiveOptions2>(&*options)->setTimestampURL(authority.getUrl().c_str());
    ZuPtr<ZuArchiveContext> const writing = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(writing, options);
    // The inner archive is stored as the only item of the wrapper.
    add(writing, writer, L"data", inside, itemOptions(ZU_METHOD_STORE));
    // The item exists since add(), but its headers are still to be written, so the field can be
    // added until saveFile.
    interfaceOf<ZuZipArchiveItem>(writer->getItem(0, ZuItemFlag::any))
        ->addExtraField(0x0020, reinterpret_cast<unsigned char const*>("x"), 1);
    ASSERT_TRUE(writer->saveFile(writing, 0));

    std::string const evidence = "47(2)=0 48(authority)=0 46(authority)=0 45=0 ";
    // There is one set of reports for each of the two signatures, and then the evidence. The
    // parentheses are needed: genuine is a plain pointer, and two of those can't be added.
    EXPECT_EQ(open(), genuine + (genuine + evidence));
    auto* const records = interfaceOf<ZuZipEvidenceRecordList>(&*reader);
    EXPECT_EQ(records->getEvidenceRecordCount(), 1U);
    EXPECT_EQ(records->getEvidenceRecord(0)->getStatus(), 0U);
    // An index behind the last record gives null.
    EXPECT_FALSE(records->getEvidenceRecord(1));
    // The wrapper has only "data". That "text" is found shows that the reader has opened the
    // archive inside.
    EXPECT_EQ(extract("text"), genuine);
}

TEST_F(SignedArchives, ItemsCanBeSignedWhileTheArchiveIsOpen)
{
    write(nullptr, files, itemOptions());
    open();
    auto* const item = interfaceOf<ZuZipArchiveItem>(reader->findItem(L"text", ZuItemFlag::file));
    // The signature is made over the content before packing, which the caller has to provide.
    auto const sign = [&](TestCertificate const& signer) {
        std::string const& content = files.at("text");
        return item->addSignature(signer.object(true), ZU_HASH_SHA256,
                                  reinterpret_cast<unsigned char const*>(content.data()), content.size());
    };
    EXPECT_EQ(sign(anna), 1U);
    // The same signer again adds no second signature; the number stays 1 until another one signs.
    EXPECT_EQ(sign(anna), 1U);
    EXPECT_EQ(sign(root), 2U);
    EXPECT_TRUE(item->getSignature(0, nullptr, nullptr)->isEqual(anna.object()));
    // Extracting checks the signatures in the order in which they were added, though none was ever
    // saved.
    EXPECT_EQ(extract("text"), genuine + "21=0 22=0 20(root)=0 "s);
    // Now the root's signature is the first and only one.
    item->removeSignature(0);
    EXPECT_EQ(extract("text"), "21=0 22=0 20(root)=0 ");
}

TEST_F(SignedArchives, AreGenuineOnlyAsTheyWereSigned)
{
    write(signedBy(anna), files, itemOptions());
    context = newContext();
    ZuPtr<ZuDelayArchive> const edited =
        zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    // The three answers must agree at any time: a signer is given exactly when the signature is
    // good, and only then is a method named.
    auto const isGenuine = [&] {
        auto* const zip = interfaceOf<ZuZipExtractArchive>(&*edited);
        ZuCertificate* signer = nullptr;
        bool const good = zip->getZuDSInfo(&signer);
        EXPECT_EQ(signer != nullptr, good);
        EXPECT_EQ(zip->getAuthMethod(), good ? signDirectory : 0);
        return good;
    };
    EXPECT_TRUE(isGenuine());
    ZuArchiveItem* const text = edited->findItem(L"text", ZuItemFlag::file);
    // Flags to set come first, flags to remove second. Marking the item is enough to make the
    // signature invalid, before anything is saved.
    edited->modifyItemFlags(context, text, ZuItemFlag::deleted, 0, false);
    EXPECT_FALSE(isGenuine());
    // This takes the mark back. The directory is again the one that was signed, so the old
    // signature counts once more.
    edited->modifyItemFlags(context, text, 0, ZuItemFlag::deleted, false);
    EXPECT_TRUE(isGenuine());
    edited->renameItem(context, text, nullptr, L"other");
    EXPECT_FALSE(isGenuine());
    // The new name stays, so only a new signature helps. Saving with these options makes one, and
    // the open archive must know of it at once.
    edited->save(context, nullptr, nullptr, signedBy(anna), nullptr, ZU_SORT_NONE);
    EXPECT_TRUE(isGenuine());
}

// Without an end there are the local headers; what stands in the directory counts as far as it is there.
TEST_F(SignedArchives, ItemsAreCheckedWithoutTheEndRecords)
{
    write(signedBy(anna), files, itemOptions());
    std::string const whole = readFile(archive);
    // The cut takes the directory's signature and the end record, but leaves all directory
    // entries.
    writeFile(archive, whole.substr(0, whole.find("PK\5\5")));
    EXPECT_EQ(open(ZU_ARCHIVE_ZIP_LOCAL), "");
    EXPECT_EQ(asZip->getZuDSInfo(nullptr), 0);
    // An item's signature is in its directory entry, so it can be checked even though nothing
    // vouches for the directory.
    EXPECT_EQ(extract("text"), genuine);
}

// All share the reader's certificates, and what is known of them. Large data are hashed beside the writing.
TEST_F(SignedArchives, ThreadsCheckTheirItemsTogether)
{
    constexpr unsigned int threadCount = 4, itemCount = 40;

    Files many;
    // Every tenth item has about 5 MB, the others at most 39,000 bytes, so threads are busy with
    // large and small data at the same time.
    for (unsigned int i = 0; i < itemCount; ++i)
        many[std::to_string(i)] = compressible(i % 10 == 0 ? 5'000'000 + i : i * 1000);
    write(signedBy(anna), many, itemOptions());
    open();
    std::vector<std::thread> threads;
    for (unsigned int thread = 0; thread < threadCount; ++thread) {
        // Each thread needs a context and a log of its own; in a common log the reports would mix,
        // and the comparison would fail.
        ZuPtr<ZuArchiveContext> const own = newContext();
        ZuPtr<ReportLog> const log = makeObject<ReportLog>();
        own->addProgressListener(log);
        // Context and log are captured by value, so they live on when this round of the loop ends.
        // The reader is the fixture's and is shared.
        threads.emplace_back([=, this] {
            // With a stream of its own a thread doesn't move the position from which another one
            // reads.
            ASSERT_TRUE(reader->lock(own, ZU_LOCK_OWN_STREAM));
            // Thread 1 takes items 1, 5, 9 and so on up to 37. No item is taken twice, and none is
            // left out.
            for (unsigned int i = thread; i < itemCount; i += threadCount) {
                reader->extractToStream(own, reader->getItem(i, ZuItemFlag::any), makeObject<TestStream>(),
                                        ZuExtractFlag::verify);
                EXPECT_EQ(std::exchange(log->text, ""), genuine);
            }
            reader->unlock(own, ZU_LOCK_OWN_STREAM);
        });
    }
    // All must be done before the reader goes, and a thread that was not joined would end the
    // program when destroyed.
    for (std::thread& thread : threads)
        thread.join();
}
