#include <Brimcore/foundation/file_names.h>

#include <Brimcore/foundation/exception.h>
#include <Brimcore/foundation/text_functions.h>

#include <algorithm>
#include <string>

namespace {

// The digits that end the text, at most so many.
std::wstring_view finalDigits(std::wstring_view text, std::size_t most)
{
    std::size_t count = 0;
    while (count < std::min(text.size(), most) && text[text.size() - 1 - count] >= L'0' &&
           text[text.size() - 1 - count] <= L'9')
        ++count;
    return text.substr(text.size() - count);
}

std::wstring following(std::wstring_view number)
{
    return std::to_wstring(number.empty() ? 1 : std::stoul(std::wstring(number)) + 1);
}

// The number stands at the end of the base and takes the place of as many characters as it has.
void endWith(std::wstring& base, std::wstring const& number)
{
    base.resize(base.size() - std::min(base.size(), number.size()));
    base += number;
}

std::wstring nextDosBase(std::wstring base)
{
    std::wstring_view const digits = finalDigits(base, 5);
    if (!digits.empty() && std::wstring_view(base).substr(0, base.size() - digits.size()).ends_with(L'~')) {
        endWith(base, L'~' + following(digits));
        return base;
    }
    if (base.size() >= 7)
        base.resize(std::max<std::size_t>(6, base.size() - 2));
    return base + L"~1";
}

std::wstring nextOs2Base(std::wstring base)
{
    std::wstring_view const digits = finalDigits(base, 5);
    if (!digits.empty()) {
        endWith(base, following(digits));
        return base;
    }
    if (base.size() == 8)
        base.pop_back();
    return base + L'1';
}

} // namespace

void zuFileNameIncrementName(wchar_t* name, unsigned int capacity, ZU_NAME_CONVERT mode)
{
    if (mode == ZU_NAME_LONG)
        zuFileNameIncrementLongName(name, capacity);
    else
        zuFileNameIncrementShortName(name, mode);
}

void zuFileNameIncrementShortName(wchar_t* name, ZU_NAME_CONVERT mode)
{
    if (!name)
        throw ZuException(ZuStatus::invalidArgument);
    if (mode != ZU_NAME_DOS && mode != ZU_NAME_OS2)
        return;
    std::wstring const path = name;
    std::size_t const end = path.size() - path.ends_with(L'/');
    std::size_t const start = path.substr(0, end).rfind(L'/') + 1;
    std::wstring const component = path.substr(start, end - start);
    std::size_t const dot = std::min(component.size(), component.rfind(L'.'));
    std::size_t const baseEnd = component.size() - dot <= 4 ? dot : component.size();
    std::wstring const base = component.substr(0, baseEnd);
    std::wstring const next = path.substr(0, start) + (mode == ZU_NAME_DOS ? nextDosBase(base) : nextOs2Base(base)) +
                              path.substr(start + baseEnd);
    std::copy_n(next.c_str(), next.size() + 1, name);
}

void zuFileNameIncrementLongName(wchar_t* name, unsigned int capacity)
{
    if (!name)
        throw ZuException(ZuStatus::invalidArgument);
    std::wstring const path = name;
    std::size_t const nameStart = std::max<std::size_t>(1, path.rfind(L'/') + 1);
    std::size_t const dot = path.rfind(L'.');
    std::size_t const end = dot == path.npos || dot < nameStart ? path.size() : dot;
    std::wstring next = path.substr(0, end);

    // Longer runs of digits are no number of ours.
    std::wstring_view const inside = std::wstring_view(next).substr(0, next.size() - next.ends_with(L')'));
    std::wstring_view const digits = finalDigits(inside, 9);
    std::wstring_view const before = inside.substr(0, inside.size() - digits.size());
    if (inside.size() < next.size() && before.ends_with(L'('))
        next = std::wstring(before) + following(digits) + L')';
    else
        next += L"(1)";
    next += path.substr(end);
    zuwcsncpy_s(name, capacity, next.c_str(), -1);
}
