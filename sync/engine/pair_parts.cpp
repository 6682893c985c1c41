#include "engine/pair_parts.h"

#include "engine/engine_log.h"
#include "support/clock.h"
#include "support/path_relations.h"

namespace Daxel {

PairParts::PairParts() : startTime(localTime()), lastStateWrite(startTime) {}

Tree& PairParts::treeOf(std::wstring const& path)
{
    return liesIn(source.folder, path) ? source : dest;
}

void PairParts::putNotification(std::wstring const& type, std::wstring const& message)
{
    notifications.push_back({type, message});
}

void PairParts::lookForInnerDisks()
{
    for (std::wstring const& key : innerDisks.look(stateFiles.disks(), std::as_const(*this).trees())) {
        // An earlier pass may have seen changes there.
        for (Tree* const tree : trees())
            tree->purgeSyncListByPrefix(key);
        SYNCPAIR_ERROR("A disk has come or gone: left alone until its files are there: %s",
                       nativeFromWide(key).c_str());
        putNotification(L"ERROR", std::wstring(L"Is a disk missing? Left alone: ").append(lastComponent(key)));
    }
}

boost::filesystem::path PairParts::gapMark() const
{
    if (stateFiles.folder().empty() || source.folder.empty())
        return {};
    return boost::filesystem::path(source.folder) / ".rid";
}

} // namespace Daxel
