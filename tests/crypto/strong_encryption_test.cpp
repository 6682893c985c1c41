/*
 * Checks strong ZIP encryption in both directions: what CryptoMethod writes has to open in 7z and
 * in a second CryptoMethod, and damaged or unsuitable input has to fail with an exact status. The
 * tests that encrypt start from a central method, which has its flags, its algorithm and a key
 * derived from the password. For an entry, adjustKey turns the central method and the entry's IV
 * into another method, which saves the record and makes the transform. Decryption rebuilds all
 * this from the record, the IV and the password alone.
 */
#include "crypto/strong_encryption/crypto_method.h"
#include "foundation/values/record_fields.h"

#include "helpers/hex.h"
#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <cstdlib>

namespace {

using namespace std::string_literals;

constexpr unsigned int blockSize = 16;

std::span<unsigned char const> bytesOf(std::string_view text)
{
    return {reinterpret_cast<unsigned char const*>(text.data()), text.size()};
}

std::string textOf(std::span<unsigned char const> bytes)
{
    return {bytes.begin(), bytes.end()};
}

// sizeMax has to be exact, not just an upper bound: save must answer that it filled the whole
// buffer. Form 2 is the layout of the extra field, form 3 that of the record before an entry's
// data.
std::string save(ZuCryptoMethod* method, unsigned int form)
{
    std::string record(method->sizeMax(form), 0);
    EXPECT_EQ(method->save(record.data(), record.size(), form), record.size());
    return record;
}

ZuPtr<CryptoMethod> methodFor(std::string const& password, unsigned int algorithm, unsigned int bits,
                              unsigned int flags = 0x4101)
{
    ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(nullptr);
    method->init(flags, algorithm, bits);
    // Without a key yet, 6 is the answer where only a password opens the method; 7 would call for
    // a certificate. adjustKey needs the key that deriveKey leaves behind.
    EXPECT_EQ(method->status(nullptr), 6);
    EXPECT_EQ(method->deriveKey(password.data(), password.size()), 0);
    return method;
}

struct Entry {
    std::string iv, record, data;
    // Computed over the encrypted data, where the method authenticates them.
    std::string authentication;
};

std::string authenticationOf(ZuCryptoMethod* method, std::string const& encrypted)
{
    // A method that doesn't authenticate has no such hash. Its value is then an empty string,
    // which decrypt compares like the others.
    ZuHash* const hash = dynamic_cast<CryptoMethod*>(method)->getAuthenticationHash();
    if (!hash)
        return {};
    hash->calculate(encrypted.data(), encrypted.size());
    ZuBuffer value;
    hash->getHashValue(value);
    return textOf(value.span());
}

Entry encrypt(CryptoMethod* central, std::string const& text)
{
    Entry entry;
    entry.iv.resize(blockSize);
    zuGetDefaultProvider()->getRandom(entry.iv.data(), blockSize);
    ZuPtr<ZuCryptoMethod> const method = central->adjustKey(entry.iv.data(), blockSize);
    ZuPtr<ZuDataTransform> const encryptor = method->createEncryptor(entry.iv.data(), blockSize);
    entry.record = save(method, 3);
    // Padding may add up to a block, so 15 bytes of text get a buffer of 31. The size that
    // transform answers then cuts off what it didn't use.
    entry.data.resize(text.size() + blockSize);
    entry.data.resize(encryptor->transform(text.data(), text.size(), entry.data.data(), entry.data.size(), true));
    entry.authentication = authenticationOf(method, entry.data);
    return entry;
}

// The text, or why there is none.
std::string decrypt(Entry const& entry, std::string const& password)
try {
    ZuPtr<CryptoMethod> const central = makeObject<CryptoMethod>(nullptr);
    EXPECT_EQ(central->load(entry.record.data(), entry.record.size(), 0), entry.record.size());
    EXPECT_EQ(central->deriveKey(password.data(), password.size()), 0);
    ZuPtr<ZuCryptoMethod> const method = central->adjustKey(entry.iv.data(), blockSize);
    ZuPtr<ZuDataTransform> const decryptor = method->createDecryptor(entry.iv.data(), blockSize);
    // A decryptor that holds back a block gets the first one within isValid, so transform must go
    // on behind it: of 48 bytes in blocks of 16, it takes the last 32. With other decryptors it
    // starts at the beginning.
    unsigned int const ahead =
        decryptor->capabilities() & ZuDataTransform::holdsBlock ? decryptor->inputBlockSize() : 0;
    if (!method->isValid(decryptor, ahead, bytesOf(entry.data).data()))
        return "wrong password";
    EXPECT_EQ(authenticationOf(method, entry.data), entry.authentication);
    std::string text(entry.data.size() + blockSize, 0);
    text.resize(
        decryptor->transform(entry.data.data() + ahead, entry.data.size() - ahead, text.data(), text.size(), true));
    return text;
} catch (ZuException const& e) {
    // A wrong password may also show itself as one of these two exceptions. Any other status comes
    // back as its number, so that the caller's comparison fails and shows it.
    return e.getStatus() == 508 || e.getStatus() == 506 ? "wrong password" : std::to_string(e.getStatus());
}

// An archive of one stored entry.
std::string zipOf(CryptoMethod* central, std::string const& text)
{
    Entry const entry = encrypt(central, text);
    std::string const field = save(central, 2);
    std::string zip(2000 + entry.data.size(), 0);
    FieldWriter writer(zip.data());
    auto const put16 = [&](auto... values) { (writer.put<std::uint16_t>(values), ...); };
    auto const put32 = [&](auto... values) { (writer.put<std::uint32_t>(values), ...); };
    auto const putCommonHeader = [&] {
        constexpr unsigned int stronglyEncrypted = 0x41;
        put16(central->versionToExtract(), stronglyEncrypted, 0, 0x6000, 0x5821);
        // The compressed size includes what precedes the data: 2 bytes for the IV's size, 16 for
        // the IV and 4 for the record's size make 22, and the record follows. The checksum is that
        // of the plain text.
        put32(crc32_z(0, bytesOf(text).data(), text.size()), 22 + entry.record.size() + entry.data.size(), text.size());
        put16(5, field.size() + 4);
    };
    auto const putNameAndField = [&] {
        writer.put(bytesOf("a.txt"));
        put16(0x17, field.size());
        writer.put(bytesOf(field));
    };
    writer.put(bytesOf("PK\3\4"));
    putCommonHeader();
    putNameAndField();
    put16(blockSize);
    writer.put(bytesOf(entry.iv));
    put32(entry.record.size());
    writer.put(bytesOf(entry.record));
    writer.put(bytesOf(entry.data));
    std::size_t const directory = writer.used();
    writer.put(bytesOf("PK\1\2"));
    put16(63);
    putCommonHeader();
    // No comment, the first disk and no attributes. The last zero is the offset of the local
    // header, which starts the file.
    put16(0, 0, 0);
    put32(0, 0);
    putNameAndField();
    std::size_t const directorySize = writer.used() - directory;
    writer.put(bytesOf("PK\5\6"));
    put16(0, 0, 1, 1);
    put32(directorySize, directory);
    put16(0);
    zip.resize(writer.used());
    return zip;
}

TEST(StrongEncryption, OpensIn7zWithItsPasswordOnly)
{
    TemporaryFolder const folder;
    std::string const archive = folder / "a.zip", output = folder / "a.txt";
    auto const extract = [&](std::string const& password) {
        // Password and paths reach the shell unquoted, so they must not contain anything that it
        // interprets. The exit status is needed as well as the output, since an empty file is a
        // right result for size 0.
        std::string const command = "7z x -so -p" + password + " " + archive + " >" + output + " 2>/dev/null";
        return std::system(command.c_str()) == 0;
    };
    for (auto [algorithm, bits] : {std::pair(0x660E, 128), std::pair(0x660F, 192), std::pair(0x6610, 256)}) {
        for (std::size_t const size : {0, 1, 15, 16, 17, 50000}) {
            SCOPED_TRACE(std::to_string(bits) + " bits, " + std::to_string(size) + " bytes");
            std::string const text(size, 'x');
            // The stream is a temporary, so the file is closed and complete at the end of this
            // statement, before 7z reads it.
            std::ofstream(archive, std::ios::binary) << zipOf(methodFor("secret", algorithm, bits), text);
            ASSERT_TRUE(extract("secret"));
            std::ifstream file(output, std::ios::binary);
            EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), text);
            EXPECT_FALSE(extract("Secret"));
        }
    }
}

