#include "engine/engine_log.h"
#include "engine/folder_deletion.h"
#include "engine/pair_parts.h"
#include "engine/reading.h"
#include "engine/recorded_files.h"
#include "support/path_relations.h"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Daxel {

namespace {

// Adds what the owner lacks, and nothing for anybody else.
void removeReadOnlyAttribute(std::wstring const& path, ItemVersion const& item, mode_t rights)
{
    if (!item || item.kind == ItemKind::link || (item.rights & rights) == rights)
        return;
    if (chmod(nativeFromWide(path).c_str(), item.rights | rights) != 0)
        SYNCPAIR_DEBUG("removeReadOnlyAttribute() chmod() failed");
}

// Trying again won't help: a container's name is longer than that of its file, and one tree can hold a file where the
// other has a folder of that name.
bool hasNoPlace(std::wstring const& path)
{
    struct stat status;
    return lstat(nativeFromWide(path).c_str(), &status) != 0 && (errno == ENAMETOOLONG || errno == ENOTDIR);
}

// Pauses for each of many files that the disk refuses would hold up all others for hours.
bool mayHelpToWait(boost::system::error_code const& error)
{
    switch (error.value()) {
    case ENOSPC:
    case EDQUOT:
    case EROFS:
    case EACCES:
    case EPERM:
    case EFBIG:
    // Many disks made for other systems take no colons and question marks, and some answer that there is no such file.
    case EINVAL:
    case ENOENT:
        return false;
    default:
        return true;
    }
}

void touch(Tree const& tree, std::wstring const& folder, std::time_t time)
{
    timespec const times[] = {{0, UTIME_OMIT}, {time, 0}};
    if (!passesThroughLink(tree.folder, folder) &&
        utimensat(AT_FDCWD, nativeFromWide(folder).c_str(), times, AT_SYMLINK_NOFOLLOW) != 0)
        SYNCPAIR_DEBUG("touch() failed for %s", nativeFromWide(folder).c_str());
}

// What the lists get to know of a file that was copied, or of its copy. Saved since, it looks new to the next scan. A
// large one needn't be read to its end when it's certain that this was copied.
StateEntry entryAfterCopy(Reading const& now, StateEntry const& copied, bool isCertain = false)
{
    if (!isCertain && now.checkSumOfAll() != copied.checkSum)
        return copied;
    StateEntry entry = now.stateEntry();
    entry.time = std::min(entry.time, copied.time); // a cloud client may have dated it anew
    entry.checkSum = copied.checkSum;
    return entry;
}

} // namespace

bool PairParts::mayReplace(std::wstring const& path, ItemVersion const& item) const
{
    for (Tree const* const tree : trees())
        if (item.kind == ItemKind::file && liesIn(tree->folder, path))
            return tree->isAsKnown(path, item);
    return true;
}

std::optional<PairParts::Copy> PairParts::doCopy(std::wstring const& source, std::wstring const& destination, int tries)
{
    SYNCPAIR_DEBUG("doCopy()");
    Tree const &from = treeOf(source), &to = treeOf(destination);
    std::optional<ItemKind> firstKind;
    for (;; sleepWithCheck(4, 1000)) {
        // Looked at before each attempt: the user may have saved either of them during the pause.
        Copy copy{Reading(from, source, *copyHandler), {}};
        ItemVersion const& here = copy.original.version;
        ItemVersion const there = ItemVersion::at(destination);
        ItemKind const kind = here.kind;
        if (!here || kind != firstKind.value_or(kind)) {
            SYNCPAIR_DEBUG("doCopy() File not found: %s", nativeFromWide(source).c_str());
            return std::nullopt;
        }
        firstKind = kind;
        if (from.isLeftAlone(source, kind) || to.isLeftAlone(destination, there.kind) || (there && there.kind != kind))
            return std::nullopt;
        if (!there && hasNoPlace(destination)) {
            SYNCPAIR_DEBUG("doCopy() There is no place for %s: %s", nativeFromWide(destination).c_str(),
                           strerror(errno));
            return std::nullopt;
        }
        if (there && kind == ItemKind::folder)
            return copy;
        if (!mayReplace(destination, there))
            return std::nullopt;
        try {
            if (kind == ItemKind::folder) {
                copyHandler->copyDir(source, destination);
                return copy;
            }
            removeReadOnlyAttribute(destination, there, S_IRUSR | S_IWUSR);
            removeReadOnlyAttribute(source, here, S_IRUSR);
            // That the engine has just made it writable is no reason to leave it alone.
            ItemVersion const writable = ItemVersion::at(destination);
            if (writable != there)
                return std::nullopt;
            copyHandler->mayReplace = [this, writable](std::wstring const& target) {
                ItemVersion const now = ItemVersion::at(target);
                return isUntouched(now, writable) || mayReplace(target, now);
            };
            if (liesIn(to.folder, destination))
                journal().noteCopy(destination, copy.original.checkSum);
            if (!copyHandler->copyFile(source, destination)) {
                SYNCPAIR_DEBUG("copyHandler->copyFile() failed for %s", nativeFromWide(source).c_str());
                return std::nullopt;
            }
            copy.text = copyHandler->lastCopy();
            bool const isEncrypted = !from.isEncrypted;
            SYNCPAIR_INFO("{ST}\t%s\t%s", isEncrypted ? "encrypt" : "decrypt", nativeFromWide(source).c_str());
            putNotification(L"SYNC", std::wstring(isEncrypted ? L"Copied (encrypted) " : L"Copied (decrypted) ")
                                         .append(lastComponent(source))
                                         .append(L" successfully."));
            return copy;
        } catch (boost::system::system_error const& error) {
            SYNCPAIR_DEBUG("doCopy() %s", error.what());
            SYNCPAIR_DEBUG("doCopy() File access issue: %s", nativeFromWide(source).c_str());
            if (--tries <= 0 || kind == ItemKind::folder || !mayHelpToWait(error.code()))
                return std::nullopt;
        } catch (std::exception const& error) { // no memory, or a host's own
            SYNCPAIR_ERROR("doCopy() %s: %s", nativeFromWide(source).c_str(), error.what());
            return std::nullopt;
        }
    }
}

