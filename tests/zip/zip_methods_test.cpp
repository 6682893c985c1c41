// Entries of the less usual compression methods, exchanged with other tools.

#include "codecs/classic_imploder.h"
#include "codecs/shrink_encoder.h"
#include "codecs/zip_file.h"
#include "helpers/stream_helpers.h"
#include "zip/zip_fixture.h"

namespace {

// The same five items go through each method, in both directions: written here and read by other
// tools, and the other way round.
class ZipMethods : public ZipTest {
protected:
    // Empty and one-byte data are the smallest a codec can get, the noise can't be made smaller,
    // and the zeros shrink to almost nothing.
    Files const files = {{"empty", ""},
                         {"one byte", "x"},
                         {"text.txt", compressible(1'000'000)},
                         {"noise.bin", incompressible(300'000)},
                         {"zeros", std::string(1'000'000, 0)}};

    // The base class is complete before this is set, so the path is known. Later changes of
    // archive don't reach it. The quotes are for the shell.
    std::string const target = "'" + archive.native() + "'";
};

} // namespace

TEST_F(ZipMethods, WrittenHereOpenElsewhere)
{
    // What level means depends on the method: for some it is a small number, for others a size
    // such as 4096.
    constexpr struct {
        ZU_COMPRESS_METHOD method;
        unsigned short level, options;
    } cases[] = {
        {ZU_METHOD_BZIP2, 1, 0},          {ZU_METHOD_BZIP2, 9, 0}, {ZU_METHOD_LZMA, 0, 0},
        {ZU_METHOD_LZMA, 1, 0},           {ZU_METHOD_LZMA, 1, 1},  {ZU_METHOD_KVD_IMPLODE, 4096, 0},
        {ZU_METHOD_KVD_IMPLODE, 1024, 1}, {ZU_METHOD_PPMD, 2, 1},  {ZU_METHOD_PPMD, 16, 256},
    };
    for (auto const& [method, level, optionBits] : cases) {
        SCOPED_TRACE(testing::Message() << method << " level " << level << " options " << optionBits);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        ZuPtr<ZuItemOptions> const options = itemOptions();
        options->setCompressMethod(method, level, optionBits);
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content, options);
        ASSERT_TRUE(writer->saveFile(context, 0));
        // The contents have 2,300,001 bytes. The noise keeps its 300,000, so text and zeros
        // together must fit into less than 400,000.
        EXPECT_LT(std::filesystem::file_size(archive), 700'000u);
        for (std::string const& command : {"7z t " + target, "bsdtar -xOf " + target + " > /dev/null"}) {
            // Nobody else knows this one.
            if (method == ZU_METHOD_KVD_IMPLODE)
                break;
            CommandResult const test = runCommand(command);
            EXPECT_EQ(test.status, 0) << test.output;
            // A tool may warn and still return 0. The missing first letter lets this match Warning
            // and warning.
            EXPECT_EQ(test.output.find("arning"), std::string::npos) << test.output;
        }
        // For the method that the other tools were not asked about, this is the only check.
        EXPECT_EQ(difference(readAll(newContext()), files), "");
    }
}

// The codec goes from entry to entry, and must not begin with other settings than it goes on with.
TEST_F(ZipMethods, PackTheNextFileAsTheFirst)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    for (wchar_t const* const name : {L"1", L"2"})
        add(context, writer, name, compressible(10'000), itemOptions(ZU_METHOD_PPMD));
    ASSERT_TRUE(writer->saveFile(context, 0));
    std::string const data = readFile(archive);
    // The archive begins with the first entry, so the place of the second header is also the size
    // of the first entry. The search starts at 4 to pass the first signature. 31 is a header of 30
    // bytes and a name of one.
    std::size_t const entrySize = data.find("PK\3\4", 4), behindName = 31;
    // Headers and names are left out, since the names differ. All else of the two entries must be
    // the same.
    EXPECT_TRUE(data.substr(behindName, entrySize - behindName) ==
                data.substr(entrySize + behindName, entrySize - behindName));
}

// There they would be in clear text, and might not fit.
TEST_F(ZipMethods, LeaveNoDataInTheTemporaryFolder)
{
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    // A writer that tried to create a temporary file would fail here.
    options->setTempPath(L"/no/such/folder");
    std::string const content = compressible(3'000'000);
    for (ZU_COMPRESS_METHOD const method : {ZU_METHOD_DEFLATE, ZU_METHOD_BZIP2, ZU_METHOD_LZMA, ZU_METHOD_PPMD}) {
        SCOPED_TRACE(method);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        ZuPtr<ZuItemOptions> const encrypted = itemOptions(method, ZU_ENCRYPT_AES_256);
        add(context, writer, L"whole", content, encrypted);
        ZuStat stat = fileStat(L"in pieces", 0);
        ZuPtr<ZuStream> out;
        // The first item was handed over whole; this one reaches the writer only through the
        // stream it gets here.
        writer->addItemBegin(context, stat, nullptr, out, encrypted);
        // 10,000 divides 3,000,000, so there are 300 full pieces. Another size could make the last
        // write read beyond the content.
        for (std::size_t at = 0; at < content.size(); at += 10'000)
            out->write(&content[at], 10'000);
        writer->addItemEnd(context, true);
        ASSERT_TRUE(writer->saveFile(context, 0));
        EXPECT_EQ(difference(readAll(newContext()), {{"whole", content}, {"in pieces", content}}), "");
    }
}

TEST_F(ZipMethods, PackedElsewhereOpenHere)
{
    // 7z packs all of this folder, so the archive must not lie in it.
    TemporaryFolder const source;
    for (auto const& [name, content] : files)
        writeFile(source / name, content);
    // The dictionaries go from 4 KB to 64 MB, and each of the three methods also comes with a
    // password.
    for (char const* const settings :
         {"-mm=BZip2 -mx1", "-mm=BZip2 -mx9 -mmt4", "-mm=LZMA -mx1", "-mm=LZMA -mx9", "-mm=LZMA -md=4k -mfb=5",
          "-mm=LZMA -md=64m -mem=AES256 '-pcorrect horse'", "-mm=BZip2 '-pcorrect horse'", "-mm=PPMd -mo=16 -mmem=1m",
          "-mm=PPMd -mx9 '-pcorrect horse'"}) {
        SCOPED_TRACE(settings);
        // 7z would add to an archive that is still there.
        std::filesystem::remove(archive);
        CommandResult const made =
            runCommand("cd '" + source.path().native() + "' && 7z a -tzip " + settings + " " + target + " .");
        ASSERT_EQ(made.status, 0) << made.output;
        EXPECT_EQ(difference(readAll(newContext()), files), "");
    }
}

TEST_F(ZipMethods, PackedByOldArchiversOpenHere)
{
    ZipFile shrunk(ZU_METHOD_SHRINK);
    // Each content gets a new encoder, so no table goes over from one entry to the next.
    for (auto const& [name, content] : files)
        shrunk.add(name, content, ShrinkEncoder().shrink(content));
    writeFile(archive, shrunk.whole());
    EXPECT_EQ(difference(readAll(newContext()), files), "");

    Files const shortFiles = {{"one byte", "x"}, {"text", compressible(50'000)}};
    // These are all combinations of two flag bits. In the ZIP format they tell for this method
    // which window and how many trees were used, so the imploder and the entry must get the same
    // value.
    for (int const flags : {0, 2, 4, 6}) {
        ZipFile imploded(ZU_METHOD_IMPLODE, flags);
        for (auto const& [name, content] : shortFiles) {
            ClassicImploder imploder(flags);
            imploder.put(content);
            imploded.add(name, content, imploder.imploded());
        }
        writeFile(archive, imploded.whole());
        EXPECT_EQ(difference(readAll(newContext()), shortFiles), "") << flags;
    }
}

// Else an archive whose directory can't be read would pass for an empty one.
TEST_F(ZipMethods, ThatMayNotCompressADirectoryAreRefused)
{
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    // A compressed directory needs the longer ZIP64 end record, which names the method.
    interfaceOf<ZuArchiveOptionsCD>(&*options)->setCompressMethodID(ZU_METHOD_DEFLATE, 5, 0);
    write(&*options, {{"a", "1"}}, itemOptions());
    std::string bytes = readFile(archive);
    // The first 56 bytes are those of every ZIP64 end record; the fields about the directory's
    // compression begin behind them.
    std::size_t const methodInEndRecord = bytes.find("PK\6\6") + 56;
    ASSERT_EQ(bytes.at(methodInEndRecord), ZU_METHOD_DEFLATE);
    for (int const method : {1, 2, 6, 14, 16, 97, 98}) {
        // Only the lower byte of the method is changed. The directory itself is still deflated, so
        // the record now names a method that doesn't belong to it.
        bytes[methodInEndRecord] = static_cast<char>(method);
        writeFile(archive, bytes);
        EXPECT_EQ(statusOf([&] { readAll(newContext()); }), ZuStatus::unknownMethod) << method;
    }
}
