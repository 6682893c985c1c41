// A host with one pair of folders, which is killed at random in the middle of its work, and started again.

#pragma once

#include "open_pair.h"
#include "random_containers.h"
#include "support/disk_items.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <string>

namespace Daxel {

class RandomHost {
public:
    // What goes on around it.
    struct Surroundings {
        std::function<int(int below)> random;
        // Others are at work meanwhile: at most so many changes.
        std::function<void(int most)> disturb;
        std::function<void(std::string const& event)> note;
    };

    // Keeps its state in the folder, and both trees, too, until they are moved.
    RandomHost(std::filesystem::path const& folder, RandomContainers& containers, Surroundings surroundings);
    ~RandomHost();

    void start();
    void cycle();
    // Whenever the engine sleeps.
    void interrupt();

    void moveFolder(bool isPlain, std::filesystem::path const& place);
    std::filesystem::path const& inside() const { return inside_; }
    std::filesystem::path const& outside() const { return outside_; }

    // Null while the engine doesn't run.
    OpenPair const* pair() const { return pair_.get(); }
    int cycles() const { return cycles_; }
    // Since the last cycle began.
    int copies() const { return copies_; }
    // Something took the place of a file while it was copied. If the copy is gone as well, nobody can tell any more
    // which of the two texts the user has seen.
    bool hasCopiedOneOfTwo() const { return hasCopiedOneOfTwo_; }

    bool isKilled = false;  // now and then
    bool isDiskBad = false; // a call fails in each cycle
    bool isQuiet = false;   // from now on nothing fails
    bool isWatched = false; // logs all that the engine does, between the events

private:
    // Thrown once the process has been killed: before any call that changes something, or at any other moment.
    struct Killed {};

    bool mayBeKilled() const { return !isQuiet && isKilled; }
    void chooseItsEnd();
    void restart();
    void runCycle();

    std::filesystem::path const folder_;
    std::filesystem::path inside_, outside_;
    RandomContainers& containers_;
    Surroundings const surroundings_;
    std::unique_ptr<OpenPair> pair_;
    int cycles_ = 0;
    int copies_ = 0;
    std::string original_; // of the last copy
    ItemVersion copied_;
    bool hasCopiedOneOfTwo_ = false;
};

} // namespace Daxel
