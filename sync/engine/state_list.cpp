#include "engine/state_list.h"

#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <charconv>
#include <optional>
#include <utility>
#include <vector>

namespace Daxel {

namespace {

std::optional<std::time_t> timeFromText(std::string_view text)
{
    std::time_t time = 0;
    auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), time);
    if (error != std::errc{} || end != text.data() + text.size())
        return std::nullopt;
    return time;
}

} // namespace

void readStateLine(std::string_view line, std::wstring_view folder, StateList& list)
{
    std::vector<std::string_view> fields;
    for (;;) {
        std::size_t const tab = line.find('\t');
        fields.push_back(line.substr(0, tab));
        if (tab == line.npos)
            break;
        line.remove_prefix(std::min(line.find_first_not_of('\t', tab), line.size()));
    }
    if (fields.size() != 3)
        return;
    std::optional<std::time_t> const time = timeFromText(fields[1]);
    std::wstring path = wideFromNative(fields[0]);
    // The folder itself may have been given as "../plain".
    bool const leadsOut = (path + L'/').find(L"/../", folder.size()) != path.npos;
    if (time && liesIn(folder, path) && path.size() > folder.size() && !leadsOut)
        list[std::move(path)] = {*time, wideFromNative(fields[2])};
}

std::string stateLine(std::wstring_view path, StateEntry const& entry)
{
    if (path.find_first_of(L"\t\n") != path.npos)
        return {};
    return nativeFromWide(path) + '\t' + std::to_string(entry.time) + '\t' + nativeFromWide(entry.hash) + '\n';
}

} // namespace Daxel
