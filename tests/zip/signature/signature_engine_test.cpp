/*
 * Signs central directories with ZipDS and checks what another ZipDS reports on reading them;
 * signatures of items are checked too. sign takes an engine through signInit, signCentralInit and
 * signCentral, and keeps its announcement and certificates as extra fields and the signature as
 * records. read takes a new engine through parseCentral, verifyCentralDS and reportCentralDS. The
 * engines report to one ReportLog, whose text the tests compare: 20(Anna)=0 is kind 20, name Anna,
 * result 0.
 */
#include "report_log.h"
#include "timestamp_authority.h"

#include "archive/archive_context.h"
#include "zip/item/zip_archive_item.h"
#include "zip/records/central_extra_data.h"
#include "zip/signature/signature_engine.h"

#include "helpers/stream_helpers.h"

#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/foundation/hash_stream.h>
#include <Brimcore/foundation/text_conversion.h>

#include <gtest/gtest.h>

namespace {

class ZipSignatureTest : public testing::Test {
protected:
    static constexpr char const* directory = "what the central headers say";

    ZipSignatureTest()
    {
        // The personal data folder moves into the temporary one, and OpenSSL's default lookup of
        // roots finds the root made here. Both are set after the session exists but before
        // anything is signed.
        setenv("XDG_DATA_HOME", (folder / "data").native().c_str(), 1);
        setenv("SSL_CERT_FILE", writePem(folder / "root.pem", {root.certificate.get()}).c_str(), 1);
        log = makeObject<ReportLog>();
        context->addProgressListener(log);
        options->setAuthMethod(ZuAuthMethod::signDirectory);
    }

    // The stream is made for this one algorithm, so a signature that names another finds no hash
    // in it.
    static ZuPtr<ZuHashStream> hashesOf(ZuSession* session, std::string text, unsigned short algorithm)
    {
        ZuPtr<ZuHashStream> const hashes = zuCreateHashStream(session, nullptr, algorithm);
        hashes->write(text.data(), text.size());
        return hashes;
    }

    // As an archive holds them: what stands in front of the directory, and what behind it.
    struct Signed {
        ZipCentralExtraData extraData;
        std::string records;
    };

    // Each call adds the signer to the shared options, so a test that signs again clears the list
    // first. A failing ASSERT leaves this helper but not the test that called it.
    void sign(Signed& archive, unsigned short algorithm = ZU_HASH_SHA256)
    {
        options->addSignature(signer, algorithm, nullptr, 0);
        ZuPtr<ZipDS> const engine = makeObject<ZipDS>(session);
        engine->signInit(context, options);
        ZuBuffer announced;
        ASSERT_NE(engine->signCentralInit(context, rootFolder, options, announced), 0);
        archive.extraData.addExtraField(0x0016, announced.bytes(), announced.size());
        addStore(archive.extraData, engine->getSigningStore());
        // Room of 65,536 bytes for the records; signCentral returns how many it used, and the
        // string shrinks to that. If it throws, the string keeps its full size.
        archive.records.resize(1 << 16);
        archive.records.resize(engine->signCentral(context, rootFolder, hashesOf(session, directory, algorithm),
                                                   streamOver(archive.records)));
        signature = engine->getSignatureMethod().data;
    }

    static void addStore(ZipCentralExtraData& extraData, ZuCertificateStore* store)
    {
        std::vector<unsigned char> field(2 + store->sizeMax(0));
        field[0] = 1;
        store->save(field.data() + 2, field.size() - 2, 0);
        extraData.addExtraField(0x0014, field.data(), field.size());
    }

    // What a reader reports of it.
    std::string read(Signed& archive, std::string const& headers = directory, ZuDate* date = nullptr)
    {
        reader = makeObject<ZipDS>(session);
        // parseCentral takes its fields out of extraData, so a Signed is good for one reading; a
        // test that needs it again copies it first.
        reader->parseCentral(&archive.extraData);
        unsigned short const algorithm = reader->getSignatureMethod().hashAlgorithm;
        ZuPtr<ZuHash> hash;
        // An unknown algorithm leaves hash null, and verifyCentralDS has to cope with that and
        // still give a result to report.
        if (zuIsValidHashAlg(session, algorithm))
            hash = hashesOf(session, headers, algorithm)->getHash(algorithm);
        // 22 bytes are the size of a ZIP end record without a comment. Data follows the signature,
        // so the reader has to find its end from the sizes in the records.
        std::string records = archive.records + std::string(22, 'E');
        reader->verifyCentralDS(context, rootFolder, streamOver(records), hash, date);
        log->text.clear();
        reader->reportCentralDS(context, rootFolder);
        return log->text;
    }

