#include "zip/zip_fixture.h"

namespace {

using Files = std::map<std::string, std::string>;

} // namespace

class EditableArchive : public ZipTest {
protected:
    void makeArchive(Files const& files, ZuItemOptions* options = nullptr)
    {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content, options);
        writer->saveFile(context, 0);
    }

    ZuPtr<ZuDelayArchive> open(ZuArchiveContext* context)
    {
        return zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_DETECT, nullptr);
    }

    ZuPtr<ZuItemOptions> replacing()
    {
        ZuPtr<ZuItemOptions> const options = itemOptions();
        options->setOverwrite(ZU_OVERWRITE_ALWAYS);
        options->setPathStorage(ZU_PATH_NAME_ONLY);
        return options;
    }

    static constexpr unsigned int addAll = ZuAddFlag::recurse | ZuAddFlag::reuseFolder | ZuAddFlag::storePaths;
};

TEST_F(EditableArchive, ReplacesOneEntryInPlace)
{
    Files files = {{"a", compressible(5000)}, {"data", "old"}, {"folder/z", incompressible(3000)}};
    makeArchive(files);
    writeFile(folder / "data", files["data"] = "something new");

    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ASSERT_TRUE(
        edited->addFile(context, wide(folder / "data").c_str(), nullptr, nullptr, replacing(), nullptr, addAll));
    EXPECT_TRUE(edited->getDelayFlags(true) & ZuDelayFlag::modified);
    edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
    EXPECT_FALSE(edited->getDelayFlags(true) & ZuDelayFlag::modified);

    EXPECT_EQ(readAll(context), files);
    EXPECT_EQ(runCommand("unzip -tq '" + archive.native() + "'").status, 0);
}
