/*
 * Packs files into encrypted zip archives, unpacks them again and checks what holds when something
 * is wrong or odd on the way. The first test goes through the container handler and then needs
 * only ordinary command line tools to get the files back. The OneFileZip tests call zipenc, zipdec
 * and their kin as well as OpenContainer, on an archive that the fixture makes anew for each test.
 * That archive holds report.txt, encrypted with the password "secret", and an asset entry that can
 * be read without it. Many tests patch single bytes or have command line tools build an archive.
 */
#include "container/asset_entry.h"
#include "container/one_file_zip.h"
#include "container/open_container.h"
#include "container_fixture.h"
#include "helpers/command.h"
#include "helpers/full_disk.h"

#include <Brimcore/archive/extract_archive_file.h>
#include <Brimcore/foundation/exception.h>

#include <cstring>
#include <set>

namespace Daxel {
namespace {

namespace fs = std::filesystem;

// A user who has nothing but the asset key, and no trace of this system, gets every file out of its container.
TEST_F(ContainerTest, OrdinaryToolsOpenContainers)
{
    struct {
        char const* name;
        std::size_t size;
        int compressFlag;
    } const cases[] = {
        {"a.txt", 10, 1},           {"empty", 0, 1},        {"stored", 3'000'000, 0},
        {"deflated", 3'000'000, 1}, {"back\\slash", 16, 1}, {"\xc3\xa4 \xe2\x82\xac", 15, 1},
    };
    for (auto const& row : cases) {
        SCOPED_TRACE(row.name);
        std::string content(row.size, 'x');
        // Every seventh byte gets i >> 3, cut to eight bits: 0 at 0 and 7, 1 at 14, 2 at 21. So
        // the content has null bytes and the like, yet still compresses well.
        for (std::size_t i = 0; i < content.size(); i += 7)
            content[i] = static_cast<char>(i >> 3);
        save(inside / row.name, content);
        handler.setCompressionFlag(row.compressFlag);
        ASSERT_TRUE(copy(inside / row.name, outside / row.name));
        // The asset entry holds the password in hex, itself encrypted with AES-256-CBC under the
        // asset key. The first 32 digits are the 16 bytes of the initialisation vector, the rest
        // is the encrypted password. Decrypted by openssl, it opens the archive for 7z.
        std::string const script = "cd " + folder.path().native() + " && rm -rf 7z && container='out/" + row.name +
                                   ".daxel' key=" + key +
                                   R"( &&
            wrapped=$(unzip -p "$container" __DAXASSET_.json | grep -o '"[0-9a-f]*"' | tr -d '"') &&
            password=$(echo $wrapped | cut -c33- | xxd -r -p |
                       openssl enc -d -aes-256-cbc -K $key -iv $(echo $wrapped | cut -c-32)) &&
            7z x -p$password -o7z "$container")";
        CommandResult const tools = runCommand(script);
        ASSERT_EQ(tools.status, 0) << tools.output;
        std::string unpacked, name;
        for (auto const& file : fs::directory_iterator(folder / "7z"))
            if (file.path().filename() != assetEntryName) {
                unpacked = readFile(file.path());
                name = file.path().filename();
            }
        EXPECT_EQ(name, row.name);
        EXPECT_EQ(unpacked, content);
    }
}

// Lists a folder as one line of text. The set sorts the names, as a directory comes in no fixed
// order; folders end in a slash, and each name is followed by a space, as in "sub/ sub/b.txt ". A
// link to a folder is shown as a folder but not entered.
std::string filesIn(fs::path const& root)
{
    std::set<std::string> names;
    for (auto const& entry : fs::recursive_directory_iterator(root))
        names.insert(entry.path().lexically_relative(root).native() + (entry.is_directory() ? "/" : ""));
    std::string text;
    for (std::string const& name : names)
        text += name + ' ';
    return text;
}

// zipdec takes target as a folder to unpack into, extractFile() as the file to write. Tests clear
// it between attempts, as something left there could pass for a result.
class OneFileZip : public testing::Test {
protected:
    OneFileZip()
    {
        fs::create_directory(folder / "meta");
        writeFile(file, "the plain text");
        writeFile(meta, "{\"assets\":[]}");
        EXPECT_EQ(zipenc_meta(file.c_str(), archive.c_str(), "secret", meta.c_str()), 0);
    }

    // Gives the entry's text or, if none came, "status" and the number. An empty entry comes back
    // as "", so it can be told from a missing one, whose text stays null. The text belongs to the
    // caller, who has to free it.
    std::string entry(char const* name) const
    {
        char* text = nullptr;
        int const status = get_zip_meta(archive.c_str(), name, nullptr, &text);
        std::string const found = text ? text : "status " + std::to_string(status);
        std::free(text);
        return found;
    }