// The last two numbers are sizes in bytes. In the first three cases the rest of the record takes
// 144 bytes: 144 + 144 = 288, 136 + 144 = 280, 128 + 144 = 272. The authenticated layout differs,
// with 184 bytes beside its 40.
constexpr struct {
    char const* what;
    unsigned int algorithm, bits, flags;
    unsigned int version, randomData, record;
} methodCases[] = {
    {"as in containers", 0x6610, 256, 0x4101, 51, 144, 288},
    {"triple DES", 0x6603, 168, 0x10001, 50, 136, 280},
    {"a stream cipher", 0x6801, 64, 1, 50, 128, 272},
    {"authenticated", 0x6610, 256, 0x10001, 65, 40, 224},
};

TEST(CryptoMethod, ReadsItsEntriesBack)
{
    for (auto const& c : methodCases) {
        SCOPED_TRACE(c.what);
        ZuPtr<CryptoMethod> const central = methodFor("secret", c.algorithm, c.bits, c.flags);
        EXPECT_EQ(central->versionToExtract(), c.version);
        EXPECT_EQ(save(central, 2).size(), 12);
        // All of them work side by side.
        std::vector<Entry> entries;
        std::string const texts[] = {std::string(100, 'a'), "b", std::string(1000, 'c')};
        for (std::string const& text : texts)
            entries.push_back(encrypt(central, text));
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(entries[i].record.size(), c.record);
            // The low byte of the size at offset 8 is enough, as all these sizes are below 256.
            // Read as a signed char, 144 would be negative.
            EXPECT_EQ(bytesOf(entries[i].record)[8], c.randomData);
            EXPECT_EQ(decrypt(entries[i], "secret"), texts[i]);
            EXPECT_EQ(decrypt(entries[i], "Secret"), "wrong password");
            // The flag alone doesn't authenticate: triple DES has it too, but gets no value.
            EXPECT_EQ(entries[i].authentication.size(), c.flags == 0x10001 && c.algorithm == 0x6610 ? 32 : 0);
        }
    }
}

