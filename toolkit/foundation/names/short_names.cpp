#include <Brimcore/foundation/file_names.h>

#include <Brimcore/foundation/exception.h>

#include <string>

namespace {

constexpr std::wstring_view separators = L"/\\";
constexpr std::size_t baseLength = 8, extensionLength = 3;

// The characters that neither system allows have one stand-in, blanks may have another or vanish.
std::wstring withoutInvalid(std::wstring_view name, wchar_t standIn, wchar_t const* forBlank)
{
    std::wstring result;
    for (wchar_t const character : name) {
        if (character == L' ')
            result += forBlank;
        else
            result += std::wstring_view(L"[]:;=,").find(character) == std::wstring_view::npos ? character : standIn;
    }
    return result;
}

struct NameParts {
    std::wstring base, extension;
};

// Dots at the end count for nothing.
NameParts splitAtLastDot(std::wstring name)
{
    name.resize(name.find_last_not_of(L'.') + 1);
    std::size_t const dot = name.rfind(L'.');
    return dot == name.npos ? NameParts{name, L""} : NameParts{name.substr(0, dot), name.substr(dot + 1)};
}

std::wstring joined(std::wstring const& base, std::wstring const& extension)
{
    return extension.empty() ? base : base + L'.' + extension.substr(0, extensionLength);
}

std::wstring shortDosName(std::wstring_view component)
{
    std::wstring const name = withoutInvalid(component, L'_', L"");
    auto [base, extension] = splitAtLastDot(name);
    bool const hadDots = std::erase(base, L'.') != 0;
    bool const changed = hadDots || base.empty() || name != component;
    if (!changed && base.size() <= baseLength && extension.size() <= extensionLength)
        return joined(base, extension);

    constexpr std::size_t kept = baseLength - 2;
    std::wstring start = base.substr(0, kept);
    if (extension.size() > extensionLength && base.size() <= 2)
        start += extension.substr(0, kept - base.size());
    else if (base.empty())
        start = extension;
    return joined(start + L"~1", extension);
}

std::wstring shortOs2Name(std::wstring_view component)
{
    auto const [base, extension] = splitAtLastDot(withoutInvalid(component, L'!', L"_"));
    return joined(base.substr(0, base.find(L'.')).substr(0, baseLength), extension);
}

void makeShort(ZuString& out, wchar_t const* path, std::wstring (*shorten)(std::wstring_view))
{
    if (!path || path == out.str())
        throw ZuException(ZuStatus::invalidArgument);
    ZuString const upperCase = ZuString(path).toUpper();
    std::wstring_view rest = upperCase.view();
    std::size_t const leading = std::min(rest.size(), rest.find_first_not_of(separators));
    std::wstring result(leading, L'\\');
    rest.remove_prefix(leading);
    while (!rest.empty()) {
        std::size_t const slash = rest.find(L'/');
        result += shorten(rest.substr(0, slash));
        if (slash == rest.npos)
            break;
        result += L'/';
        rest.remove_prefix(slash + 1);
    }
    out = ZuString(std::wstring_view(result));
}

} // namespace

void zuFileNameMakeShortDOS(ZuString& out, wchar_t const* path)
{
    makeShort(out, path, shortDosName);
}

void zuFileNameMakeShortOS2(ZuString& out, wchar_t const* path)
{
    makeShort(out, path, shortOs2Name);
}

void zuFileNameConvertPath(ZuString& path, ZU_NAME_CONVERT mode)
{
    if (!path.str())
        throw ZuException(ZuStatus::invalidArgument);
    // In a long name a "\" is a character like any other.
    if (mode == ZU_NAME_LONG)
        return;
    ZuString const old = path;
    wchar_t const* const text = old.str() ? old.str() : L"";
    if (mode == ZU_NAME_DOS) {
        zuFileNameMakeShortDOS(path, text);
    } else {
        bool const hasDrive = old.view().substr(0, 3).ends_with(L":\\") && old.length() > 2;
        zuFileNameMakeShortOS2(path, text + (hasDrive ? 3 : 0));
    }
    path.findAndReplace(L'\\', L'/');
}
