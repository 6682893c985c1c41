/*
 * Renames or moves an item on the disk and keeps the journal informed. renameHandler turns away
 * names that the tree leaves alone, before anything is noted, then has moveFile do the work.
 * Failures are logged and come back as false; the state lists aren't changed here.
 */
#include "engine/engine_log.h"
#include "engine/pair_parts.h"
#include "support/file_copies.h"

#include <boost/filesystem/exception.hpp>

#include <sys/stat.h>

namespace Daxel {

namespace {

ino_t fileNumberOf(std::wstring const& path)
{
    // lstat looks at a link itself, not at its target. Zero stands for an item that can't be read.
    struct stat status;
    return lstat(nativeFromWide(path).c_str(), &status) == 0 ? status.st_ino : 0;
}

void logFailedRename()
{
    SYNCPAIR_DEBUG("moveFile() rename() failed, resorting to manual             (copy/delete in dest).");
}

// The log tells whether the item could be renamed, or had to be copied to another disk.
bool moveFile(std::wstring const& from, std::wstring const& to)
{
    SYNCPAIR_DEBUG("moveFile() src = %s", nativeFromWide(from).c_str());
    SYNCPAIR_DEBUG("moveFile() dest = %s", nativeFromWide(to).c_str());
    try {
        // Taken before the move, as the old name is gone afterwards. A rename keeps the number,
        // while a copy on another disk normally has a different one.
        ino_t const number = fileNumberOf(from);
        moveWithoutReplacing(from, to);
        if (fileNumberOf(to) == number)
            SYNCPAIR_DEBUG("moveFile() boofs::rename() succeeded");
        else
            logFailedRename();
        return true;
    } catch (boost::filesystem::filesystem_error const& error) {
        logFailedRename();
        SYNCPAIR_ERROR("moveFile() filesystem_error: %s", error.what());
    } catch (boost::system::system_error const& error) {
        SYNCPAIR_ERROR("moveFile() system_error: %s", error.what());
    } catch (std::exception const&) {
        SYNCPAIR_ERROR("moveFile() unknown exception");
    }
    return false;
}

} // namespace

bool PairParts::renameHandler(std::wstring const& from, std::wstring const& to)
{
    Tree const& tree = treeOf(from);
    if (tree.isLeftAlone(from, ItemVersion::at(from).kind) || tree.isLeftAlone(to, ItemVersion::at(to).kind))
        return false;
    StepJournal const journal = this->journal();
    // Noted first: if the run ends during the move, the next start finds a step without an outcome
    // and asks the disk.
    journal.noteRename(from, to);
    bool const isMoved = moveFile(from, to);
    journal.noteOutcome(isMoved);
    SYNCPAIR_DEBUG("renameHandler() Rename or move succeeded? %d", isMoved);
    return isMoved;
}

} // namespace Daxel
