#include "archive/writer/stored_name.h"

#include "foundation/files/file_system.h"

#include <Brimcore/archive/create_archive_file.h>

ZuString unescapedPath(wchar_t const* path)
{
    std::wstring plain;
    for (; *path; ++path) {
        if (*path == L'\\' && !*++path)
            break;
        plain += *path;
    }
    return ZuString(std::wstring_view(plain));
}

bool readFileStat(ZuStat& stat, wchar_t const* path, ZuItemOptions* options)
{
    if (options->getOptionFlags() & ZuItemOption::followLinks)
        return g_pFileSystem->getFileStat(stat, path, nullptr);
    ZuStat link;
    bool const there = g_pFileSystem->getFileStat(stat, path, &link);
    if (link.getUsageMask() == 0)
        return there;
    // A link is there even if its target isn't.
    stat = link;
    return true;
}

namespace {

ZuString converted(wchar_t const* path, ZU_NAME_CONVERT mode)
{
    ZuString name = path;
    if (!name.empty())
        zuFileNameConvertPath(name, mode);
    return name;
}

// The short form of a name depends on the whole path, so it is cut out of the converted one.
ZuString convertedName(wchar_t const* fileName, wchar_t const* fullPath, ZU_NAME_CONVERT mode)
{
    if (mode == ZU_NAME_LONG || ZuString::compare(fileName, fullPath) == 0)
        return converted(fileName, mode);
    ZuString const whole = converted(fullPath, mode);
    int const slash = ZuString::lastIndexOf(whole, L'/');
    return whole.str() + slash + 1;
}

} // namespace

ZuString storedName(wchar_t const* fileName, wchar_t const* fullPath, ZuItemOptions* options, unsigned int addFlags,
                    bool nameOnly)
{
    ZU_NAME_CONVERT const mode = options->getNameConvert();
    if (nameOnly)
        return converted(fileName, mode);
    if (!(addFlags & ZuAddFlag::storePaths))
        return convertedName(fileName, fullPath, mode);
    switch (options->getPathStorage()) {
    case ZU_PATH_FULL:
        return converted(fullPath, mode);
    case ZU_PATH_NAME_ONLY:
    case ZU_PATH_RELATIVE_2:
        return converted(fileName, mode);
    default: {
        // Both are converted alike, so that one still begins with the other.
        ZuString base = options->getRelativePath();
        ZuString path = fullPath;
        if (mode != ZU_NAME_LONG) {
            base = converted(base, mode);
            path = converted(path, mode);
        }
        ZuString name;
        zuFileNameTrimPath(name, options->getPathStorage(), base, path);
        // Nothing is left of the base folder itself, whose contents would then seem to lie at the root of the disk.
        return name.empty() ? ZuString(zuFileNameFindName(path)) : name;
    }
    }
}

unsigned int storedAttributes(ZuStat const& stat, ZuItemOptions* options)
{
    // A mask is for permissions: without its type a link would become a file.
    constexpr unsigned int type = 0170000U << 16 | ZuAttribute::folder;
    return (stat.getAttributes() & (options->getAttributeMask() | type)) | options->getAttributeAdd();
}
