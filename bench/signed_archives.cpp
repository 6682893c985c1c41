// Reading signed archives. What a signature costs is one more pass over the data in memory, and a look at the signer's
// key for each item.

#include "archive_benchmark.h"
#include "crypto/test_certificates.h"

constexpr std::size_t largeSize = 1 << 30;
constexpr unsigned int itemCount = 10'000;

namespace {

void pack(wchar_t const* source, wchar_t const* archive, ZuCertificate* signer)
{
    constexpr unsigned short signEverything = 0x08;

    Toolkit const toolkit;
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    if (signer) {
        options->setAuthMethod(signEverything);
        options->addSignature(signer, ZU_HASH_SHA256, nullptr, 0);
    }
    ZuPtr<ZuItemOptions> const stored = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
    stored->setCompressMethod(ZU_METHOD_STORE, 0, 0);
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(toolkit.session, toolkit.context, archive, ZU_ARCHIVE_ZIP, nullptr, options);
    writer->addFile(toolkit.context, source, nullptr, nullptr, stored, nullptr, ZuAddFlag::recurse);
    writer->saveFile(toolkit.context, 0);
}

// With a key that lies there: making one takes longer than all of this.
void verifySignatures()
{
    OpenSslPtr<BIO, BIO_free_all> const file(BIO_new_file("key.pem", "r"));
    EvpKeyPtr const key(PEM_read_bio_PrivateKey(file.get(), nullptr, nullptr, nullptr));
    std::array<unsigned char, 32> const digest = {};
    std::array<unsigned char, 256> signature;
    std::size_t size = signature.size();
    OpenSslPtr<EVP_PKEY_CTX, EVP_PKEY_CTX_free> const rsa(EVP_PKEY_CTX_new(key.get(), nullptr));
    EVP_PKEY_sign_init(rsa.get());
    EVP_PKEY_sign(rsa.get(), signature.data(), &size, digest.data(), digest.size());
    EVP_PKEY_verify_init(rsa.get());
    for (unsigned int i = 0; i < itemCount; ++i) {
        if (EVP_PKEY_verify(rsa.get(), signature.data(), size, digest.data(), digest.size()) != 1)
            throw std::runtime_error("a signature doesn't verify");
    }
}

MEASURE(extractLarge, unpack(L"large.zip"));
COMPARE(extractLarge_cp, "cp large out");
COMPARE(extractLarge_openssl, "openssl dgst -sha256 large");
MEASURE(extractLarge_unsigned, unpack(L"large_unsigned.zip"));
MEASURE(extractMany, unpack(L"many.zip"));
MEASURE(extractMany_unsigned, unpack(L"unsigned.zip"));
MEASURE(extractMany_signaturesAlone, verifySignatures());
MEASURE(openMany, Toolkit().open(L"many.zip"));
MEASURE(openMany_unsigned, Toolkit().open(L"unsigned.zip"));
MEASURE(openWithoutEnd, Toolkit().open(L"cut.zip", 0, ZU_ARCHIVE_ZIP_LOCAL));
COMPARE(openWithoutEnd_cat, "cat cut.zip > /dev/null");

} // namespace

void makeSamples()
{
    writeNoise("large", largeSize);
    std::filesystem::create_directory("many");
    for (unsigned int i = 0; i < itemCount; ++i)
        std::ofstream("many/" + std::to_string(i)).write(sampleText().data() + i * 100, 1024);
    TestCertificate const certificate = makeCertificate({.subject = {{NID_commonName, "signer"}}});
    writePem("key.pem", certificate.key.get());
    ZuPtr<X509CertApple> const signer = certificate.object(true);
    pack(L"large", L"large.zip", signer);
    pack(L"large", L"large_unsigned.zip", nullptr);
    pack(L"many", L"many.zip", signer);
    pack(L"many", L"unsigned.zip", nullptr);
    run("head -c -100 large.zip > cut.zip");
}
