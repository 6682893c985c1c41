#include "engine/cycle_steps.h"
#include "engine/engine_log.h"
#include "engine/pair_parts.h"
#include "engine/recorded_files.h"
#include "engine/root_folders.h"
#include "support/clock.h"
#include "support/file_copies.h"
#include "support/path_relations.h"
#include "support/process_exit.h"

#include <algorithm>
#include <array>
#include <cwchar>
#include <sys/stat.h>
#include <tuple>
#include <utility>

namespace Daxel {

namespace {

constexpr int copyTries = 5;
constexpr std::time_t secondsBetweenStateWrites = 60;

ItemKind kindOf(SyncObject const& change)
{
    return change.isFolder ? ItemKind::folder : ItemKind::file;
}

MovedFile identityOf(ItemVersion const& file)
{
    return {file.time.tv_sec, file.time.tv_nsec, file.size};
}

// What the scans saw may be minutes old by now. So a change is carried over only as far as both sides still are what
// the scans or the state lists know. The rest waits for the next cycle, and its state entries stay as they are.
class SyncResolution {
public:
    SyncResolution(PairParts& pair, Tree& tree1, Tree& tree2) : pair_(pair), tree1_(tree1), tree2_(tree2) {}

    // Whether the other tree has a change of the same item. A plain file that strayed into the encrypted tree shares a
    // container's key: then each of the two changes goes its own way.
    bool isChangedInBoth(std::wstring const& key, SyncObject const& change) const
    {
        auto const other = tree2_.changes.find(key);
        return other != tree2_.changes.end() && other->second.fullPath == tree2_.pathFor(key, change.isFolder) &&
               change.fullPath == tree1_.pathFor(key, change.isFolder);
    }

    void resolve(SyncObject const& change) { carryAlone(tree1_, change, tree2_); }

    void resolve(SyncObject change1, SyncObject change2)
    {
        dateByText(tree1_, change1);
        dateByText(tree2_, change2);
        change1.isUndated |= wasMoved(tree1_, change1);
        change2.isUndated |= wasMoved(tree2_, change2);
        bool const isAnyBack = tree1_.isBack(change1) || tree2_.isBack(change2);
        if (!isAnyBack && holdsKnownText(change1, change2))
            return carryAlone(tree2_, change2, tree1_);
        if (!isAnyBack && holdsKnownText(change2, change1))
            return carryAlone(tree1_, change1, tree2_);
        // Also if the copy fails: missed anew, the item would seem to have been deleted after it was saved.
        if (isAnyBack || isOutdated(change1, change2) || isOutdated(change2, change1)) {
            tree1_.delState(change1.fullPath, change1.isFolder);
            tree2_.delState(change2.fullPath, change2.isFolder);
        }
        if (isAnyBack) {
            tree1_.noteReturn(change1);
            tree2_.noteReturn(change2);
            return;
        }
        std::time_t const lead = leadOf(change1, change2);
        if (lead == 0)
            settleSameSecond(change1, change2);
        else if (lead > 0)
            carryAlone(tree1_, change1, tree2_);
        else
            carryAlone(tree2_, change2, tree1_);
    }

    // After each change, whatever came of it.
    void noteUnfinishedMove(Tree& tree, SyncObject const& change)
    {
        if (change.deletion || change.isFolder)
            return;
        auto const state = tree.states.find(change.fullPath);
        ItemVersion const now = ItemVersion::at(change.fullPath);
        if (now && state != tree.states.end() && isAsRecorded(change.fullPath, now, state->second))
            return;
        if (!now || change.isUndated || wasMoved(tree, change))
            tree.missed.movedFiles.insert(identityOf(change.version));
    }

    // A folder stays as long as anything in it has changed. What was deleted from it has gone one by one since.
    void removeEmptiedFolders()
    {
        isLastAttempt_ = true;
        for (std::vector<KeptFolder> folders = std::move(keptFolders_); !folders.empty(); folders.pop_back()) {
            KeptFolder const& kept = folders.back();
            carryOver(*kept.from, kept.deletion, *kept.to);
        }
    }

private:
    struct KeptFolder {
        Tree* from;
        SyncObject deletion;
        Tree* to;
    };

