// How files get from one tree of a pair into the other. The engine decides what to copy; the handler knows the form
// that a file has on each side.

#pragma once

#include "support/disk_items.h"

#include <boost/filesystem/path.hpp>

#include <cstdint>
#include <ctime>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace Daxel {

class ISyncCopyHandler {
public:
    // Makes missing parents of the target. The target is whole at every moment, bears the source's time from the start,
    // and is left alone when somebody changed it during the copy. That is false, and so are a missing key and a source
    // that can't be read. What fails for the disk's sake throws a boost::system::system_error: another attempt may
    // help, unless the disk is full (ENOSPC) or read-only (EROFS), the quota used up (EDQUOT), a right lacking (EACCES,
    // EPERM) or the file too large for the disk (EFBIG).
    virtual bool copyFile(boost::filesystem::path source, boost::filesystem::path destination) = 0;

    // What the last copyFile that answered true has copied: it may have waited for the file to rest, and anybody may
    // have saved it since.
    struct Copied {
        ItemVersion source;
        std::uint32_t checkSum = 0; // the CRC-32 of the text
    };
    virtual Copied lastCopy() const = 0;

    // Asked right before a copy takes the place of a file: the engine knows which text may go.
    std::function<bool(std::wstring const& target)> mayReplace = [](std::wstring const&) { return true; };

    // Makes the folder alone, without anything that the source holds.
    virtual bool copyDir(boost::filesystem::path source, boost::filesystem::path destination) = 0;

    // Keeps both versions of a file: each goes to the other side, under the other's name with a suffix, unless such a
    // copy with its text lies there already. Answers the two names, the one beside a first; none when one of the copies
    // failed, and then no new one is left.
    virtual std::vector<std::wstring> conflictCopy(std::wstring& a, std::wstring& b) = 0;

    // The path as its own side names it: in the encrypted tree files end in ".daxel". Folders keep their name, so this
    // has to look at the disk.
    virtual std::wstring handleExtension(std::wstring path) = 0;
    virtual std::wstring addExtension(std::wstring path) = 0;
    virtual std::wstring removeExtension(std::wstring path) = 0;

    virtual ~ISyncCopyHandler() = default;

    // Whether a rename may be carried over as one. If not, the item is copied and deleted.
    virtual bool mayRename(std::wstring from, std::wstring to) = 0;

    // When the text in a container was saved, as the container itself tells: cloud clients give a new date to what they
    // download. To the second, in UTC. Nothing when there is no key for it, or it isn't whole.
    virtual std::optional<timespec> savedAt(std::wstring const& container) = 0;

    // The CRC-32 of the text in a container, which tells it without a key. Nothing when the container isn't whole.
    virtual std::optional<std::uint32_t> checkSumOf(std::wstring const& container) = 0;
};

} // namespace Daxel