// The first 32 bytes that openssl kdf gives for PBKDF2 with SHA-256 and 16,384 iterations open the wrapped key.
TEST(CryptoMethod, DerivesAnAuthenticatedKeyAsPublished)
{
    ZuPtr<CryptoMethod> const central = methodFor("secret", 0x6610, 256, 0x10001);
    Entry const entry = encrypt(central, "text");
    // The salt takes the bytes 60 to 91. The 40 counted here are the wrapped key, which is read
    // from offset 10 further down.
    std::string const salt = entry.record.substr(8 + 2 + 40 + 4 + 6, 32);
    std::string const command = "openssl kdf -binary -keylen 32 -kdfopt digest:SHA256 -kdfopt pass:secret -kdfopt "
                                "hexsalt:" +
                                hexOf(bytesOf(salt)) + " -kdfopt iter:16384 PBKDF2";
    std::unique_ptr<FILE, int (*)(FILE*)> const output(popen(command.c_str(), "r"), pclose);
    unsigned char derived[32];
    ASSERT_EQ(fread(derived, 1, 32, output.get()), 32);

    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    ZuPtr<CryptoKey> const wrappingKey = provider->createKey(0x6610, derived, 32, 256, 0);
    ZuBuffer wrapped;
    wrapped.assign(entry.record.data() + 10, 40);
    ZuPtr<CryptoKey> const key = makeObject<CryptoKey>(provider);
    EXPECT_EQ(statusOf([&] {
                  key->unwrap(wrapped, bytesOf(entry.iv).data(), 16, provider->createAlgorithm(0x6610, 0), wrappingKey);
              }),
              0);
}

