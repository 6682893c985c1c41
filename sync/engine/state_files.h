// The files in which a pair keeps its state between two runs, and how they are read, made anew and written.

#pragma once

#include <boost/filesystem/path.hpp>

#include <cstdint>
#include <fstream>

namespace Daxel {

struct PairParts;

// Empty names as long as there is no folder for the state.
class StateFiles {
public:
    StateFiles() = default;
    explicit StateFiles(boost::filesystem::path folder) : folder_(std::move(folder)) {}

    boost::filesystem::path const& folder() const { return folder_; }
    boost::filesystem::path list(bool isEncrypted) const { return file(isEncrypted ? "_1.txt" : "_0.txt"); }
    // What the disks said of the files when somebody last looked. Without it the times alone tell what has changed.
    boost::filesystem::path seen() const { return file("_seen.txt"); }
    // Notes about the folders themselves, about the disks in them, and about steps that the lists don't know yet.
    boost::filesystem::path roots() const { return file("_roots.txt"); }
    boost::filesystem::path disks() const { return file("_disks.txt"); }
    boost::filesystem::path steps() const { return file("_steps.txt"); }
    // See StateLock.
    boost::filesystem::path lock() const { return file("_lock"); }

private:
    boost::filesystem::path file(char const* ending) const
    {
        return folder_.empty() ? folder_ : folder_ / (std::string("Daxel_sync_state") + ending);
    }

    boost::filesystem::path folder_;
};

// Only a file that isn't there reads as an empty one. All others are read to their ends, or throw: were the state taken
// for missing because its disk can't be reached for a moment, whatever was deleted since would come back.
std::ifstream readerOf(boost::filesystem::path const& file);
// Tells two state lists from others, by what they hold.
std::uint64_t checkSumOfLists(boost::filesystem::path const& source, boost::filesystem::path const& dest);
bool isStateMissing(PairParts const& pair);
// False when it has to be read again before a scan, because a folder isn't there that would tell more.
bool loadStateFromDisk(PairParts& pair);
// Compares the trees instead: what is alike on both sides is known from then on.
void stateMissingIndex(PairParts& pair);
void writeStateLists(PairParts& pair);
// When the disk refuses, the user gets to know. The lists in memory are enough until a later write succeeds.
void writeStateListsIfPossible(PairParts& pair);

} // namespace Daxel
