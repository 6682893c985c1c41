#include <Brimcore/foundation/file_names.h>

#include <Brimcore/foundation/exception.h>

#include <algorithm>
#include <string>
#include <vector>

namespace {

std::wstring_view checked(wchar_t const* text, unsigned int length = -1)
{
    if (!text)
        throw ZuException(ZuStatus::invalidArgument);
    return {text, wcsnlen(text, length)};
}

// How many characters lead up to the index-th "/" and over it; nothing when there are fewer.
std::size_t lengthUpToSlash(std::wstring_view path, unsigned int index)
{
    std::size_t length = 0;
    for (; index > 0; --index) {
        std::size_t const slash = path.find(L'/', length);
        if (slash == path.npos)
            return path.npos;
        length = slash + 1;
    }
    return length;
}

bool isDrive(std::wstring_view component)
{
    auto const isLetter = [](wchar_t c) { return (c >= L'A' && c <= L'Z') || (c >= L'a' && c <= L'z'); };
    return component.size() == 2 && isLetter(component[0]) && component[1] == L':';
}

struct Components {
    std::vector<std::wstring_view> kept;
    // The path ends in a name, so that no "/" follows the last component.
    bool endsInName = false;
    // ".." that had nothing left to remove.
    unsigned int surplus = 0;
};

Components resolveDots(std::wstring_view path)
{
    Components result;
    for (;;) {
        std::size_t const slash = path.find(L'/');
        std::wstring_view const name = path.substr(0, slash);
        bool const isName = !name.empty() && name != L"." && name != L"..";
        if (isName)
            result.kept.push_back(name);
        else if (name == L".." && result.kept.empty())
            ++result.surplus;
        else if (name == L"..")
            result.kept.pop_back();
        if (slash == path.npos) {
            result.endsInName = isName;
            return result;
        }
        path.remove_prefix(slash + 1);
    }
}

std::wstring fittingName(std::wstring_view component, ZU_OS target, unsigned int options, unsigned int& done)
{
    std::size_t const longest = target & ZU_OS_DOS ? 254 : target & ZU_OS_UNIX ? 255 : 65535;
    std::wstring name(component);
    if ((options & ZuTrim::shorten) && name.size() > longest) {
        name.resize(longest - 3);
        done |= ZuTrimmed::shortened;
    }
    if (zuFileNameReplaceInvalid(name.data(), name.size(), target))
        done |= ZuTrimmed::replaced;
    return name;
}

// What of the path lies below the folder; all of it when the path leads elsewhere.
std::wstring_view below(std::wstring_view folder, std::wstring_view path)
{
    while (folder.ends_with(L'/'))
        folder.remove_suffix(1);
    if (!path.starts_with(folder))
        return path;
    std::wstring_view const rest = path.substr(folder.size());
    return rest.empty() || rest.starts_with(L'/') ? rest : path;
}

} // namespace

unsigned int zuFileNameGetPathComponentCount(wchar_t const* path)
{
    std::wstring_view const text = checked(path);
    return text.empty() ? 0 : 1 + std::count(text.begin(), text.end() - 1, L'/');
}

bool zuFileNameGetPathComponent(ZuString& out, wchar_t const* path, unsigned int index)
{
    std::wstring_view rest = checked(path);
    std::size_t const start = lengthUpToSlash(rest, index);
    if (start == rest.npos)
        return false;
    rest.remove_prefix(start);
    std::size_t const slash = rest.find(L'/', 1);
    out = ZuString(rest.substr(0, slash == rest.npos ? slash : slash + 1));
    return true;
}

bool zuFileNameGetPathComponents(ZuString& out, wchar_t const* path, unsigned int count)
{
    std::wstring_view const text = checked(path);
    std::size_t const length =
        count == zuFileNameGetPathComponentCount(path) ? text.size() : lengthUpToSlash(text, count);
    if (length == text.npos)
        return false;
    out = ZuString(text.substr(0, length));
    return true;
}

