#include "foundation/files/segment_names.h"

#include "foundation/files/file_system.h"

#include <Brimcore/foundation/file_names.h>

#include <algorithm>
#include <array>
#include <cwchar>

ZuString numbered(wchar_t const* format, unsigned int number)
{
    std::array<wchar_t, 32> text;
    std::swprintf(text.data(), text.size(), format, number);
    return text.data();
}

ZuString nameWithout(std::initializer_list<wchar_t const*> extensions, ZuString const& name)
{
    int const dot = ZuString::lastIndexOf(name, L'.');
    auto const isExtension = [&](wchar_t const* extension) {
        return ZuString::compareIgnoreCase(name.str() + dot, extension) == 0;
    };
    return dot >= 0 && std::ranges::any_of(extensions, isExtension) ? ZuString(name.view().substr(0, dot)) : name;
}

ZuString folderOfAnswer(ZuString const& answer)
{
    ZuStat stat(nullptr, 0);
    bool const isFile = g_pFileSystem->getFileStat(stat, answer, nullptr) && !stat.isFolder();
    ZuString folder = isFile ? ZuString(std::wstring_view(answer.str(), zuFileNameFindName(answer))) : answer;
    return folder.endsWith(L'/') ? folder : folder.append(L"/");
}
