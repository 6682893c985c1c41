#include "engine/interrupted_run.h"

#include "engine/content_hashes.h"
#include "engine/pair_parts.h"
#include "engine/reading.h"
#include "engine/step_journal.h"
#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <map>
#include <span>

namespace Daxel {

namespace {

// Whether the very file is there that the list knows. Each container is another one, but a plain file may have made
// room for another, which has got its old text since.
bool isStillThere(Tree const& tree, std::wstring const& path, ItemVersion const& now)
{
    auto const state = tree.states.find(path);
    if (!now || state == tree.states.end())
        return false;
    return tree.isEncrypted ? hashOfFile(nativeFromWide(path)) == state->second.hash
                            : isUntouched(now, state->second.seen);
}

// For a step that was noted, and then nothing more: only the disk can tell.
bool wasTaken(StepJournal::Step const& step, Tree const& tree)
{
    ItemVersion const now = ItemVersion::at(step.from);
    if (!now || !tree.records(step.from, false))
        return !now;
    // Else the name was free, and somebody has used it anew.
    return !isStillThere(tree, step.from, now) && (step.to.empty() || ItemVersion::at(step.to));
}

// Notes what came of the last step, too, if the end came before that.
StepJournal::Notes readNotes(PairParts& pair)
{
    StateFiles const& files = pair.stateFiles;
    // It may lack the very step that would tell what became of another.
    if (StepJournal::isMarked(pair.gapMark()))
        return {};
    StepJournal::Notes notes = StepJournal::read(files.steps(), checkSumOfLists(files.list(false), files.list(true)));
    if (notes.steps.empty() || notes.steps.back().isCertain)
        return notes;
    // After the steps of this run, the disk couldn't tell any more.
    StepJournal::Step& last = notes.steps.back();
    bool const isDone = wasTaken(last, pair.treeOf(last.from));
    if (isDone && !last.to.empty() && !ItemVersion::at(last.to))
        return notes;
    pair.journal().noteOutcome(isDone);
    last.isCertain = true;
    if (!isDone)
        notes.steps.pop_back();
    return notes;
}

bool isMovedBy(StepJournal::Step const& step, std::wstring const& path)
{
    return liesIn(step.from, path) || (!step.to.empty() && liesIn(step.to, path));
}

// A copy that no list knew yet can have been renamed later on, and its name may have been used anew since.
std::wstring followRenames(Tree const& to, Tree const& from, std::wstring copy,
                           std::span<StepJournal::Step const> laterSteps)
{
    for (StepJournal::Step const& step : laterSteps) {
        std::wstring original = from.counterpartOf(to, copy, false);
        if (step.to.empty() || (!step.isCertain && ItemVersion::at(step.from)))
            continue;
        if (liesIn(step.from, copy))
            copy.replace(0, step.from.size(), step.to);
        else if (liesIn(step.from, original))
            copy = to.counterpartOf(from, original.replace(0, step.from.size(), step.to), false);
    }
    return copy;
}

void recordNotedCopy(PairParts& pair, Tree& from, Tree& to, std::wstring const& copy,
                     std::optional<std::uint32_t> const& checkSum)
{
    Reading const made(to, copy, *pair.copyHandler);
    Reading const original(from, from.counterpartOf(to, copy, false), *pair.copyHandler);
    ItemVersion const &now = made.version, &there = original.version;
    bool const areFiles = (!now || now.kind == ItemKind::file) && (!there || there.kind == ItemKind::file);
    bool const isOld = isStillThere(to, copy, now) && from.records(original.path, false);
    if (!areFiles || isOld)
        return;
    pair.dirty = true;
    std::optional<std::uint32_t> const text = now ? made.checkSumOfAll() : std::nullopt;
    if (text && text == original.checkSumOfAll()) {
        pair.recordCopy(from, original.path, to, copy, {original, {original.version, *text}});
    } else if (text && text == checkSum) {
        // Still what it was made as: the user has only gone on with the original, or deleted it.
        to.setState(made);
        from.states[original.path] = StateEntry::dated(now.time.tv_sec, text);
    } else if (there) {
        // One of them has been saved since, by somebody who had seen the copy, or the copy never came to its place, or
        // it was moved away and makes room for a new file. Dates of two clocks can't tell, so both are kept.
        to.states[copy] = StateEntry::undated();
        from.states[original.path] = StateEntry::dated();
    }
}

void recordRename(Tree& tree, Tree& other, StepJournal::Step const& step, bool isFolder)
{
    std::wstring const otherTo = other.counterpartOf(tree, step.to, isFolder);
    tree.updateStateListByParent(step.from, step.to, isFolder);
    other.updateStateListByParent(other.counterpartOf(tree, step.from, isFolder), otherTo, isFolder);
}

} // namespace

void replaySteps(PairParts& pair)
{
    for (StepJournal::Step const& step : readNotes(pair).steps) {
        std::wstring const &from = step.from, &to = step.to;
        Tree& tree = pair.treeOf(from);
        Tree& other = pair.otherThan(tree);
        if (!liesIn(tree.folder, from)) // the pair has had another folder
            continue;
        auto const counterpart = [&](std::wstring const& path, bool isFolder) {
            return other.counterpartOf(tree, path, isFolder);
        };
        // One list may know of the step already: the run can have ended between the writing of the two.
        auto const isRecorded = [&](bool isFolder) {
            return tree.records(from, isFolder) || other.records(counterpart(from, isFolder), isFolder);
        };
        // A file may have made room for a folder that is recorded under its name.
        bool const isFile = from.ends_with(containerExtension) || ItemVersion::at(to).kind == ItemKind::file;
        bool const isFolder = !isFile && isRecorded(true);
        if (!isFolder && !isRecorded(false))
            continue;
        if (!step.isCertain && !wasTaken(step, tree))
            continue;
        // Recorded under a new name that isn't there, an item would count as deleted, and its text would go from the
        // other tree, too.
        if (liesIn(tree.folder, to) && (step.isCertain || ItemVersion::at(to))) {
            recordRename(tree, other, step, isFolder);
        } else { // deleted, or a full disk has cut the new name
            tree.delState(from, isFolder);
            other.delState(counterpart(from, isFolder), isFolder);
        }
        pair.dirty = true;
    }
}

void recordNotedCopies(PairParts& pair)
{
    auto const [steps, notes] = readNotes(pair);
    std::map<std::wstring, std::optional<std::uint32_t>> copies; // by their names of today; the last note counts
    for (auto const& [path, checkSum, stepsBefore] : notes) {
        Tree const& to = pair.treeOf(path);
        // A full disk can have left out what came of a step, and there are fewer of them now.
        auto const laterSteps = std::span(steps).subspan(std::min(stepsBefore, steps.size()));
        if (liesIn(to.folder, path)) // else the pair has had another folder
            copies[followRenames(to, pair.otherThan(to), path, laterSteps)] = checkSum;
    }
    for (auto const& entry : copies) {
        std::wstring const& copy = entry.first;
        Tree& to = pair.treeOf(copy);
        Tree& from = pair.otherThan(to);
        std::wstring const original = from.counterpartOf(to, copy, false);
        // What has been moved to and fro may be alone because the other one is on its way.
        bool const mayBeOnItsWay = std::ranges::any_of(
            steps, [&](auto const& step) { return isMovedBy(step, copy) || isMovedBy(step, original); });
        if (!mayBeOnItsWay || ItemVersion::at(original))
            recordNotedCopy(pair, from, to, copy, entry.second);
    }
}

} // namespace Daxel
