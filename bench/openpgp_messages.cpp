// Messages of 1 GiB, half text and half programs, beside gpg.

#include "archive_benchmark.h"

#include <Brimcore/openpgp/key_ring.h>

namespace {

// Encrypts, signs, decrypts and verifies a file of at least 1 GiB with the library and with gpg.
// makeSamples writes that file, a home directory with one key, and the two messages that are read
// later, so the reading side works on what gpg made. encrypt and sign differ in the options they
// prepare and share write; both reading measurements go through read.
std::string const gpg = "gpg --homedir home --batch --yes --quiet --pinentry-mode loopback --passphrase secret -z 9 ";

} // namespace

void makeSamples()
{
    std::ofstream large("large", std::ios::binary);
    // Adds whole pairs of samples, so the file can end up to one pair beyond 1 GiB.
    for (std::size_t size = 0; size < 1 << 30; size += sampleText().size() + sampleBinary().size())
        large << sampleText() << sampleBinary();
    run("mkdir -m 700 home && " + gpg + "--quick-gen-key someone rsa2048 sign && " + gpg +
        "--export-secret-keys > secret.gpg");
    run(gpg + "-o encrypted.gpg -c large && " + gpg + "-o signed.gpg -s large");
}

namespace {

void write(ZuArchiveOptions* options)
{
    Toolkit const toolkit;
    toolkit.session->setKeyPasswordListener(makeObject<SecretPassword>());
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(toolkit.session, toolkit.context, L"out", ZU_ARCHIVE_OPENPGP, nullptr, options);
    writer->addFile(toolkit.context, L"large", nullptr, nullptr, nullptr, nullptr, 0);
    writer->saveFile(toolkit.context, 0);
}

void encrypt()
{
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_OPENPGP);
    interfaceOf<ZuArchiveOptionsCD>(+options)->setEncryptMethod(ZU_ENCRYPT_AES_256, 256,
                                                                ZuPasswordListener::wantsPassword);
    write(options);
}

void sign()
{
    std::vector<ZuPtr<BaseCert>> keys;
    // Loaded within the measured time, as gpg also has to fetch its key on each run.
    zuLoadKeyRing(keys, zuCreateSession(nullptr), L"secret.gpg", 0);
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_OPENPGP);
    // If no key was loaded, at throws, so that writing an unsigned message can't pass for a fast
    // signature.
    options->addSignature(keys.at(0), ZU_HASH_SHA512, nullptr, 0);
    write(options);
}

// Without opening, which reads a message that isn't sequential once more.
void read(wchar_t const* message)
{
    unpack(message, ZuArchiveOption::sequential, ZU_ARCHIVE_OPENPGP);
}

MEASURE(encryptLarge, encrypt());
COMPARE(encryptLarge_gpg, gpg + "-o out -c large");
MEASURE(signLarge, sign());
COMPARE(signLarge_gpg, gpg + "-o out -s large");
MEASURE(decryptLarge, read(L"encrypted.gpg"));
COMPARE(decryptLarge_gpg, gpg + "-o out -d encrypted.gpg");
MEASURE(verifyLarge, read(L"signed.gpg"));
COMPARE(verifyLarge_gpg, gpg + "-o out -d signed.gpg");

} // namespace
