/*
 * Finds what has changed in one tree since its state list was made, and enters it in the tree's
 * changes. The scan for updates walks the disk and looks items up in the list; the scan for
 * deletions walks the list and looks items up on the disk. Both check the root's identity, since a
 * wrong folder would make everything look new or deleted, and clear pair.ok if it fails. What an
 * earlier pass has entered stays as it is. Stuck changes are entered too, but not counted in the
 * result.
 */
#include "engine/cycle_steps.h"
#include "engine/engine_log.h"
#include "engine/ignored_files.h"
#include "engine/pair_parts.h"
#include "engine/recorded_files.h"
#include "engine/root_folders.h"
#include "support/clock.h"
#include "support/path_relations.h"
#include "support/process_exit.h"

#include <boost/filesystem/exception.hpp>

#include <deque>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Daxel {

namespace {

// Goes through the tree breadth first, with a queue of folders still to be read. An object is good
// for one run, as its counts aren't reset.
class UpdateScan {
public:
    UpdateScan(PairParts& pair, Tree& tree, int pauseEvery) : pair_(pair), tree_(tree), pauseEvery_(pauseEvery) {}

    ScanResult run()
    {
        if (!identifyRoot(tree_, pair_.roots)) {
            fail(tree_.folder, std::runtime_error("The folder isn't there, or another one is in its place"));
            return found_;
        }
        keepsFileNumbers_ = keepsFileNumbers(tree_.folder);
        // Has to come before the first folder is read, because scanFolder asks which inner disks
        // are out of reach.
        pair_.lookForInnerDisks();
        // Links are left out, so no folder can come twice.
        for (folders_ = {tree_.folder}; !folders_.empty(); folders_.pop_front()) {
            ProcessExit::interruptionPoint();
            try {
                // The callee holds a reference to the front while it appends subfolders. A deque
                // keeps such references valid, a vector wouldn't, and the front is popped only
                // after the handlers have used it, too.
                scanFolder(folders_.front());
            } catch (boost::filesystem::filesystem_error const& error) {
                // A folder that was deleted before its turn is a matter for the scan for deletions.
                bool const isGone = error.code() == boost::system::errc::no_such_file_or_directory ||
                                    error.code() == boost::system::errc::not_a_directory;
                // Programs that have run wild nest folders until no path leads there. All others can go on.
                bool const isTooDeep = error.code() == boost::system::errc::filename_too_long;
                // A path that is too long is reported but leaves pair.ok alone, and a vanished
                // subfolder is passed over. A vanished root is a failure.
                if (isTooDeep)
                    pair_.putNotification(L"ERROR",
                                          std::wstring(L"Could not copy ").append(lastComponent(folders_.front())));
                else if (!isGone || folders_.front() == tree_.folder)
                    fail(folders_.front(), error);
            } catch (std::exception const& error) {
                fail(folders_.front(), error);
            }
        }
        return found_;
    }

private:
    void scanFolder(std::wstring const& folder)
    {
        FolderListing listing(nativeFromWide(folder), folder == tree_.folder);
        while (auto const entry = listing.next()) {
            pause();
            if (isLeftOut(*entry, tree_.isEncrypted))
                continue;
            std::wstring path = folder;
            path += L'/';
            path += wideFromNative(entry->name);
            // Skipped before it is queued, so nothing below it is looked at either.
            if (entry->version.kind == ItemKind::folder && pair_.innerDisks.isOutOfReach(tree_.changeKey(path, true)))
                continue;
            // An item that can't be examined doesn't end the listing. A folder is queued even
            // then, and its path is moved away only once examine is done with it.
            try {
                examine(path, entry->version);
            } catch (boost::filesystem::filesystem_error const& error) {
                SYNCPAIR_DEBUG("scanForUpdates() %s", error.what());
            }
            if (entry->version.kind == ItemKind::folder)
                folders_.push_back(std::move(path));
        }
    }

    void examine(std::wstring const& path, ItemVersion version)
    {
        // Compared, they would have all files read whenever the disk is plugged in.
        if (!keepsFileNumbers_)
            version.inode = 0;
        bool const isFolder = version.kind == ItemKind::folder;
        // Built on demand: an unchanged file needs no key as long as no changes are waiting.
        auto const key = [&] { return tree_.changeKey(path, isFolder); };
        // An earlier pass has seen it.
        if (!tree_.changes.empty() && tree_.changes.contains(key()))
            return;
        SyncObject change{false, version.time.tv_sec, path, isFolder, version};
        // A plain folder that has just got its id is entered even if the list knows it. Further
        // down a known folder returns at once, and the new id would go unnoticed.
        if (isFolder && !tree_.isEncrypted && tree_.getFolderRenameId(path).empty() && tree_.setFolderRenameId(path)) {
            pair_.dirty = true;
            tree_.changes[key()] = change;
        }
        // Folders are listed with a slash at the end, so a folder that has taken the place of a
        // file of the same name is found to be new, not changed.
        auto const state = tree_.states.find(isFolder ? path + L'/' : path);
        bool const isKnown = state != tree_.states.end();
        if (isKnown && (isFolder || isUnchanged(path, version, state->second)))
            return;
        SYNCPAIR_DEBUG("scanForUpdates() %s %s", isKnown ? "UPDATE" : "ADD", nativeFromWide(path).c_str());
        // The date doesn't show that the text is newer. With 100 recorded, a changed file dated 90
        // or 100 is undated, one dated 101 isn't.
        change.isUndated = isKnown && version.time.tv_sec <= state->second.time;
        // Files are hashed when the renames are resolved, and only if there is anything to compare them with.
        if (isFolder && !tree_.isEncrypted)
            tree_.folderRenames.putRenameHashAdd(tree_.generateFileHash(path), path);
        std::wstring const name = key();
        if (!tree_.isStuck(name, change))
            ++(isFolder ? found_.foldersAdded : found_.changed);
        pair_.dirty = true;
        tree_.changes[name] = change;
    }

