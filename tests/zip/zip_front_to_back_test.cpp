#include "helpers/test_stream.h"
#include "zip/zip_fixture.h"

namespace {

// Lets nobody go back.
class PipeStream : public TestStream {
public:
    explicit PipeStream(std::string content) : TestStream(std::move(content))
    {
        state = ZuStreamState::readable | ZuStreamState::writable;
        atOnce = 1000;
    }

    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int) override
    {
        if (offset != 0 || origin != ZU_SEEK_CURRENT)
            throw ZuException(ZuStatus::cannotSeek);
        return position;
    }
    bool setSize(unsigned long long) override { return false; }
};

class DirectoryStatus : public ExtractionLog {
public:
    unsigned int status = 0;

    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                             unsigned int result) override
    {
        if (kind == ZU_PROGRESS_LOAD_DIRECTORY)
            status = result;
        return 0;
    }
};

class ZipFrontToBack : public ZipTest {
protected:
    struct Walk {
        std::string passedOver;
        ArchiveContext* context;
        std::map<std::string, ZuPtr<TestStream>> targets = {};
        std::map<std::string, unsigned int> failures = {};
    };

    static unsigned int onItem(ZuArchiveContext*, ZuArchiveItem* item, unsigned int phase, ZuPtr<ZuStream>& target,
                               unsigned int result, void* userData)
    {
        auto& walk = *static_cast<Walk*>(userData);
        ZuString path;
        item->getFullName(path, nullptr, true);
        std::string const name = nativeFromWide(path.view());
        if (phase == 0)
            return name == walk.passedOver;
        if (phase == 1 && (item->getFlags() & ZuItemFlag::file))
            target = walk.targets[name] = makeObject<TestStream>();
        if (phase == 2 && result == 0)
            result = walk.context->takeCheckResult();
        if (phase == 2 && result != 0)
            walk.failures[name] = result;
        return 0;
    }

    std::string readFrontToBack(std::string const& bytes, Files const& expected, std::string const& passedOver = "")
    {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setFlags(ZuArchiveOption::sequential);
        ZuPtr<ZuExtractArchive> const reader =
            zuOpenArchiveStream(session, context, makeObject<PipeStream>(bytes), ZU_ARCHIVE_ZIP, options);
        ZuPtr<DirectoryStatus> const directory = makeObject<DirectoryStatus>();
        context->addProgressListener(directory);
        Walk walk{passedOver, ownContext(context)};
        reader->extractArchive(context, onItem, &walk, ZuExtractFlag::verify);
        log = makeObject<ExtractionLog>();
        log->failures = walk.failures;
        if (directory->status != 0)
            log->failures["the archive"] = directory->status;
        Files found;
        for (auto const& [name, target] : walk.targets)
            found[name] = target->data;
        return difference(found, expected);
    }
};

class LostLinks : public ExtractionLog {
public:
    std::vector<std::string> names;

    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem* item, ZU_PROGRESS kind, wchar_t const*,
                             unsigned int) override
    {
        ZuString name;
        if (kind == ZU_PROGRESS_LINK_MISSING && item->getFullName(name, nullptr, true))
            names.push_back(nativeFromWide(name.view()));
        return 0;
    }
};

} // namespace

