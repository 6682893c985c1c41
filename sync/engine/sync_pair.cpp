#include "engine/sync_pair.h"

#include "engine/engine_log.h"
#include "engine/root_folders.h"
#include "support/clock.h"
#include "support/path_relations.h"

#include <algorithm>

namespace Daxel {

namespace {

// Entries of a scan between two pauses of a second.
constexpr int scanPauseEvery = 500;

constexpr int lastSourcePass = 5;
constexpr int lastDestPass = 2;

} // namespace

log4cplus::Logger const& syncPairLogger()
{
    static log4cplus::Logger const logger = Log::logger("SYNCPAIR");
    return logger;
}

SyncPair::SyncPair() : startTime(localTime()), lastStateWrite(startTime)
{
    Log::init();
}

void SyncPair::setStatePath(std::wstring const& folder)
{
    stateFolder = absoluteFolder(folder);
    SYNCPAIR_DEBUG("setStatePath() stateFolder = %s", stateFolder.c_str());
    setStateFilePaths();
}

void SyncPair::setSourceFolder(std::wstring const& folder)
{
    sourceFolder = absoluteFolder(folder);
    SYNCPAIR_DEBUG("setSourceFolder() %s", nativeFromWide(sourceFolder).c_str());
}

void SyncPair::setDestFolder(std::wstring const& folder)
{
    destFolder = absoluteFolder(folder);
    SYNCPAIR_DEBUG("setDestFolder() %s", nativeFromWide(destFolder).c_str());
}

void SyncPair::setTempFolder(std::wstring const& folder)
{
    tempFolder = absoluteFolder(folder);
}

void SyncPair::setSyncCopyHandler(ISyncCopyHandler* handler)
{
    copyHandler.reset(handler);
}

void SyncPair::initState()
{
    if (!areSeparateFolders(sourceFolder, destFolder)) {
        SYNCPAIR_ERROR("initState() the folders aren't set, or one holds the other: %s, %s",
                       nativeFromWide(sourceFolder).c_str(), nativeFromWide(destFolder).c_str());
        putNotification(L"ERROR", L"STL exception, check logs");
        ok = false;
        // Unset folders hold nothing that a later step could touch.
        sourceFolder.clear();
        destFolder.clear();
        return;
    }
    if (isStateMissing())
        stateMissingIndex();
    else
        loadStateFromDisk();
}

void SyncPair::syncCycle()
{
    // The host waits between two cycles only when the last one has ended, however it did.
    struct EndOfCycle {
        int& phase;
        ~EndOfCycle() { phase = 7; }
    } const end{phase};

    phase = 9;
    scanSrcChanges();
    scanDestChanges();
    if (!ok)
        return;
    syncChanges();
    syncEnd();
}

void SyncPair::scanSrcChanges()
{
    srcSyncList.clear();
    renameHashesClear(sourceFolder);
    for (int pass = 0;; ++pass) {
        ScanResult const updates = scanForUpdates(sourceTree(), scanPauseEvery);
        ScanResult const deletes = scanForDeletes(sourceTree(), scanPauseEvery);
        int const changes = updates.changed + updates.foldersAdded + deletes.deleted + deletes.foldersDeleted;
        SYNCPAIR_DEBUG("scanSrcChanges() changes=%d, records=%zu", changes, srcSyncList.size());
        if (changes == 0 || pass == lastSourcePass)
            break;
        // Whoever moves folders about isn't done yet.
        bool const foldersMove = updates.foldersAdded != 0 || deletes.foldersDeleted != 0;
        sleepWithCheck(1, foldersMove ? std::min(1500L + 500L * changes, 6000L) : 1500L);
    }
    resolveRename(sourceTree(), destTree());
}

void SyncPair::scanDestChanges()
{
    destSyncList.clear();
    renameHashesClear(destFolder);
    for (int pass = 0;; ++pass) {
        ScanResult const updates = scanForUpdates(destTree(), scanPauseEvery);
        ScanResult const deletes = scanForDeletes(destTree(), scanPauseEvery);
        int const changes = updates.changed + updates.foldersAdded + deletes.deleted + deletes.foldersDeleted;
        SYNCPAIR_DEBUG("scanDestChanges() changes=%d, records=%zu", changes, destSyncList.size());
        if (changes == 0 || pass == lastDestPass)
            break;
        sleepWithCheck(1, 1000L * (pass + 1));
    }
    resolveRename(destTree(), sourceTree());
}

void SyncPair::syncChanges()
{
    // After a failed scan nobody knows what was deleted and what only couldn't be seen.
    if (!ok)
        return;
    resolveSync(sourceTree(), destTree());
    resolveSync(destTree(), sourceTree());
    writeState();
}

void SyncPair::syncEnd()
{
    phase = 7;
    srcSyncList.clear();
    destSyncList.clear();
}

bool SyncPair::isSrcFolder(std::wstring const& path) const
{
    return liesIn(sourceFolder, path);
}

} // namespace Daxel
