// Two folders that are kept in step: the source holds plain files, the destination their containers. One thread at a
// time may use a pair.
//
// A cycle scans both trees, each until it is quiet, carries over the renames and then all other changes, and writes
// down what both trees look like now. The next cycle compares with that.

#pragma once

#include "engine/copy_handler_interface.h"
#include "engine/copy_origin.h"
#include "engine/inner_disks.h"
#include "engine/rename_candidates.h"
#include "engine/state_files.h"
#include "engine/sync_object.h"
#include "engine/tree.h"

#include <boost/date_time/posix_time/ptime.hpp>
#include <boost/filesystem/path.hpp>

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace Daxel {

class SyncPair {
public:
    struct ScanResult {
        int changed = 0;
        int deleted = 0;
        int foldersAdded = 0;
        int foldersDeleted = 0;
    };

    SyncPair();
    SyncPair(SyncPair const&) = delete;
    SyncPair& operator=(SyncPair const&) = delete;

    void setStatePath(std::wstring const& folder);
    // When one of these changes, what the pair knows about both is forgotten.
    void setSourceFolder(std::wstring const& folder);
    void setDestFolder(std::wstring const& folder);
    void setTempFolder(std::wstring const& folder);
    // Takes the handler over.
    void setSyncCopyHandler(ISyncCopyHandler* handler);

    // Reads what the last run wrote down, or compares the trees when there is nothing.
    void initState();

    // A whole cycle, or its steps in this order.
    void syncCycle();
    void scanSrcChanges();
    void scanDestChanges();
    void syncChanges();
    void writeState();
    void syncEnd();

    // The pause to make now, in seconds: 0 until a cycle has ended. The second form makes it.
    void defaultSleep(int& seconds);
    void defaultSleep();
    void sleepWithCheck(int interval, long ms);

    // What the host gets to know.
    void putNotification(std::wstring const& type, std::wstring const& message);
    std::wstring getNotificationsJSON();
    void clearNotifications();
    void setLogFolder(std::wstring const& folder);

    // State lists and their files.
    void setStateFilePaths();
    bool isStateMissing();
    void loadStateFromDisk();
    void loadStateFromDisk(std::wstring const& file, Tree const& tree);
    void stateMissingIndex();
    void writeStateLists();
    // Notes about the folders themselves, and about steps that the lists don't know yet.
    boost::filesystem::path notedRootsFile() const;
    boost::filesystem::path stepJournalFile() const;
    void replaySteps();
    void forgetWhatOneListKnows();
    void lookForInnerDisks();

    // Content hashes. That of a folder begins with "+"; a plain folder takes its own along when it is renamed.
    std::wstring generateFileHash(std::wstring const& path);
    bool setFolderRenameId(std::wstring const& folder);
    std::wstring getFolderRenameId(std::wstring const& folder);
    // Runs a change of containers below a folder that leaves their texts and times as they are. Else their next
    // renaming would look like a deletion, and a file that can't be decrypted for now.
    void renewContainers(std::wstring const& folder, std::function<void()> const& renew);

    // Scans. What they find goes to the sync list and to the maps of hashes.
    ScanResult scanForUpdates(Tree const& tree, int pauseEvery);
    ScanResult scanForDeletes(Tree const& tree, int pauseEvery);

    // Hashes of what appeared and of what vanished: equal ones may be a rename.
    void putRenameHashAdd(bool isFile, std::wstring const& fileHash, std::wstring const& path);
    void putRenameHashDel(bool isFile, std::wstring const& fileHash, std::wstring const& path);
    // Empty when nothing with that hash has appeared.
    std::wstring getRenameHashAdd(bool isFile, std::wstring const& hash, std::wstring const& syncFolder);
    HashToPathRange renameHashDelIter(bool isFile, std::wstring const& syncFolder);
    void renameHashesClear(std::wstring const& syncFolder);
    void purgeFileRenameListByPrefix(std::wstring const& prefix, std::wstring const& syncFolder);

    // Renames found in the first tree are carried over to the second.
    void resolveRename(Tree const& tree1, Tree const& tree2);
    bool renameHandler(std::wstring const& from, std::wstring const& to);
    bool moveFile(std::wstring const& from, std::wstring const& to);
    void purgeSyncListByPrefix(std::wstring const& parentPath, SyncList& syncList);
    // The item itself and, for a folder, all that is recorded below it.
    void updateStateListByParent(std::wstring const& fromParent, std::wstring const& toParent, bool isFolder,
                                 StateList& stateList);

    // So are all other changes; where both trees have changed, the newer change wins.
    void resolveSync(Tree const& tree1, Tree const& tree2);
    bool isFileConflictCopy(SyncObject const& so1, SyncObject const& so2);
    std::wstring genTmpPath(std::wstring const& path);
    // What was copied, if it was.
    std::optional<CopyOrigin> doCopy(std::wstring const& source, std::wstring const& destination, int tries);
    // Makes the folders that hold the item in the other tree too. Made in passing, they would be missing in the state
    // lists, and look like somebody's new folders once the item's own have been renamed or deleted.
    void carryParents(Tree const& from, std::wstring const& path, Tree const& to);
    void recordCopy(Tree const& from, std::wstring const& source, Tree const& to, std::wstring const& target,
                    CopyOrigin const& origin);
    bool doDelete(std::wstring const& path, bool isFolder);
    void touch(std::wstring const& folder, std::time_t time);
    // Records a copy, also when it's gone already: only what is recorded can be missed.
    void setState(StateList& list, std::wstring const& path, CopyOrigin const& origin);
    void delState(StateList& list, std::wstring const& path, bool isFolder);

    bool isSrcFolder(std::wstring const& path) const;
    // Links, whatever lies behind one, and the cloud client's files.
    bool isLeftAlone(std::wstring const& path);
    bool mayReplace(std::wstring const& path);
    Tree sourceTree() { return {sourceFolder, srcSyncList, srcStateList, srcMissedItems, false}; }
    Tree destTree() { return {destFolder, destSyncList, destStateList, destMissedItems, true}; }

    std::wstring stateFileName, stateFile0, stateFile1;
    boost::filesystem::path tempFolder;
    StateList srcStateList, destStateList;
    SyncList srcSyncList, destSyncList;
    MissedItems srcMissedItems, destMissedItems;
    bool dirty = false;       // a state list has changed since it was written
    bool mustCompare = false; // a folder has changed since the state was read
    int phase = 0;            // 7 between two cycles
    HashToPath srcFileRenameHashAdd, srcFileRenameHashDel, srcFolderRenameHashAdd, srcFolderRenameHashDel,
        destFileRenameHashAdd, destFileRenameHashDel, destFolderRenameHashAdd, destFolderRenameHashDel;
    std::vector<std::vector<std::wstring>> notifications; // {type, message}
    boost::posix_time::ptime startTime, lastStateWrite;
    bool ok = true; // false for good once a scan has failed
    boost::filesystem::path stateFolder;
    std::wstring sourceFolder, destFolder;
    std::unique_ptr<ISyncCopyHandler> copyHandler;
    InnerDisks innerDisks;

private:
    void setFolder(std::wstring& current, std::wstring const& folder);
    // Empty as long as there is no folder for the state.
    boost::filesystem::path stateFile(wchar_t const* ending) const;
};

} // namespace Daxel
