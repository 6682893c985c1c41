#include "engine/sync_pair.h"

#include "engine/engine_log.h"
#include "engine/root_folders.h"
#include "support/clock.h"
#include "support/path_relations.h"
#include "support/private_folder.h"

#include <algorithm>

namespace Daxel {

namespace {

// Entries of a scan between two pauses of a second.
constexpr int scanPauseEvery = 500;

// Somebody may be in the middle of something: a tree is scanned until a pass finds nothing more, but not for ever.
template <class Pause>
void scanUntilQuiet(SyncPair& pair, Tree const& tree, int mostPasses, Pause const& pauseAfter)
{
    tree.changes.clear();
    pair.renameHashesClear(tree.folder);
    for (int pass = 1;; ++pass) {
        SyncPair::ScanResult found = pair.scanForUpdates(tree, scanPauseEvery);
        SyncPair::ScanResult const deletions = pair.scanForDeletes(tree, scanPauseEvery);
        found.deleted = deletions.deleted;
        found.foldersDeleted = deletions.foldersDeleted;
        int const changes = found.changed + found.deleted + found.foldersAdded + found.foldersDeleted;
        SYNCPAIR_DEBUG("scanUntilQuiet() pass=%d, changes=%d, records=%zu", pass, changes, tree.changes.size());
        if (changes == 0 || pass == mostPasses)
            return;
        pair.sleepWithCheck(1, pauseAfter(pass, found, changes));
    }
}

} // namespace

log4cplus::Logger const& syncPairLogger()
{
    static log4cplus::Logger const& logger = *new log4cplus::Logger(Log::logger("SYNCPAIR"));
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
    setFolder(sourceFolder, folder);
    SYNCPAIR_DEBUG("setSourceFolder() %s", nativeFromWide(sourceFolder).c_str());
}

void SyncPair::setDestFolder(std::wstring const& folder)
{
    setFolder(destFolder, folder);
    SYNCPAIR_DEBUG("setDestFolder() %s", nativeFromWide(destFolder).c_str());
}

void SyncPair::setFolder(std::wstring& current, std::wstring const& folder)
{
    std::wstring path = absoluteFolder(folder);
    if (path == current)
        return;
    current = std::move(path);
    // The lists speak of the former place, where by now everything may be missing. The user may have moved both
    // folders, so they are compared only when the next cycle begins.
    mustCompare = mustCompare || !srcStateList.empty() || !destStateList.empty();
    dirty = dirty || mustCompare;
    for (Tree const& tree : {sourceTree(), destTree()}) {
        tree.states.clear();
        tree.changes.clear();
        renameHashesClear(tree.folder);
    }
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
    PrivateFolder::clearAbandoned(tempFolder);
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
    bool const isMissing = mustCompare || isStateMissing();
    if (!isMissing)
        loadStateFromDisk();
    // An empty list tells that its folder is new.
    if (isMissing || srcStateList.empty() || destStateList.empty() ||
        isRestored(sourceTree(), readNotedRoots(notedRootsFile())))
        stateMissingIndex();
    mustCompare = false;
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
    if (mustCompare)
        initState();
    scanUntilQuiet(*this, sourceTree(), 6, [](int, ScanResult const& found, int changes) {
        // Whoever moves folders about isn't done yet.
        bool const foldersMove = found.foldersAdded != 0 || found.foldersDeleted != 0;
        return foldersMove ? std::min(1500L + 500L * changes, 6000L) : 1500L;
    });
    resolveRename(sourceTree(), destTree());
}

void SyncPair::scanDestChanges()
{
    if (mustCompare)
        initState();
    scanUntilQuiet(*this, destTree(), 3, [](int pass, ScanResult const&, int) { return 1000L * pass; });
    resolveRename(destTree(), sourceTree());
}

void SyncPair::lookForInnerDisks()
{
    for (std::wstring const& key : innerDisks.look(stateFile(L"_disks.txt"), {sourceTree(), destTree()})) {
        // An earlier pass may have seen changes there.
        purgeSyncListByPrefix(key, srcSyncList);
        purgeSyncListByPrefix(key, destSyncList);
        SYNCPAIR_ERROR("A disk has come or gone: left alone until its files are there: %s",
                       nativeFromWide(key).c_str());
        putNotification(L"ERROR", std::wstring(L"Is a disk missing? Left alone: ").append(lastComponent(key)));
    }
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
