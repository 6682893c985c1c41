// What the steps of a cycle share: both trees, the way between them, and what the pair remembers beside them.

#pragma once

#include "engine/copy_handler_interface.h"
#include "engine/folder_deletion.h"
#include "engine/inner_disks.h"
#include "engine/notifications.h"
#include "engine/reading.h"
#include "engine/root_folders.h"
#include "engine/state_files.h"
#include "engine/state_lock.h"
#include "engine/step_journal.h"
#include "engine/tree.h"

#include <boost/date_time/posix_time/ptime.hpp>
#include <boost/filesystem/path.hpp>

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace Daxel {

struct PairParts {
    PairParts();

    Tree source{false}, dest{true};
    std::array<Tree*, 2> trees() { return {&source, &dest}; }
    std::array<Tree const*, 2> trees() const { return {&source, &dest}; }
    // Where the path lies; the encrypted tree for one that lies in neither.
    Tree& treeOf(std::wstring const& path);
    Tree& otherThan(Tree const& tree) { return tree.isEncrypted ? source : dest; }

    std::unique_ptr<ISyncCopyHandler> copyHandler;
    boost::filesystem::path tempFolder;
    StateFiles stateFiles;
    StateLock stateLock;
    // Noted here, too: when the state can't be written, an unmounted disk still has to be told from an emptied folder.
    NotedRoots roots{};
    InnerDisks innerDisks;
    std::vector<Notification> notifications;

    enum class Knowledge {
        none,      // the state is yet to be read
        outdated,  // it speaks of other folders than these, which are to be compared
        elsewhere, // another process is at work with it
        current,
    } knowledge = Knowledge::none;

    bool ok = true;     // false for good once a scan has failed
    bool dirty = false; // a state list has changed since it was written
    int phase = 0;      // 7 between two cycles
    boost::posix_time::ptime startTime, lastStateWrite;

    // pair_parts.cpp
    void putNotification(std::wstring const& type, std::wstring const& message);
    void lookForInnerDisks();

    StepJournal journal() const { return {stateFiles.steps(), gapMark()}; }
    // In the plain folder, under a name that the scans pass over. Empty for a pair that keeps no state.
    boost::filesystem::path gapMark() const;

    // carry_across.cpp. doCopy answers what was copied, if it was.
    struct Copy {
        Reading original; // when the copy began
        ISyncCopyHandler::Copied text;
    };
    std::optional<Copy> doCopy(std::wstring const& source, std::wstring const& destination, int tries);
    // Makes the folders that hold the item in the other tree too. Made in passing, they would be missing in the state
    // lists, and look like somebody's new folders once the item's own have been renamed or deleted.
    void carryParents(Tree& from, std::wstring const& path, Tree& to);
    void recordCopy(Tree& from, std::wstring const& source, Tree& to, std::wstring const& target, Copy const& copy);
    bool mayReplace(std::wstring const& path, ItemVersion const& now) const;
    Deletion doDelete(std::wstring const& path, bool isFolder);

    // item_moves.cpp
    bool renameHandler(std::wstring const& from, std::wstring const& to);

    // conflict_check.cpp. Whether two changes of one second are a conflict, because their texts differ. If not, both
    // are recorded.
    bool isFileConflictCopy(SyncObject const& so1, SyncObject const& so2);
};

// pauses.cpp
void sleepWithCheck(int interval, long ms);

} // namespace Daxel
