/*
 * Recognises folders by device and serial number instead of path, so that a link leading back to a
 * folder on the way can't make the walk endless.
 */
#include "archive/writer/visited_folders.h"

#include <Brimcore/foundation/text_conversion.h>

#include <sys/stat.h>

#include <algorithm>

bool VisitedFolders::enter(wchar_t const* path)
{
    std::string const name = nativeFromWide(path);
    struct stat status;
    // A folder that can't be queried isn't entered.
    if (::stat(name.c_str(), &status) != 0)
        return false;
    Folder folder{status.st_dev, status.st_ino, {}};
    std::error_code error;
    if (status.st_ino == 0)
        folder.path = std::filesystem::canonical(name, error);
    if (std::ranges::find(onTheWay_, folder) != onTheWay_.end())
        return false;
    onTheWay_.push_back(folder);
    return true;
}