TEST_F(ZipFrontToBack, WhatOthersWriteIntoPipesIsRead)
{
    TemporaryFolder const source;
    Files const files = {{"text.txt", compressible(200'000)},
                         {"noise.bin", incompressible(70'000)},
                         {"empty", ""},
                         {"sub/été.txt", "ä"}};
    std::filesystem::create_directory(source / "sub");
    for (auto const& [name, content] : files)
        writeFile(source / name, content);
    std::string const secret = "'" + std::string(password) + "' ";
    std::string const tar = "bsdtar --format zip --passphrase " + secret + "-cf - * --options ";
    for (std::string const& command :
         {std::string("zip -qr - ."), std::string("zip -qr0 - ."), std::string("zip -qr -fd - ."),
          "zip -qrP " + secret + "- .", tar + "compression=deflate", tar + "compression=store,zip:zip64",
          tar + "zip:encryption=traditional", tar + "zip:encryption=aes128", tar + "zip:encryption=aes256"}) {
        SCOPED_TRACE(command);
        CommandResult const made =
            runCommand("cd '" + source.path().native() + "' && " + command + " | cat > '" + archive.native() + "'");
        ASSERT_EQ(made.status, 0) << made.output;
        std::string const bytes = readFile(archive);
        EXPECT_EQ(readFrontToBack(bytes, files), "");
        Files others = files;
        others.erase("text.txt");
        EXPECT_EQ(readFrontToBack(bytes, others, "text.txt"), "");
    }
}

TEST_F(ZipFrontToBack, OwnArchivesAreRead)
{
    // An archive in an archive has headers and descriptors, too.
    ZuPtr<ZuArchiveContext> context = newContext();
    ZuPtr<ZuArchiveOptions> const streamed = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    streamed->setFlags(0x80);
    ZuPtr<ZuCreateArchiveFile> writer = newArchive(context, streamed);
    add(context, writer, L"inner", compressible(10'000), itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));
    Files const files = {{"text.txt", compressible(1'500'000)},
                         {"noise.bin", incompressible(70'000)},
                         {"inner.zip", readFile(archive)},
                         {"disk.img", std::string(100, 0) + readFile(archive)},
                         {"empty", ""},
                         {"folder/x", "x"}};
    for (ZU_ENCRYPT_METHOD const encryption : {ZU_ENCRYPT_NONE, ZU_ENCRYPT_TRADITIONAL, ZU_ENCRYPT_AES_256}) {
        for (ZU_COMPRESS_METHOD const method : {ZU_METHOD_STORE, ZU_METHOD_DEFLATE, ZU_METHOD_BZIP2, ZU_METHOD_LZMA}) {
            SCOPED_TRACE(testing::Message() << encryption << ' ' << method);
            // LZMA data without their end mark could only be read by their size, which isn't known yet.
            ZuPtr<ZuItemOptions> const options = itemOptions(method, encryption);
            options->setCompressMethod(method, 0, 1);
            ZuPtr<PipeStream> const output = makeObject<PipeStream>("");
            context = newContext();
            ZuPtr<ZuCreateArchive> const piped =
                zuCreateArchiveStream(session, context, output, ZU_ARCHIVE_ZIP, streamed);
            for (auto const& [name, content] : files)
                add(context, piped, wideFromNative(name), content, options);
            // Nothing comes, which isn't known before.
            ZuStat stat(L"nothing", ZuStatField::name);
            ZuPtr<ZuStream> out;
            piped->addItemBegin(context, stat, nullptr, out, options);
            piped->addItemEnd(context, true);
            piped->save(context);

            Files expected = files;
            expected["nothing"] = "";
            EXPECT_EQ(readFrontToBack(output->data, expected), "");
            writeFile(archive, output->data);
            EXPECT_EQ(difference(readAll(newContext()), expected), "");
            CommandResult const test = runCommand("7z t '" + archive.native() + "' '-p" + password + "'");
            EXPECT_EQ(test.status, 0) << test.output;
        }
    }
}

// Without the mark of its descriptor an entry seems to be empty, with rubbish behind it.
TEST_F(ZipFrontToBack, LostMarkOfADescriptorIsDamage)
{
    writeFile(folder / "a", compressible(10'000));
    CommandResult const made = runCommand("cd '" + folder.path().native() + "' && zip -q - a | cat > test.zip");
    ASSERT_EQ(made.status, 0) << made.output;
    std::string bytes = readFile(archive);
    bytes[6] ^= 8;
    EXPECT_EQ(readFrontToBack(bytes, {{"a", ""}}), "failed: a, " + std::to_string(ZuStatus::damagedLocalHeader) + '\n');
}

// As by a download that broke off, or a damaged disk.
TEST_F(ZipFrontToBack, MissingEntriesAreTold)
{
    write(nullptr, {{"a", "content"}, {"b", "more"}}, itemOptions());
    std::string const bytes = readFile(archive), header = "PK\3\4";
    std::size_t const second = bytes.find(header, 1), directory = bytes.find("PK\1\2");
    std::string overwritten = bytes;
    overwritten.replace(second, directory - second, directory - second, '\0');
    std::string const damage = "failed: the archive, " + std::to_string(ZuStatus::damagedDirectory) + '\n';
    EXPECT_EQ(readFrontToBack(bytes.substr(0, second), {{"a", "content"}}), damage);
    EXPECT_EQ(readFrontToBack(bytes.substr(0, directory), {{"a", "content"}, {"b", "more"}}), damage);
    EXPECT_EQ(readFrontToBack(overwritten, {{"a", "content"}}), damage);
}

// Where a hard link stands, only the directory behind all entries tells it from an empty file.
TEST_F(ZipFrontToBack, HardLinksDontPassForEmptyFiles)
{
    ZuPtr<ZuArchiveContext> context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    add(context, writer, L"file", "content", itemOptions());
    add(context, writer, L"empty", "", itemOptions());
    ZuStat stat(L"folder/link", ZuStatField::name);
    stat.setAttributes(0100644u << 16);
    stat.setLinkCount(2);
    stat.setLinkName(L"file");
    writer->addItem(context, stat, nullptr, nullptr, itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));

    context = newContext();
    ZuPtr<LostLinks> const lost = makeObject<LostLinks>();
    context->addProgressListener(lost);
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setFlags(ZuArchiveOption::sequential);
    Walk walk{"", ownContext(context)};
    zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, options)
        ->extractArchive(context, onItem, &walk, ZuExtractFlag::verify);
    EXPECT_EQ(lost->names, std::vector<std::string>{"folder/link"});
}
