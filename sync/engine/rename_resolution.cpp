#include "engine/cycle_steps.h"
#include "engine/engine_log.h"
#include "engine/pair_parts.h"
#include "engine/recorded_files.h"
#include "support/md5_helper.h"
#include "support/path_relations.h"
#include "support/process_exit.h"

#include <sys/stat.h>

#include <optional>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Daxel {

namespace {

// An item that vanished from one tree and appeared in it under another name is renamed in the other tree too, instead
// of being deleted and copied anew. What isn't done here stays in the sync list: the sync resolution copies and
// deletes.
class RenameResolution {
public:
    RenameResolution(PairParts& pair, Tree& tree1, Tree& tree2) : pair_(pair), tree1_(tree1), tree2_(tree2) {}

    // Under another name they tell that a file was moved, not saved.
    void noteMissedFiles()
    {
        tree1_.missed.texts.clear();
        tree1_.missed.numbers.clear();
        for (auto const& entry : tree1_.changes) {
            auto const state = tree1_.states.find(entry.second.fullPath);
            if (state == tree1_.states.end())
                continue;
            StateEntry const& known = state->second;
            if (!known.hash.empty())
                tree1_.missed.texts.insert(known.hash);
            if (known.seen.inode != 0 && known.seen.inode != entry.second.version.inode)
                tree1_.missed.numbers.emplace(known.seen.inode, known.seen.statusTime);
        }
    }

    void run(bool isFile)
    {
        RenameCandidates const& renames = isFile ? tree1_.fileRenames : tree1_.folderRenames;
        for (auto const& deletion : renames.deletions()) {
            ProcessExit::interruptionPoint();
            std::wstring const added = renames.getRenameHashAdd(deletion.hash);
            if (added.empty()) {
                refuse(deletion.name, isFile ? "nothing new has its text" : "no new folder has its rename id");
                continue;
            }
            goOnAfterFailure([&] { isFile ? renameFile(deletion.name, added) : renameFolder(deletion.name, added); });
        }
    }

    void hashChangedFiles()
    {
        if (!tree1_.fileRenames.isAnythingDeleted())
            return;
        for (auto const& entry : tree1_.changes) {
            ProcessExit::interruptionPoint();
            SyncObject const& change = entry.second;
            if (change.deletion || change.isFolder || tree1_.isStray(change))
                continue;
            goOnAfterFailure([&] {
                std::wstring const hash = tree1_.generateFileHash(change.fullPath);
                hasAnyMovedOn_ |= hash.empty();
                changedHashes_.insert(hash);
                if (!tree1_.records(change.fullPath, false))
                    tree1_.fileRenames.putRenameHashAdd(hash, change.fullPath);
            });
        }
        // One of them may have come to a deleted file's place from elsewhere before its folder was renamed.
        for (std::wstring const& path : broughtAlong_)
            goOnAfterFailure([&] {
                if (!isUnchanged(tree1_, path))
                    changedHashes_.insert(tree1_.generateFileHash(path));
            });
    }

    // What has got another name wasn't deleted: any save under the old one is newer.
    void dateRenamedFiles()
    {
        for (auto& entry : tree1_.changes) {
            SyncObject& change = entry.second;
            if (!change.deletion || change.isFolder)
                continue;
            std::wstring const& hash = change.recorded.hash;
            // Without a hash it had gone right after it was copied there, and nobody knows where to.
            if (hash.empty() || hasAnyMovedOn_ || changedHashes_.contains(hash) || isKnownElsewhere(hash))
                change.timestamp = 0;
        }
    }

private:
    template <class Step>
    static void goOnAfterFailure(Step const& step)
    {
        try {
            step();
        } catch (std::exception const& error) {
            SYNCPAIR_ERROR("STL exception in resolveRename: %s", error.what());
        }
    }

    // People ask why an item that they have only renamed was copied anew.
    static bool refuse(std::wstring const& path, char const* reason)
    {
        SYNCPAIR_DEBUG("resolveRename() %s counts as deleted, not renamed: %s", nativeFromWide(path).c_str(), reason);
        return false;
    }

    static bool isStillThere(std::wstring const& path, ItemKind kind)
    {
        return ItemVersion::at(path).kind == kind && !isSpelledOtherwise(nativeFromWide(path));
    }