    TemporaryFolder folder;
    // The members are built in this order and need it: the root issues made, which gives signer,
    // and the session comes before the context and the archive opened with it.
    TestCertificate root = makeCertificate({.subject = {{NID_commonName, "root"}},
                                            .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}},
                                            .from = -100,
                                            .until = 100});
    // Serial 0x8001 has its top bit set, so DER puts a zero byte in front: 00 80 01.
    TestCertificate made = makeCertificate({.subject = {{NID_commonName, "Anna"}}, .serial = 0x8001}, &root);
    ZuPtr<ZuCertificate> signer = made.object(true);
    ZuPtr<ZuSession> session = zuCreateSession(nullptr);
    ZuPtr<ArchiveContext> context = ArchiveContext::create(session);
    ZuPtr<ZuDelayArchive> archiveObject = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
    ZuArchiveRootFolder* rootFolder = interfaceOf<ZuArchiveRootFolder>(static_cast<ZuDelayArchive*>(archiveObject));
    ZuPtr<ZuArchiveOptions> options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    ZuPtr<ReportLog> log;
    ZuPtr<ZipDS> reader;
    ZuBuffer signature;
};

TEST_F(ZipSignatureTest, SignedDirectoriesAreGenuineForReadersAndOpenssl)
{
    for (auto const& [algorithm, name] : {std::pair(ZU_HASH_SHA256, "sha256"), std::pair(ZU_HASH_SHA512, "sha512")}) {
        SCOPED_TRACE(name);
        Signed archive;
        options->clearSignatureList();
        sign(archive, algorithm);
        EXPECT_EQ(log->text.substr(0, 11), "29(Anna)=0 ");
        EXPECT_EQ(read(archive), "21=0 22=0 20(Anna)=0 ");
        EXPECT_EQ(reader->getState(), 0x07F);
        EXPECT_EQ(archive.extraData.getExtraSize(), 0) << "what the engine took";

        // The engine keeps the signature with its lowest byte first, while openssl wants the
        // highest first.
        zuInPlaceReverse(signature.bytes(), signature.size());
        std::string const key = folder / "public.pem";
        EXPECT_TRUE(succeeds("openssl x509 -pubkey -noout -in " +
                             writePem(folder / "anna.pem", {made.certificate.get()}) + " -out " + key));
        writeFile(folder / "directory", directory);
        EXPECT_TRUE(succeeds("openssl dgst -"s + name + " -verify " + key + " -signature " +
                             writeBytes(folder / "signature", signature.span()) + " " +
                             (folder / "directory").native()));
        log->text.clear();
    }
}

TEST_F(ZipSignatureTest, OthersAreNeverGenuine)
{
    // The changes count on the layout. In records the size is at 4 and 5, and the version starts
    // at 6. In the extra data the announcement comes first, as sign adds it, so index 8 lies
    // behind 4 bytes of tag and size and 4 bytes of its content. The record cut to 50 bytes gets
    // 22 more from read, and these 72 are still fewer than its size asks for.
    struct {
        char const* what;
        std::function<void(Signed&)> change;
        char const* report;
    } const cases[] = {
        {"one bit of the signature", [](Signed& a) { a.records.back() ^= 1; }, "21=5 22=0 20(Anna)=0 "},
        {"no signature", [](Signed& a) { a.records.clear(); }, "20=1117 "},
        {"a record of size 0", [](Signed& a) { a.records[4] = a.records[5] = 0; }, "20=1117 "},
        {"a record cut short", [](Signed& a) { a.records.resize(50); }, "20=1117 "},
        {"a record of a later version", [](Signed& a) { a.records[6] = 3; }, "20=1111 "},
        {"an unknown hash", [](Signed& a) { const_cast<unsigned char*>(a.extraData.getExtraData())[8] = 0x77; },
         "21=1110 22=0 20(Anna)=0 "},
        {"no certificates", [](Signed& a) { a.extraData.delExtraField(0x0014); }, "20=5 "},
        {"no announcement", [](Signed& a) { a.extraData.delExtraField(0x0016); }, "21=1105 22=0 20(Anna)=0 "},
    };
    Signed original;
    sign(original);
    // Other headers give the same report as a flipped bit of the signature: kind 21 fails, while
    // Anna's certificate is still found.
    EXPECT_EQ(read(original, "other headers"), "21=5 22=0 20(Anna)=0 ");
    for (auto const& c : cases) {
        Signed archive;
        options->clearSignatureList();
        sign(archive);
        c.change(archive);
        EXPECT_EQ(read(archive), c.report) << c.what;
    }
}

