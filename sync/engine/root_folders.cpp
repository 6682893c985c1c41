#include "engine/root_folders.h"

#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

#include <boost/filesystem/fstream.hpp>
#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

namespace Daxel {

namespace {

struct OpenFolder {
    int const descriptor;

    explicit OpenFolder(std::wstring const& path)
        : descriptor(path.empty() ? -1 : open(nativeFromWide(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC))
    {
    }
    ~OpenFolder()
    {
        if (descriptor >= 0)
            ::close(descriptor);
    }
    OpenFolder(OpenFolder const&) = delete;
    OpenFolder& operator=(OpenFolder const&) = delete;
};

// Folders count only when there is nothing else: programs make those that they miss, on an empty mount point too.
bool holdsKnownItem(OpenFolder const& root, Tree const& tree)
{
    bool const hasFiles =
        !std::ranges::all_of(tree.states, [](auto const& state) { return recordsFolder(state.second); });
    return std::ranges::any_of(tree.states, [&](auto const& state) {
        if (hasFiles && recordsFolder(state.second))
            return false;
        struct stat status;
        std::string const key = nativeFromWide(keyBelow(tree.folder, state.first, true));
        return fstatat(root.descriptor, key.c_str() + 1, &status, AT_SYMLINK_NOFOLLOW) == 0;
    });
}

FolderIdentity identityOf(OpenFolder const& folder)
{
    struct stat status;
    struct statfs fileSystem;
    if (folder.descriptor < 0 || fstat(folder.descriptor, &status) != 0 || fstatfs(folder.descriptor, &fileSystem) != 0)
        return {};
    auto const& id = fileSystem.f_fsid.__val;
    return {static_cast<unsigned long long>(static_cast<unsigned>(id[1])) << 32 | static_cast<unsigned>(id[0]),
            status.st_ino};
}

} // namespace

FolderIdentity identityOf(std::wstring const& folder)
{
    return identityOf(OpenFolder(folder));
}

NotedRoots readNotedRoots(boost::filesystem::path const& file)
{
    NotedRoots roots;
    boost::filesystem::ifstream lines(file);
    for (FolderIdentity& root : roots)
        lines >> root.fileSystem >> root.inode;
    return lines ? roots : NotedRoots{};
}

FolderIdentity identifyRoot(Tree const& tree, NotedRoots const& notedRoots)
{
    FolderIdentity const& noted = notedRoots[tree.isEncrypted];
    OpenFolder const root(tree.folder);
    FolderIdentity const found = identityOf(root);
    if (!found)
        return found;
    bool const isTrusted = found == noted || !noted || tree.states.empty() || holdsKnownItem(root, tree);
    return isTrusted ? found : FolderIdentity{};
}

bool areSeparateFolders(std::wstring const& source, std::wstring const& dest)
{
    if (source.empty() || dest.empty())
        return false;
    std::wstring const realSource = boost::filesystem::weakly_canonical(source).wstring();
    std::wstring const realDest = boost::filesystem::weakly_canonical(dest).wstring();
    return !liesIn(realSource, realDest) && !liesIn(realDest, realSource);
}

} // namespace Daxel