    static bool hasOnlyNewName(std::wstring const& old, ItemVersion const& renamed, ItemKind kind)
    {
        if (isStillThere(old, kind))
            return refuse(old, "the old name is in use again");
        return renamed.kind == kind || refuse(old, "the new name has gone again");
    }

    void renameFolder(std::wstring const& deleted, std::wstring const& added)
    {
        std::wstring const from = afterEarlierRenames(deleted);
        if (from == added) // it went along with its parent
            return;
        ItemVersion const folder = ItemVersion::at(added);
        if (!hasOnlyNewName(from, folder, ItemKind::folder) || !renameCounterpart(from, added, folder))
            return;
        tree1_.updateStateListByParent(from, added, true);
        renamed_.emplace_back(from, added);
        SYNCPAIR_INFO("Renamed %s", nativeFromWide(counterpart(added, true)).c_str());

        tree1_.purgeSyncListByPrefix(tree1_.changeKey(deleted, true));
        // What the folder has brought along isn't new. What came into it from elsewhere is, and may have been renamed.
        std::erase_if(tree1_.changes, [&](auto const& entry) {
            SyncObject const& change = entry.second;
            if (change.deletion || !liesIn(added, change.fullPath) || !tree1_.records(change.fullPath, change.isFolder))
                return false;
            if (!change.isFolder)
                broughtAlong_.push_back(change.fullPath);
            return true;
        });
        tree1_.fileRenames.purgeDeletionsByPrefix(deleted);
    }

    void renameFile(std::wstring const& deleted, std::wstring const& added)
    {
        ItemVersion const file = ItemVersion::at(added);
        auto const change = tree1_.changes.find(tree1_.changeKey(deleted, false));
        bool const isRenamed =
            (change != tree1_.changes.end() || refuse(deleted, "its disk is missing")) &&
            hasOnlyNewName(deleted, file, ItemKind::file) &&
            (isSameFile(change->second, file) ||
             refuse(deleted, "only the beginnings of the texts are surely equal")) &&
            // The counterpart is another version, which mustn't get the new name as well.
            (tree1_.keptVersions(deleted, tree2_).empty() || refuse(deleted, "a conflict has left two versions")) &&
            renameCounterpart(deleted, added, file);
        if (!isRenamed)
            return;
        tree1_.delState(deleted, false);
        tree1_.states[added] = change->second.recorded;
        SYNCPAIR_INFO("Renamed %s", nativeFromWide(deleted).c_str());
        SYNCPAIR_INFO("{ST}\trename\t%s", nativeFromWide(deleted).c_str());
        tree1_.changes.erase(change);
        tree1_.changes.erase(tree1_.changeKey(added, false));
    }

    // Equal hashes say little about large files: only their beginnings were compared.
    static bool isSameFile(SyncObject const& deletion, ItemVersion const& added)
    {
        StateEntry const& known = deletion.recorded;
        return added.size < Md5Helper::MaxHashReadSize() ||
               (known.seen ? added == known.seen : added.time.tv_sec == known.time);
    }

    // The new name may have been copied already, in the cycle in which it appeared.
    bool isKnownElsewhere(std::wstring const& hash)
    {
        if (!presentHashes_) {
            presentHashes_.emplace();
            for (auto const& [path, entry] : tree1_.states) {
                if (!tree1_.missed.texts.contains(entry.hash))
                    continue;
                auto const change = tree1_.changes.find(tree1_.changeKey(pathOf(path), entry.isFolder()));
                if (change == tree1_.changes.end() || !change->second.deletion)
                    presentHashes_->insert(entry.hash);
            }
        }
        return presentHashes_->contains(hash);
    }

    // What was saved since is another text, and must not take the name.
    static bool isUnchanged(Tree const& tree, std::wstring const& path)
    {
        auto const state = tree.states.find(path);
        return state != tree.states.end() && isAsRecorded(path, ItemVersion::at(path), state->second);
    }