TEST_F(ZipSignatureTest, ItemsTellWhoSignedThem)
{
    // Each signature as an extra field, the way the writer stores it.
    ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
    auto const addSignature = [&](TestCertificate const& certificate, std::string const& data, unsigned int missing) {
        CAVMethod record;
        record.hashAlgorithm = ZU_HASH_SHA256;
        certificate.object()->getCertificateID(record.signer);
        ZuPtr<ZuHash> const hash = hashesOf(session, data, ZU_HASH_SHA256)->getHash(ZU_HASH_SHA256);
        certificate.object(true)->signHash(session, hash, record.data, 0);
        // The signer and the signature are filled in before this, since the size of the record
        // depends on them. The last bytes, as many as missing says, are then left out of the
        // field.
        std::vector<unsigned char> field(record.sizeMax(0));
        record.save(field.data(), field.size(), 0);
        item->appendExtraField(0x0015, field.data(), field.size() - missing);
    };
    TestCertificate const stranger = makeCertificate({.subject = {{NID_commonName, "stranger"}}});
    addSignature(made, "data", 0);
    addSignature(made, "data", 1);
    addSignature(made, "other data", 0);
    addSignature(stranger, "data", 0);

    ZuPtr<ZipDS> const engine = makeObject<ZipDS>(session);
    CertificateID id;
    signer->getCertificateID(id);
    EXPECT_TRUE(engine->addSignatureCert(signer, id));
    EXPECT_FALSE(engine->addSignatureCert(signer, id));
    engine->verifyItemDS(context, rootFolder, item, hashesOf(session, "data", ZU_HASH_SHA256));
    // Four signatures in order: a good one; one cut by a byte, reported as 20=1117 alone; one over
    // other data, where 21 fails but Anna is still named; and one from a stranger whose
    // certificate the engine lacks, 20=1105.
    EXPECT_EQ(log->text, "21=0 22=0 20(Anna)=0 20=1117 21=1105 22=0 20(Anna)=0 20=1105 ");
    std::string checks;
    for (unsigned int i : {0, 2, 3}) {
        unsigned short status = 0;
        item->getSignature(engine->getSigningStore(), i, nullptr, &status);
        checks += std::to_string(status) + " ";
    }
    EXPECT_EQ(checks, "9 10 2 ");

    log->text.clear();
    engine->verifyItemDS(context, rootFolder, item, hashesOf(session, "data", ZU_HASH_SHA1));
    EXPECT_EQ(log->text.substr(0, 8), "21=1110 ") << "nobody computed that hash";
}

TEST_F(ZipSignatureTest, CertificatesTravelOnce)
{
    TestCertificate const between = makeCertificate({.subject = {{NID_commonName, "between"}},
                                                     .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}},
                                                     .serial = 2},
                                                    &root);
    TestCertificate const leaf = makeCertificate({.subject = {{NID_commonName, "leaf"}}, .serial = 7}, &between);
    ZuPtr<X509CertApple> const certificate = leaf.object(true);
    ZuPtr<ZuCertificateStore> const others = zuCreateCertificateStore(session, 0, nullptr);
    others->add(between.object(), 6, nullptr);
    // The way from the leaf to the root leads through this store, so it is set before the engine
    // takes the certificate.
    certificate->setValidationStore(others);

    ZuPtr<ZipDS> const engine = makeObject<ZipDS>(session);
    CertificateID id;
    certificate->getCertificateID(id);
    engine->addSignatureCert(certificate, id);
    auto const count = [](ZuCertificateStore* store) {
        unsigned int found = 0;
        for (auto const members = store->getIterator(0); members->next();)
            ++found;
        return found;
    };
    EXPECT_EQ(count(engine->getSigningStore()), 3) << "the leaf, the one between, the root";
    // As when an archive is signed again by the same people.
    engine->addStore(0x0014, others);
    // The certificate in others was there already and isn't added twice.
    EXPECT_EQ(count(engine->getSigningStore()), 3);
    engine->addStore(0x0019, others);
    EXPECT_EQ(count(engine->getRecipientStore()), 1);
}

