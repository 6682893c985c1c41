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
    struct Copy {
        boost::filesystem::path source;
        ItemVersion version;                // of the source
        boost::filesystem::path unfinished; // where the copy is made
        boost::filesystem::path target;
        std::uintmax_t leastSize, mostSize; // that the copy can have
    };

    // Throws the boost::filesystem::filesystem_error in which the copy would end.
    void foresee(Copy const& copy) const;

    // Remembers how far the copy has come, if it ended in a refusal.
    void note(Copy const& copy, boost::system::system_error const& error);

private:
    struct Refusal {
        ItemVersion version;
        std::uintmax_t size; // for which there was no room
    };
    std::map<std::string, Refusal> refusals_; // by source: the names of conflict copies change
};

} // namespace Daxel