TEST(CryptoMethod, TakesOnlyFlagsThatItKnows)
{
    for (unsigned int const flags : {0x0204, 0x0004, 0x0000, 0x8001}) {
        ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(nullptr);
        // The first three values have neither bit 1, for a password, nor bit 2, for certificates.
        // 0x8001 has bit 1, but also one that init doesn't know. After the refusal the method
        // reports 103.
        EXPECT_EQ(statusOf([&] { method->init(flags, 0x6610, 256); }), 104) << flags;
        EXPECT_EQ(method->status(nullptr), 103);
    }
    ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(nullptr);
    method->init(0x4103, 0x6610, 256);
    EXPECT_EQ(method->getFlags(), 0x4103);
    method->init(1, 0x660E, 128);
    EXPECT_EQ(method->getAlgorithm()->id(), 0x6610) << "the first call counts";
    // The flags are still 0x4103, whose bit 2 stands for certificates, so the answer is 7 although
    // a password would do as well.
    EXPECT_EQ(method->status(nullptr), 7);
    EXPECT_EQ(statusOf([&] { methodFor("", 0x6610, 256, 1); }), 104);
}

TEST(CryptoMethod, KnowsItsOwnExtraField)
{
    // The s suffix keeps the zeros, which would end a plain literal. In order: version 2,
    // algorithm 0x6610, 256 bits, flags 0x4103, 2 recipients, hash algorithm 0x8004 and 20 bytes
    // per hash. These 16 bytes and two hashes make the 56 that load answers.
    std::string field = "\x02\0\x10\x66\0\x01\x03\x41\x02\0\0\0\x04\x80\x14\0"s;
    for (char const hash : {'a', 'b'})
        field += std::string(20, hash);
    ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(nullptr);
    EXPECT_EQ(method->load(field.data(), field.size(), 2), 56);
    EXPECT_EQ(method->getRecipientCount(), 2);
    EXPECT_EQ(textOf({method->getRecipientHash(1), 20}), std::string(20, 'b'));
    EXPECT_EQ(method->getRecipientHash(2), nullptr);
    EXPECT_EQ(save(method, 2), field);
    EXPECT_TRUE(method->isEqual(field.data(), field.size(), 2));
    EXPECT_FALSE(method->isEqual(field.data(), field.size() - 1, 2));
    EXPECT_FALSE(method->isEqual(field.data(), field.size(), 3));

    std::string const longerHash = "\x02\0\x10\x66\0\x01\x03\x41\x01\0\0\0\x04\x80\x20\0"s + std::string(32, 'c');
    method->load(longerHash.data(), longerHash.size(), 2);
    EXPECT_EQ(save(method, 2), field) << "the recipients that are known stay";
    field.back() = 'c';
    EXPECT_FALSE(method->isEqual(field.data(), field.size(), 2));
}

