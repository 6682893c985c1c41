#include "engine/engine_log.h"
#include "engine/pair_parts.h"
#include "engine/reading.h"
#include "support/file_copies.h"
#include "support/md5_helper.h"
#include "support/path_relations.h"
#include "support/private_folder.h"

namespace Daxel {

bool PairParts::isFileConflictCopy(SyncObject const& so1, SyncObject const& so2)
{
    bool const isAnyNewer = so1.timestamp != so2.timestamp && !so1.isUndated && !so2.isUndated;
    if (so1.isFolder || isAnyNewer)
        return false;
    if (so1.deletion || so2.deletion)
        return true;
    bool const isSource1 = liesIn(source.folder, so1.fullPath);
    std::wstring const& plain = isSource1 ? so1.fullPath : so2.fullPath;
    std::wstring const& container = isSource1 ? so2.fullPath : so1.fullPath;
    // As they were before the comparison: what is saved during it has to be looked at again.
    Reading const plainBefore(source, plain, *copyHandler), containerBefore(dest, container, *copyHandler);

    // If the engine is ended before both are kept, the next run has to know that their dates don't tell.
    journal().noteCopy(container, std::nullopt);
    PrivateFolder guard((tempFolder / Md5Helper::GetHashFromString(plain)).wstring() + L"_conflict_guard");
    boost::filesystem::path const decrypted = guard.file(std::wstring(lastComponent(plain)));
    SYNCPAIR_DEBUG("isFileConflictCopy() conflict guard temp file = %s", decrypted.c_str());
    if (!doCopy(container, decrypted.wstring(), 2)) {
        SYNCPAIR_DEBUG("isFileConflictCopy() Error copying to temp file for conflict check on %s",
                       nativeFromWide(container).c_str());
        putNotification(L"ERROR", std::wstring(L"Could not copy ").append(lastComponent(container)));
        return false;
    }
    if (!haveEqualContents(plain, decrypted)) {
        // After another save the next scan will tell which is newer.
        auto const isAsScanned = [](Reading const& before, SyncObject const& change) {
            return before.version == change.version && !before.isSavedSince();
        };
        return isAsScanned(plainBefore, isSource1 ? so1 : so2) && isAsScanned(containerBefore, isSource1 ? so2 : so1);
    }
    SYNCPAIR_DEBUG("isFileConflictCopy() Content is identical for %s and %s", nativeFromWide(plain).c_str(),
                   nativeFromWide(container).c_str());
    // Else what was compared is newer than what was read before.
    if (containerBefore.hasTextOf(plainBefore)) {
        source.setState(plainBefore);
        dest.setState(containerBefore);
    }
    return false;
}

} // namespace Daxel
