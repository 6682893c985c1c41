// What the engine has deleted and renamed since it last wrote the state lists. Without that, a run that was ended in
// between would take its own deletions for somebody else's, and a file that the user has made anew since would go with
// them.

#pragma once

#include "engine/tree.h"

#include <boost/filesystem/path.hpp>

#include <string>

namespace Daxel {

class StepJournal {
public:
    // Steps are noted before they are taken. A full disk doesn't stop them: it takes an end at the wrong moment, too,
    // to do harm.
    explicit StepJournal(boost::filesystem::path const& file);
    ~StepJournal();
    StepJournal(StepJournal const&) = delete;
    StepJournal& operator=(StepJournal const&) = delete;

    void noteDeletion(std::wstring const& path) const;
    void noteRename(std::wstring const& from, std::wstring const& to) const;

private:
    void note(std::wstring const& line) const;

    int const descriptor_;
};

} // namespace Daxel