void PairParts::carryParents(Tree& from, std::wstring const& path, Tree& to)
{
    std::wstring const folder = path.substr(0, path.rfind(L'/'));
    std::wstring const target = to.counterpartOf(from, folder, true);
    if (folder == from.folder || ItemVersion::at(target))
        return;
    carryParents(from, folder, to);
    if (std::optional<Copy> const copy = doCopy(folder, target, 1))
        recordCopy(from, folder, to, target, *copy);
}

void PairParts::recordCopy(Tree& from, std::wstring const& source, Tree& to, std::wstring const& target,
                           Copy const& copy)
{
    auto const& [original, copied] = copy;
    if (original.version.kind == ItemKind::folder) {
        touch(to, target, original.version.time.tv_sec);
        from.states[stateKey(source, true)] = original.stateEntry();
        StateEntry& made = to.states[stateKey(target, true)] = Reading(to, target, *copyHandler).stateEntry();
        if (made.hash.empty()) // gone already, and only what is recorded can be missed
            made.hash = L"+";
        return;
    }
    // All that is certain if the disk fails now.
    StateEntry const text = StateEntry::dated(copied.source.time.tv_sec, copied.checkSum);
    from.states[source] = to.states[target] = text;
    // The handler may have waited for the file to rest, and copied what was saved meanwhile.
    bool const isSame = isUntouched(ItemVersion::at(source), original.version);
    Reading const here = isSame ? original : Reading(from, source, *copyHandler);
    from.states[source] = entryAfterCopy(here, text, isUntouched(here.version, copied.source));
    to.states[target] = entryAfterCopy(Reading(to, target, *copyHandler), text);
}

Deletion PairParts::doDelete(std::wstring const& path, bool isFolder)
{
    SYNCPAIR_DEBUG("doDelete() %s", nativeFromWide(path).c_str());
    Tree const& tree = treeOf(path);
    if (!liesIn(tree.folder, path) || path == tree.folder)
        return Deletion::refused;
    ItemVersion const item = ItemVersion::at(path);
    if (item.kind != (isFolder ? ItemKind::folder : ItemKind::file)) {
        SYNCPAIR_DEBUG("doDelete() failed deletion");
        return Deletion::done;
    }
    if (innerDisks.mustStay(tree.changeKey(path, isFolder)))
        return Deletion::postponed;
    if (tree.isLeftAlone(path, item.kind))
        return Deletion::done;
    unsigned long removed = 1;
    StepJournal const journal = this->journal();
    try {
        if (isFolder) {
            removeReadOnlyAttribute(path, item, S_IRWXU);
            FolderDeletion deletion(tree, journal);
            if (Deletion const outcome = deletion.remove(path); outcome != Deletion::done)
                return outcome;
            removed = deletion.removedItems();
        } else {
            journal.noteDeletion(path);
            // On a busy disk the note can take seconds, and somebody may have saved the file meanwhile. Then the
            // deletion is forgotten, which comes to the same as one that was done.
            bool const isKnown = tree.isAsKnown(path, ItemVersion::at(path));
            int const error = !isKnown || unlink(nativeFromWide(path).c_str()) == 0 ? 0 : errno;
            journal.noteOutcome(error == 0);
            if (!isKnown)
                return Deletion::postponed;
            if (error != 0)
                throw boost::filesystem::filesystem_error("Could not delete", path,
                                                          {error, boost::system::system_category()});
        }
    } catch (boost::filesystem::filesystem_error const& error) {
        SYNCPAIR_ERROR("doDelete() error: %s", error.what());
        return Deletion::refused;
    }
    SYNCPAIR_INFO("doDelete() deleted %lu items", removed);
    SYNCPAIR_INFO("{ST}\tdelete\t%s", nativeFromWide(path).c_str());
    putNotification(L"SYNC", std::wstring(L"Deleted ").append(lastComponent(path)));
    return Deletion::done;
}

} // namespace Daxel