    bool isUnchanged(std::wstring const& path, ItemVersion const& version, StateEntry& entry)
    {
        // Taken before the file may be read. A later time would make a change during the reading
        // look older than the look.
        std::time_t const readAt = Clock::now();
        if (!isAsRecorded(path, version, entry))
            return false;
        // From now on what the disk says will tell, and the text needn't be read again.
        if (!isUntouched(version, entry.seen) && isSettled(version, readAt)) {
            noteLook(entry, version, readAt);
            pair_.dirty = true;
        }
        // Asked only once the plain file is known to be as recorded; otherwise the container's sum
        // would be noted for a different text.
        if (!tree_.isEncrypted && !entry.checkSum)
            noteCheckSum(path, entry);
        return true;
    }

    // The container knows it, as long as nobody has put another one in its place.
    void noteCheckSum(std::wstring const& path, StateEntry& entry)
    {
        std::wstring const container = pair_.dest.counterpartOf(tree_, path, false);
        ItemVersion const now = ItemVersion::at(container);
        auto const state = pair_.dest.states.find(container);
        // The container must be a file, be listed and be as recorded. If not, the sum stays empty
        // and a later scan tries again.
        if (now.kind != ItemKind::file || state == pair_.dest.states.end() ||
            !isAsRecorded(container, now, state->second))
            return;
        entry.checkSum = pair_.copyHandler->checkSumOf(container);
        // Set only when a sum was found. A container that yields none would otherwise have the
        // lists written after each scan.
        pair_.dirty |= entry.checkSum.has_value();
    }

    // The scan runs beside the user's work all day long.
    void pause()
    {
        ++entries_;
        // Entries that are left out count as well, since listing them takes the disk's time, too.
        // With pauseEvery_ at 100, entry 100 sleeps here and below, entry 110 just below.
        if (entries_ % pauseEvery_ == 0)
            sleepWithCheck(1, 1000);
        if (entries_ % 10 == 0)
            Clock::sleep(std::chrono::milliseconds(1));
    }

    // Doesn't throw, so the scan goes on with the next folder, but pair.ok stays false for whoever
    // reads the result.
    void fail(std::wstring const& folder, std::exception const& error)
    {
        SYNCPAIR_ERROR("Could not scan %s: %s", nativeFromWide(folder).c_str(), error.what());
        pair_.putNotification(L"ERROR", L"STL exception, check logs");
        pair_.ok = false;
    }

    PairParts& pair_;
    Tree& tree_;
    int const pauseEvery_;
    bool keepsFileNumbers_ = true;
    int entries_ = 0;
    std::deque<std::wstring> folders_;
    ScanResult found_;
};

// Tells which items of a state list are in their place, with one look at the disk for each folder.
class PresentItems {
public:
    // Paths have to come in ascending order. Sure only of a yes.
    bool contain(std::wstring_view path, bool isFolder)
    {
        std::wstring_view const parent = path.substr(0, path.rfind(L'/'));
        // The stack holds the listings of the folders that lead to the current one. After /r/a/x,
        // the path /r/b drops the listing of /r/a and uses that of /r again, without another look
        // at the disk.
        while (!folders_.empty() && !liesIn(folders_.back().path, parent))
            folders_.pop_back();
        if (folders_.empty() || folders_.back().path != parent)
            folders_.push_back({std::wstring(parent), quickListing(nativeFromWide(parent))});
        // Folders have a slash at the end in the listing, so a file in a folder's place doesn't
        // pass for it.
        return folders_.back().names.contains(nativeFromWide(lastComponent(path)) + (isFolder ? "/" : ""));
    }

private:
    struct Folder {
        std::wstring path;
        std::unordered_set<std::string> names;
    };
    std::vector<Folder> folders_; // each lies in the one before
};

// Collects deletions and times of its own, and hands them to the tree only after the root has
// proved the same before and after the walk. A disk that vanishes midway thus leaves the tree's
// changes and missed items untouched.
class DeletionScan {
public:
    DeletionScan(PairParts& pair, Tree& tree, int pauseEvery) : pair_(pair), tree_(tree), pauseEvery_(pauseEvery) {}