    bool renameCounterpart(std::wstring const& from, std::wstring const& to, ItemVersion const& renamed)
    {
        bool const isFolder = renamed.kind == ItemKind::folder;
        std::wstring const otherFrom = counterpart(from, isFolder), otherTo = counterpart(to, isFolder);
        if (!pair_.copyHandler->mayRename(otherFrom, otherTo))
            return refuse(from, "the new place has other keys or is shared with others");
        ItemVersion const before = ItemVersion::at(otherFrom), after = ItemVersion::at(otherTo);
        bool const canMove = before.kind == renamed.kind && !after && (isFolder || isUnchanged(tree2_, otherFrom));
        // The last run may have been ended between the renaming and the writing of the state.
        bool const wasMoved =
            !before && after.kind == renamed.kind && (isFolder || after.time.tv_sec == renamed.time.tv_sec);
        if (!canMove && !wasMoved)
            return refuse(from, after                         ? "the new name is taken in the other folder"
                                : before.kind != renamed.kind ? "the other folder hasn't got it"
                                                              : "it was saved in the other folder, too");
        if (canMove)
            makeParents(from, to);
        if (!wasMoved && !pair_.renameHandler(otherFrom, otherTo))
            return refuse(from, "the other folder's item couldn't be moved");
        pair_.putNotification(L"SYNC", std::wstring(L"Renamed ").append(lastComponent(from)));
        tree2_.updateStateListByParent(otherFrom, otherTo, isFolder);
        return true;
    }

    // A folder that another device has renamed is made anew here, while its files move. Whom the old one kept out, the
    // new one doesn't let in.
    void makeParents(std::wstring const& from, std::wstring const& to)
    {
        std::wstring const former = folderOf(from), folder = folderOf(to);
        if (folder == tree1_.folder || ItemVersion::at(counterpart(folder, true)))
            return;
        bool const isRenamed = former != tree1_.folder && !ItemVersion::at(former);
        if (isRenamed)
            makeParents(former, folder);
        pair_.carryParents(tree1_, to, tree2_);
        if (isRenamed)
            keepOthersOut(counterpart(former, true), counterpart(folder, true));
    }

    static std::wstring folderOf(std::wstring const& path) { return path.substr(0, path.rfind(L'/')); }

    static void keepOthersOut(std::wstring const& former, std::wstring const& folder)
    {
        ItemVersion const old = ItemVersion::at(former), made = ItemVersion::at(folder);
        unsigned int const excess = made.rights & ~old.rights & (S_IRWXG | S_IRWXO);
        if (old.kind == ItemKind::folder && made.kind == ItemKind::folder && excess != 0 &&
            chmod(nativeFromWide(folder).c_str(), made.rights & ~excess) != 0)
            SYNCPAIR_DEBUG("keepOthersOut() chmod() failed for %s", nativeFromWide(folder).c_str());
    }

    std::wstring counterpart(std::wstring const& path, bool isFolder) const
    {
        return tree2_.counterpartOf(tree1_, path, isFolder);
    }

    std::wstring afterEarlierRenames(std::wstring path) const
    {
        for (auto const& [from, to] : renamed_)
            if (liesIn(from, path))
                path.replace(0, from.size(), to);
        return path;
    }

    PairParts& pair_;
    Tree& tree1_;
    Tree& tree2_;
    std::vector<std::pair<std::wstring, std::wstring>> renamed_; // folders of the first tree
    std::vector<std::wstring> broughtAlong_;                     // files in them
    std::unordered_set<std::wstring> changedHashes_; // also of known files: another one may have taken their place
    std::optional<std::unordered_set<std::wstring>> presentHashes_; // of missed texts, once it's needed
    bool hasAnyMovedOn_ = false; // a new file had gone again, and may have been any of those that are missing
};

} // namespace

void resolveRename(PairParts& pair, Tree& tree1, Tree& tree2)
{
    pair.phase = tree1.isEncrypted ? 3 : 2;
    SYNCPAIR_DEBUG("resolveRename() %s", nativeFromWide(tree1.folder).c_str());
    RenameResolution resolution(pair, tree1, tree2);
    resolution.noteMissedFiles();
    resolution.run(false);
    resolution.hashChangedFiles();
    resolution.run(true);
    resolution.dateRenamedFiles();
    tree1.fileRenames = tree1.folderRenames = {};
}

} // namespace Daxel