    // Cloud clients date what they download as they like, but a container knows when its text was saved.
    void dateByText(Tree const& tree, SyncObject& change) const
    {
        if (!tree.isEncrypted || change.deletion || change.isFolder || tree.isStray(change))
            return;
        std::optional<timespec> const time = pair_.copyHandler->savedAt(change.fullPath);
        if (!time)
            return;
        change.timestamp = time->tv_sec;
        // A program there may have given the file its old date back, and that didn't arrive either.
        auto const known = tree.states.find(change.fullPath);
        change.isUndated |= known != tree.states.end() && change.timestamp <= known->second.time;
    }

    // Another device has saved or encrypted once more what both sides had already. Nobody has to give way to that.
    bool holdsKnownText(SyncObject const& container, SyncObject const& plain) const
    {
        if (container.deletion || container.isFolder || liesIn(pair_.source.folder, container.fullPath))
            return false;
        auto const known = pair_.source.states.find(plain.fullPath);
        return known != pair_.source.states.end() && known->second.checkSum &&
               known->second.checkSum == pair_.copyHandler->checkSumOf(container.fullPath);
    }

    // A text that was in another place before has brought its own time along.
    bool wasMoved(Tree const& tree, SyncObject const& change) const
    {
        if (change.deletion || change.isFolder)
            return false;
        return tree.missed.movedFiles.contains(identityOf(change.version)) || hadOtherName(tree, change) ||
               (!tree.missed.texts.empty() && tree.missed.texts.contains(tree.generateFileHash(change.fullPath)));
    }

    // Disks give a deleted file's number to a new one at once, but that is younger.
    static bool hadOtherName(Tree const& tree, SyncObject const& change)
    {
        auto const missed = tree.missed.numbers.find(change.version.inode);
        if (missed == tree.missed.numbers.end())
            return false;
        timespec const born = birthOf(nativeFromWide(change.fullPath)), &seen = missed->second;
        return std::tie(born.tv_sec, born.tv_nsec) <= std::tie(seen.tv_sec, seen.tv_nsec);
    }

    // By how much a change is newer than the other one: 0 when nobody can tell.
    static std::time_t leadOf(SyncObject const& change, SyncObject const& other)
    {
        if (change.isUndated || other.isUndated)
            return other.deletion - change.deletion;
        return change.timestamp - other.timestamp;
    }

    static bool isOutdated(SyncObject const& deletion, SyncObject const& save)
    {
        return deletion.deletion && !save.deletion && leadOf(deletion, save) <= 0;
    }

    // Whatever has changed on the other side gives way.
    void carryAlone(Tree& from, SyncObject const& change, Tree& to)
    {
        if (!carryOver(from, change, to))
            reportFailure(change);
    }

    // False only for a failure that the user should hear of.
    bool carryOver(Tree& from, SyncObject const& change, Tree& to)
    {
        std::wstring const target = to.counterpartOf(from, change.fullPath, change.isFolder);
        if (!change.isFolder && !carryKeptVersions(from, change.fullPath, to)) {
            if (!from.isStuck(from.changeKey(change.fullPath, false), change))
                return false;
            // One that is damaged mustn't hold up the file for good. Seen anew, it's copied once it can be.
            for (std::wstring const& copy : from.keptVersions(change.fullPath, to))
                from.delState(copy, false);
        }
        if (!change.deletion)
            return copy(from, change, to, target);
        if (from.isBack(change))
            from.noteReturn(change);
        else
            remove(from, change, to, target);
        return true;
    }

    // Before the version in the other tree is replaced or deleted: this copy is all that is left of it then. False when
    // one is still to come.
    bool carryKeptVersions(Tree& from, std::wstring const& path, Tree& to)
    {
        return std::ranges::all_of(from.keptVersions(path, to), [&](std::wstring const& copy) {
            std::wstring const counterpart = to.counterpartOf(from, copy, false);
            std::optional<PairParts::Copy> const made = pair_.doCopy(copy, counterpart, copyTries);
            if (made)
                pair_.recordCopy(from, copy, to, counterpart, *made);
            return made.has_value();
        });
    }

