#include "engine/interrupted_run.h"

#include "engine/content_hashes.h"
#include "engine/copy_origin.h"
#include "engine/pair_parts.h"
#include "engine/step_journal.h"
#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

#include <variant>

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
    auto* const last = notes.finished.empty() ? nullptr : std::get_if<StepJournal::Step>(&notes.finished.back());
    if (!last || last->isCertain)
        return notes;
    // After the steps of this run, the disk couldn't tell any more.
    bool const isDone = wasTaken(*last, pair.treeOf(last->from));
    if (isDone && !last->to.empty() && !ItemVersion::at(last->to))
        return notes;
    pair.journal().noteOutcome(isDone);
    last->isCertain = true;
    if (!isDone)
        notes.finished.pop_back();
    return notes;
}

void recordOpenCopy(PairParts& pair, std::wstring const& copy, std::optional<std::uint32_t> const& checkSum)
{
    Tree& to = pair.treeOf(copy);
    Tree& from = pair.otherThan(to);
    if (!liesIn(to.folder, copy)) // the pair has had another folder
        return;
    ItemVersion const now = ItemVersion::at(copy);
    CopyOrigin const original(from, from.counterpartOf(to, copy, false), *pair.copyHandler);
    ItemVersion const& there = original.version();
    bool const areFiles = (!now || now.kind == ItemKind::file) && (!there || there.kind == ItemKind::file);
    bool const isOld = isStillThere(to, copy, now) && from.records(original.path(), false);
    if (!areFiles || isOld)
        return;
    pair.dirty = true;
    if (now && there && original.hasTextOf(copy, *pair.copyHandler)) {
        from.states[original.path()] = original.stateEntry();
        to.setState(copy, original, *pair.copyHandler);
    } else if (now && checkSum && checkSum == checkSumOfText(copy, *pair.copyHandler)) {
        // Still what it was made as: the user has only gone on with the original, or deleted it.
        to.states[copy] = CopyOrigin(to, copy, *pair.copyHandler).stateEntry();
        from.states[original.path()] = {};
    } else if (there) {
        // One of them has been saved since, by somebody who had seen the copy, or the copy never came to its place, or
        // it was moved away and makes room for a new file. Dates of two clocks can't tell, so both are kept.
        to.states[copy] = StateEntry::uncertain();
        from.states[original.path()] = {};
    }
}

void replayState(PairParts& pair, StepJournal::State const& state)
{
    for (Tree* const tree : pair.trees()) {
        StateList entry;
        readStateLine(state.entry, tree->folder, entry);
        readSeenLine(state.seen, entry);
        for (auto& [key, known] : entry) {
            known.hasOnlyTime = false;
            tree->states[key] = known;
            pair.dirty = true;
        }
    }
}

void replayStep(PairParts& pair, StepJournal::Step const& step)
{
    std::wstring const &from = step.from, &to = step.to;
    Tree& tree = pair.treeOf(from);
    Tree& other = pair.otherThan(tree);
    if (!liesIn(tree.folder, from)) // the pair has had another folder
        return;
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
        return;
    if (!step.isCertain && !wasTaken(step, tree))
        return;
    // Recorded under a new name that isn't there, an item would count as deleted, and its text would go from the other
    // tree, too.
    if (liesIn(tree.folder, to) && (step.isCertain || ItemVersion::at(to))) {
        tree.updateStateListByParent(from, to, isFolder);
        other.updateStateListByParent(counterpart(from, isFolder), counterpart(to, isFolder), isFolder);
    } else { // deleted, or a full disk has cut the new name
        tree.delState(from, isFolder);
        other.delState(counterpart(from, isFolder), isFolder);
    }
    pair.dirty = true;
}

} // namespace

void replayNotes(PairParts& pair)
{
    StepJournal::Notes const notes = readNotes(pair);
    for (auto const& note : notes.finished)
        if (auto const* const step = std::get_if<StepJournal::Step>(&note))
            replayStep(pair, *step);
        else
            replayState(pair, std::get<StepJournal::State>(note));
    for (auto const& [copy, checkSum] : notes.openCopies)
        recordOpenCopy(pair, copy, checkSum);
}

} // namespace Daxel
