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

constexpr std::string_view copyMark = "copy ", listsMark = "lists ";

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
    auto& [steps, copies] = notes;
    std::ifstream lines = readerOf(file);
    for (std::string line; std::getline(lines, line);) {
        std::size_t const tab = std::min(line.find('\t'), line.size());
        if (line.starts_with(copyMark)) {
            std::uint32_t checkSum = 0;
            char const* const end = line.data() + line.size();
            auto const [path, error] = std::from_chars(line.data() + copyMark.size(), end, checkSum);
            copies.push_back({pathFromLine({path, end}), error == std::errc() ? std::optional(checkSum) : std::nullopt,
                              steps.size()});
        } else if (line.starts_with(listsMark)) {
            if (line == listsLine)
                notes = {};
        } else if (line.starts_with('/')) {
            steps.push_back({pathFromLine(line.substr(0, tab)), pathFromLine(line.substr(tab).erase(0, 1)), false});
        } else if (!steps.empty() && line == "done") {
            steps.back().isCertain = true;
        } else if (!steps.empty()) {
            steps.pop_back();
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
