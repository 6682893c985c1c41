#include "archive/writer/visited_folders.h"

#include <Brimcore/foundation/text_conversion.h>

#include <sys/stat.h>

#include <algorithm>

bool VisitedFolders::enter(wchar_t const* path)
{
    struct stat status;
    if (::stat(nativeFromWide(path).c_str(), &status) != 0)
        return false;
    Folder const folder{status.st_dev, status.st_ino};
    if (std::ranges::find(onTheWay_, folder) != onTheWay_.end())
        return false;
    onTheWay_.push_back(folder);
    return true;
}