    void remove(Tree& from, SyncObject const& deletion, Tree& to, std::wstring const& target)
    {
        Deletion const outcome = pair_.doDelete(target, deletion.isFolder);
        if (outcome != Deletion::done) {
            if (deletion.isFolder)
                keptFolders_.push_back({&from, deletion, &to});
            if (outcome == Deletion::refused && (isLastAttempt_ || !deletion.isFolder))
                reportRefusedDeletion(from, deletion);
            // Forgotten, a deletion that met a save can't look newer than that in the next cycle.
            if (deletion.isFolder || pair_.mayReplace(target, ItemVersion::at(target)))
                return;
        }
        from.delState(deletion.fullPath, deletion.isFolder);
        to.delState(target, deletion.isFolder);
    }

    bool copy(Tree& from, SyncObject const& change, Tree& to, std::wstring const& target)
    {
        ItemVersion const here = ItemVersion::at(change.fullPath);
        ItemVersion there = ItemVersion::at(target);
        if (here.kind != kindOf(change) || from.isLeftAlone(change.fullPath, here.kind) ||
            to.isLeftAlone(target, there.kind))
            return true;
        bool const hasReplaced = removeOtherKind(from, change, to);
        if (!hasReplaced && !makeRoom(from, change, to, target, there.kind))
            return true;
        if (hasReplaced || (there && there.kind != kindOf(change)))
            there = ItemVersion::at(target);
        if (!pair_.mayReplace(target, there))
            return !isNameTaken(from, change, target);
        pair_.carryParents(from, change.fullPath, to);
        std::optional<PairParts::Copy> const made = pair_.doCopy(change.fullPath, target, copyTries);
        if (!made && from.isStray(change) && !ItemVersion::at(change.fullPath)) {
            // It has moved. The container of its name may have been deleted in favour of it, and mustn't be missed.
            from.delState(from.pathFor(from.changeKey(change.fullPath, false), false), false);
            to.delState(target, false);
            return true;
        }
        if (!made && from.isStray(change) && isCloudClients(from.folder, change.fullPath))
            return true;
        if (!made)
            // It may have been saved or deleted during the copy.
            return !pair_.mayReplace(target, ItemVersion::at(target)) || !ItemVersion::at(change.fullPath);
        pair_.recordCopy(from, change.fullPath, to, target, *made);
        return true;
    }

    // By another file, for good: the disk takes letters of either case, and that one hasn't just got this name.
    static bool isNameTaken(Tree const& from, SyncObject const& change, std::wstring const& target)
    {
        auto const isOldName = [&](auto const& entry) {
            return entry.second.deletion && wcscasecmp(entry.second.fullPath.c_str(), change.fullPath.c_str()) == 0;
        };
        return isSpelledOtherwise(nativeFromWide(target)) && std::ranges::none_of(from.changes, isOldName);
    }

    // Where a file has replaced a folder of its name, or the reverse, the old item's counterpart has to make room. It
    // stays when somebody has just changed it, or put something into it. False when there was none.
    bool removeOtherKind(Tree& from, SyncObject const& change, Tree& to)
    {
        std::wstring const key = keyBelow(from.folder, change.fullPath, change.isFolder);
        SyncObject const old{true, 0, from.pathFor(key, !change.isFolder), !change.isFolder};
        std::wstring const oldTarget = to.pathFor(key, old.isFolder);
        auto const state = to.states.find(stateKey(oldTarget, old.isFolder));
        if (state == to.states.end() || from.isBack(old))
            return false;
        // A scan may know a save that couldn't be carried over yet.
        ItemVersion const there = ItemVersion::at(oldTarget);
        if (there.kind == ItemKind::file &&
            (!isAsRecorded(oldTarget, there, state->second) || !carryKeptVersions(from, old.fullPath, to)))
            return false;
        remove(from, old, to, oldTarget);
        // A folder that holds news stays. Seen anew, it gets its place beside the file.
        if (old.isFolder)
            to.states.erase(stateKey(oldTarget, true));
        return true;
    }

