#include "engine/state_files.h"

#include "engine/content_hashes.h"
#include "engine/copy_origin.h"
#include "engine/engine_log.h"
#include "engine/recorded_files.h"
#include "engine/replacement.h"
#include "engine/root_folders.h"
#include "engine/step_journal.h"
#include "engine/sync_pair.h"
#include "support/clock.h"
#include "support/path_relations.h"
#include "support/process_exit.h"

#include <boost/filesystem/fstream.hpp>
#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <array>
#include <charconv>
#include <cwchar>
#include <deque>
#include <fcntl.h>
#include <optional>
#include <unistd.h>
#include <unordered_set>
#include <utility>

namespace Daxel {

namespace {

std::optional<std::time_t> timeFromText(std::string_view text)
{
    std::time_t time = 0;
    auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), time);
    if (error != std::errc{} || end != text.data() + text.size())
        return std::nullopt;
    return time;
}

// A folder's id is made of its time, so that one made anew under an old name isn't taken for the old one.
void refreshRenameIds(SyncPair& pair)
{
    for (auto& [path, fields] : pair.srcStateList)
        if (recordsFolder(fields) && pair.setFolderRenameId(path))
            fields[1] = L'+' + pair.getFolderRenameId(path);
}

bool records(StateList const& list, std::wstring const& path, bool isFolder)
{
    auto const state = list.find(path);
    return state != list.end() && recordsFolder(state->second) == isFolder;
}

// For a step that was noted, and then nothing more: only the disk can tell.
bool wasTaken(StepJournal::Step const& step, bool isFolder, StateList const& states)
{
    ItemVersion const now = ItemVersion::at(step.from);
    if (!now || isFolder)
        return !now;
    auto const state = states.find(step.from);
    bool const isKnown = state != states.end() && isAsRecorded(step.from, now, state->second) &&
                         hashOfFile(nativeFromWide(step.from)) == state->second[1];
    // Else the name was free, and somebody has used it anew.
    return !isKnown && (step.to.empty() || ItemVersion::at(step.to));
}

