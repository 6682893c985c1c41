// Signed ZIP archives, out and in. A large item is hashed while it is written and read; with many small ones it is the
// signatures themselves that take the time, so those stand beside.

#include "archive_benchmark.h"

#include <Brimcore/crypto/certificate_functions.h>

#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <array>

// Writes and reads ZIP archives with and without signatures, once with a single item of 1 GiB and
// once with 10,000 items of 1 KiB. packSigned makes both the archives that are read later and
// those of the writing measurements. The unsigned runs show what everything else costs, and
// repeatWithKey does as many bare RSA operations as there are small files, to set against the
// difference.
constexpr std::size_t largeSize = 1 << 30;
constexpr unsigned int fileCount = 10'000;

namespace {

enum class Signed { no, yes };

void packSigned(wchar_t const* source, Signed isSigned, wchar_t const* archive = L"out.zip")
{
    Toolkit const toolkit;
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    if (isSigned == Signed::yes) {
        using ZuAuthMethod::signEverything;
        ZuPtr<ZuCertificateStore> const people = zuCreateCertificateFromFile(toolkit.session, L"anna.pem", nullptr);
        options->setAuthMethod(signEverything);
        // Takes the first certificate of the file. Its private key is in there too, because
        // makeSamples appends key.pem.
        options->addSignature(people->getIterator(0)->next(), ZU_HASH_SHA256, nullptr, 0);
    }
    ZuPtr<ZuItemOptions> const itemOptions = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
    // Stored, since compressing would take much of the time and hide what hashing and signing
    // cost.
    itemOptions->setCompressMethod(ZU_METHOD_STORE, 0, 0);
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(toolkit.session, toolkit.context, archive, ZU_ARCHIVE_ZIP, nullptr, options);
    writer->addFile(toolkit.context, source, nullptr, nullptr, itemOptions, nullptr, ZuAddFlag::recurse);
    writer->saveFile(toolkit.context, 0);
}

// As many as the small files need.
template <class Operation>
void repeatWithKey(int (*begin)(EVP_PKEY_CTX*), Operation operation)
{
    // Kept between calls, as generating a key takes far longer than using it. Each instance of the
    // template has its own, so sign and verify use different keys, which doesn't matter because
    // verify never sees a signature from sign.
    static EVP_PKEY* const key = EVP_RSA_gen(2048);
    std::array<unsigned char, 32> digest{};
    // A wrong one takes as long to verify, unless it is 0.
    std::array<unsigned char, 256> signature;
    // 256 bytes are the length of a signature with 2048 bits. Starting with 1, the number is below
    // the modulus, whose top bit is set, so it isn't turned down before the actual calculation.
    signature.fill(1);
    EVP_PKEY_CTX* const context = EVP_PKEY_CTX_new(key, nullptr);
    // Has to come before the digest is set, which OpenSSL accepts only on a context prepared for
    // an operation.
    begin(context);
    EVP_PKEY_CTX_set_signature_md(context, EVP_sha256());
    for (unsigned int i = 0; i < fileCount; ++i)
        operation(context, signature, digest);
    EVP_PKEY_CTX_free(context);
}

void sign()
{
    repeatWithKey(EVP_PKEY_sign_init, [](EVP_PKEY_CTX* context, auto& signature, auto& digest) {
        // Goes in as the space in the buffer and comes back as the length written, so it is set
        // anew for each call.
        std::size_t size = signature.size();
        EVP_PKEY_sign(context, signature.data(), &size, digest.data(), digest.size());
    });
}

void verify()
{
    repeatWithKey(EVP_PKEY_verify_init, [](EVP_PKEY_CTX* context, auto& signature, auto& digest) {
        EVP_PKEY_verify(context, signature.data(), signature.size(), digest.data(), digest.size());
    });
}

} // namespace

void makeSamples()
{
    writeNoise("noise", largeSize);
    std::filesystem::create_directory("many");
    // Overlapping windows give each file other contents. The last begins at 9999 * 100 = 999,900,
    // so the sample has to have at least 1,000,924 bytes.
    for (unsigned int i = 0; i < fileCount; ++i)
        std::ofstream("many/" + std::to_string(i)).write(sampleText().data() + i * 100, 1024);
    run("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=Anna -keyout key.pem -out anna.pem"
        " && cat key.pem >> anna.pem");
    // The signed archives need anna.pem from the command above.
    packSigned(L"noise", Signed::yes, L"large.zip");
    packSigned(L"many", Signed::yes, L"many.zip");
    packSigned(L"many", Signed::no, L"unsigned.zip");
    // The directory of a ZIP file is at its end. Without the last 100 bytes its end record is
    // gone, and openWithoutEnd has to find the item by its local header.
    run("head -c -100 large.zip > cut.zip");
}

namespace {

MEASURE(signLarge, packSigned(L"noise", Signed::yes));
MEASURE(signLarge_unsigned, packSigned(L"noise", Signed::no));
MEASURE(verifyLarge, unpack(L"large.zip"));
COMPARE(large_openssl, "openssl dgst -sha256 noise");
COMPARE(large_cp, "cp noise out");
MEASURE(openWithoutEnd, Toolkit().open(L"cut.zip", 0, ZU_ARCHIVE_ZIP_LOCAL));
COMPARE(openWithoutEnd_cat, "cat cut.zip > /dev/null");
MEASURE(signMany, packSigned(L"many", Signed::yes));
MEASURE(signMany_unsigned, packSigned(L"many", Signed::no));
MEASURE(signMany_openssl, sign());
MEASURE(verifyMany, unpack(L"many.zip"));
MEASURE(verifyMany_unsigned, unpack(L"unsigned.zip"));
MEASURE(verifyMany_openssl, verify());

} // namespace
