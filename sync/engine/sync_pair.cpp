#include "engine/sync_pair.h"

#include "engine/cycle_steps.h"
#include "engine/engine_log.h"
#include "engine/pair_parts.h"
#include "engine/recorded_files.h"
#include "engine/root_folders.h"
#include "support/clock.h"
#include "support/path_relations.h"
#include "support/private_folder.h"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <utility>
#include <vector>

namespace Daxel {

namespace {

using Knowledge = PairParts::Knowledge;

// Entries of a scan between two pauses of a second.
constexpr int scanPauseEvery = 500;

// Somebody may be in the middle of something: a tree is scanned until a pass finds nothing more, but not for ever.
template <class Pause>
void scanUntilQuiet(PairParts& pair, Tree& tree, int mostPasses, Pause const& pauseAfter)
{
    tree.changes.clear();
    tree.fileRenames = tree.folderRenames = {};
    tree.stuckBefore = std::exchange(tree.stuck, {});
    for (int pass = 1;; ++pass) {
        ScanResult found = scanForUpdates(pair, tree, scanPauseEvery);
        ScanResult const deletions = scanForDeletes(pair, tree, scanPauseEvery);
        found.deleted = deletions.deleted;
        found.foldersDeleted = deletions.foldersDeleted;
        int const changes = found.changed + found.deleted + found.foldersAdded + found.foldersDeleted;
        SYNCPAIR_DEBUG("scanUntilQuiet() pass=%d, changes=%d, records=%zu", pass, changes, tree.changes.size());
        if (changes == 0 || pass == mostPasses)
            return;
        sleepWithCheck(1, pauseAfter(pass, found, changes));
    }
}

void setFolder(PairParts& pair, Tree& changed, std::wstring const& folder)
{
    std::wstring path = absoluteFolder(folder);
    SYNCPAIR_DEBUG("setFolder() %s", nativeFromWide(path).c_str());
    if (path == changed.folder)
        return;
    changed.folder = std::move(path);
    // The lists speak of the former place, where by now everything may be missing. The user may have moved both
    // folders, so they are compared only when the next cycle begins.
    if (pair.knowledge == Knowledge::current) {
        pair.knowledge = Knowledge::outdated;
        pair.dirty = true;
    }
    for (Tree* const tree : pair.trees()) {
        tree->states.clear();
        tree->changes.clear();
        tree->fileRenames = tree->folderRenames = {};
    }
}

// Whoever comes second reads what the first one has written, once that one has ended its turn.
bool takeTurn(PairParts& pair)
{
    StateLock::Holder const holder = pair.stateLock.take(pair.stateFiles.lock());
    bool const wasElsewhere = pair.knowledge == Knowledge::elsewhere;
    if (holder != StateLock::Holder::self)
        pair.innerDisks = {};
    if (holder == StateLock::Holder::other)
        pair.knowledge = Knowledge::elsewhere;
    else if (wasElsewhere || (holder == StateLock::Holder::selfAgain && pair.knowledge == Knowledge::current))
        pair.knowledge = Knowledge::none;
    if (pair.knowledge == Knowledge::elsewhere && !wasElsewhere) {
        SYNCPAIR_ERROR("Another program keeps these folders in step: %s", pair.stateFiles.folder().c_str());
        pair.putNotification(L"ERROR", L"Another program keeps these folders in step");
    }
    return pair.knowledge != Knowledge::elsewhere;
}

void readOrRebuildState(PairParts& pair)
try {
    if (!takeTurn(pair))
        return;
    PrivateFolder::clearAbandoned(pair.tempFolder);
    Tree &source = pair.source, &dest = pair.dest;
    // A cloud client would send the plain copies away that lie in the temporary folder for a moment.
    if (!areSeparateFolders(source.folder, dest.folder) || holds(dest.folder, pair.tempFolder.wstring())) {
        SYNCPAIR_ERROR("initState() the folders aren't set, or one holds another: %s, %s, %s",
                       nativeFromWide(source.folder).c_str(), nativeFromWide(dest.folder).c_str(),
                       pair.tempFolder.c_str());
        pair.putNotification(L"ERROR", L"STL exception, check logs");
        pair.ok = false;
        // Unset folders hold nothing that a later step could touch.
        source.folder.clear();
        dest.folder.clear();
        return;
    }
    pair.roots = readNotedRoots(pair.stateFiles.roots());
    bool const isMissing = pair.knowledge == Knowledge::outdated || isStateMissing(pair);
    bool isRead = !isMissing && loadStateFromDisk(pair);
    // An empty list tells that its folder is new.
    if (isMissing || source.states.empty() || dest.states.empty() || isRestored(source, pair.roots) ||
        isRestored(dest, pair.roots)) {
        stateMissingIndex(pair);
        isRead = true;
    }
    pair.knowledge = isRead ? Knowledge::current : Knowledge::none;
} catch (...) {
    // Half a state would make the other half look deleted, or new.
    pair.ok = false;
    throw;
}

} // namespace

log4cplus::Logger const& syncPairLogger()
{
    static log4cplus::Logger const& logger = *new log4cplus::Logger(Log::logger("SYNCPAIR"));
    return logger;
}

SyncPair::SyncPair() : parts_(std::make_unique<PairParts>())
{
    Log::init();
}

SyncPair::~SyncPair() = default;

void SyncPair::setStatePath(std::wstring const& folder)
{
    StateFiles const files(absoluteFolder(folder));
    // A host may set the same one before each cycle, and nobody else may step in then.
    if (files.folder() != parts_->stateFiles.folder())
        parts_->stateLock.release();
    parts_->stateFiles = files;
    SYNCPAIR_DEBUG("setStatePath() %s", parts_->stateFiles.folder().c_str());
}

void SyncPair::setSourceFolder(std::wstring const& folder)
{
    setFolder(*parts_, parts_->source, folder);
}

void SyncPair::setDestFolder(std::wstring const& folder)
{
    setFolder(*parts_, parts_->dest, folder);
}

void SyncPair::setTempFolder(std::wstring const& folder)
{
    parts_->tempFolder = absoluteFolder(folder);
}

void SyncPair::setLogFolder(std::wstring const& folder)
{
    boost::system::error_code unreadable;
    if (boost::filesystem::exists(folder, unreadable))
        Log::init(boost::filesystem::path(folder));
}

void SyncPair::setSyncCopyHandler(ISyncCopyHandler* handler)
{
    parts_->copyHandler.reset(handler);
}

ISyncCopyHandler& SyncPair::copyHandler() const
{
    return *parts_->copyHandler;
}

void SyncPair::initState()
{
    readOrRebuildState(*parts_);
    parts_->stateLock.endTurn();
}

void SyncPair::syncCycle()
{
    // The host waits between two cycles only when the last one has ended, however it did.
    struct EndOfCycle {
        PairParts& pair;
        ~EndOfCycle()
        {
            pair.phase = 7;
            pair.stateLock.endTurn();
        }
    } const end{*parts_};

    parts_->phase = 9;
    scanSrcChanges();
    scanDestChanges();
    if (!parts_->ok)
        return;
    syncChanges();
    syncEnd();
}

void SyncPair::scanSrcChanges()
{
    // A host that has gone into the background or ended another pair with this state has lost the lock by that.
    if (!takeTurn(*parts_))
        return;
    if (parts_->knowledge != Knowledge::current)
        readOrRebuildState(*parts_);
    scanUntilQuiet(*parts_, parts_->source, 6, [](int, ScanResult const& found, int changes) {
        // Whoever moves folders about isn't done yet.
        bool const foldersMove = found.foldersAdded != 0 || found.foldersDeleted != 0;
        return foldersMove ? std::min(1500L + 500L * changes, 6000L) : 1500L;
    });
    resolveRename(*parts_, parts_->source, parts_->dest);
}

void SyncPair::scanDestChanges()
{
    // A cycle that has passed over the plain folder must not go by the other one alone.
    if (parts_->knowledge != Knowledge::current && parts_->knowledge != Knowledge::elsewhere)
        readOrRebuildState(*parts_);
    if (parts_->knowledge == Knowledge::elsewhere)
        return;
    scanUntilQuiet(*parts_, parts_->dest, 3, [](int pass, ScanResult const&, int) { return 1000L * pass; });
    resolveRename(*parts_, parts_->dest, parts_->source);
}

void SyncPair::syncChanges()
{
    // After a failed scan nobody knows what was deleted and what only couldn't be seen.
    if (!parts_->ok)
        return;
    resolveSync(*parts_, parts_->source, parts_->dest);
    resolveSync(*parts_, parts_->dest, parts_->source);
    writeState();
}

void SyncPair::writeState()
{
    parts_->phase = 6;
    if (parts_->dirty && parts_->ok && parts_->knowledge != Knowledge::elsewhere && parts_->stateLock.isMyTurnTheLast())
        writeStateLists(*parts_);
}

void SyncPair::syncEnd()
{
    parts_->phase = 7;
    for (Tree* const tree : parts_->trees())
        tree->changes.clear();
    parts_->stateLock.endTurn();
}

bool SyncPair::isOk() const
{
    return parts_->ok;
}

void SyncPair::putNotification(std::wstring const& type, std::wstring const& message)
{
    parts_->putNotification(type, message);
}

std::wstring SyncPair::getNotificationsJSON() const
{
    return notificationsAsJSON(parts_->notifications);
}

void SyncPair::clearNotifications()
{
    parts_->notifications.clear();
}

void SyncPair::renewContainers(std::wstring const& folder, std::function<void()> const& renew)
{
    Tree& dest = parts_->dest;
    auto const key = keyBehindLinks(dest.folder, folder);
    std::wstring const root = absoluteFolder(key ? dest.folder + *key : folder);
    std::vector<std::pair<std::wstring, ItemVersion>> unchanged;
    for (auto state = dest.states.lower_bound(root); state != dest.states.end(); ++state) {
        auto const& [path, entry] = *state;
        if (!path.starts_with(root))
            break;
        if (entry.isFolder() || !liesIn(root, path))
            continue;
        ItemVersion const now = ItemVersion::at(path);
        if (now.kind == ItemKind::file && isAsRecorded(path, now, entry))
            unchanged.emplace_back(path, now);
    }
    renew();
    bool isAnyNew = false;
    for (auto const& [path, before] : unchanged) {
        ItemVersion const now = ItemVersion::at(path);
        std::wstring hash = dest.generateFileHash(path);
        StateEntry& entry = dest.states[path];
        if (hash == entry.hash || !isSameTime(now.time, before.time))
            continue;
        entry.hash = std::move(hash);
        entry.seen = now;
        isAnyNew = true;
    }
    if (isAnyNew && parts_->knowledge != Knowledge::elsewhere && parts_->stateLock.isMyTurnTheLast())
        writeStateListsIfPossible(*parts_);
}

} // namespace Daxel
