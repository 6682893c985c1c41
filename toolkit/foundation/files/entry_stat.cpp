/*
 * Looks at the name itself first and, if it is a link, at what the link leads to. Both results
 * start with an empty usage mask, so a failure leaves no fields of an earlier call looking valid.
 * linkStat is filled before the second look, which fails for a link that leads nowhere.
 */
#include "foundation/files/entry_stat.h"

#include <Brimcore/foundation/text_conversion.h>

#include <fcntl.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// The size that the system reports for a link is 0 in places, as in /proc.
std::string readLink(int folder, char const* path)
{
    std::string target(256, 0);
    for (;;) {
        ssize_t const length = ::readlinkat(folder, path, target.data(), target.size());
        if (length < 0)
            return {};
        // readlinkat cuts silently, so a full buffer may hold only a part: a target of 300 bytes
        // fills 256, then fits in 512.
        if (static_cast<std::size_t>(length) < target.size()) {
            target.resize(length);
            return target;
        }
        target.resize(target.size() * 2);
    }
}

} // namespace

bool readEntryStat(int folder, char const* path, ZuStat& out, ZuStat* linkStat)
{
    out.setUsageMask(0);
    if (linkStat)
        linkStat->setUsageMask(0);
    struct stat status;
    if (::fstatat(folder, path, &status, AT_SYMLINK_NOFOLLOW) != 0)
        return false;
    if (S_ISLNK(status.st_mode)) {
        if (linkStat) {
            *linkStat = status;
            linkStat->setLinkName(wideFromNative(readLink(folder, path)).c_str());
        }
        if (::fstatat(folder, path, &status, 0) != 0)
            return false;
    }
    out = status;
    return true;
}

void setEntryName(ZuStat& stat, wchar_t const* name)
{
    stat.setName(name);
    if (stat.getName().startsWith(L'.'))
        stat.setAttributes(stat.getAttributes() | ZuAttribute::hidden);
}