    // One device has a file and the other a folder of that name, and nobody has deleted either. The file gets a name of
    // its own. False when that was the change itself: it's carried over once a scan has seen the new name.
    bool makeRoom(Tree& from, SyncObject const& change, Tree& to, std::wstring const& target, ItemKind there)
    {
        if (change.isFolder && there == ItemKind::file)
            giveOwnName(keyBelow(to.folder, target, false));
        if (change.isFolder || there != ItemKind::folder || from.isStray(change))
            return true;
        giveOwnName(keyBelow(from.folder, change.fullPath, false));
        return false;
    }

    void giveOwnName(std::wstring const& key)
    {
        std::wstring const newKey = conflictPath(key);
        for (Tree* const tree : {&tree1_, &tree2_}) {
            std::wstring const file = tree->pathFor(key, false), renamed = tree->pathFor(newKey, false);
            if (ItemVersion::at(file).kind != ItemKind::file)
                continue;
            if (!pair_.renameHandler(file, renamed))
                return;
            tree->updateStateListByParent(file, renamed, false);
        }
    }

    void settleSameSecond(SyncObject const& change1, SyncObject const& change2)
    {
        if (change1.deletion && change2.deletion) {
            tree1_.delState(change1.fullPath, change1.isFolder);
            tree2_.delState(change2.fullPath, change2.isFolder);
            return;
        }
        if (change1.deletion)
            copy(tree2_, change2, tree1_, change1.fullPath);
        else if (change2.deletion)
            copy(tree1_, change1, tree2_, change2.fullPath);
        else if (change1.isFolder)
            copy(tree1_, change1, tree2_, change2.fullPath);
        if (!change1.isFolder && pair_.isFileConflictCopy(change1, change2))
            keepBothVersions(change1, change2);
    }

    // Each tree keeps its own version and gets the other one beside it.
    void keepBothVersions(SyncObject const& change1, SyncObject const& change2)
    {
        std::wstring path1 = change1.fullPath, path2 = change2.fullPath;
        Reading const kept1(tree1_, path1, *pair_.copyHandler), kept2(tree2_, path2, *pair_.copyHandler);
        std::vector<std::wstring> const copies = pair_.copyHandler->conflictCopy(path1, path2);
        if (copies.size() != 2) {
            reportFailure(change1);
            return;
        }
        std::wstring const copy2 = pair_.copyHandler->handleExtension(copies[0]),
                           copy1 = pair_.copyHandler->handleExtension(copies[1]);
        recordKeptVersion(tree1_, kept1, copy1);
        recordKeptVersion(tree2_, kept2, copy2);
        recordSecondVersion(tree1_, copy2, kept2, tree2_);
        recordSecondVersion(tree2_, copy1, kept1, tree1_);
    }

    // The container of a plain file's own name holds the other version. Only that of the copy tells its check sum.
    void recordKeptVersion(Tree& tree, Reading const& kept, std::wstring const& copy)
    {
        tree.setState(kept);
        if (!tree.isEncrypted)
            tree.states[kept.path].checkSum = pair_.copyHandler->checkSumOf(copy);
    }

    // It stays on its own side. One that was there already may look new, or deleted on the other side.
    void recordSecondVersion(Tree& tree, std::wstring const& copy, Reading const& original, Tree& other)
    {
        tree.states[copy] = StateEntry::dated(original.version.time.tv_sec);
        if (Reading const now(tree, copy, *pair_.copyHandler); now.hasTextOf(original))
            tree.setState(now);
        other.delState(other.counterpartOf(tree, copy, false), false);
        for (Tree* const side : {&tree, &other})
            side->changes.erase(tree.changeKey(copy, false));
    }

    // Once, since it may stay like that for good.
    void reportRefusedDeletion(Tree& from, SyncObject const& deletion)
    {
        std::wstring const key = from.changeKey(deletion.fullPath, deletion.isFolder);
        if (!from.isStuck(key, deletion))
            pair_.putNotification(L"ERROR",
                                  std::wstring(L"Could not delete ").append(lastComponent(deletion.fullPath)));
        from.stuck[key] = deletion;
    }