TEST_F(ZipSignatureTest, FailuresToSignAreReportedAndFailuresToWriteThrown)
{
    Signed unsignedArchive;
    // Without its key the signer can't sign: signCentral returns 0 and throws nothing, and a
    // reader finds an archive without a signature. A listener that cancels the step does make it
    // throw.
    signer = made.object();
    sign(unsignedArchive);
    EXPECT_EQ(unsignedArchive.records, "");
    EXPECT_EQ(log->text, "29(Anna)=500 ");
    EXPECT_EQ(read(unsignedArchive), "20=1117 ");
    log->cancelledKind = ZU_PROGRESS_SIGN_DIRECTORY;
    options->clearSignatureList();
    EXPECT_EQ(statusOf([&] { sign(unsignedArchive); }), 500);
    log->cancelledKind = 0;

    signer = made.object(true);
    options->clearSignatureList();
    options->addSignature(signer, ZU_HASH_SHA256, nullptr, 0);
    ZuPtr<ZipDS> const engine = makeObject<ZipDS>(session);
    ZuBuffer announced;
    engine->signCentralInit(context, rootFolder, options, announced);
    // 100 bytes are too few for the records. Unlike a failure to sign, this throws.
    std::string tooSmall(100, 0);
    EXPECT_NE(statusOf([&] {
                  engine->signCentral(context, rootFolder, hashesOf(session, directory, ZU_HASH_SHA256),
                                      streamOver(tooSmall));
              }),
              0);

    options->setAuthMethod(0);
    // announced was handed to the call above as well, and its size must be 0 after this one.
    // signCentral then writes nothing, so the small stream is no trouble.
    EXPECT_EQ(engine->signCentralInit(context, rootFolder, options, announced), 0);
    EXPECT_EQ(announced.size(), 0);
    EXPECT_EQ(
        engine->signCentral(context, rootFolder, hashesOf(session, directory, ZU_HASH_SHA256), streamOver(tooSmall)),
        0);
}

TEST_F(ZipSignatureTest, TimestampsProveTheSignatureForAsLongAsTheyAreRenewed)
{
    // The first authority's certificate ends after 10 days, the second's after 50. Day 20 lies
    // between, so the evidence holds then if the timestamp was renewed and fails if it wasn't.
    TimestampAuthority first(authorityPlan("first", 10), &root), second(authorityPlan("second", 50), &root);
    auto* const addressed = interfaceOf<ZuArchiveOptions2>(static_cast<ZuArchiveOptions*>(options));
    options->setAuthMethod(ZuAuthMethod::signEverything);
    std::wstring url = first.getUrl();
    // User and password go in front of the host; the log must show the password as asterisks.
    url.insert(url.find(L"127"), L"anna:secret@");
    addressed->setTimestampURL(url.c_str());
    Signed archive;
    sign(archive);
    std::string const shown = nativeFromWide(first.getUrl()).substr(7);
    EXPECT_EQ(log->text, "44(http://anna:****@" + shown + ")=0 29(Anna)=0 ");

    Signed later = archive;
    EXPECT_EQ(read(archive), "21=0 22=0 20(Anna)=0 47(2)=0 48(first)=0 46(first)=0 45=0 ");
    // Reads an archive as if days had passed and returns the report from kind 45 on. The parameter
    // hides the method read, hence this->.
    auto const evidenceAfter = [&](Signed& read, int days) {
        ZuDate date = std::time(nullptr) + days * 86400L;
        std::string const report = this->read(read, directory, &date);
        return report.substr(report.find("45="));
    };
    Signed expired = later;
    EXPECT_EQ(evidenceAfter(expired, 20), "45=1119 ");

    Signed kept = later;
    // Fills reader, which renews the timestamp below. kept was copied before, so it still has the
    // extra fields that this reading takes away.
    read(later);
    addressed->setTimestampURL(second.getUrl().c_str());
    EXPECT_EQ(reader->renewTimestamp(context, rootFolder, options), 0);
    kept.records.resize(1 << 16);
    kept.records.resize(reader->saveCentralDS(context, streamOver(kept.records)));
    EXPECT_EQ(evidenceAfter(kept, 20), "45=0 ");
}

TEST_F(ZipSignatureTest, StandsWithoutATimestamp)
{
    options->setAuthMethod(ZuAuthMethod::signEverything);
    // Nobody is expected to listen on port 1. The request fails with 5, yet the directory is
    // signed, and the reader reports no timestamp at all.
    interfaceOf<ZuArchiveOptions2>(static_cast<ZuArchiveOptions*>(options))->setTimestampURL(L"http://127.0.0.1:1/");
    Signed archive;
    sign(archive);
    EXPECT_EQ(log->text, "44(http://127.0.0.1:1/)=5 29(Anna)=0 ");
    EXPECT_EQ(read(archive), "21=0 22=0 20(Anna)=0 ");
}

} // namespace
