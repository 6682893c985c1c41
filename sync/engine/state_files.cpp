// The lists are what tells a deleted file from one that another device has made: whatever they know and nobody finds
// any more was deleted, on the other side, too. So they may never know more than the disks. What the last cycle has
// deleted, renamed or copied since they were written stands in the journal of steps, and is made good at the next
// start. A list that is missing is made anew from what is alike on both sides. And lists that belong together are
// replaced one by one but only once all of them are whole: what the second one still lacks, the first one forgets.

#include "engine/state_files.h"

#include "engine/content_hashes.h"
#include "engine/engine_log.h"
#include "engine/interrupted_run.h"
#include "engine/pair_parts.h"
#include "engine/reading.h"
#include "engine/recorded_files.h"
#include "engine/replacement.h"
#include "engine/root_folders.h"
#include "engine/step_journal.h"
#include "support/clock.h"
#include "support/path_relations.h"
#include "support/process_exit.h"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <array>
#include <cerrno>
#include <deque>
#include <fcntl.h>
#include <unistd.h>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Daxel {

namespace {

// A folder's id is made of its time, so that one made anew under an old name isn't taken for the old one.
void refreshRenameIds(Tree& source)
{
    for (auto& [key, entry] : source.states)
        if (std::wstring const path(pathOf(key)); entry.isFolder() && source.setFolderRenameId(path))
            entry.hash = L'+' + source.getFolderRenameId(path);
}

// What only one state list knows, neither knows.
void forgetWhatOneListKnows(PairParts& pair)
{
    auto const forgetIn = [](Tree& tree, Tree const& other) {
        std::erase_if(tree.states, [&](auto const& state) {
            auto const& [path, entry] = state;
            std::wstring const key = keyBelow(tree.folder, pathOf(path), entry.isFolder());
            std::wstring const counterpart = other.pathFor(key, entry.isFolder());
            if (other.records(counterpart, entry.isFolder()))
                return false;
            // The two copies that a conflict leaves have no counterparts.
            return !key.ends_with(conflictExtension) || ItemVersion::at(counterpart);
        });
    };
    forgetIn(pair.source, pair.dest);
    forgetIn(pair.dest, pair.source);
}

// Files that have come back with their folder look as if nobody had touched them.
bool mayHaveMoved(Tree const& tree, std::wstring const& folder, std::time_t since)
{
    return folder.size() > tree.folder.size() && (ItemVersion::at(folder).statusTime.tv_sec >= since ||
                                                  mayHaveMoved(tree, folder.substr(0, folder.rfind(L'/')), since));
}

// Steps that nobody has noted can have deleted a file on both sides, and it was brought back on one of them since, or
// with its folder, perhaps under a new name. That isn't a deletion on the other one; only a file that nobody has
// touched has been there all the time.
void forgetWhatMayBeBack(PairParts& pair)
{
    boost::system::error_code unknown;
    std::time_t const written = boost::filesystem::last_write_time(pair.stateFiles.list(true), unknown);
    for (Tree* const tree : pair.trees()) {
        Tree const& other = pair.otherThan(*tree);
        std::erase_if(tree->states, [&](auto const& state) {
            auto const& [path, entry] = state;
            std::wstring const counterpart = other.counterpartOf(*tree, path, false);
            if (entry.isFolder() || !other.records(counterpart, false) || ItemVersion::at(counterpart) ||
                pair.innerDisks.isOutOfReach(tree->changeKey(path, false)))
                return false;
            ItemVersion const now = ItemVersion::at(path);
            return !now || !isUntouched(now, entry.seen) ||
                   mayHaveMoved(*tree, path.substr(0, path.rfind(L'/')), written);
        });
    }
}

// Whether the lists still tell which of the two has changed. A plain file may have made room for another one, which has
// got its old text since.
bool isAnyKnown(PairParts const& pair, std::wstring const& plain, ItemVersion const& now, std::wstring const& container,
                ItemVersion const& other)
{
    return isUntouched(now, pair.source.states.at(plain).seen) ||
           isAsRecorded(container, other, pair.dest.states.at(container));
}

// A program may have given a changed file its old date back, and many files share a whole second. But a large file
// would have to be read to its end, and a damaged container tells nothing of its text: there an exact date has to do.
bool areAlike(Reading const& plain, Reading const& container)
{
    timespec const &a = plain.version.time, &b = container.version.time;
    bool const isDateExact = isSameTime(a, b) && a.tv_nsec != 0 && b.tv_nsec != 0;
    return (isDateExact && !(plain.checkSum && container.checkSum)) || container.hasTextOf(plain);
}

// Records what is alike on both sides and unknown to the lists in the first folder of the queue, and queues its
// folders.
void recordWhatIsAlike(PairParts& pair, std::deque<std::wstring>& folders)
{
    Tree &source = pair.source, &dest = pair.dest;
    FolderListing listing(nativeFromWide(folders.front()), folders.front() == source.folder);
    // Asked for one by one, "makefile" would be there as well on a disk that takes letters of either case.
    std::wstring const otherFolder = dest.counterpartOf(source, folders.front(), true);
    std::unordered_set<std::string> const others = quickListing(nativeFromWide(otherFolder));
    bool const isMarked = StepJournal::isMarked(pair.gapMark());
    while (auto const entry = listing.next()) {
        ProcessExit::interruptionPoint();
        bool const isFolder = entry->version.kind == ItemKind::folder;
        std::wstring const path = folders.front() + L'/' + wideFromNative(entry->name);
        if (isFolder)
            folders.push_back(path);
        else if (entry->version.kind != ItemKind::file || path.ends_with(containerExtension))
            continue;
        std::wstring const counterpart = dest.counterpartOf(source, path, isFolder);
        if (!others.contains(nativeFromWide(lastComponent(counterpart)) + (isFolder ? "/" : "")))
            continue;
        ItemVersion const other = ItemVersion::at(counterpart);
        if (source.records(path, isFolder) && dest.records(counterpart, isFolder) &&
            (isFolder || isAnyKnown(pair, path, entry->version, counterpart, other)))
            continue;
        // After steps that nobody has noted, the container may be a copy of what the user has replaced since, even by
        // an older file. Then dates don't tell which of two texts is the newer one.
        if (isMarked && !isFolder && other.kind == ItemKind::file) {
            source.states[path] = StateEntry::dated();
            dest.states[counterpart] = StateEntry::undated();
        }
        if (other.kind != entry->version.kind || !isSameTime(other.time, entry->version.time))
            continue;
        Reading const here(source, path, *pair.copyHandler), there(dest, counterpart, *pair.copyHandler);
        if (!isFolder && !areAlike(here, there))
            continue;
        source.setState(here);
        dest.setState(there);
    }
}

void compareFolders(PairParts& pair)
{
    std::wstring const& root = pair.source.folder;
    std::deque<std::wstring> folders{root};
    for (; !folders.empty(); folders.pop_front()) {
        try {
            recordWhatIsAlike(pair, folders);
        } catch (boost::filesystem::filesystem_error const& error) {
            // One folder that can't be read is compared once it can; without the root there is nothing to go by.
            if (folders.front() == root)
                throw;
            SYNCPAIR_DEBUG("stateMissingIndex() %s", error.what());
        }
    }
}

// False when a folder isn't there. Only what the lists know tells that its disk is missing, so they stay as they are.
bool makeGoodUnnotedSteps(PairParts& pair)
{
    // The mark lies there, too.
    if (!identifyRoot(pair.source, pair.roots))
        return false;
    if (!StepJournal::isMarked(pair.gapMark()))
        return true;
    if (!identifyRoot(pair.dest, pair.roots))
        return false;
    pair.lookForInnerDisks();
    forgetWhatMayBeBack(pair);
    compareFolders(pair);
    pair.dirty = true;
    return true;
}

// The lines are in the order of the paths, which isn't quite that of the keys.
void writeList(StateList const& list, std::ostream& out)
{
    std::vector<StateList::value_type const*> entries;
    for (auto const& entry : list)
        entries.push_back(&entry);
    std::ranges::stable_sort(entries, {}, [](auto const* entry) { return pathOf(entry->first); });
    for (auto const* const entry : entries)
        out << stateLine(entry->first, entry->second);
}

constexpr std::string_view endOfSeen = "whole";

void readSeen(PairParts& pair)
{
    std::ifstream lines = readerOf(pair.stateFiles.seen());
    bool isWhole = false;
    for (std::string line; std::getline(lines, line); isWhole = line == endOfSeen)
        for (Tree* const tree : pair.trees())
            readSeenLine(line, tree->states);
    if (!isWhole)
        return;
    // The rest has changed since the lists were written.
    for (Tree* const tree : pair.trees())
        for (auto& [path, entry] : tree->states)
            entry.hasOnlyTime = false;
}

void saveDiskOf(std::wstring const& folder)
{
    int const descriptor = open(nativeFromWide(folder).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0)
        return;
    syncfs(descriptor);
    ::close(descriptor);
}

} // namespace

