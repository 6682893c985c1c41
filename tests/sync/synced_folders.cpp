#include "synced_folders.h"

#include "support/clock.h"

#include <log4cplus/logger.h>

#include <fcntl.h>
#include <sys/stat.h>

namespace Daxel {

namespace fs = std::filesystem;

namespace {

std::map<std::string, std::string> treeBelow(fs::path const& root, bool isEncrypted)
{
    std::map<std::string, std::string> tree;
    for (fs::directory_entry const& entry : fs::recursive_directory_iterator(root)) {
        std::string name = entry.path().lexically_relative(root).native();
        if (entry.path().filename() == ".rid")
            continue;
        if (entry.is_directory())
            tree[name + '/'];
        else if (isEncrypted)
            tree[name.substr(0, name.rfind(".daxel"))] = StandInHandler::textIn(readFile(entry.path()));
        else
            tree[name] = readFile(entry.path());
    }
    return tree;
}

} // namespace

SyncedFolders::SyncedFolders() : top(folder_.path())
{
    for (fs::path const& folder : {inside, outside, state})
        fs::create_directory(folder);
    Clock::now = [this] { return now; };
    Clock::sleep = [](auto) {};
    start();
}

void SyncedFolders::start()
{
    pair = quietPair();
    handler = new StandInHandler(inside.wstring(), outside.wstring());
    pair->setSyncCopyHandler(handler);
    pair->setStatePath(state.wstring());
    pair->setSourceFolder(inside.wstring());
    pair->setDestFolder(outside.wstring());
    pair->setTempFolder((top / "temp").wstring());
    pair->initState();
}

std::unique_ptr<OpenPair> SyncedFolders::quietPair()
{
    auto pair = std::make_unique<OpenPair>();
    log4cplus::Logger::getRoot().removeAllAppenders();
    log4cplus::Logger::getRoot().setLogLevel(log4cplus::OFF_LOG_LEVEL);
    return pair;
}

void SyncedFolders::cycle()
{
    ++now;
    pair->syncCycle();
}

void SyncedFolders::savePlain(std::string const& name, std::string const& text)
{
    save(inside / name, text);
}

void SyncedFolders::saveContainer(std::string const& name, std::string const& text)
{
    save(outside / (name + ".daxel"), StandInHandler::containerOf(text, random_));
}

std::optional<std::string> SyncedFolders::plain(std::string const& name) const
{
    fs::path const file = inside / name;
    return fs::exists(file) ? std::optional(readFile(file)) : std::nullopt;
}

std::optional<std::string> SyncedFolders::container(std::string const& name) const
{
    fs::path const file = outside / (name + ".daxel");
    return fs::exists(file) ? std::optional(StandInHandler::textIn(readFile(file))) : std::nullopt;
}

std::map<std::string, std::string> SyncedFolders::plainTree() const
{
    return treeBelow(inside, false);
}

std::map<std::string, std::string> SyncedFolders::encryptedTree() const
{
    return treeBelow(outside, true);
}

std::multiset<std::wstring> SyncedFolders::messages() const
{
    std::multiset<std::wstring> texts;
    for (auto const& notification : pair->parts().notifications)
        texts.insert(notification.message);
    return texts;
}

void SyncedFolders::save(fs::path const& file, std::string const& content)
{
    fs::create_directories(file.parent_path());
    writeFile(file, content);
    setTime(file, now);
}

void setTime(fs::path const& path, std::time_t time)
{
    timespec const times[] = {{time, 0}, {time, 0}};
    utimensat(AT_FDCWD, path.c_str(), times, 0);
}

} // namespace Daxel