    int extractFile(fs::path const& container) const
    {
        return OpenContainer(container.native()).extract(target.native(), "secret");
    }

    TemporaryFolder const folder;
    fs::path const file = folder / "report.txt", meta = folder / "meta/__DAXASSET_.json", archive = folder / "a.daxel",
                   target = folder / "target";
};

TEST_F(OneFileZip, UnpacksWithItsPasswordOnly)
{
    EXPECT_EQ(zipdec_meta(archive.c_str(), target.c_str(), "secret", "__DAXASSET_.json"), 0);
    EXPECT_EQ(filesIn(target), "report.txt ");
    EXPECT_EQ(readFile(target / "report.txt"), "the plain text");
    fs::remove_all(target);
    EXPECT_NE(zipdec(archive.c_str(), target.c_str(), "wrong"), 0);
    EXPECT_NE(zipdec(archive.c_str(), target.c_str(), nullptr), 0);
    EXPECT_FALSE(fs::exists(target / "report.txt"));
    EXPECT_EQ(zipdec_meta(archive.c_str(), target.c_str(), "secret", nullptr), 2);
    EXPECT_NE(zipdec(file.c_str(), target.c_str(), "secret"), 0);
}

TEST_F(OneFileZip, BringsHiddenFilesBack)
{
    fs::path const hidden = folder / ".env", link = folder / "link";
    writeFile(hidden, "settings");
    fs::create_symlink(hidden, link);
    for (fs::path const& each : {hidden, link}) {
        EXPECT_EQ(zipenc_meta(each.c_str(), archive.c_str(), "secret", nullptr), 0);
        EXPECT_EQ(zipdec(archive.c_str(), target.c_str(), "secret"), 0);
        EXPECT_EQ(readFile(target / each.filename()), "settings");
    }
}

TEST_F(OneFileZip, PacksWhatALinkedFolderHolds)
{
    fs::create_directory_symlink(folder / "meta", folder / "link");
    std::string const path = (folder / "link").native();
    EXPECT_EQ(zipenc(path.c_str(), archive.c_str(), "secret"), 0);
    EXPECT_EQ(zipdec(archive.c_str(), target.c_str(), "secret"), 0);
    // The folder lies outside the current one, so its entries keep the whole path less the leading
    // slash: /tmp/x/link becomes tmp/x/link below target.
    EXPECT_EQ(readFile(target / path.substr(1) / "__DAXASSET_.json"), "{\"assets\":[]}");
}

// An administrator's measurement mustn't turn "/dev/null" into a file, nor a link to a memory stick into an archive.
TEST_F(OneFileZip, LeavesLinksAndPipesInTheArchivesPlace)
{
    fs::path const link = folder / "link", pipe = folder / "pipe";
    fs::create_symlink(archive, link);
    writeFile(file, "a newer text");
    // First the link leads to an existing archive, then to nothing, and packing has to make the
    // file that it names.
    for (bool const isFirst : {false, true}) {
        if (isFirst)
            fs::remove(archive);
        EXPECT_EQ(zipenc_meta(file.c_str(), link.c_str(), "secret", nullptr), 0);
        EXPECT_TRUE(fs::is_symlink(link));
        fs::remove(target);
        EXPECT_EQ(extractFile(archive), 0);
        EXPECT_EQ(readFile(target), "a newer text");
    }

    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    // Without O_NONBLOCK this would wait for a writer that comes only in the next step. The small
    // archive then waits in the pipe's buffer until it is read.
    int const reader = ::open(pipe.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    EXPECT_EQ(zipenc(file.c_str(), pipe.c_str(), "secret"), 0);
    char start[4] = {};
    EXPECT_EQ(::read(reader, start, sizeof start), 4);
    EXPECT_EQ(std::string_view(start, 2), "PK");
    ::close(reader);
    EXPECT_TRUE(fs::is_fifo(pipe));
}

TEST_F(OneFileZip, OpensArchivesThatHideTheirNames)
{
    CommandResult const tools = runCommand("cd " + folder.path().native() + " && 7z a -psecret -mhe x.7z report.txt");
    ASSERT_EQ(tools.status, 0) << tools.output;
    EXPECT_EQ(zipdec((folder / "x.7z").c_str(), target.c_str(), "secret"), 0);
    EXPECT_EQ(filesIn(target), "report.txt ");
}

// Made by DOS programs, whose attributes Info-ZIP doesn't write.
TEST_F(OneFileZip, KnowsDosAttributes)
{
    constexpr unsigned char hiddenSystemFile = 0x06, volumeLabel = 0x08;
    fs::path const dos = folder / "dos.zip";
    runCommand("cd " + folder.path().native() + " && zip -qkX dos.zip report.txt");
    std::string bytes = readFile(dos);
    // The mark of an entry in the zip's central directory. The DOS attributes are the lowest byte
    // of the external attributes, 38 bytes further on.
    std::size_t const entry = bytes.find("PK\1\2");
    ASSERT_NE(entry, bytes.npos);
    for (auto const& [attributes, files] : {std::pair(hiddenSystemFile, "REPORT.TXT "), {volumeLabel, ""}}) {
        bytes[entry + 38] = static_cast<char>(attributes);
        writeFile(dos, bytes);
        fs::remove_all(target);
        // Made by hand, as filesIn() needs a folder even when nothing is unpacked.
        fs::create_directory(target);
        EXPECT_EQ(zipdec(dos.c_str(), target.c_str(), ""), 0);
        EXPECT_EQ(filesIn(target), files);
    }
}

TEST_F(OneFileZip, TellsWhenSomethingStaysOut)
{
    // What stays out is a link, a pipe, a hard link whose target was deleted from the archive, or
    // a part that was cut off or made unreadable. In h.tar report.txt takes 512 bytes of header
    // and 512 of content, and the header of a.daxel ends at 1536, so a cut at 1800 falls into its
    // content.
    constexpr struct {
        char const *archive, *commands;
    } cases[] = {
        {"a.zip", "ln -s report.txt link && zip -qy a.zip report.txt link"},
        {"b.tar", "tar cf b.tar report.txt link"},
        {"c.tgz", "tar czf c.tgz report.txt link"},
        {"d.tar", "mkfifo pipe && tar cf d.tar report.txt pipe"},
        {"e.tar", "ln report.txt other && tar cf e.tar meta other report.txt && tar --delete -f e.tar other"},
        {"f.zip", "zip -q f.zip report.txt && truncate -s -60 f.zip"},
        {"g.zip", "zip -q g.zip report.txt a.daxel && perl -0777 -pi -e 's/(.*)PK\\x01/$1xx\\x01/s' g.zip"},
        {"h.tar", "tar cf h.tar report.txt a.daxel && truncate -s 1800 h.tar"},
        {"i.tgz", "ln -P link twice && tar czf i.tgz report.txt twice link"},
    };
    // The rows depend on their order: the link made for a.zip is packed again for b.tar, c.tgz and
    // i.tgz.
    for (auto const& row : cases) {
        CommandResult const tools = runCommand("cd " + folder.path().native() + " && " + row.commands);
        ASSERT_EQ(tools.status, 0) << row.archive << tools.output;
        fs::remove_all(target);
        EXPECT_NE(zipdec((folder / row.archive).c_str(), target.c_str(), ""), 0) << row.archive;
        // symlink_status doesn't follow the link, so one that leads nowhere would be noticed too.
        EXPECT_FALSE(fs::exists(fs::symlink_status(target / "link"))) << row.archive;
        EXPECT_FALSE(fs::is_empty(target)) << "the rest is there";
    }
}

TEST_F(OneFileZip, TellsDamageBehindALinkThatStaysOut)
{
    CommandResult const tools =
        runCommand("cd " + folder.path().native() + " && ln -s report.txt link && zip -0qy x.zip link report.txt");
    ASSERT_EQ(tools.status, 0) << tools.output;
    fs::path const links = folder / "x.zip";
    EXPECT_EQ(zipdec(links.c_str(), target.c_str(), ""), static_cast<int>(ZuItemResult::filtered));
    std::string bytes = readFile(links);
    // Stored with -0, the text lies bare in the archive. One changed letter no longer fits the
    // checksum, and that outweighs the milder report about the link before it.
    bytes[bytes.find("the plain text")] = 'T';
    writeFile(links, bytes);
    EXPECT_EQ(zipdec(links.c_str(), target.c_str(), ""), static_cast<int>(ZuStatus::wrongCheckValue));
}

TEST_F(OneFileZip, RemovesItsOwnAssetEntryOnly)
{
    fs::path const elsewhere = folder / "elsewhere";
    writeFile(elsewhere, "kept");
    fs::create_directory(target);
    fs::create_directory_symlink(folder.path(), target / "link");
    // Each of these names leads out of target or names nothing, and must leave the file elsewhere
    // alone. A leading slash as such does no harm, as the next call shows.
    for (char const* const name : {elsewhere.c_str(), "../elsewhere", "sub/../../elsewhere", "link/elsewhere", ""})
        zipdec_meta(archive.c_str(), target.c_str(), "secret", name);
    EXPECT_EQ(readFile(elsewhere), "kept");
    EXPECT_EQ(zipdec_meta(archive.c_str(), target.c_str(), "secret", "/__DAXASSET_.json"), 0);
    EXPECT_EQ(filesIn(target), "link/ report.txt ");
    fs::path const before = fs::current_path();
    fs::current_path(target);
    // An empty target is the current folder, which belongs to the whole process and is set back at
    // once.
    EXPECT_EQ(zipdec_meta(archive.c_str(), "", "secret", "__DAXASSET_.json"), 0);
    fs::current_path(before);
    EXPECT_EQ(filesIn(target), "link/ report.txt ");
}

TEST_F(OneFileZip, NoticesEveryDamage)
{
    std::string const whole = readFile(archive);
    // Flips one bit in every fifth byte, each time in a fresh copy. Some bytes don't bear on the
    // content, so a read may still succeed, but then with the text unchanged.
    for (std::size_t at = 0; at < whole.size(); at += 5) {
        std::string damaged = whole;
        damaged[at] ^= 0x10;
        writeFile(archive, damaged);
        fs::remove(target);
        bool const isRead = extractFile(archive) == 0;
        EXPECT_TRUE(!isRead || readFile(target) == "the plain text") << at;
    }
}

// Such an entry is passed over with a mere report. It mustn't look like an empty file.
TEST_F(OneFileZip, AnEntryForNewerProgramsIsAFailure)
{
    std::string changed = readFile(archive);
    // Both entries are changed, each in its central directory header. The version is given in
    // tenths, so 70 means 7.0.
    for (std::size_t at = 0; (at = changed.find("PK\1\2", at)) != changed.npos; ++at)
        changed[at + 6] = 70; // the version that it takes to read the entry
    writeFile(archive, changed);
    EXPECT_EQ(extractFile(archive), static_cast<int>(ZuStatus::newerVersion));
    EXPECT_EQ(zipdec(archive.c_str(), (folder / "all").c_str(), "secret"), static_cast<int>(ZuStatus::newerVersion));
    EXPECT_EQ(entry("__DAXASSET_.json"), "status " + std::to_string(ZuStatus::newerVersion));
}

TEST_F(OneFileZip, AFailureLeavesTheOldArchive)
{
    std::string const before = readFile(archive), files = filesIn(folder.path());
    // Neither file exists. The namesake is refused as invalid and not as missing, because its name
    // is that of the asset entry and is looked at first.
    fs::path const namesake = folder / "__DAXASSET_.json", missing = folder / "missing";
    EXPECT_EQ(zipenc(missing.c_str(), archive.c_str(), "secret"), static_cast<int>(ZuStatus::fileNotFound));
    EXPECT_EQ(zipenc_meta(file.c_str(), archive.c_str(), "secret", missing.c_str()),
              static_cast<int>(ZuStatus::fileNotFound));
    for (char const* const nothing : {"", static_cast<char const*>(nullptr)})
        EXPECT_EQ(zipenc(file.c_str(), archive.c_str(), nothing), static_cast<int>(ZuStatus::noPasswordGiven));
    EXPECT_EQ(zipenc_meta(namesake.c_str(), archive.c_str(), "secret", meta.c_str()),
              static_cast<int>(ZuStatus::invalidArgument));
    EXPECT_EQ(zipenc(nullptr, archive.c_str(), "secret"), static_cast<int>(ZuStatus::missingName));
    EXPECT_EQ(zip_update_meta_w(archive.wstring().c_str(), missing.wstring().c_str()),
              static_cast<int>(ZuStatus::fileNotFound));
    EXPECT_EQ(readFile(archive), before);
    EXPECT_EQ(filesIn(folder.path()), files);
}

TEST_F(OneFileZip, GivesEntriesAwayThatAnyoneCanRead)
{
    EXPECT_EQ(entry("__DAXASSET_.json"), "{\"assets\":[]}");
    EXPECT_EQ(entry("missing"), "status 2");
    EXPECT_EQ(entry(nullptr), "status 2");
    EXPECT_NE(entry("report.txt").find("status"), std::string::npos);

    writeFile(meta, "");
    EXPECT_EQ(zip_update_meta_w(archive.wstring().c_str(), meta.wstring().c_str()), 0);
    EXPECT_EQ(entry("__DAXASSET_.json"), "");
    // Too long to be given away: the status is the same as for an entry that isn't there.
    writeFile(meta, std::string(1'100'000, 'x'));
    EXPECT_EQ(zip_update_meta_w(archive.wstring().c_str(), meta.wstring().c_str()), 0);
    EXPECT_EQ(entry("__DAXASSET_.json"), "status 2");
}

TEST_F(OneFileZip, AnUpdateKeepsTheOtherEntries)
{
    // An entry goes by the file's own name without its folders: meta replaces the one there is,
    // other is added. No password is needed, and the encrypted entry survives.
    fs::path const other = folder / "other";
    writeFile(meta, "changed");
    writeFile(other, "added");
    EXPECT_EQ(zip_update_meta_w(archive.wstring().c_str(), meta.wstring().c_str()), 0);
    EXPECT_EQ(zip_update_meta_w(archive.wstring().c_str(), other.wstring().c_str()), 0);
    EXPECT_EQ(entry("__DAXASSET_.json"), "changed");
    EXPECT_EQ(entry("other"), "added");
    EXPECT_EQ(zipdec(archive.c_str(), target.c_str(), "secret"), 0);
    EXPECT_EQ(readFile(target / "report.txt"), "the plain text");
}

// Made with ordinary tools: nobody needs a key to put such a thing into a shared folder.
constexpr struct {
    // Where there is a password, it is the right one, so the refusal is owed to the form of the
    // archive alone. The commands have to leave x.zip behind.
    char const *what, *commands;
} foreignCases[] = {
    {"an unencrypted file", "zip -q x.zip report.txt"},
    {"two files", "7z a -psecret x.zip report.txt other"},
    {"a file in a folder", "7z a -psecret x.zip sub/report.txt"},
    {"a link", "ln -s /etc/passwd link && zip -q -y -P secret x.zip link"},
    {"nothing but an asset entry", "cp report.txt __DAXASSET_.json && zip -q x.zip __DAXASSET_.json"},
    {"another kind of archive", "7z a -psecret x.7z report.txt && mv x.7z x.zip"},
    {"a cut archive", "7z a -psecret x.zip report.txt && truncate -s -30 x.zip"},
    {"no archive", "cp report.txt x.zip"},
};

TEST_F(OneFileZip, ContainersGiveNothingThatNeededNoKey)
{
    fs::create_directory(folder / "sub");
    writeFile(folder / "sub/report.txt", "planted");
    writeFile(folder / "other", "planted");
    for (auto const& row : foreignCases) {
        // zip and 7z add to an archive that exists, hence rm -f. Without test -f an archive that
        // was never made would count as refused.
        CommandResult const tools =
            runCommand("cd " + folder.path().native() + " && rm -f x.zip && " + row.commands + " && test -f x.zip");
        ASSERT_EQ(tools.status, 0) << row.what << tools.output;
        fs::remove(target);
        EXPECT_NE(extractFile(folder / "x.zip"), 0) << row.what;
    }

    // Unpacked first, a small archive could fill the disk.
    runCommand("cd " + folder.path().native() + " && rm x.zip && truncate -s 1000000 zeros && zip -q x.zip zeros");
    fs::remove(target);
    {
        // Were the million zeros written before the check, the full disk would be reported
        // instead. The braces give the room back before the next command.
        FullDisk const full(1000);
        EXPECT_EQ(extractFile(folder / "x.zip"), static_cast<int>(ZuStatus::notAuthentic));
    }
    EXPECT_FALSE(fs::exists(target));
    // The counterpart: the same tool, but with AES-256 and a single file at the top, so nothing is
    // refused merely for having no asset entry.
    runCommand("cd " + folder.path().native() + " && rm x.zip && 7z a -psecret -mem=AES256 x.zip report.txt");
    fs::remove(target);
    EXPECT_EQ(extractFile(folder / "x.zip"), 0);
    EXPECT_EQ(readFile(target), "the plain text");
}

TEST_F(OneFileZip, PathsAreStoredRelativeToTheCurrentFolder)
{
    fs::path const before = fs::current_path();
    // The path is given in full but stored from the current folder on, as sub/b.txt.
    fs::current_path(folder.path());
    fs::create_directory("sub");
    writeFile("sub/b.txt", "text");
    EXPECT_EQ(zipenc((folder / "sub/b.txt").c_str(), archive.c_str(), "secret"), 0);
    fs::current_path(before);
    EXPECT_EQ(zipdec(archive.c_str(), target.c_str(), "secret"), 0);
    EXPECT_EQ(filesIn(target), "sub/ sub/b.txt ");
}

} // namespace
} // namespace Daxel
