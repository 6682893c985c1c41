/*
 * Checks that folder listings give names which lead back to the same files, whatever bytes they
 * consist of, and that patterns, short names and links are handled as expected. Names go to the
 * library as wide strings and come back as such, so the tests compare them with what
 * std::filesystem sees or with what the files contain. A folder that can't be read must give an
 * error and not look like one that has ended.
 */
#include "foundation/files/file_find.h"

#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"

#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"
#include "helpers/wide_path.h"

#include <gmock/gmock.h>

#include <clocale>
#include <fcntl.h>
#include <set>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

std::set<std::wstring> namesIn(fs::path const& folder, char const* pattern)
{
    std::set<std::wstring> names;
    FileFind entries;
    for (bool found = entries.find(WidePath(folder / pattern)); found; found = entries.next()) {
        ZuString name;
        entries.getName(name, ZU_NAME_LONG);
        if (!entries.isDots())
            names.emplace(name.view());
    }
    // Once the listing is over, or if nothing matched at all, next has to go on saying no.
    EXPECT_FALSE(entries.next());
    return names;
}

std::set<std::string> allKindsOfNames()
{
    std::set<std::string> names = {
        "...",
        " ",
        "-rf",
        "a*b?",
        "new\nline",
        "back\\slash",
        "e\u0301",
        "\u00E9",
        "\U0001F600",
        std::string(255, '\xC3'),
        // What a lax decoder takes for another name, or for no character at all
        "\xED\xB2\x80",
        "\xC0\xAF",
        "\xF4\x90\x80\x80",
        "\xE2\x82",
    };
    // A name may hold any byte but 0 and the slash. The dot is left out because alone it means the
    // folder itself.
    for (int byte = 1; byte < 256; ++byte) {
        if (byte != '/' && byte != '.')
            names.emplace(1, static_cast<char>(byte));
    }
    return names;
}

TEST(FileFind, EveryNameKeepsItsBytes)
{
    std::set<std::string> const names = allKindsOfNames();
    // The conversion must not depend on the locale, so both rounds expect the same bytes.
    for (char const* const locale : {"C.UTF-8", "C"}) {
        std::setlocale(LC_ALL, locale);
        TemporaryFolder const folder;
        for (std::string const& name : names) {
            ZuPtr<FileStream> const file = FileStream::create(WidePath(folder / name), ZuFileAccess::readWrite, 0,
                                                              ZuFileDisposition::createNew, nullptr, nullptr, 0);
            // Each file contains its own name. Whoever opens it by a listed name can thus tell
            // whether it is the right one, without converting that name back.
            file->write(name.data(), name.size());
        }
        // Looks at the bytes without the library, since an error made both in creating and in
        // listing would otherwise cancel out.
        std::set<std::string> onDisk;
        for (auto const& entry : fs::directory_iterator(folder.path()))
            onDisk.insert(entry.path().filename().native());
        EXPECT_EQ(onDisk, names);

        std::set<std::string> listed;
        for (std::wstring const& name : namesIn(folder.path(), "*")) {
            ZuString path;
            zuFileNameMakePath(path, WidePath(folder.path()), name.c_str());
            ZuPtr<ZuStream> const file =
                zuCreateFileStream(path, ZuFileAccess::read, 0, ZuFileDisposition::openExisting);
            // 255 bytes are enough for the longest name.
            listed.insert(readText(file, 255));
            EXPECT_TRUE(g_pFileSystem->deleteFile(path));
        }
        EXPECT_EQ(listed, names);
        EXPECT_TRUE(fs::is_empty(folder.path()));
    }
}

TEST(FileFind, ListsWhatMatches)
{
    TemporaryFolder const folder;
    for (char const* const name : {"a.txt", "b.TXT", "c.txt.bak", ".txt", "long file name.txt"})
        writeFile(folder / name, "");
    // Case counts, so b.TXT is missing. The star also matches nothing at all, which lets .txt in,
    // and the pattern has to reach the end of the name, which keeps c.txt.bak out.
    EXPECT_THAT(namesIn(folder.path(), "*.txt"), testing::ElementsAre(L".txt", L"a.txt", L"long file name.txt"));
    EXPECT_THAT(namesIn(folder / "missing", "*"), testing::IsEmpty());

    FileFind entries;
    ASSERT_TRUE(entries.find(WidePath(folder / "long*")));
    ZuString name;
    // The DOS form drops the spaces and keeps six letters before ~1. The OS/2 form turns spaces
    // into underscores and cuts at eight.
    entries.getName(name, ZU_NAME_DOS);
    EXPECT_EQ(name, L"LONGFI~1.TXT");
    entries.getName(name, ZU_NAME_OS2);
    EXPECT_EQ(name, L"LONG_FIL.TXT");
}

TEST(FileFind, AReadErrorIsNotTheEndOfTheFolder)
{
    // Closing the descriptor under the open folder makes the next read fail. readdir returns null
    // both for an error and at the end, so only errno tells them apart.
    OpenFolder const folder = openFolder(AT_FDCWD, "/tmp", 0);
    ASSERT_TRUE(folder);
    ::close(::dirfd(folder.get()));
    EXPECT_EQ(statusOf([&] { nextEntry(folder, "/tmp"); }), ZuStatus::fileError);
}

TEST(FileFind, TellsLinksFromWhatTheyLeadTo)
{
    TemporaryFolder const folder;
    writeFile(folder / "file", "12345");
    fs::create_symlink("file", folder / "link");
    fs::create_symlink("missing", folder / ".broken");
    // The upper 16 bits of the attributes are the Unix mode: a regular file with 0644 is octal
    // 100644, or 0x81A4. A link shows the mode and size of its target, 5 bytes, and not its own
    // size of 4, the length of "file". For a broken link there is no mode to show.
    constexpr struct {
        char const* name;
        unsigned int attributes;
        unsigned long long size;
        wchar_t const* target;
    } cases[] = {{"file", 0x81A40000, 5, nullptr}, {"link", 0x81A40000, 5, L"file"}, {".broken", 2, 0, L"missing"}};
    ::chmod((folder / "file").c_str(), 0644);
    for (auto const& c : cases) {
        FileFind entries;
        ZuStat stat, link;
        ASSERT_TRUE(entries.find(WidePath(folder / c.name)));
        entries.getStat(stat, ZU_NAME_LONG, &link);
        EXPECT_EQ(stat.getName(), WidePath(c.name));
        EXPECT_EQ(stat.getAttributes(), c.attributes) << c.name;
        EXPECT_EQ(stat.getSize(), c.size) << c.name;
        // The link part stays empty for whatever isn't a link.
        EXPECT_EQ(link.getUsageMask() != 0, c.target != nullptr) << c.name;
        if (c.target) {
            EXPECT_EQ(link.getLinkName(), c.target);
            EXPECT_EQ(link.getMode(), 0120777);
        }
    }
}

} // namespace
