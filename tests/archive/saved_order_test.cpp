// Whoever extracts an archive front to back gives a folder its rights and dates when the next entry lies elsewhere. So
// all that is in it has to follow it, wherever the data come from.

#include "zip/zip_fixture.h"

namespace {

class SavedOrder : public ZipTest {
protected:
    // Runs the command in the test's folder and returns its output; the exit status is dropped, so
    // failures have to show in the text.
    std::string run(std::string const& command)
    {
        return runCommand("cd " + folder.path().native() + " && " + command).output;
    }

    ZuPtr<ZuArchiveContext> const context = newContext();
};

} // namespace

TEST_F(SavedOrder, KeepsFoldersTogether)
{
    for (char const* const extension : {"tar", "tgz"}) {
        // The folders are dated after they are filled, since a new entry would change their dates,
        // and closed and inner lose their write permission last. Once packed they get it back, or
        // the next round could not remove them without root's rights.
        ASSERT_EQ(
            run("rm -rf in && mkdir -p in/closed/inner in/open && cd in && printf 1 > closed/a && "
                "printf 2 > closed/inner/b && printf 3 > open/c && ln open/c open/link && printf 4 > open/moved && "
                "printf 5 > z && touch -d 2001-02-03 closed closed/inner open && chmod 500 closed closed/inner && "
                "tar -caf ../old." +
                std::string(extension) + " closed open z && chmod -R u+w ."),
            "");
        archive = folder / (std::string("old.") + extension);
        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_DETECT, nullptr);
        writeFile(folder / "new", "new");
        for (wchar_t const* const name : {L"closed/inner/new", L"closed/a", L"open/new", L"new/new"}) {
            ZuPtr<ZuItemOptions> const options = itemOptions();
            options->setOverwrite(ZU_OVERWRITE_ALWAYS);
            ASSERT_TRUE(edited->addFile(context, wide(folder / "new").c_str(), nullptr, name, options, nullptr, 0));
        }
        // The data of this entry lie behind closed in the old archive, and have to be written
        // among its entries now.
        ASSERT_TRUE(
            edited->renameItem(context, edited->findItem(L"open/moved", ZuItemFlag::any), nullptr, L"closed/moved"));
        ZuStat copy(L"open/copy", ZuStatField::name);
        edited->addLink(context, copy, edited->createLocalLink(edited->findItem(L"closed/inner/b", ZuItemFlag::file)),
                        nullptr, nullptr, 0);
        edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);

        std::string const list = run("tar -tf " + archive.native());
        // The line ends keep open/c from matching open/copy. A hard link can be extracted only
        // once its file is there.
        EXPECT_LT(list.find("open/c\n"), list.find("open/link\n")) << list;
        EXPECT_LT(list.find("open/link\n"), list.find("z\n")) << list;
        // An entry that came after its folder was finished would give the folder today's date, or,
        // without root's rights, could not be created in one with mode 500.
        EXPECT_EQ(
            run("rm -rf out && mkdir out && tar -C out -xpf " + archive.native() +
                " && cd out && find closed open -type d -printf '%p %m %TY\\n' | sort && cat closed/a closed/moved "
                "closed/inner/new open/link"),
            "closed 500 2001\nclosed/inner 500 2001\nopen 755 2001\nnew4new3")
            << list;
        run("chmod -R u+w out");
    }
}