std::ifstream readerOf(boost::filesystem::path const& file)
{
    std::ifstream reader(file.native(), std::ios::binary);
    if (!reader.is_open() && errno != ENOENT && errno != ENOTDIR)
        throw boost::filesystem::filesystem_error("Could not read the state", file,
                                                  {errno, boost::system::system_category()});
    reader.exceptions(std::ios::badbit);
    return reader;
}

std::uint64_t checkSumOfLists(boost::filesystem::path const& source, boost::filesystem::path const& dest)
{
    std::uint64_t const high = checkSumOfFile(source.native()).value_or(0);
    return high << 32 | checkSumOfFile(dest.native()).value_or(0);
}

bool isStateMissing(PairParts const& pair)
{
    auto const isEmptyFolder = [](std::wstring const& folder) {
        return boost::filesystem::is_directory(folder) && boost::filesystem::is_empty(folder);
    };
    if (boost::filesystem::exists(pair.stateFiles.list(false)) && boost::filesystem::exists(pair.stateFiles.list(true)))
        return false;
    return !isEmptyFolder(pair.source.folder) || !isEmptyFolder(pair.dest.folder);
}

bool loadStateFromDisk(PairParts& pair)
{
    Replacement::finishInterrupted(pair.stateFiles.list(false), pair.stateFiles.list(true));
    for (Tree* const tree : pair.trees()) {
        tree->states.clear();
        tree->missed = {.since = {}, .isFirstLook = true};
        std::ifstream lines = readerOf(pair.stateFiles.list(tree->isEncrypted));
        for (std::string line; std::getline(lines, line);)
            readStateLine(line, tree->folder, tree->states);
    }
    readSeen(pair);
    replaySteps(pair);
    recordNotedCopies(pair);
    bool const isWhole = makeGoodUnnotedSteps(pair);
    forgetWhatOneListKnows(pair);
    return isWhole;
}

