#include "engine/step_journal.h"

#include <Brimcore/foundation/text_conversion.h>

#include <fcntl.h>
#include <unistd.h>

namespace Daxel {

StepJournal::StepJournal(boost::filesystem::path const& file)
    : descriptor_(open(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600))
{
}

StepJournal::~StepJournal()
{
    if (descriptor_ >= 0)
        ::close(descriptor_);
}

void StepJournal::noteDeletion(std::wstring const& path) const
{
    note(path + L'\n');
}

void StepJournal::noteRename(std::wstring const& from, std::wstring const& to) const
{
    note(from + L'\t' + to + L'\n');
}

void StepJournal::note(std::wstring const& line) const
{
    std::string const bytes = nativeFromWide(line);
    [[maybe_unused]] ssize_t const written = write(descriptor_, bytes.data(), bytes.size());
}

} // namespace Daxel