    void reportFailure(SyncObject const& change)
    {
        Tree& tree = pair_.treeOf(change.fullPath);
        tree.stuck[tree.changeKey(change.fullPath, change.isFolder)] = change;
        pair_.putNotification(L"ERROR", std::wstring(L"Could not copy ").append(lastComponent(change.fullPath)));
    }

    PairParts& pair_;
    Tree& tree1_;
    Tree& tree2_;
    std::vector<KeptFolder> keptFolders_;
    bool isLastAttempt_ = false; // to delete folders
};

// A disk that was unmounted leaves an empty folder behind. What is copied there would be missed once the disk is back.
class RootWatch {
public:
    explicit RootWatch(PairParts const& pair) : trees_(pair.trees())
    {
        for (Tree const* const tree : trees_) {
            places_[tree->isEncrypted] = placeOf(*tree);
            roots_[tree->isEncrypted] = identifyRoot(*tree, pair.roots);
        }
    }

    // Asked before each step: as long as the paths lead to the same place, that is enough.
    bool areThere() const
    {
        return std::ranges::all_of(trees_, [this](Tree const* tree) {
            FolderIdentity const& root = roots_[tree->isEncrypted];
            Place const place = placeOf(*tree);
            return root && ((place && place == places_[tree->isEncrypted]) || identifyRoot(*tree, roots_) == root);
        });
    }

private:
    using Place = std::optional<std::pair<dev_t, ino_t>>;

    static Place placeOf(Tree const& tree)
    {
        struct stat status;
        if (stat(nativeFromWide(tree.folder).c_str(), &status) != 0)
            return std::nullopt;
        return std::pair(status.st_dev, status.st_ino);
    }

    std::array<Tree const*, 2> const trees_;
    std::array<Place, 2> places_;
    NotedRoots roots_;
};

} // namespace

void resolveSync(PairParts& pair, Tree& tree1, Tree& tree2)
{
    pair.phase = tree1.isEncrypted ? 5 : 4;
    SYNCPAIR_DEBUG("resolveSync() %s, records=%zu", nativeFromWide(tree1.folder).c_str(), tree1.changes.size());
    RootWatch const roots(pair);
    SyncResolution resolution(pair, tree1, tree2);
    std::time_t nextStateWrite = Clock::now() + secondsBetweenStateWrites;
    int number = 0;
    auto const goOnAfterFailure = [](auto const& step) {
        try {
            step();
        } catch (std::exception const& error) {
            SYNCPAIR_ERROR("Unknown exception in resolveSync: %s", error.what());
        }
    };
    for (auto const& record : tree1.changes) {
        std::wstring const& key = record.first;
        SyncObject const& change = record.second;
        ProcessExit::interruptionPoint();
        if (++number % 25 == 0)
            Clock::sleep(std::chrono::milliseconds(1));
        if (!roots.areThere())
            break;
        // A first cycle can take hours. If it's ended on the way, what it has carried over mustn't look new: files that
        // were deleted since would come back.
        if (Clock::now() >= nextStateWrite) {
            goOnAfterFailure([&] { writeStateLists(pair); });
            pair.dirty = true;
            nextStateWrite = Clock::now() + secondsBetweenStateWrites;
        }
        // Copied now, a file would lie below the disk once that is back, and count as deleted.
        if (pair.innerDisks.isLost(tree1.pathFor(key, true)) || pair.innerDisks.isLost(tree2.pathFor(key, true)))
            continue;
        bool const isChangedInBoth = resolution.isChangedInBoth(key, change);
        goOnAfterFailure([&] {
            if (isChangedInBoth)
                resolution.resolve(change, tree2.changes.at(key));
            else
                resolution.resolve(change);
        });
        goOnAfterFailure([&] {
            resolution.noteUnfinishedMove(tree1, change);
            if (isChangedInBoth)
                resolution.noteUnfinishedMove(tree2, tree2.changes.at(key));
        });
        // Even after a failure: taken for itself, the other change would win.
        if (isChangedInBoth)
            tree2.changes.erase(key);
    }
    if (roots.areThere()) {
        goOnAfterFailure([&] { resolution.removeEmptiedFolders(); });
    } else {
        SYNCPAIR_ERROR("resolveSync() a folder has vanished");
        pair.ok = false;
    }
}

} // namespace Daxel
