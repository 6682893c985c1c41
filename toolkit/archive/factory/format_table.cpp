#include "archive/factory/format_table.h"

#include <algorithm>
#include <list>

namespace {

// Made at the first use: formats of other files register before this one is initialised.
std::list<ArchiveFormat>& formats()
{
    static std::list<ArchiveFormat> all;
    return all;
}

} // namespace

bool registerArchiveFormat(ArchiveFormat format)
{
    formats().push_back(std::move(format));
    return true;
}

ArchiveFormat const& formatOf(ZU_ARCHIVE_TYPE type)
{
    static ArchiveFormat const unknown;
    for (ArchiveFormat const& format : formats()) {
        if (std::ranges::find(format.types, type) != format.types.end())
            return format;
    }
    return unknown;
}
