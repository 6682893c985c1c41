#include "crypto/test_certificates.h"
#include "zip/zip_fixture.h"

#include <Brimcore/zip/signature_results.h>

namespace {

// Takes the archive apart by itself and has openssl check each signature, with the public key in the second argument.
constexpr char const* checkSignatures = R"(
import struct, subprocess, sys
path, key, folder = sys.argv[1:]
archive = open(path, 'rb').read()
end = archive.rfind(b'PK\5\6')
size, start = struct.unpack_from('<II', archive, end + 12)

def check(what, record, data):
    algorithm, issuer = struct.unpack_from('<HH', record, 2)
    length, = struct.unpack_from('<H', record, 6 + issuer)
    open(folder + '/signature', 'wb').write(record[8 + issuer:8 + issuer + length][::-1])
    open(folder + '/data', 'wb').write(data)
    digest = {0x8004: 'sha1', 0x800C: 'sha256', 0x800E: 'sha512'}[algorithm]
    command = ['openssl', 'dgst', '-' + digest, '-verify', key, '-signature', folder + '/signature', folder + '/data']
    good = subprocess.run(command, capture_output=True).returncode == 0
    print(what, digest, 'good' if good else 'BAD')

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
print('end' if at == end == start + size else 'not at the end')
)";

// What could not be signed, and what else there is to tell of signatures.
class SigningLog : public ZuCounted<ZuProgressListener> {
public:
    std::string text;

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
        if (kind == ZU_PROGRESS_SIGN_DIRECTORY || kind == ZU_PROGRESS_NOT_SIGNED ||
            kind == ZU_PROGRESS_REQUEST_TIMESTAMP)
            text += std::to_string(kind) + "(" + nativeFromWide(name) + ")=" + std::to_string(result) + " ";
        return 0;
    }
};

class ZipSigning : public ZipTest {
protected:
    static constexpr unsigned short signItem = 0x02, signDirectory = 0x04, signEverything = 0x08;

    ZuPtr<ZuArchiveContext> newContext()
    {
        ZuPtr<ZuArchiveContext> const context = ZipTest::newContext();
        signing = makeObject<SigningLog>();
        context->addProgressListener(signing);
        return context;
    }

    static ZuPtr<ZuArchiveOptions> archiveOptions(unsigned short what, ZuCertificate* signer,
                                                  unsigned short algorithm = ZU_HASH_SHA256)
    {
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setAuthMethod(what);
        options->addSignature(signer, algorithm, nullptr, 0);
        return options;
    }

    static ZuPtr<ZuItemOptions> signedBy(std::vector<std::pair<ZuCertificate*, unsigned short>> const& signers,
                                         ZU_COMPRESS_METHOD method = ZU_METHOD_DEFLATE)
    {
        ZuPtr<ZuItemOptions> const options = itemOptions(method);
        options->setAuthMethod(signItem);
        for (auto const& [certificate, algorithm] : signers)
            options->addSignature(certificate, algorithm, nullptr, 0);
        return options;
    }

    // One line for each signature that is there.
    std::string signatures(TestCertificate const& signer)
    {
        TemporaryFolder const work;
        writeFile(work / "check.py", checkSignatures);
        std::string const key = work / "public.pem";
        runCommand("openssl x509 -pubkey -noout -in " + writePem(work / "signer.pem", {signer.certificate.get()}) +
                   " -out " + key);
        return runCommand("python3 " + (work / "check.py").native() + " '" + archive.native() + "' " + key + " " +
                          work.path().native())
            .output;
    }

    TestCertificate anna = makeCertificate({.subject = {{NID_commonName, "Anna"}}, .serial = 0x8001});
    TestCertificate bert = makeCertificate({.subject = {{NID_commonName, "Bert"}}, .serial = 2});
    ZuPtr<ZuCertificate> annaSigns = anna.object(true), bertSigns = bert.object(true);
    ZuPtr<SigningLog> signing;
};

// Counts what is told of the whole archive's signature.
class ArchiveSignatureReports : public SigningLog {
public:
    unsigned int count = 0;

    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem* item, ZU_PROGRESS kind, wchar_t const*,
                               unsigned long long) override
    {
        count += kind == ZU_PROGRESS_SIGNATURE && !item;
        return 0;
    }
};

} // namespace

TEST_F(ZipSigning, ExtractionsTellWhetherTheArchiveIsGenuine)
{
    for (unsigned short const what : {0, +signDirectory}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, archiveOptions(what, annaSigns));
        add(context, writer, L"file", "content", itemOptions());
        ASSERT_TRUE(writer->saveFile(context, 0));
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        ZuPtr<ArchiveSignatureReports> const reports = makeObject<ArchiveSignatureReports>();
        context->addProgressListener(reports);
        reader->extractFilePattern(context, L"*", wide(folder / "out").c_str(), nullptr, nullptr, nullptr, 0);
        EXPECT_EQ(reports->count, what ? 1u : 0u);
    }
}

TEST_F(ZipSigning, OpensslConfirmsEachSignature)
{
    Files const files = {{"empty", ""},
                         {"large", compressible(2'000'000)},
                         {"noise", incompressible(5'000)},
                         {"text", compressible(5'000)}};
    for (unsigned int const flags : {0U, +ZuArchiveFlag::threaded, +ZuArchiveFlag::sequential}) {
        SCOPED_TRACE(flags);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFileEx(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr,
                                  archiveOptions(signDirectory, annaSigns, ZU_HASH_SHA512), flags);
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content,
                name == "text" ? itemOptions() : signedBy({{annaSigns, ZU_HASH_SHA256}}));
        ASSERT_TRUE(writer->saveFile(context, 0));
        EXPECT_EQ(signing->text, "29(Anna)=0 ");
        EXPECT_EQ(signatures(anna),
                  "empty sha256 good\nlarge sha256 good\nnoise sha256 good\ndirectory sha512 good\nend\n");
        EXPECT_EQ(signatures(bert),
                  "empty sha256 BAD\nlarge sha256 BAD\nnoise sha256 BAD\ndirectory sha512 BAD\nend\n");
        EXPECT_EQ(difference(readAll(newContext()), files), "");

        // They complain of what stands behind the directory, and go on.
        CommandResult const same = runCommand("cd '" + folder.path().native() +
                                              "' && (unzip -oqq test.zip -d unzip; 7z x -y -o7z test.zip) > messages; "
                                              "diff -r unzip 7z");
        EXPECT_EQ(same.status, 0) << same.output;
        EXPECT_EQ(readFile(folder / "unzip/large"), files.at("large"));
        std::filesystem::remove(archive);
    }
}
