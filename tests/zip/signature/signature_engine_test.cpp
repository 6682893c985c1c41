#include "archive/archive_context.h"
#include "zip/item/zip_archive_item.h"
#include "zip/records/central_extra_data.h"
#include "zip/signature/signature_engine.h"

#include "crypto/test_certificates.h"
#include "helpers/stream_helpers.h"

#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/foundation/hash_stream.h>
#include <Brimcore/foundation/text_conversion.h>

#include <gtest/gtest.h>

namespace {

// What is reported: kind, name and result of each step that ended. It cancels the steps of one kind.
class ReportLog : public ZuCounted<ZuProgressListener> {
public:
    std::string text;
    unsigned int cancelledKind = 0;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*,
                               unsigned long long) override
    {
        return 0;
    }
    unsigned int progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*, unsigned long long,
                          unsigned long long) override
    {
        return 0;
    }
    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const* name,
                             unsigned int result) override
    {
        text +=
            std::to_string(kind) + (name ? "(" + nativeFromWide(name) + ")" : "") + "=" + std::to_string(result) + " ";
        return kind == cancelledKind ? ZuStatus::cancelled : 0;
    }
};

class ZipSignatureTest : public testing::Test {
protected:
    static constexpr char const* directory = "what the central headers say";

    ZipSignatureTest()
    {
        setenv("XDG_DATA_HOME", (folder / "data").native().c_str(), 1);
        setenv("SSL_CERT_FILE", writePem(folder / "root.pem", {root.certificate.get()}).c_str(), 1);
        log = makeObject<ReportLog>();
        context->addProgressListener(log);
        options->setAuthMethod(ZipAuthMethod::signDirectory);
    }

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

    void sign(Signed& archive, unsigned short algorithm = ZU_HASH_SHA256)
    {
        options->addSignature(signer, algorithm, nullptr, 0);
        ZuPtr<ZipDS> const engine = makeObject<ZipDS>(session);
        engine->signInit(context, options);
        ZuBuffer announced;
        ASSERT_NE(engine->signCentralInit(context, rootFolder, options, announced), 0);
        archive.extraData.addExtraField(0x0016, announced.bytes(), announced.size());
        addStore(archive.extraData, engine->getSigningStore());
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
        reader->parseCentral(&archive.extraData);
        unsigned short const algorithm = reader->getSignatureMethod().hashAlgorithm;
        ZuPtr<ZuHash> hash;
        if (zuIsValidHashAlg(session, algorithm))
            hash = hashesOf(session, headers, algorithm)->getHash(algorithm);
        std::string records = archive.records + std::string(22, 'E');
        reader->verifyCentralDS(context, rootFolder, streamOver(records), hash, date);
        log->text.clear();
        reader->reportCentralDS(context, rootFolder);
        return log->text;
    }

    TemporaryFolder folder;
    TestCertificate root = makeCertificate({.subject = {{NID_commonName, "root"}},
                                            .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}},
                                            .from = -100,
                                            .until = 100});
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
    EXPECT_EQ(read(original, "other headers"), "21=5 22=0 20(Anna)=0 ");
    for (auto const& c : cases) {
        Signed archive;
        options->clearSignatureList();
        sign(archive);
        c.change(archive);
        EXPECT_EQ(read(archive), c.report) << c.what;
    }
}

} // namespace