    ScanResult run()
    {
        FolderIdentity const root = identifyRoot(tree_, pair_.roots);
        int entries = 0;
        for (auto const& [stateKey, entry] : tree_.states) {
            std::wstring const path(pathOf(stateKey));
            ProcessExit::interruptionPoint();
            if (++entries % pauseEvery_ == 0)
                sleepWithCheck(1, 1000);
            try {
                if (isDeleted(path, entry.isFolder()))
                    noteDeletion(path, entry);
            } catch (boost::filesystem::filesystem_error const& error) {
                SYNCPAIR_DEBUG("scanForDeletes() %s", error.what());
            }
        }
        // A disk that was unmounted meanwhile has taken everything along.
        if (!root || identifyRoot(tree_, pair_.roots) != root) {
            SYNCPAIR_ERROR("The folder has vanished: %s", nativeFromWide(tree_.folder).c_str());
            pair_.ok = false;
            return {};
        }
        // Looked for after the walk, so that an inner disk that went away during it still keeps
        // its items from counting as deleted.
        pair_.lookForInnerDisks();
        std::erase_if(deletions_, [this](auto const& deletion) { return pair_.innerDisks.mustStay(deletion.first); });
        // Replaces the old times instead of adding to them. An item that has come back isn't among
        // the new ones, and should it vanish again, its time starts afresh.
        tree_.missed.since = std::move(missedSince_);
        tree_.missed.isFirstLook = false;
        return deliver();
    }

private:
    bool isDeleted(std::wstring const& path, bool isFolder)
    {
        // A folder's key comes before those of its contents, so whatever lies in the last deleted
        // folder is gone without a look.
        bool const wentAlong = !deletedFolder_.empty() && liesIn(deletedFolder_, path);
        // The listing is cheap but may be out of date, so its no is checked by lacks() before
        // anything counts as deleted.
        if (!wentAlong && (present_.contain(path, isFolder) || !tree_.lacks(path, isFolder)))
            return false;
        if (!wentAlong && isFolder)
            deletedFolder_ = path;
        return !IgnoredFiles::isMetadata(nativeFromWide(lastComponent(path)), ItemKind::none);
    }

    void noteDeletion(std::wstring const& path, StateEntry const& entry)
    {
        auto const earlier = tree_.missed.since.find(path);
        // The time of the first miss is kept: an item missed at 1000 and again at 1060 still has
        // 1000. On the first look nobody knows when it went, and it gets 0, which later scans
        // keep.
        std::time_t const since = earlier != tree_.missed.since.end() ? earlier->second
                                  : tree_.missed.isFirstLook          ? 0
                                                                      : Clock::now();
        missedSince_.emplace(path, since);
        bool const isFolder = entry.isFolder();
        std::wstring key = tree_.changeKey(path, isFolder);
        // A change that is already waiting under this key wins. The time was noted above all the
        // same, so it isn't lost while that change waits.
        if (!tree_.changes.contains(key))
            deletions_.try_emplace(std::move(key), SyncObject{true, since, path, isFolder, {}, entry});
    }

    ScanResult deliver()
    {
        ScanResult found;
        for (auto const& [key, deletion] : deletions_) {
            SYNCPAIR_DEBUG("scanForDeletes() DELETE %s, %s", nativeFromWide(deletion.fullPath).c_str(),
                           nativeFromWide(deletion.recorded.hash).c_str());
            // Files of both trees are offered as the old half of a rename, folders just from the
            // plain tree, as the scan for updates does with new ones.
            if (!deletion.isFolder)
                tree_.fileRenames.putRenameHashDel(deletion.recorded.hash, deletion.fullPath);
            else if (!tree_.isEncrypted)
                tree_.folderRenames.putRenameHashDel(deletion.recorded.hash, deletion.fullPath);
            if (!tree_.isStuck(key, deletion))
                ++(deletion.isFolder ? found.foldersDeleted : found.deleted);
            pair_.dirty = true;
        }
        // Comes last, because it moves the entries out of the list that the loop reads.
        tree_.changes.merge(deletions_);
        return found;
    }

    PairParts& pair_;
    Tree& tree_;
    int const pauseEvery_;
    PresentItems present_;
    std::wstring deletedFolder_; // the last one
    SyncList deletions_;
    std::unordered_map<std::wstring, std::time_t> missedSince_;
};

} // namespace

// The interval is used as a divisor in both scans, so it must not be 0.
ScanResult scanForUpdates(PairParts& pair, Tree& tree, int pauseEvery)
{
    SYNCPAIR_DEBUG("scanForUpdates() %s", nativeFromWide(tree.folder).c_str());
    pair.phase = tree.isEncrypted ? 1 : 0;
    return UpdateScan(pair, tree, pauseEvery).run();
}

ScanResult scanForDeletes(PairParts& pair, Tree& tree, int pauseEvery)
{
    SYNCPAIR_DEBUG("scanForDeletes() %s", nativeFromWide(tree.folder).c_str());
    pair.phase = tree.isEncrypted ? 1 : 0;
    return DeletionScan(pair, tree, pauseEvery).run();
}

} // namespace Daxel
