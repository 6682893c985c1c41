// What disks refuse: they are full, a quota is used up, or rights are lacking. Trying again soon won't help then, and
// no file is to be encrypted in every cycle only to find that out once more.

#pragma once

#include "support/disk_items.h"

#include <boost/filesystem/path.hpp>
#include <boost/system/system_error.hpp>

#include <cstdint>
#include <map>
#include <string>

namespace Daxel {

// Throws a boost::filesystem::filesystem_error when the toolkit's status stands for a refusal.
void throwRefusal(int status, boost::filesystem::path const& file);

class DiskRefusals {
public:
    // Throws the boost::filesystem::filesystem_error in which a copy of the source would end. It's made beside the path
    // unfinished, moved to the target, and takes the size at least.
    void foresee(ItemVersion const& source, std::uintmax_t size, boost::filesystem::path const& unfinished,
                 boost::filesystem::path const& target) const;

    // Remembers how far the copy has come, if it ended in a refusal.
    void note(boost::system::system_error const& error, ItemVersion const& source,
              boost::filesystem::path const& unfinished, boost::filesystem::path const& target);

private:
    struct Refusal {
        ItemVersion source;
        std::uintmax_t size; // for which there was no room
    };
    std::map<std::string, Refusal> refusals_; // by target
};

} // namespace Daxel