void stateMissingIndex(PairParts& pair)
{
    for (Tree* const tree : pair.trees()) {
        tree->states.clear();
        tree->missed = {};
    }
    pair.lookForInnerDisks();
    compareFolders(pair);
    recordNotedCopies(pair);
    if (!pair.source.states.empty())
        writeStateListsIfPossible(pair);
}

void writeStateLists(PairParts& pair)
{
    forgetWhatOneListKnows(pair);
    refreshRenameIds(pair.source);
    // A root that can't be seen just now stays noted as it was.
    for (Tree const* const tree : pair.trees())
        if (FolderIdentity const found = identifyRoot(*tree, pair.roots))
            pair.roots[tree->isEncrypted] = found;
    StateFiles const& files = pair.stateFiles;
    if (files.folder().empty()) {
        pair.lastStateWrite = localTime();
        pair.dirty = false;
        return;
    }

    Replacement seen(files.seen()), rootsFile(files.roots()), sourceList(files.list(false)), destList(files.list(true));
    for (Tree const* const tree : pair.trees()) {
        FolderIdentity const& root = pair.roots[tree->isEncrypted];
        rootsFile.stream() << root.fileSystem << ' ' << root.inode << '\n';
        for (auto const& [path, entry] : tree->states)
            seen.stream() << seenLine(path, entry);
    }
    rootsFile.stream() << pair.roots[0].born << ' ' << pair.roots[1].born << '\n';
    seen.stream() << endOfSeen << '\n';
    writeList(pair.source.states, sourceList.stream());
    writeList(pair.dest.states, destList.stream());
    std::array const replacements{&rootsFile, &sourceList, &destList};
    seen.finish();
    std::ranges::for_each(replacements, &Replacement::finish);
    if (boost::filesystem::exists(files.steps()))
        pair.journal().noteLists(checkSumOfLists(sourceList.beside(), destList.beside()));
    // What was seen goes first. Each line holds for the old lists, too, and no list is ever without it.
    if (seen.isNew())
        seen.putInPlace();
    // A file that can't be copied looks new in every cycle. That alone mustn't keep the disks busy all day.
    if (std::ranges::any_of(replacements, &Replacement::isNew)) {
        // A power cut takes back what the disks haven't saved yet, for half a minute or longer. What only the lists
        // still knew would count as deleted, and go from the other tree, too.
        std::vector<std::wstring> disks = pair.innerDisks.folders();
        disks.insert(disks.end(), {pair.source.folder, pair.dest.folder, files.folder().wstring()});
        std::ranges::for_each(disks, saveDiskOf);
        rootsFile.putInPlace();
        sourceList.putInPlace();
        destList.putInPlace(true);
        pair.lastStateWrite = localTime();
    }
    boost::system::error_code missing;
    boost::filesystem::remove(files.steps(), missing);
    if (StepJournal::isMarked(pair.gapMark()))
        boost::filesystem::remove(pair.gapMark(), missing);
    pair.dirty = false;
}

void writeStateListsIfPossible(PairParts& pair)
{
    try {
        writeStateLists(pair);
    } catch (boost::filesystem::filesystem_error const& error) {
        SYNCPAIR_ERROR("Going on with the state in memory: %s", error.what());
        pair.putNotification(L"ERROR", L"STL exception, check logs");
        pair.dirty = true;
    }
}

} // namespace Daxel
