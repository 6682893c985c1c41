/*
 * Checks how archive types are recognised from content and from names, and which types can then be
 * created or opened. Samples come from command-line tools run in the fixture's folder or from
 * signature bytes written by hand, and tables pair them with the type expected. Detection is given
 * a path, a stream or a bare name, which shows what source decides the answer. The tools have to
 * be installed, because a failing command fails its test.
 */
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"
#include "zip/zip_fixture.h"

#include <Brimcore/archive/archive_detection.h>

using namespace std::string_literals;

namespace {

class ArchiveType : public ZipTest {
protected:
    void SetUp() override
    {
        writeFile(folder / "a", compressible(2000));
        writeFile(folder / "longer", compressible(50'000));
    }

    // The content as a tool makes it of the sample files.
    std::string made(std::string const& command)
    {
        // The command must leave its result in a file named out. Clearing out* first keeps calls
        // apart: gpg in batch mode, for one, refuses to write over an existing file. The path
        // stands in single quotes, so it must not contain one.
        CommandResult const result = runCommand("cd '" + folder.path().native() + "' && rm -f out* && " + command);
        EXPECT_EQ(result.status, 0) << result.output;
        return readFile(folder / "out");
    }

    // The file is stored under the given name, so its extension can take part in the detection.
    int byPath(std::string const& content, std::string const& name)
    {
        writeFile(folder / name, content);
        return zuDetectArchiveFile(session, wide(folder / name).c_str(), nullptr);
    }
};

std::string volume(std::string_view at8001, std::string_view at9801)
{
    // With sectors of 2048 bytes, the markers start one byte into sectors 16 and 19: 16 * 2048 + 1
    // is 0x8001 and 19 * 2048 + 1 is 0x9801. An empty marker leaves the blanks as they are. The
    // second has room for 255 bytes before the image would grow.
    std::string image(0x9900, ' ');
    image.replace(0x8001, at8001.size(), at8001);
    image.replace(0x9801, at9801.size(), at9801);
    return image;
}

} // namespace

TEST_F(ArchiveType, IsToldByTheContent)
{
    // Some rows differ only in a detail that decides the type. Zero bytes count as an empty tar at
    // 1024 bytes, two blocks of 512, but not at 1536. The x.tar row holds no tar data: gzip stores
    // the original name in its header, and that name makes it a tar.gz. Lower-case letters after a
    // begin line point to xxencoding, since the uuencode alphabet has none.
    struct {
        // Literals with a NUL inside need the s suffix, or the string would end there.
        std::string content;
        ZU_ARCHIVE_TYPE type;
    } const cases[] = {
        {made("zip -q out.zip a && mv out.zip out"), ZU_ARCHIVE_ZIP},
        {made("7z a -tzip -mem=AES256 -psecret out a >/dev/null && mv out.zip out"), ZU_ARCHIVE_ZIP},
        {made("tar cf out a"), ZU_ARCHIVE_TAR},
        {made("tar cf out --format=v7 a"), ZU_ARCHIVE_TAR},
        {made("tar cf out -T /dev/null"), ZU_ARCHIVE_TAR},
        {made("tar cf out -T /dev/null && head -c 1024 out > out2 && mv out2 out"), ZU_ARCHIVE_TAR},
        {made("gzip -c a > out"), ZU_ARCHIVE_GZIP},
        {made("cp a x.tar && gzip x.tar && mv x.tar.gz out"), ZU_ARCHIVE_TAR_GZIP},
        {made("bzip2 -c a > out"), ZU_ARCHIVE_BZIP2},
        {made("7z a out.7z a >/dev/null && mv out.7z out"), ZU_ARCHIVE_7Z},
        {made("gpg --batch --passphrase x --pinentry-mode loopback --homedir . -q -a -c -o out a 2>/dev/null"),
         ZU_ARCHIVE_OPENPGP},
        {made("uuencode a a > out"), ZU_ARCHIVE_UU},
        {made("{ echo; echo Hello; uuencode a a; } > out"), ZU_ARCHIVE_UU},
        {made("uuencode a 'Grüße.txt' > out"), ZU_ARCHIVE_UU},
        {"begin 644 a\nhAaBb\n", ZU_ARCHIVE_XX},
        {"Mail\n(This file must be converted with BinHex 4.0)\n:x", ZU_ARCHIVE_BINHEX},
        {"\x60\xEA rest"s, ZU_ARCHIVE_ARJ},
        {"\x1F\x9D\x90 rest"s, ZU_ARCHIVE_COMPRESS},
        {"\x20\x30-lh5-rest"s, ZU_ARCHIVE_LHA},
        {"Rar!\x1A\x07\x01", ZU_ARCHIVE_RAR},
        {"MSCF" + std::string(50, 0), ZU_ARCHIVE_CAB},
        {volume("CD001", ""), ZU_ARCHIVE_ISO},
        {volume("CD001", "NSR0"), ZU_ARCHIVE_UDF},
        {volume("BEA01", ""), ZU_ARCHIVE_UDF},
        {volume("       CDROM", ""), ZU_ARCHIVE_HFS},
        {std::string(1024, 0) + "H+\0\4 rest"s, ZU_ARCHIVE_HFS},
        {"PK\3\4 and no directory", ZU_ARCHIVE_ZIP_LOCAL},
        {compressible(3000), ZU_ARCHIVE_DETECT},
        {"begin with a word", ZU_ARCHIVE_DETECT},
        {std::string(1536, 0), ZU_ARCHIVE_DETECT},
        {"", ZU_ARCHIVE_DETECT},
    };
    for (auto const& [content, type] : cases) {
        SCOPED_TRACE(content.substr(0, 20));
        // A name without an extension leaves the decision to the content.
        EXPECT_EQ(byPath(content, "name"), type);
        ZuPtr<TestStream> const stream = makeObject<TestStream>(content);
        // Detection must look at the start of the stream wherever it stands, then put the position
        // back. The ARJ sample is exactly 7 bytes long, so there it begins at the end; empty
        // content begins at 0.
        stream->position = std::min<std::size_t>(content.size(), 7);
        EXPECT_EQ(zuDetectArchiveFile(session, nullptr, stream), type);
        EXPECT_EQ(stream->position, std::min<std::size_t>(content.size(), 7)) << "the caller reads on from there";
    }
}

TEST_F(ArchiveType, NamesHelpWhereTheContentLeavesAChoice)
{
    // The -n option keeps the original name out of the gzip header, so only the file name can tell
    // a tar.gz here.
    std::string const gzip = made("gzip -nc a > out"), bzip2 = made("bzip2 -c a > out");
    // The cabinet signature lies at offset 0x6002, behind the program part, and is expected to be
    // found only under the .exe name.
    std::string program = "MZ" + std::string(0x6000, ' ') + "MSCF" + std::string(50, 0);
    struct {
        std::string content, name;
        ZU_ARCHIVE_TYPE type;
    } const cases[] = {
        {gzip, "a.tar.gz", ZU_ARCHIVE_TAR_GZIP},
        {gzip, "A.TGZ", ZU_ARCHIVE_TAR_GZIP},
        {bzip2, "a.tar.bz2", ZU_ARCHIVE_TAR_BZIP2},
        {made("gpg --batch --passphrase x --pinentry-mode loopback --homedir . -q -c -o out a 2>/dev/null"), "a.gpg",
         ZU_ARCHIVE_OPENPGP},
        {"begin-base64 644 a\nAAAA\n", "a.uue", ZU_ARCHIVE_UU},
        {"begin-base64 644 a\nAAAA\n", "a.txt", ZU_ARCHIVE_DETECT},
        {program, "setup.exe", ZU_ARCHIVE_CAB},
        {program, "setup", ZU_ARCHIVE_DETECT},
        {gzip, "wrong.zip", ZU_ARCHIVE_GZIP},
    };
    for (auto const& [content, name, type] : cases)
        EXPECT_EQ(byPath(content, name), type) << name;
    // Here the name is all there is. Only the last extension counts, so a.TAR.GZ gives plain gzip,
    // and a dot in a directory name does not count. The first pair spells out the element type for
    // the braced ones.
    for (auto const& [name, type] : {std::pair(L"a.TAR.GZ", ZU_ARCHIVE_GZIP),
                                     {L"a.exe", ZU_ARCHIVE_DETECT},
                                     {L"dir.zip/file", ZU_ARCHIVE_DETECT},
                                     {L"x.zipx", ZU_ARCHIVE_ZIP}})
        EXPECT_EQ(zuDetectArchiveFileExt(name), type);
    // With no file to read, the extension still gives an answer instead of an error.
    EXPECT_EQ(zuDetectArchiveFile(session, L"/missing/x.rar", nullptr), ZU_ARCHIVE_RAR);
}

TEST_F(ArchiveType, TellsWhatAZipArchiveNeeds)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    interfaceOf<ZuArchiveOptionsCD>(&*options)->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, 1);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
    add(context, writer, L"a", "x", itemOptions());
    writer->saveFile(context, 0);
    // The results start at zero, so the 256 key bits expected below can only come from the call.
    unsigned int info = 0, keyBits = 0, flags = 0;
    ZU_ENCRYPT_METHOD method{};
    EXPECT_EQ(zuDetectArchiveFileEx2(session, wide(archive).c_str(), nullptr, &info, &method, &keyBits, &flags),
              ZU_ARCHIVE_ZIP);
    EXPECT_EQ(info, 62U | ZuZipInfo::encryptedDirectory);
    EXPECT_EQ(method, ZU_ENCRYPT_AES_256);
    EXPECT_EQ(keyBits, 256U);
}

