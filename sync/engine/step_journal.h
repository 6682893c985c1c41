// What the engine has deleted, renamed and copied since it last wrote the state lists. Without that, a run that was
// ended in between would take its own deletions for somebody else's, and a file that the user has made anew since would
// go with them.

#pragma once

#include "engine/tree.h"

#include <boost/filesystem/path.hpp>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace Daxel {

class StepJournal {
public:
    // Steps are noted before they are taken, and then what came of them. A full disk doesn't stop them, nor one that is
    // missing: then the mark, which lies elsewhere, tells the next run that there are steps which nobody has noted.
    StepJournal(boost::filesystem::path const& file, boost::filesystem::path gapMark);
    ~StepJournal();
    StepJournal(StepJournal const&) = delete;
    StepJournal& operator=(StepJournal const&) = delete;

    void noteDeletion(std::wstring const& path) const;
    void noteRename(std::wstring const& from, std::wstring const& to) const;
    void noteOutcome(bool isDone) const;
    // Before the copy. What came of it can be seen, best when the text's check sum is known.
    void noteCopy(std::wstring const& copy, std::optional<std::uint32_t> const& checkSum) const;
    // Before these lists are put in place. If the run is ended before it can delete the journal, they know all of it.
    void noteLists(std::uint64_t checkSum) const;

    struct Step {
        std::wstring from, to; // nothing when it was deleted
        bool isCertain;        // else the end came in the middle, and only the disk can tell
    };

    struct Copy {
        std::wstring path;
        std::optional<std::uint32_t> checkSum;
        std::size_t stepsBefore;
    };

    struct Notes {
        std::vector<Step> steps; // without those that failed
        std::vector<Copy> copies;
    };

    static bool isMarked(boost::filesystem::path const& gapMark);

    // What the lists of that check sum don't know.
    static Notes read(boost::filesystem::path const& file, std::uint64_t lists);

private:
    void note(std::string const& line) const;

    boost::filesystem::path const gapMark_;
    int const descriptor_;
};

} // namespace Daxel