TEST(CryptoMethod, RefusesDamagedRecords)
{
    std::string const good = encrypt(methodFor("secret", 0x6610, 256), "text").record;
    std::string const authenticated = encrypt(methodFor("secret", 0x6610, 256, 0x10001), "text").record;
    auto const load = [](std::string const& record, unsigned int form) {
        return statusOf([&] { makeObject<CryptoMethod>(nullptr)->load(record.data(), record.size(), form); });
    };
    for (std::string const* const record : {&good, &authenticated}) {
        EXPECT_EQ(load(*record, 0), 0);
        for (std::size_t size = 2; size < record->size(); ++size)
            EXPECT_EQ(load(record->substr(0, size), 0), 1115) << size;
    }
    // One byte doesn't even hold the version, and that has a status of its own. From 2 bytes on,
    // each cut counts as a damaged record.
    EXPECT_EQ(load(good.substr(0, 1), 0), 104);

    auto const changed = [](std::string record, std::size_t at, std::string const& bytes) {
        return record.replace(at, bytes.size(), bytes);
    };
    std::size_t const recipients = 8 + 2 + 144;
    // The \4 replaces only the low byte of the flags, which then has neither bit 1 nor bit 2. The
    // last field claims 65536 recipients with hashes of 0 bytes: their product is 0, so comparing
    // it with the bytes that are left wouldn't reveal anything.
    struct {
        char const* what;
        std::string record;
        unsigned int form, status;
    } const cases[] = {
        {"later version", changed(good, 0, "\5"), 0, 1114},
        {"not the expected version", authenticated, 3, 1114},
        {"unknown flag", changed(good, 6, "\1\2"), 0, 1115},
        {"neither password nor certificate", changed(good, 6, "\4"), 0, 1115},
        {"unknown cipher", changed(good, 2, "\x11"), 0, 509},
        {"four thousand million recipients", changed(good, recipients, "\xFF\xFF\xFF\xFF"), 0, 1115},
        {"a recipient shorter than its hash", changed(good, recipients, "\1\0\0\0\4\x80\x14\0\x10\0"s), 0, 1115},
        {"minutes of key derivation", changed(authenticated, 8 + 2 + 40 + 4, "\x0F"), 0, 1115},
        {"hashes that overflow their count", "\2\0\x10\x66\0\1\2\0\0\0\1\0\4\x80\0\0"s, 2, 1115},
    };
    for (auto const& c : cases)
        EXPECT_EQ(load(c.record, c.form), c.status) << c.what;
}

TEST(CryptoMethod, CanBeStoppedWhileItDerivesAKey)
{
    std::string record = encrypt(methodFor("secret", 0x6610, 256, 0x10001), "text").record;
    // This byte sets the rounds as a power of two: 14 gives 2^24 = 16,777,216, the highest that
    // these tests load, while 15 is refused. The password no longer fits the record, but the
    // derivation never gets that far.
    record[8 + 2 + 40 + 4] = 14;
    ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(nullptr);
    method->load(record.data(), record.size(), 0);
    unsigned long long rounds = 0;
    // The exception has to pass through deriveKey to its caller. As the first report already
    // throws, the limit on rounds below shows how early it comes.
    method->setDerivationProgress([&](unsigned long long done, unsigned long long total) {
        EXPECT_EQ(total, 1U << 24);
        rounds = done;
        throw ZuException(ZuStatus::cancelled);
    });
    EXPECT_EQ(statusOf([&] { method->deriveKey("secret", 6); }), ZuStatus::cancelled);
    EXPECT_LT(rounds, 100'000U);
}

TEST(CryptoMethod, NeedsACertificateWhereOnlyThoseOpen)
{
    // A header for one recipient, whose certificate nobody has.
    std::string record = "\3\0\x10\x66\0\1\2\1\x10\0"s + std::string(16, 'r') + "\1\0\0\0\4\x80\x14\0\x28\0"s +
                         std::string(40, 'k') + "\x10\0"s + std::string(16, 'v');
    ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(nullptr);
    // load takes all 94 bytes without having the certificate. Then deriveKey answers 7 instead of
    // throwing, while adjustKey throws, as there is no key.
    EXPECT_EQ(method->load(record.data(), record.size(), 0), record.size());
    EXPECT_EQ(method->status(nullptr), 7);
    EXPECT_EQ(method->deriveKey("secret", 6), 7);
    EXPECT_EQ(statusOf([&] { method->adjustKey("IV", 2); }), 103);
}

} // namespace
