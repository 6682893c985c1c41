#include "zip/sfx/zip_sfx_options.h"

#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"

#include <gtest/gtest.h>

namespace {

std::wstring textOf(wchar_t const* text)
{
    return text ? text : L"";
}

class Engine : public ZuCounted<ZuZipSfxEngine> {
public:
    explicit Engine(unsigned int capabilities) : capabilities_(capabilities) {}
    void* getInterface(unsigned int id) override { return partOf<ZuZipSfxEngine>(this, id); }
    unsigned long long getSize() override { return 0; }
    void save(ZuStream*) override {}
    unsigned int getCapabilities() override { return capabilities_; }

private:
    unsigned int capabilities_;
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
            EXPECT_EQ(file->data.size(), (programSize + 11) / 12 * 12 + options->getSize());
            EXPECT_EQ(file->data.find("Photos"), std::string::npos);

            file->position = 0;
            ZuPtr<ZuZipSfxOptions> const loaded = zuCreateZipSfxOptions();
            ASSERT_TRUE(loaded->load(file)) << programSize;
            EXPECT_EQ(textOf(loaded->getTitle()), title);
            // The flag that asks for it wasn't set.
            EXPECT_EQ(textOf(loaded->getRunAfter()), L"");
        }
    }
}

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
    options->validate(makeObject<Engine>(ZuSfxCapability::title | ZuSfxCapability::utf8));
    EXPECT_EQ(textOf(options->getTitle()), L"Title");
    EXPECT_EQ(textOf(options->getRunAfter()), L"");
    EXPECT_EQ(options->getFlags(), 0xCA80);
}

TEST(SfxOptions, ShowGroupsAndExtensions)
{
    ZuPtr<ZuZipSfxOptions> const options = zuCreateZipSfxOptions();
    options->setProgramGroups(L"Tools|x|a(\"Read me\",doc.txt)|b(c,d)|");
    options->setRegisterExtensions(L"^txt|$log|");
    EXPECT_EQ(textOf(options->getProgramGroupName()), L"Tools");
    EXPECT_EQ(textOf(options->getProgramGroupItems()), L"Read me, doc.txt\r\nc, d\r\n");
    EXPECT_EQ(textOf(options->getRegisterExtensionsDisplay()), L"txt, log");
    EXPECT_EQ(options->getPlatform(nullptr, 0x5A4D), 8u);
    std::string program("\x7F"
                        "ELF\2\1\1\0",
                        8);
    program.append(10, '\0').append("\x3E").append(30, '\0');
    EXPECT_EQ(options->getPlatform(streamOver(program), 0), 0x7FF0u);
}

} // namespace
