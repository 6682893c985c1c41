/*
 * Takes a search path apart into the folder where the search starts and the names to look for
 * there. parseSearchPath normalises the path, resolves steps that lead out of the start folder,
 * and then splits at the last slash before the first wildcard. An absolute path makes its own
 * base, a relative one is added to the start folder.
 */
#include "archive/disk/search_path.h"

#include "foundation/files/file_system.h"

#include <Brimcore/foundation/file_names.h>

namespace {

ZuString withSlash(ZuString path)
{
    if (!path.endsWith(L'/'))
        path.append(L"/");
    return path;
}

ZuString startFolder(ZuString const& relativeTo)
{
    ZuString folder = relativeTo;
    if (folder.empty())
        g_pFileSystem->getCurrentFolder(folder);
    return withSlash(folder);
}

// Puts what is left of the folder in front of a path that climbs out of it.
void resolveClimb(ZuString& path, unsigned int steps, ZuString const& start, ZuString& climbedTo)
{
    unsigned int const components = zuFileNameGetPathComponentCount(start);
    // At least one component stays: of 4, 1 step up leaves 3, and 6 steps leave 1.
    unsigned int const kept = components > steps ? components - steps : 1;
    zuFileNameGetPathComponents(climbedTo, start, kept);
    climbedTo = withSlash(climbedTo);
    ZuString whole = climbedTo;
    whole.append(path);
    path = whole;
}

} // namespace

std::vector<ZuString> SearchPath::levelPatterns() const
{
    std::vector<ZuString> patterns;
    std::wstring_view rest = names.view();
    for (std::size_t slash; (slash = rest.find(L'/')) != rest.npos; rest.remove_prefix(slash + 1))
        patterns.emplace_back(rest.substr(0, slash));
    return patterns;
}

SearchPath parseSearchPath(wchar_t const* path, ZuString const& relativeTo, bool namesFolder)
{
    constexpr unsigned int keepEmptyTree = 2;

    SearchPath result;
    ZuString normalised;
    unsigned int const trimmed = zuFileNameTrimName(normalised, path, ZU_OS_NONE, keepEmptyTree);
    // Has to come before the split: the folder put in front can make a relative path absolute.
    if (trimmed & ZuTrimmed::droppedDotDot)
        resolveClimb(normalised, trimmed >> 16, startFolder(relativeTo), result.climbedTo);

    std::wstring_view const whole = normalised.view();
    std::size_t const wildcard = whole.find_first_of(L"*?");
    result.hasWildcards = wildcard != whole.npos;
    std::size_t const slash = whole.rfind(L'/', wildcard);
    std::size_t const namesStart = slash == whole.npos ? 0 : slash + 1;
    result.names = ZuString(whole.substr(namesStart));
    result.prefix = ZuString(whole.substr(0, namesStart));
    result.namesHavePath = result.hasWildcards && whole.find(L'/', wildcard) != whole.npos;
    result.isAbsolute = whole.starts_with(L'/');
    if (result.isAbsolute) {
        g_pFileSystem->getFullPathNoResolveLinks(result.base, result.prefix);
        result.base = withSlash(result.base);
        if (namesFolder) {
            result.base = withSlash(result.base.append(result.names));
            result.names = ZuString();
        }
    } else {
        result.base = startFolder(relativeTo);
        result.base.append(result.prefix);
    }
    return result;
}
