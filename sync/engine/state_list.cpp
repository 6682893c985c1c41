#include "engine/state_list.h"

#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <charconv>
#include <optional>
#include <utility>
#include <vector>

namespace Daxel {

namespace {

template <class Number>
std::optional<Number> numberFromText(std::string_view text)
{
    Number number = 0;
    auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc{} || end != text.data() + text.size())
        return std::nullopt;
    return number;
}

std::string_view takeWord(std::string_view& line)
{
    std::size_t const space = std::min(line.find(' '), line.size());
    std::string_view const word = line.substr(0, space);
    line.remove_prefix(std::min(space + 1, line.size()));
    return word;
}

// False when there is none.
template <class Number>
bool takeNumber(std::string_view& line, Number& number)
{
    auto const taken = numberFromText<Number>(takeWord(line));
    number = taken.value_or(0);
    return taken.has_value();
}

// No name has a slash in it.
constexpr char tabMark[] = "//\1", newlineMark[] = "//\2";

} // namespace

std::wstring stateKey(std::wstring_view path, bool isFolder)
{
    return std::wstring(path).append(isFolder ? L"/" : L"");
}

std::wstring_view pathOf(std::wstring_view stateKey)
{
    return stateKey.substr(0, stateKey.size() - stateKey.ends_with(L'/'));
}

std::string inOneLine(std::wstring_view path)
{
    std::string line = nativeFromWide(path);
    boost::replace_all(line, "\t", tabMark);
    boost::replace_all(line, "\n", newlineMark);
    return line;
}

std::wstring pathFromLine(std::string_view line)
{
    std::string path(line);
    boost::replace_all(path, tabMark, "\t");
    boost::replace_all(path, newlineMark, "\n");
    return wideFromNative(path);
}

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
    auto const time = numberFromText<std::time_t>(fields[1]);
    std::wstring const path = pathFromLine(fields[0]);
    // The folder itself may have been given as "../plain".
    bool const leadsOut = (path + L'/').find(L"/../", folder.size()) != path.npos;
    if (!time || !liesIn(folder, path) || path.size() <= folder.size() || leadsOut)
        return;
    StateEntry entry{.time = *time, .hash = wideFromNative(fields[2]), .hasOnlyTime = true};
    list[stateKey(path, entry.isFolder())] = std::move(entry);
}

std::string stateLine(std::wstring_view key, StateEntry const& entry)
{
    return inOneLine(pathOf(key)) + '\t' + std::to_string(entry.time) + '\t' + nativeFromWide(entry.hash) + '\n';
}

void readSeenLine(std::string_view line, StateList& list)
{
    ItemVersion seen{.kind = ItemKind::file};
    bool const isWhole = takeNumber(line, seen.size) && takeNumber(line, seen.inode) &&
                         takeNumber(line, seen.time.tv_sec) && takeNumber(line, seen.time.tv_nsec) &&
                         takeNumber(line, seen.statusTime.tv_sec) && takeNumber(line, seen.statusTime.tv_nsec);
    auto const checkSum = numberFromText<std::uint32_t>(takeWord(line));
    std::string_view const hash = takeWord(line);
    auto const state = isWhole ? list.find(pathFromLine(line)) : list.end();
    if (state == list.end() || nativeFromWide(state->second.hash) != hash)
        return;
    state->second.seen = seen;
    state->second.checkSum = checkSum;
}

std::string seenLine(std::wstring_view path, StateEntry const& entry)
{
    if (entry.isFolder() || (!entry.seen && !entry.checkSum))
        return {};
    ItemVersion const& seen = entry.seen;
    std::string line = std::to_string(seen.size) + ' ' + std::to_string(seen.inode) + ' ';
    for (timespec const& time : {seen.time, seen.statusTime})
        line += std::to_string(time.tv_sec) + ' ' + std::to_string(time.tv_nsec) + ' ';
    line += entry.checkSum ? std::to_string(*entry.checkSum) : "-";
    return line + ' ' + nativeFromWide(entry.hash) + ' ' + inOneLine(path) + '\n';
}

} // namespace Daxel
