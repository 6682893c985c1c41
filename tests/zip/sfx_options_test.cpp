/*
 * Tests how the settings of a self-extracting archive are stored behind its program, found again,
 * cut to what the program can do and shown as text. The first tests save and load options through
 * a stream in memory. A further one has the archive writer put Engine's program and the settings
 * in front of an archive, lets unzip and 7z test the result, and then rewrites it through a delay
 * archive.
 */
#include "zip/sfx/zip_sfx_options.h"

#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"
#include "zip/zip_fixture.h"

namespace {

std::wstring textOf(wchar_t const* text)
{
    // A setting that isn't there may come as null, which no wstring can be made of; null and empty
    // text compare as equal here.
    return text ? text : L"";
}

// Poses as the program in front of an archive: it takes any bytes as its code and any
// capabilities, which decide what settings survive. getSize and save speak of the same string, so
// the size announced is the size written.
class Engine : public ZuCounted<ZuZipSfxEngine> {
public:
    explicit Engine(unsigned int capabilities, std::string program = {})
        : capabilities_(capabilities), program_(std::move(program))
    {
    }
    void* getInterface(unsigned int id) override { return partOf<ZuZipSfxEngine>(this, id); }
    unsigned long long getSize() override { return program_.size(); }
    void save(ZuStream* out) override { out->write(program_.data(), program_.size()); }
    unsigned int getCapabilities() override { return capabilities_; }

private:
    unsigned int capabilities_;
    std::string program_;
};

TEST(SfxOptions, ComeBackFromBehindAnyProgram)
{
    ZuPtr<ZuZipSfxOptions> const options = zuCreateZipSfxOptions();
    for (std::size_t const programSize : {0, 5, 100'000}) {
        for (std::wstring const title : {L"", L"Photos", L"Фото \u00E9 \U0001F600"}) {
            options->setTitle(title.c_str());
            options->setRunAfter(L"start");
            options->setFlags(ZuSfxFlag::utf8);
            ZuPtr<TestStream> const file = makeObject<TestStream>(std::string(programSize, 'x'));
            file->position = programSize;
            options->save(file);
            // The block starts at the next multiple of 12 behind the program: 5 bytes are filled
            // up to 12, 100,000 up to 100,008, and 0 stay 0.
            EXPECT_EQ(file->data.size(), (programSize + 11) / 12 * 12 + options->getSize());
            // Even with the utf8 flag the title mustn't be readable in the file.
            EXPECT_EQ(file->data.find("Photos"), std::string::npos);

            // load gets the file from its start and must find the block behind the program by
            // itself.
            file->position = 0;
            ZuPtr<ZuZipSfxOptions> const loaded = zuCreateZipSfxOptions();
            ASSERT_TRUE(loaded->load(file)) << programSize;
            EXPECT_EQ(textOf(loaded->getTitle()), title);
            // The flag that asks for it wasn't set.
            EXPECT_EQ(textOf(loaded->getRunAfter()), L"");
        }
    }
}

// Flips the top bit of each byte in turn, then cuts the file in front of that byte. A changed byte
// may go unnoticed, but a failed load must leave no title, and a cut block must not load at any
// length.
TEST(SfxOptions, AreNoneInADamagedBlock)
{
    ZuPtr<ZuZipSfxOptions> const options = zuCreateZipSfxOptions();
    options->setTitle(L"Title");
    ZuPtr<TestStream> const file = makeObject<TestStream>();
    options->save(file);
    std::string const whole = file->data;
    for (std::size_t i = 0; i < whole.size(); ++i) {
        file->data = whole;
        // Into a length that no file has.
        file->data[i] ^= 0x80;
        file->position = 0;
        ZuPtr<ZuZipSfxOptions> const loaded = zuCreateZipSfxOptions();
        bool const found = loaded->load(file);
        EXPECT_TRUE(found || textOf(loaded->getTitle()).empty()) << i;
        file->data = whole.substr(0, i);
        file->position = 0;
        EXPECT_FALSE(loaded->load(file)) << i;
    }
}

TEST(SfxOptions, KeepWhatTheProgramCanDo)
{
    ZuPtr<ZipSfxOptions> const options = ZipSfxOptions::create();
    options->setTitle(L"Title");
    options->setRunAfter(L"start");
    options->setFlags(0xFFFF);
    // validate drops what the engine lacks: the run-after command goes, the title stays, and of
    // the flags 0xFFFF the bits 0x357F are cleared.
    options->validate(makeObject<Engine>(ZuSfxCapability::title | ZuSfxCapability::utf8));
    EXPECT_EQ(textOf(options->getTitle()), L"Title");
    EXPECT_EQ(textOf(options->getRunAfter()), L"");
    EXPECT_EQ(options->getFlags(), 0xCA80);
}

// They stand between the two, and no tool may be misled by them.
TEST_F(ZipTest, ArchivesBehindAProgramCarryItsSettings)
{
    std::string const script = "#!/bin/sh\nexit\n";
    for (std::string const& program : {script, readFile("/bin/true")}) {
        for (unsigned int const flags : {0u, +ZuArchiveFlag::threaded}) {
            SCOPED_TRACE(testing::Message() << program.size() << " bytes of program, flags: " << flags);
            ZuPtr<ZuZipSfxOptions> const settings = zuCreateZipSfxOptions();
            settings->setTitle(L"Фото \u00E9 \U0001F600 写真");
            settings->setDestination(L"~/Pictures");
            // The engine below doesn't claim this capability, so the text must be gone when the
            // settings are read back.
            settings->setUIType(L"a window");
            ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
            options->setSfxEngine(
                makeObject<Engine>(ZuSfxCapability::title | ZuSfxCapability::destination | ZuSfxCapability::utf8,
                                   program),
                settings);
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuCreateArchiveFile> const writer =
                zuCreateArchiveFileEx(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr, options, flags);
            add(context, writer, L"file", "content", itemOptions());
            writer->saveFile(context, 0);

            EXPECT_TRUE(readFile(archive).starts_with(program));
            for (char const* const tool : {"unzip -t ", "7z t "}) {
                // unzip ends with status 1 over a mere warning, so 0 also says that it had nothing
                // to warn of.
                CommandResult const test = runCommand(tool + archive.native());
                EXPECT_EQ(test.status, 0) << test.output;
            }
            EXPECT_EQ(difference(readAll(context), {{"file", "content"}}), "");
            // A rewritten archive takes over the program and its settings.
            ZuPtr<ZuDelayArchive> const edited =
                zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
            edited->renameItem(context, edited->findItem(L"file", ZuItemFlag::file), nullptr, L"renamed");
            ZuPtr<ZuArchiveOptions> const keeping = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
            keeping->setFlags(keeping->getFlags() | ZuArchiveOption::keepSelfExtractor);
            edited->save(context, nullptr, nullptr, keeping, nullptr, ZU_SORT_NONE);
            ZuPtr<ZuZipSfxOptions> const read = zuCreateZipSfxOptions();
            ASSERT_TRUE(read->load(edited->getSfxStream()));
            EXPECT_EQ(textOf(read->getTitle()), L"Фото \u00E9 \U0001F600 写真");
            EXPECT_EQ(textOf(read->getDestination()), L"~/Pictures");
            // The program has no window.
            EXPECT_EQ(textOf(read->getUIType()), L"");
        }
    }
}

TEST(SfxOptions, ShowGroupsAndExtensions)
{
    ZuPtr<ZuZipSfxOptions> const options = zuCreateZipSfxOptions();
    // Quoted commas and brackets are text, unquoted ones separate. The display takes the words in
    // brackets and leaves out x, a and b.
    options->setProgramGroups(L"Tools|x|a(\"Read me, please\",\"doc (old).txt\")|b(c,d)|");
    options->setRegisterExtensions(L"^txt|$log|");
    EXPECT_EQ(textOf(options->getProgramGroupName()), L"Tools");
    EXPECT_EQ(textOf(options->getProgramGroupItems()), L"Read me, please, doc (old).txt\r\nc, d\r\n");
    EXPECT_EQ(textOf(options->getRegisterExtensionsDisplay()), L"txt, log");
    EXPECT_EQ(options->getPlatform(nullptr, 0x5A4D), 8u);
    // An ELF header names its machine at offset 18: these 8 bytes and 10 zeros put 0x3E, x86-64,
    // there. The literal is split because \x7FE would be one escape, and its length is given
    // because it ends in a zero byte.
    std::string program("\x7F"
                        "ELF\2\1\1\0",
                        8);
    program.append(10, '\0').append("\x3E").append(30, '\0');
    EXPECT_EQ(options->getPlatform(streamOver(program), 0), 0x7FF0u);
}

} // namespace
