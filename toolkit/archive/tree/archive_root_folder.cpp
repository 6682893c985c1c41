/*
 * Lets the top folder answer for its own class before ArchiveFolder does, and ties the tree to an
 * archive, whose caseSensitive flag it takes over.
 */
#include "archive/tree/archive_root_folder.h"

void* ArchiveRootFolder::getInterface(unsigned int id)
{
    if (void* const part = partOf<ArchiveRootFolder>(this, id))
        return part;
    return ArchiveFolder::getInterface(id);
}

void ArchiveRootFolder::assign(ZuArchiveRootFolder* archive)
{
    if (!archive)
        throw ZuException(ZuStatus::invalidArgument);
    setOwner(archive);
    setFolderFlags((archive->getArchiveFlags() & ZuArchiveFlag::caseSensitive) ? caseSensitive : 0);
    removeEmptyFolders();
}
