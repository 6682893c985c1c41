/*
 * Checks how containers carry their archive password, encrypted once for each asset key that may
 * open them. The first tests work on the JSON entry alone: wrap() encrypts a password under a key,
 * and read() parses an entry and lets the fixture's handler look for a key it knows. The later
 * ones make real containers by copying from the plain folder, give them other keys or further
 * assets, and then try which handler can still open them. They lean on the fixture's handler
 * knowing its key as me:1 from the start.
 */
#include "container/asset_entry.h"
#include "container/crypto_helper.h"
#include "container_fixture.h"
#include "helpers/command.h"

#include <boost/property_tree/ptree.hpp>

namespace Daxel {
namespace {

using Assets = std::vector<std::string>;

class AssetEntry : public ContainerTest {
protected:
    // Both strings handed to the encryption are copies of its own, so the caller's key stays as it
    // is and can be used again.
    std::string wrap(std::string const& assetKey, std::string password = "the archive's password")
    {
        std::string copy = assetKey;
        return CryptoSyncCopyHandler::encryptArchivePassword(password, copy);
    }

    // Text that can't be parsed isn't sorted out here: the handler is asked all the same, with
    // whatever the entry holds by then.
    CryptoSyncCopyHandler::ArchiveAccess read(std::string const& text) const
    {
        boost::property_tree::ptree entry;
        parseAssetEntry(text, entry);
        return handler.getPasswordFromMeta(entry);
    }
};

TEST_F(AssetEntry, GivesThePasswordToTheFirstKnownKey)
{
    std::string const mine = wrap(key);
    // The damaged rows each break one thing. Without its first two characters the password lacks a
    // whole byte, without one it has an odd count, and with zz in front the length is right but
    // the digits aren't. The row of brackets nests so deeply that a parser calling itself for each
    // would run out of stack.
    struct {
        char const* what;
        std::string text;
        // The assets met up to the one that opens, not all in the text: of x:1, me:1 and y:1 only
        // the first two are expected, as the search ends at me:1. Without a known key all are
        // listed.
        Assets assets;
        bool opens;
    } const cases[] = {
        {"one asset", R"({"assets":[{"me:1":")" + mine + R"("}]})", {"me:1"}, true},
        {"the second of three, spread over lines",
         "{ \"assets\": [\n {\"x:1\": \"00\"},\n {\"me:1\": \"" + mine + "\"},\n {\"y:1\": \"00\"} ] }\n",
         {"x:1", "me:1"},
         true},
        {"two unknown assets", R"({"assets":[{"x:1":"00"},{"y:1":"00"}]})", {"x:1", "y:1"}, false},
        {"things that are no assets", R"({"assets":["text",{},[1],{"me:1":")" + mine + R"("}]})", {"me:1"}, true},
        {"no assets", R"({"assets":[]})", {}, false},
        {"nothing", "", {}, false},
        {"a cut password", R"({"assets":[{"me:1":")" + mine.substr(2) + R"("}]})", {"me:1"}, false},
        {"an odd digit", R"({"assets":[{"me:1":")" + mine.substr(1) + R"("}]})", {"me:1"}, false},
        {"no digits", R"({"assets":[{"me:1":"zz)" + mine.substr(2) + R"("}]})", {"me:1"}, false},
        {"less than a block", R"({"assets":[{"me:1":"00"}]})", {"me:1"}, false},
        {"100,000 brackets", std::string(100'000, '['), {}, false},
    };
    for (auto const& row : cases) {
        auto const access = read(row.text);
        EXPECT_EQ(access.assets, row.assets) << row.what;
        // A password that can't be had is an empty one, and no exception.
        EXPECT_EQ(access.password, row.opens ? "the archive's password" : "") << row.what;
    }
}

TEST_F(AssetEntry, IsWrittenSoThatEveryReaderUnderstandsIt)
{
    EXPECT_EQ(CryptoSyncCopyHandler::assetEntryOf("a1:3", "00ff"), R"({"assets":[{"a1:3":"00ff"}]})");

    // The name holds what JSON must escape, a letter of two bytes, and a dot, which a property
    // tree takes for a separator when it is given a path. The slash and the second dot also end
    // the hex escapes before them.
    std::string const odd = "a\"b\\c\n\x1f/\xc3\xa4.d:1";
    handler.setAssetKey(CryptoSyncCopyHandler::removeSequence(odd), 1, "odd", L"");
    auto const access = read(CryptoSyncCopyHandler::assetEntryOf(odd, wrap("odd")));
    EXPECT_EQ(access.assets, Assets{odd});
    EXPECT_EQ(access.password, "the archive's password");

    // Each write to this device fails for want of space. A text this short may wait in a buffer
    // until it is flushed or closed, so a failure there has to be reported too.
    EXPECT_THROW(CryptoSyncCopyHandler::writeFile("/dev/full", "text"), boost::filesystem::filesystem_error);
}

// Cloud clients upload what has another time or size, and the time stays. They may also miss a change.
TEST_F(ContainerTest, EachReKeyingMakesContainersLarger)
{
    constexpr int files = 40;
    // The last size of each container. It is renewed in each round, so all three rounds must add
    // something, not only the first.
    std::map<int, std::uintmax_t> sizes;
    for (int i = 0; i < files; ++i) {
        std::string const name = std::to_string(i);
        save(inside / name, name);
        ASSERT_TRUE(copy(inside / name, outside / name));
        sizes[i] = std::filesystem::file_size(outside / (name + ".daxel"));
    }
    for (int sequence = 2; sequence < 5; ++sequence) {
        std::string const newKey = "key " + std::to_string(sequence);
        // The containers are changed first, while the handler still has the key that opens them.
        // Only then does it learn the new one, which it needs in the next round.
        ASSERT_EQ(handler.changeAssetKey(outside.wstring(), "me", sequence, newKey), files);
        handler.setAssetKey("me", sequence, newKey, L"");
        for (auto& [i, size] : sizes) {
            std::uintmax_t const now = std::filesystem::file_size(outside / (std::to_string(i) + ".daxel"));
            EXPECT_GT(now, size) << i;
            size = now;
        }
    }
    // After the loop the shell still has the last name in f, and both tools list that container
    // once more. The last key given was me:4. Leaving out the first letter finds a warning in
    // either spelling.
    CommandResult const tools = runCommand("cd " + outside.native() + R"( && for f in *.daxel; do
        7z l $f >/dev/null && unzip -p $f __DAXASSET_.json | grep -q me:4 || exit 1; done; 7z l $f; unzip -v $f)");
    EXPECT_EQ(tools.status, 0);
    EXPECT_EQ(tools.output.find("arning"), std::string::npos) << tools.output;
    EXPECT_TRUE(copy(outside / "7.daxel", inside / "seven"));
    EXPECT_EQ(readFile(inside / "seven"), "7");
}

TEST_F(ContainerTest, AfterReKeyingOnlyTheNewKeyOpens)
{
    for (char const* const name : {"a", "sub/b", "sub/deep/c"}) {
        // An odd second: the classic time field of a zip entry counts in steps of two and couldn't
        // give it back.
        save(inside / name, name, 1'600'000'003);
        ASSERT_TRUE(copy(inside / name, outside / name));
    }
    save(outside / "rubbish.daxel", "rubbish");
    save(outside / "a.daxel.akf", "no container");

    // Only the three containers count, at whatever depth. The rubbish and the .akf file are passed
    // over and don't make the call fail.
    EXPECT_EQ(handler.changeAssetKey(outside.wstring(), "new.asset", 2, "new key"), 3);
    EXPECT_EQ(timeOf(outside / "sub/b.daxel"), 1'600'000'003);
    EXPECT_TRUE(isTempFolderEmpty());
    // Changing the containers doesn't teach this handler the new key, so it is locked out.
    EXPECT_FALSE(copy(outside / "sub/b.daxel", inside / "copy"));
    // The key isn't known yet, so none is changed now.
    EXPECT_EQ(handler.changeAssetKey(outside.wstring(), "x", 1, "x"), 0);

    CryptoSyncCopyHandler other;
    setFolders(other);
    other.setAssetKey("new.asset", 2, "new key", L"");
    ASSERT_TRUE(other.copyFile(boostPath(outside / "sub/b.daxel"), boostPath(inside / "copy")));
    EXPECT_EQ(readFile(inside / "copy"), "sub/b");

    // A folder that isn't the encrypted one, or isn't there, gives -1, unlike the 0 above for a
    // folder in which nothing could be changed.
    EXPECT_EQ(handler.changeAssetKey(inside.wstring(), "x", 1, "x"), -1);
    EXPECT_EQ(handler.changeAssetKey((outside / "missing").wstring(), "x", 1, "x"), -1);
}

// Two accounts may name their assets alike. The password that comes out is rubbish, but the right one lies in the
// container and nowhere else.
TEST_F(ContainerTest, ReKeyingWithAWrongKeyLeavesTheContainer)
{
    save(inside / "a", std::string(100'000, 'a'));
    save(inside / "empty", "");
    ASSERT_TRUE(copy(inside / "a", outside / "a") && copy(inside / "empty", outside / "empty"));
    handler.setAssetKey("me", 1, "somebody else's key", L"");
    std::string const container = readFile(outside / "a.daxel");
    // One of two. The container of a stays byte for byte, so the one counted is that of the empty
    // file, which has no text to lose.
    EXPECT_EQ(handler.changeAssetKey(outside.wstring(), "new", 1, "new key"), 1);
    EXPECT_TRUE(readFile(outside / "a.daxel") == container);
    handler.setAssetKey("me", 1, key, L"");
    EXPECT_TRUE(copy(outside / "a.daxel", inside / "copy"));
}

TEST_F(ContainerTest, AnAssetCanBeAdded)
{
    save(inside / "a", "text");
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    boost::filesystem::path const container = boostPath(outside / "a.daxel");
    // The container has me:1 already. Its entry must stay, or the first reader below couldn't open
    // it with the old key.
    EXPECT_TRUE(handler.insertAssetsIntoDaxel(container, {{"me:1", "not renewed"}, {"you:7", "your key"}}, false));
    EXPECT_FALSE(handler.insertAssetsIntoDaxel(container, {}, true));

    CryptoSyncCopyHandler you;
    setFolders(you);
    you.setAssetKey("you", 7, "your key", L"");
    for (CryptoSyncCopyHandler* const reader : {&handler, &you}) {
        // New for each reader, so that one who finds nothing can't pass with what the other has
        // found.
        std::string password;
        reader->getArchivePassword(container, password);
        EXPECT_EQ(password.size(), 44u);
    }
}

} // namespace
} // namespace Daxel
