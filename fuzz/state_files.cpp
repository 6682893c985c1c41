// A state file may be damaged, and what it names may be deleted later on: nothing outside the folder may get through.

#include "engine/state_list.h"
#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

#include <cstdint>
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    constexpr std::wstring_view folder = L"/in";
    std::string_view lines(reinterpret_cast<char const*>(data), size);
    Daxel::StateList list;
    while (!lines.empty()) {
        // Without a newline find gives npos, and end becomes size - 1, so that remove_prefix never
        // takes more than is left: for "abc" end is 2, "ab" is read and 3 characters go.
        std::size_t const end = std::min(lines.find('\n'), lines.size() - 1);
        Daxel::readStateLine(lines.substr(0, end), folder, list);
        std::size_t const known = list.size();
        Daxel::readSeenLine(lines.substr(0, end), list);
        // A seen line may not add an entry: the list has to keep the size it had after the state
        // line.
        if (list.size() != known)
            std::abort();
        lines.remove_prefix(end + 1);
    }
    for (auto const& [path, entry] : list) {
        if (!Daxel::liesIn(folder, path) || path == folder || path.find(L"/../") != path.npos)
            std::abort();
        Daxel::StateList again;
        // The last character comes off because readStateLine gets its lines without the newline,
        // as in the loop above. Of the entry, only path and time are compared.
        std::string line = Daxel::stateLine(path, entry);
        if (!line.empty())
            line.pop_back();
        Daxel::readStateLine(line, folder, again);
        if (!again.contains(path) || again.at(path).time != entry.time)
            std::abort();
    }
    return 0;
}
