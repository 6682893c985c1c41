#include "engine/step_journal.h"

#include "engine/state_files.h"

#include <algorithm>
#include <charconv>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace Daxel {

namespace {

constexpr std::string_view copyMark = "copy ", stateMark = "state ", seenMark = "seen ", listsMark = "lists ";

} // namespace

StepJournal::StepJournal(boost::filesystem::path const& file, boost::filesystem::path gapMark)
    : gapMark_(std::move(gapMark)), descriptor_(open(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600))
{
}

StepJournal::~StepJournal()
{
    if (descriptor_ >= 0)
        ::close(descriptor_);
}

void StepJournal::noteDeletion(std::wstring const& path) const
{
    note(inOneLine(path) + '\n');
}

void StepJournal::noteRename(std::wstring const& from, std::wstring const& to) const
{
    note(inOneLine(from) + '\t' + inOneLine(to) + '\n');
}

void StepJournal::noteOutcome(bool isDone) const
{
    note(isDone ? "done\n" : "failed\n");
}

void StepJournal::noteCopy(std::wstring const& copy, std::optional<std::uint32_t> const& checkSum) const
{
    std::string const text = checkSum ? std::to_string(*checkSum) : std::string();
    note(std::string(copyMark) + text + inOneLine(copy) + '\n');
}

void StepJournal::noteStates(std::initializer_list<StateList::const_pointer> states) const
{
    std::string lines;
    for (auto const* const state : states) {
        auto const& [key, entry] = *state;
        lines += std::string(stateMark) + stateLine(key, entry);
        if (std::string const seen = seenLine(key, entry); !seen.empty())
            lines += std::string(seenMark) + seen;
    }
    note(lines);
}

void StepJournal::noteLists(std::uint64_t checkSum) const
{
    note(std::string(listsMark) + std::to_string(checkSum) + '\n');
}

bool StepJournal::isMarked(boost::filesystem::path const& gapMark)
{
    struct stat status;
    return lstat(gapMark.c_str(), &status) == 0 && S_ISREG(status.st_mode) && status.st_size == 0;
}

StepJournal::Notes StepJournal::read(boost::filesystem::path const& file, std::uint64_t lists)
{
    std::string const listsLine = std::string(listsMark) + std::to_string(lists);
    Notes notes;
    auto& [finished, openCopies] = notes;
    std::wstring lastCopy; // while nothing has been noted after it
    std::ifstream lines = readerOf(file);
    for (std::string line; std::getline(lines, line);) {
        std::size_t const tab = std::min(line.find('\t'), line.size());
        std::wstring const copy = std::exchange(lastCopy, {});
        if (line.starts_with(copyMark)) {
            std::uint32_t checkSum = 0;
            char const* const end = line.data() + line.size();
            auto const [path, error] = std::from_chars(line.data() + copyMark.size(), end, checkSum);
            lastCopy = pathFromLine({path, end});
            openCopies[lastCopy] = error == std::errc() ? std::optional(checkSum) : std::nullopt;
        } else if (line.starts_with(stateMark)) {
            finished.push_back(State{line.substr(stateMark.size()), {}});
            openCopies.erase(pathFromLine(line.substr(0, tab).erase(0, stateMark.size())));
        } else if (line.starts_with(seenMark)) {
            if (State* const state = finished.empty() ? nullptr : std::get_if<State>(&finished.back()))
                state->seen = line.substr(seenMark.size());
        } else if (line.starts_with(listsMark)) {
            if (line == listsLine)
                notes = {};
        } else if (line.starts_with('/')) {
            finished.push_back(
                Step{pathFromLine(line.substr(0, tab)), pathFromLine(line.substr(tab).erase(0, 1)), false});
        } else if (!copy.empty()) {
            openCopies.erase(copy);
        } else if (Step* const step = finished.empty() ? nullptr : std::get_if<Step>(&finished.back())) {
            step->isCertain = line == "done";
            if (!step->isCertain)
                finished.pop_back();
        }
    }
    return notes;
}

void StepJournal::note(std::string const& line) const
{
    if (write(descriptor_, line.data(), line.size()) == ssize_t(line.size()) || gapMark_.empty())
        return;
    // Empty, as it takes no room on a full disk.
    int const mark = open(gapMark_.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
    if (mark >= 0)
        ::close(mark);
}

} // namespace Daxel
