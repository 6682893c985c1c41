/*
 * Reads folders into maps from relative names to contents, and turns such names back into paths.
 * Plain and encrypted trees use the same names, so they can be compared directly. A trailing slash
 * alone marks a folder.
 */
#include "random_trees.h"

#include "engine/ignored_files.h"
#include "helpers/temporary_folder.h"

#include <fcntl.h>
#include <string_view>
#include <sys/stat.h>

namespace Daxel {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view extension = ".daxel";

// nameOf tells what a file is called, and nothing for one that is to be left out.
template <class NameOf>
ItemTree readTree(fs::path const& root, NameOf const& nameOf)
{
    ItemTree tree;
    for (fs::directory_entry const& entry : fs::recursive_directory_iterator(root)) {
        // Cuts off the root and the slash after it, so the root itself mustn't end in one.
        std::string const path = entry.path().native().substr(root.native().size() + 1);
        if (entry.is_directory())
            tree[path + '/'];
        else if (std::string const name = nameOf(path); !name.empty())
            tree[name] = readFile(entry.path());
    }
    return tree;
}

} // namespace

ItemTree readPlainTree(fs::path const& root)
{
    return readTree(root, [](std::string const& path) {
        return IgnoredFiles::ignore(path.substr(path.rfind('/') + 1), ItemKind::file) ? std::string() : path;
    });
}

ItemTree readContainers(fs::path const& root)
{
    return readTree(root, [](std::string const& path) {
        return path.ends_with(extension) ? path.substr(0, path.size() - extension.size()) : std::string();
    });
}

bool isFolder(std::string const& name)
{
    return name.ends_with('/');
}

std::string parentOf(std::string const& name)
{
    // The search starts before a trailing slash: "a/b/" gives "a/". For "a" nothing is found, and
    // npos + 1 is 0, which gives an empty name.
    return name.substr(0, name.rfind('/', name.size() - 2) + 1);
}

std::string withoutSlash(std::string const& name)
{
    return isFolder(name) ? name.substr(0, name.size() - 1) : name;
}

fs::path plainPath(fs::path const& root, std::string const& name)
{
    return root / withoutSlash(name);
}

fs::path containerPath(fs::path const& root, std::string const& name)
{
    // Only files bear the extension; a folder has the same name in both trees.
    return isFolder(name) ? plainPath(root, name) : root / (name + std::string(extension));
}

void setTime(fs::path const& file, timespec time)
{
    // Access time first, then modification time.
    timespec const times[] = {time, time};
    ::utimensat(AT_FDCWD, file.c_str(), times, 0);
}

} // namespace Daxel
