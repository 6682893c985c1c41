// The two kinds of containers that the random runs work with, and a copy handler for each that lets them look in.

#pragma once

#include "engine/copy_handler_interface.h"

#include <ctime>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

namespace Daxel {

class RandomContainers {
public:
    // Called in the middle of each copy: false, or an exception, and it fails.
    std::function<bool(boost::filesystem::path const& source)> duringCopy;
    std::function<void()> afterCopy;

    virtual ~RandomContainers() = default;

    // What the other device does.
    virtual std::string pack(std::string const& text, std::time_t savedAt) = 0;
    virtual std::string unpack(std::string const& container) = 0;

    // For a new pair, which takes it over.
    virtual ISyncCopyHandler* newHandler(std::filesystem::path const& inside, std::filesystem::path const& outside) = 0;
    // For the last one.
    virtual void setFolders(std::filesystem::path const& inside, std::filesystem::path const& outside) = 0;
};

// Fast.
std::unique_ptr<RandomContainers> standInContainers(unsigned seed);
// As users have them. Needs a folder for temporary files.
std::unique_ptr<RandomContainers> realContainers(std::filesystem::path const& temp);

} // namespace Daxel