unsigned int zuFileNameMakePath(ZuString& out, wchar_t const* folder, wchar_t const* name)
{
    std::wstring_view const before = checked(folder), after = checked(name);
    ZuString path;
    path.reallocate(before.size() + 1 + after.size());
    path.append(folder);
    if (!before.empty() && !before.ends_with(L'/'))
        path.append(L"/");
    path.append(name);
    out = std::move(path);
    return 0;
}

wchar_t const* zuFileNameFindName(wchar_t const* path, unsigned int length)
{
    std::wstring_view const text = checked(path, length);
    if (text.empty())
        throw ZuException(ZuStatus::invalidArgument);
    if (text == L"/")
        return path + 1;
    // The sum first: without a slash it is 0, while the place alone lies beyond all pointers.
    return path + (text.substr(0, text.size() - 1).rfind(L'/') + 1);
}

void zuFileNameGetNameWithoutExtension(ZuString& out, wchar_t const* name, unsigned int length, bool bareName)
{
    std::wstring_view const text = checked(name, length);
    std::size_t const slash = text.rfind(L'/'), dot = text.rfind(L'.');
    bool const isExtension = slash == text.npos ? bareName : dot > slash;
    out = ZuString(isExtension ? text.substr(0, dot) : text);
}

unsigned int zuFileNameReplaceInvalid(wchar_t* name, unsigned int length, ZU_OS target)
{
    if (!(target & ZU_OS_DOS))
        return 0;
    std::size_t const size = checked(name, length).size();
    if (length == 0)
        throw ZuException(ZuStatus::invalidArgument);
    constexpr std::wstring_view invalid = L"\"*:<>?|";
    unsigned int replaced = 0;
    for (wchar_t& character : std::span(name, size)) {
        if (invalid.find(character) != invalid.npos) {
            character = L'_';
            ++replaced;
        }
    }
    return replaced;
}

unsigned int zuFileNameTrimName(ZuString& out, wchar_t const* path, ZU_OS target, unsigned int options)
{
    std::wstring_view const text = checked(path);
    if (path == out.str())
        throw ZuException(ZuStatus::invalidArgument);
    Components const components = resolveDots(text);
    unsigned int done = components.surplus ? ZuTrimmed::droppedDotDot : 0;
    std::wstring result;
    result.reserve(text.size());

    if (text.starts_with(L'/') && (options & ZuTrim::relative))
        done |= ZuTrimmed::madeRelative;
    else if (text.starts_with(L'/'))
        result = L'/';
    std::size_t left = components.kept.size();
    for (std::wstring_view const name : components.kept) {
        bool const drive = left == components.kept.size() && isDrive(name);
        --left;
        if (drive && (options & ZuTrim::dropDrive)) {
            done |= ZuTrimmed::droppedDrive;
            continue;
        }
        result += drive ? std::wstring(name) : fittingName(name, target, options, done);
        if (left > 0 || !components.endsInName)
            result += L'/';
    }
    if (result.ends_with(L'/')) {
        done |= ZuTrimmed::endsWithSlash;
        if (options & ZuTrim::dropFinalSlash)
            result.pop_back();
    }
    out = ZuString(std::wstring_view(result));
    return done | components.surplus << 16;
}

void zuFileNameTrimPath(ZuString& out, ZU_PATH_STORE store, wchar_t const* baseFolder, wchar_t const* fullPath)
{
    std::wstring_view taken = checked(fullPath);
    if (store == ZU_PATH_NAME_ONLY)
        taken = zuFileNameFindName(fullPath);
    else if (baseFolder && (store == ZU_PATH_RELATIVE || store == ZU_PATH_RELATIVE_2))
        taken = below(baseFolder, taken);
    ZuString name;
    zuFileNameTrimName(name, taken.data(), ZU_OS_NONE, ZuTrim::relative);
    out = std::move(name);
}
