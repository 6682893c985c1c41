/*
 * Compares and rewrites paths, mostly as plain text: whether one lies in another, which key an
 * item has below its root, and which names mean a second version or a download. keyBelow cuts by
 * length alone, so its path must begin with the root; keyBehindLinks resolves links with realPath
 * and asks liesIn before it calls it.
 */
#include "support/path_relations.h"

#include "support/md5_helper.h"

#include <Brimcore/foundation/text_conversion.h>

#include <boost/filesystem/operations.hpp>

#include <sys/stat.h>

#include <climits>
#include <filesystem>

namespace Daxel {

std::wstring absolutePath(std::wstring const& path)
{
    return path.starts_with(L'/') ? path : boost::filesystem::absolute(path).wstring();
}

std::wstring absoluteFolder(std::wstring const& folder)
{
    std::wstring path = absolutePath(folder);
    // "/a//" becomes "/a", while "/" keeps its slash.
    while (path.size() > 1 && path.ends_with(L'/'))
        path.pop_back();
    return path;
}

std::wstring realPath(std::wstring const& path, std::error_code& error)
{
    // Boost's function wants to know the current folder, which may be gone.
    std::error_code failure;
    std::filesystem::path const real = std::filesystem::weakly_canonical(nativeFromWide(path), failure);
    // Success leaves error alone, so keyBehindLinks can pass one variable to two calls.
    if (failure)
        error = failure;
    return wideFromNative(real.native());
}

bool liesIn(std::wstring_view folder, std::wstring_view path)
{
    if (folder.empty() || !path.starts_with(folder))
        return false;
    // "/a/b" lies in "/a", but "/ab" doesn't. A folder that ends with a slash, as "/" does, brings
    // the boundary along.
    return path.size() == folder.size() || path[folder.size()] == L'/' || folder.ends_with(L'/');
}

std::wstring keyBelow(std::wstring_view root, std::wstring_view path, bool isFolder)
{
    // With the root "/r", the file "/r/x/a.txt.daxel" gives "/x/a.txt", and the root itself "/".
    path.remove_prefix(root.size());
    while (path.starts_with(L'/'))
        path.remove_prefix(1);
    if (!isFolder && path.ends_with(containerExtension))
        path.remove_suffix(containerExtension.size());
    std::wstring key;
    key.reserve(path.size() + 1);
    key += L'/';
    key += path;
    return key;
}

std::optional<std::wstring> keyBehindLinks(std::wstring const& root, std::wstring const& path)
{
    std::error_code error; // nothing lies in an empty path
    std::wstring const realRoot = realPath(root, error), real = realPath(path, error);
    return liesIn(realRoot, real) ? std::optional(keyBelow(realRoot, real, true)) : std::nullopt;
}

std::wstring_view lastComponent(std::wstring_view path)
{
    // Without a slash, npos + 1 wraps to 0 and the whole path is answered.
    return path.substr(path.rfind(L'/') + 1);
}

std::wstring conflictStem(std::wstring const& path)
{
    // The other tree may get a copy as well, as a container.
    constexpr std::size_t room =
        NAME_MAX - std::string_view(".1700000000").size() - conflictExtension.size() - containerExtension.size();
    constexpr std::size_t endLength = 12; // ".docx.daxel", or the number of a photo
    std::wstring const name(lastComponent(path));
    // Disks count bytes, not characters. With a NAME_MAX of 255, room is 255 - 11 - 15 - 6 = 223.
    if (nativeFromWide(name).size() <= room)
        return path;
    // Other files may differ only in what is left out.
    std::wstring const end =
        L'~' + Md5Helper::GetHashFromString(name).substr(0, 8) + name.substr(name.size() - endLength);
    std::wstring beginning = name.substr(0, name.size() - endLength);
    // Characters differ in their number of bytes, so the length is measured anew after each one.
    while (nativeFromWide(beginning + end).size() > room)
        beginning.pop_back();
    return path.substr(0, path.size() - name.size()) + beginning + end;
}

bool isSecondVersion(std::wstring_view stem, std::wstring_view path)
{
    if (!path.starts_with(stem))
        return false;
    path.remove_prefix(stem.size());
    if (path.ends_with(containerExtension))
        path.remove_suffix(containerExtension.size());
    // The next dot must begin the extension. For the stem "/a", "/a.17.daxel_conflict" fits;
    // "/a.b.17.daxel_conflict" belongs to "/a.b".
    return path.starts_with(L'.') && path.ends_with(conflictExtension) &&
           path.find(L'.', 1) == path.size() - conflictExtension.size();
}

bool isDownload(std::wstring_view path)
{
    std::wstring_view name = lastComponent(path);
    // One client puts a hash in place of a long name, and so the extension is missing.
    if (name.starts_with(L".syncthing.") && name.ends_with(L".tmp"))
        return true;
    // "a.daxel.1700000000.daxel_conflict" shrinks to "a.daxel" and then "a", so it's no download.
    // "a.daxel.part" stays whole and is one.
    while (name.ends_with(conflictExtension) || name.ends_with(containerExtension)) {
        bool const isConflict = name.ends_with(conflictExtension);
        name.remove_suffix((isConflict ? conflictExtension : containerExtension).size());
        if (isConflict) // the time
            name = name.substr(0, name.rfind(L'.'));
    }
    return name.find(containerExtension) != name.npos;
}

bool isCloudClients(std::wstring_view root, std::wstring_view path)
{
    return keyBelow(root, path, false).starts_with(L"/.") || isDownload(path);
}

bool passesThroughLink(std::wstring_view root, std::wstring_view path)
{
    if (!liesIn(root, path))
        return false;
    std::string const native = nativeFromWide(path);
    // The search begins behind the root and ends at the last slash, so neither the root nor the
    // last component is examined.
    for (std::size_t at = native.find('/', nativeFromWide(root).size() + 1); at != native.npos;
         at = native.find('/', at + 1)) {
        struct stat status;
        if (lstat(native.substr(0, at).c_str(), &status) != 0)
            return false;
        if (S_ISLNK(status.st_mode))
            return true;
    }
    return false;
}

} // namespace Daxel
