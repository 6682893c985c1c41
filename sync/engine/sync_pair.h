// Two folders that are kept in step: the source holds plain files, the destination their containers. One thread at a
// time may use a pair.
//
// A cycle scans both trees, each until it is quiet, carries over the renames and then all other changes, and writes
// down what both trees look like now. The next cycle compares with that.

#pragma once

#include "engine/copy_handler_interface.h"
#include "engine/rename_candidates.h"
#include "engine/sync_object.h"

#include <boost/date_time/posix_time/ptime.hpp>
#include <boost/filesystem/path.hpp>

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Daxel {

// Full path to {time of the last change in seconds, content hash}, as they were when both trees last agreed.
using StateList = std::map<std::wstring, std::vector<std::wstring>>;

// Key, as keyBelow makes it, to the change that a scan found there.
using SyncList = std::map<std::wstring, SyncObject>;

class SyncPair {
public:
    struct ScanResult {
        int changed = 0;
        int deleted = 0;
        int foldersAdded = 0;
        int foldersDeleted = 0;
    };

    SyncPair();
    ~SyncPair();
    SyncPair(SyncPair const&) = delete;
    SyncPair& operator=(SyncPair const&) = delete;

    void setStatePath(std::wstring folder);
    void setSourceFolder(std::wstring folder);
    void setDestFolder(std::wstring folder);
    void setTempFolder(std::wstring folder);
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

    // Pauses. The advice is in seconds, and 0 until a cycle has ended.
    void defaultSleep(int& seconds);
    void defaultSleep();
    void sleepWithCheck(int interval, long ms);
    void sleepWithCheck(int interval);

    // What the host gets to know.
    void putNotification(std::wstring type, std::wstring message);
    std::wstring getNotificationsJSON();
    void clearNotifications();
    void setLogFolder(std::wstring folder);

    // State lists and their files.
    void setStateFilePaths();
    bool isStateMissing();
    void loadStateFromDisk();
    void loadStateFromDisk(std::wstring file, StateList& list);
    void stateMissingIndex();
    void generateDirList(StateList& list, std::wstring folder);
    void writeStateList(StateList& list, std::wstring file);

    // Content hashes. That of a folder begins with "+", and a plain folder keeps its own when it is renamed.
    std::wstring generateFileHash(std::wstring path);
    bool setFolderRenameId(boost::filesystem::path folder);
    std::wstring getFolderRenameId(boost::filesystem::path folder);
    std::wstring getFileHash(StateList& list, std::wstring path);

    // Scans. They add to the sync list and to the maps of hashes.
    ScanResult scanForUpdates(std::wstring syncFolder, std::wstring startFolder, StateList& stateList,
                              SyncList& syncList, int pauseEvery);
    ScanResult scanForDeletes(std::wstring syncFolder, StateList& stateList, SyncList& syncList, int pauseEvery);

    // Hashes of what appeared and of what vanished: equal ones may be a rename.
    void putRenameHashAdd(bool isFile, std::wstring fileHash, std::wstring path);
    void putRenameHashDel(bool isFile, std::wstring fileHash, std::wstring path);
    bool hasKeyRenameHashAdd(bool isFile, std::wstring hash, std::wstring syncFolder);
    std::wstring getRenameHashAdd(bool isFile, std::wstring hash, std::wstring syncFolder);
    HashToPathRange renameHashDelIter(bool isFile, std::wstring syncFolder);
    void renameHashesClear(std::wstring syncFolder);
    void purgeFileRenameListByPrefix(std::wstring prefix, std::wstring syncFolder);

    // Renames.
    void resolveRename(std::wstring syncFolder1, SyncList& syncList1, StateList& stateList1, std::wstring syncFolder2,
                       StateList& stateList2);
    bool renameHandler(std::wstring from, std::wstring to);
    bool moveFile(std::wstring from, std::wstring to);
    void purgeSyncListByPrefix(std::wstring parentPath, SyncList& syncList);
    void updateStateListByParent(std::wstring fromParent, std::wstring toParent, StateList& stateList);
    std::vector<std::wstring> genStateFields(std::wstring path);

    // All other changes.
    void resolveSync(std::wstring src, SyncList& syncList1, StateList& stateList1, std::wstring dst,
                     SyncList& syncList2, StateList& stateList2);
    bool isFileConflictCopy(SyncObject* soSrc, SyncObject* soDest, boost::filesystem::path fromPath);
    std::wstring genTmpPath(std::wstring path);
    bool doCopy(std::wstring source, std::wstring destination, int tries);
    bool doDelete(std::wstring path);
    void touch(std::wstring path, long time);
    void setState(StateList& list, std::wstring path);
    void delState(StateList& list, std::wstring path);
    static void removeReadOnlyAttribute(std::wstring path);

    bool isSrcFolder(std::wstring path);
    bool isFileLocked(std::wstring path);
    long mtime(std::wstring path);
    long mtime(boost::filesystem::path path);
    std::wstring wstringFromMtime(boost::filesystem::path path);
    std::wstring wstringFromMtime(std::wstring path);
    std::wstring wstringFromLong(long value);

    std::wstring stateFileName, stateFile0, stateFile1;
    boost::filesystem::path tempFolder;
    StateList srcStateList, destStateList;
    SyncList srcSyncList, destSyncList;
    bool dirty = false; // a state list has changed since it was written
    int phase = 0;      // 7 between two cycles
    HashToPath srcFileRenameHashAdd, srcFileRenameHashDel, srcFolderRenameHashAdd, srcFolderRenameHashDel,
        destFileRenameHashAdd, destFileRenameHashDel, destFolderRenameHashAdd, destFolderRenameHashDel;
    std::vector<std::vector<std::wstring>> notifications; // {type, message}
    boost::posix_time::ptime startTime, lastStateWrite;
    bool ok = true; // false for good once a scan has failed
    boost::filesystem::path stateFolder;
    std::wstring sourceFolder, destFolder;
    std::unique_ptr<ISyncCopyHandler> copyHandler;
};

} // namespace Daxel