// Types without a back-end are refused, and a refusal leaves the file that is there.
TEST_F(ArchiveType, DecidesWhetherAnArchiveOpens)
{
    std::wstring const path = wide(folder / "a");
    std::string const content = readFile(folder / "a");
    // The type is taken as an int so that numbers can be tried without naming an enumerator.
    auto const create = [&](int type) {
        return statusOf([&] {
            zuCreateArchiveFile(session, nullptr, path.c_str(), static_cast<ZU_ARCHIVE_TYPE>(type), nullptr, nullptr);
        });
    };
    auto const open = [&](int type) {
        return statusOf(
            [&] { zuOpenArchiveFile(session, nullptr, path.c_str(), static_cast<ZU_ARCHIVE_TYPE>(type), nullptr); });
    };
    for (int const type : {2, 8, 9, 13, 21, 255, 1000, 0x204})
        EXPECT_EQ(create(type), ZuStatus::invalidArgument) << type;
    EXPECT_EQ(statusOf([&] { zuCreateArchiveFile(nullptr, nullptr, path.c_str(), ZU_ARCHIVE_ZIP, nullptr, nullptr); }),
              ZuStatus::invalidArgument);
    // Nine refused calls have named this file by now, so a create that emptied it before checking
    // its arguments would show here.
    EXPECT_EQ(readFile(folder / "a"), content);
    // Opening reports more finely than creating: 2 and 13 were both invalid arguments above, but
    // give different errors here.
    EXPECT_EQ(open(2), ZuStatus::unsupportedFormat);
    EXPECT_EQ(open(13), ZuStatus::missingObject);
    EXPECT_EQ(open(255), ZuStatus::unsupportedFormat);
    // The sample text matches no type, so detection settles on none and the open fails.
    EXPECT_EQ(statusOf([&] {
                  zuOpenArchiveStream(session, nullptr, makeObject<TestStream>(content), ZU_ARCHIVE_DETECT, nullptr);
              }),
              ZuStatus::directoryNotLoaded);
    // The .zip extension must not hide that the file is missing, even when opening is delayed.
    EXPECT_EQ(statusOf([&] { zuOpenDelayFile(session, nullptr, L"/missing.zip", ZU_ARCHIVE_DETECT, nullptr); }),
              ZuStatus::fileNotFound);
}
