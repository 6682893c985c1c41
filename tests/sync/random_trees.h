// Folders as the random runs see them.

#pragma once

#include <ctime>
#include <filesystem>
#include <map>
#include <string>

namespace Daxel {

// Names below a folder, and what the files hold. Containers go by the name of their plain file, folders end in a slash.
using ItemTree = std::map<std::string, std::string>;

// Without what belongs to the engine, or to the cloud client.
ItemTree readPlainTree(std::filesystem::path const& root);
ItemTree readContainers(std::filesystem::path const& root);

bool isFolder(std::string const& name);
std::string parentOf(std::string const& name);
std::string withoutSlash(std::string const& name);
std::filesystem::path plainPath(std::filesystem::path const& root, std::string const& name);
std::filesystem::path containerPath(std::filesystem::path const& root, std::string const& name);

// The item itself, and everything in it when it's a folder.
template <class Action>
void forEachIn(ItemTree const& tree, std::string const& name, Action action)
{
    for (auto item = tree.lower_bound(name); item != tree.end() && item->first.starts_with(name); ++item)
        if (isFolder(name) || item->first == name)
            action(*item);
}

void setTime(std::filesystem::path const& file, timespec time);

} // namespace Daxel