void writeLines(StateList const& list, std::ostream& out)
{
    for (auto const& [path, fields] : list)
        out << stateLine(path, fields);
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

std::vector<std::wstring> stateFields(std::time_t time, std::wstring hash)
{
    return {std::to_wstring(time), std::move(hash)};
}

std::time_t recordedTime(std::vector<std::wstring> const& fields)
{
    return std::wcstoll(fields[0].c_str(), nullptr, 10);
}

bool recordsFolder(std::vector<std::wstring> const& fields)
{
    return fields[1].starts_with(L'+');
}

void readStateLine(std::string_view line, std::wstring_view folder, StateList& list)
{
    std::vector<std::string_view> fields;
    for (;;) {
        std::size_t const tab = line.find('\t');
        fields.push_back(line.substr(0, tab));
        if (tab == line.npos)
            break;
        line.remove_prefix(std::min(line.find_first_not_of('\t', tab), line.size()));
    }
    if (fields.size() != 3 || !timeFromText(fields[1]))
        return;
    std::wstring path = wideFromNative(fields[0]);
    // The folder itself may have been given as "../plain".
    bool const leadsOut = (path + L'/').find(L"/../", folder.size()) != path.npos;
    if (liesIn(folder, path) && path.size() > folder.size() && !leadsOut)
        list[std::move(path)] = {wideFromNative(fields[1]), wideFromNative(fields[2])};
}

std::string stateLine(std::wstring_view path, std::vector<std::wstring> const& fields)
{
    if (path.find_first_of(L"\t\n") != path.npos)
        return {};
    return nativeFromWide(path) + '\t' + nativeFromWide(fields[0]) + '\t' + nativeFromWide(fields[1]) + '\n';
}

void SyncPair::setStateFilePaths()
{
    if (stateFileName.empty())
        stateFileName = L"Daxel_sync_state";
    stateFile0 = (stateFolder / (stateFileName + L"_0.txt")).wstring();
    stateFile1 = (stateFolder / (stateFileName + L"_1.txt")).wstring();
    SYNCPAIR_DEBUG("setStateFilePaths() %s, %s", nativeFromWide(stateFile0).c_str(),
                   nativeFromWide(stateFile1).c_str());
}

boost::filesystem::path SyncPair::notedRootsFile() const
{
    return stateFile(L"_roots.txt");
}

boost::filesystem::path SyncPair::stepJournalFile() const
{
    return stateFile(L"_steps.txt");
}

boost::filesystem::path SyncPair::stateFile(wchar_t const* ending) const
{
    return stateFolder.empty() ? stateFolder : stateFolder / (stateFileName + ending);
}

bool SyncPair::isStateMissing()
{
    auto const isEmptyFolder = [](std::wstring const& folder) {
        return boost::filesystem::is_directory(folder) && boost::filesystem::is_empty(folder);
    };
    if (boost::filesystem::exists(stateFile0) && boost::filesystem::exists(stateFile1))
        return false;
    return !isEmptyFolder(sourceFolder) || !isEmptyFolder(destFolder);
}

void SyncPair::loadStateFromDisk()
{
    srcStateList.clear();
    destStateList.clear();
    Replacement::finishInterrupted(stateFile0, stateFile1);
    loadStateFromDisk(stateFile0, sourceTree());
    loadStateFromDisk(stateFile1, destTree());
    srcMissedItems = destMissedItems = {.since = {}, .isFirstLook = true};
    replaySteps();
    forgetWhatOneListKnows();
}

void SyncPair::loadStateFromDisk(std::wstring const& file, Tree const& tree)
{
    boost::filesystem::ifstream lines(file, std::ios::binary);
    for (std::string line; std::getline(lines, line);)
        readStateLine(line, tree.folder, tree.states);
}

void SyncPair::replaySteps()
{
    for (StepJournal::Step const& step : StepJournal::read(stepJournalFile())) {
        std::wstring const &from = step.from, &to = step.to;
        Tree const tree = isSrcFolder(from) ? sourceTree() : destTree();
        Tree const other = isSrcFolder(from) ? destTree() : sourceTree();
        if (!liesIn(tree.folder, from)) // the pair has had another folder
            continue;
        auto const counterpart = [&](std::wstring const& path, bool isFolder) {
            return other.pathFor(keyBelow(tree.folder, path, isFolder), isFolder);
        };
        // One list may know of the step already: the run can have ended between the writing of the two.
        auto const isRecorded = [&](bool isFolder) {
            return records(tree.states, from, isFolder) || records(other.states, counterpart(from, isFolder), isFolder);
        };
        bool const isFolder = isRecorded(true);
        if (!isFolder && !isRecorded(false))
            continue;
        if (!step.isCertain && !wasTaken(step, isFolder, tree.states))
            continue;
        // Recorded under a new name that isn't there, an item would count as deleted, and its text would go from the
        // other tree, too.
        if (liesIn(tree.folder, to) && (step.isCertain || ItemVersion::at(to))) {
            updateStateListByParent(from, to, isFolder, tree.states);
            updateStateListByParent(counterpart(from, isFolder), counterpart(to, isFolder), isFolder, other.states);
        } else { // deleted, or a full disk has cut the new name
            delState(tree.states, from, isFolder);
            delState(other.states, counterpart(from, isFolder), isFolder);
        }
        dirty = true;
    }
}

void SyncPair::forgetWhatOneListKnows()
{
    for (auto const& [tree, other] : {std::pair(sourceTree(), destTree()), std::pair(destTree(), sourceTree())}) {
        std::erase_if(tree.states, [&, &tree = tree, &other = other](auto const& state) {
            auto const& [path, fields] = state;
            bool const isFolder = recordsFolder(fields);
            std::wstring const key = keyBelow(tree.folder, path, isFolder);
            std::wstring const counterpart = other.pathFor(key, isFolder);
            if (records(other.states, counterpart, isFolder))
                return false;
            // The two copies that a conflict leaves have no counterparts.
            return !key.ends_with(conflictExtension) || ItemVersion::at(counterpart);
        });
    }
}

void SyncPair::stateMissingIndex()
{
    srcStateList.clear();
    destStateList.clear();
    srcMissedItems = destMissedItems = {};
    lookForInnerDisks();
    Tree const dest = destTree();
    std::deque<std::wstring> folders{sourceFolder};
    for (; !folders.empty(); folders.pop_front()) {
        try {
            FolderListing listing(nativeFromWide(folders.front()), folders.front() == sourceFolder);
            // Asked for one by one, "makefile" would be there as well on a disk that takes letters of either case.
            std::wstring const otherFolder = dest.pathFor(keyBelow(sourceFolder, folders.front(), true), true);
            std::unordered_set<std::string> const others = quickListing(nativeFromWide(otherFolder));
            while (auto const entry = listing.next()) {
                ProcessExit::interruptionPoint();
                bool const isFolder = entry->version.kind == ItemKind::folder;
                std::wstring const path = folders.front() + L'/' + wideFromNative(entry->name);
                if (isFolder)
                    folders.push_back(path);
                else if (entry->version.kind != ItemKind::file || path.ends_with(containerExtension))
                    continue;
                std::wstring const counterpart = dest.pathFor(keyBelow(sourceFolder, path, isFolder), isFolder);
                if (!others.contains(nativeFromWide(lastComponent(counterpart)) + (isFolder ? "/" : "")))
                    continue;
                ItemVersion const other = ItemVersion::at(counterpart);
                if (other.kind != entry->version.kind || !isSameTime(other.time, entry->version.time))
                    continue;
                CopyOrigin const original(*this, path);
                if (!isFolder && (original.version() != entry->version || original.isSavedSince()))
                    continue;
                srcStateList[path] = original.stateEntry();
                setState(destStateList, counterpart, original);
            }
        } catch (boost::filesystem::filesystem_error const& error) {
            // One folder that can't be read is compared once it can; without the root there is nothing to go by.
            if (folders.front() == sourceFolder)
                throw;
            SYNCPAIR_DEBUG("stateMissingIndex() %s", error.what());
        }
    }
    if (!srcStateList.empty())
        writeStateLists();
}

void SyncPair::writeStateLists()
{
    // In the plain tree a folder can take a file's entry over, and leaves the container's alone.
    forgetWhatOneListKnows();
    refreshRenameIds(*this);
    if (stateFolder.empty()) {
        lastStateWrite = localTime();
        dirty = false;
        return;
    }

    // A root that can't be seen just now stays noted as it was.
    NotedRoots roots = readNotedRoots(notedRootsFile());
    Replacement rootsFile(notedRootsFile()), sourceList(stateFile0), destList(stateFile1);
    for (Tree const& tree : {sourceTree(), destTree()}) {
        FolderIdentity& root = roots[tree.isEncrypted];
        if (FolderIdentity const found = identifyRoot(tree, roots))
            root = found;
        rootsFile.stream() << root.fileSystem << ' ' << root.inode << '\n';
    }
    writeLines(srcStateList, sourceList.stream());
    writeLines(destStateList, destList.stream());
    std::array const files{&rootsFile, &sourceList, &destList};
    std::ranges::for_each(files, &Replacement::finish);
    // A file that can't be copied looks new in every cycle. That alone mustn't keep the disks busy all day.
    if (std::ranges::any_of(files, &Replacement::isNew)) {
        // A power cut takes back what the disks haven't saved yet, for half a minute or longer. What only the lists
        // still knew would count as deleted, and go from the other tree, too.
        std::vector<std::wstring> disks = innerDisks.folders();
        disks.insert(disks.end(), {sourceFolder, destFolder, stateFolder.wstring()});
        std::ranges::for_each(disks, saveDiskOf);
        rootsFile.putInPlace();
        sourceList.putInPlace();
        destList.putInPlace(true);
        lastStateWrite = localTime();
    }
    boost::system::error_code missing;
    boost::filesystem::remove(stepJournalFile(), missing);
    dirty = false;
}

void SyncPair::writeState()
{
    phase = 6;
    if (dirty && ok)
        writeStateLists();
}

} // namespace Daxel
