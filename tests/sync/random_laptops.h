// Two laptops whose encrypted folders a cloud client keeps alike, and a user at each. They know of each other what they
// see in their own folder.
//
// What a user saves over or deletes is gone for good, so he only does that with what he has seen, and while no news of
// it is on its way: there the engine has to give up one of two versions. Without a connection nothing is on its way,
// and both may change the same files. Nobody connects again before his own engine has encrypted everything.

#pragma once

#include "cloud_carrier.h"
#include "helpers/temporary_folder.h"
#include "random_containers.h"
#include "random_host.h"
#include "random_trees.h"

#include <chrono>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <string>

namespace Daxel {

class RandomLaptops {
public:
    RandomLaptops(unsigned seed, bool isReal, bool isWatched);

    // Nothing, or what went wrong.
    std::string play();
    std::string const& story() const { return story_; }

private:
    enum class Connection { up, down, wanted };

    // All that there is right now.
    struct World {
        ItemTree plain[2], containers[2];
    };

    int random(int below) { return std::uniform_int_distribution(0, below - 1)(random_); }
    void note(std::string event);
    RandomHost::Surroundings surroundings();
    std::time_t clock(int laptop) const { return now_ + clocksAhead_[laptop]; }
    void run(int laptop);
    void disturb(int most);
    void changeConnection();
    void connect();
    bool finishWork();
    World look();

    void work(int laptop);
    void save(World const& world, int laptop, std::string const& name);
    void copy(World const& world, int laptop);
    void remove(World const& world, int laptop);
    void move(World const& world, int laptop);
    void clear(World const& world, int laptop, std::string const& name);

    std::string pick(ItemTree const& tree, bool wantsFolder);
    std::string newName(World const& world, int laptop);
    bool isCarried(World const& world, int laptop, std::string const& name) const;
    bool isSettled(World const& world, int laptop, std::string const& name) const;
    bool isOurs(World const& world, int laptop, std::string const& name) const;
    bool mayComeBack(World const& world, int laptop, std::string const& name) const;
    bool mayChange(World const& world, int laptop, std::string const& name) const;
    bool mayUse(World const& world, int laptop, std::string const& name) const;
    bool wouldBringBack(World const& world, int laptop, std::string const& from, std::string const& to) const;

    std::string complaint();
    bool mustStayAway() const;

    std::mt19937 random_;
    TemporaryFolder const folder_{"/dev/shm"};
    std::unique_ptr<RandomContainers> const containers_[2];
    RandomHost hosts_[2];
    CloudCarrier client_;
    std::time_t const clocksAhead_[2];
    int active_ = 0; // the laptop whose engine is at work
    std::time_t now_ = 1'600'000'000;
    std::chrono::milliseconds slept_{0};
    Connection connection_ = Connection::up;
    bool isQuiet_ = false;
    bool isClientBusy_ = false; // it has carried something while an engine was at work
    bool wasOffline_ = false;
    bool hasSeenConflict_ = false; // of an engine

    std::map<std::string, int> texts_;    // in how many files each has to be
    std::map<std::string, int> lastHand_; // who has changed a name since the connection is what it is
    std::set<std::string> contested_;     // names that a file and a folder have had at the same time since then
    int saves_ = 0;
    std::string story_;
};

} // namespace Daxel
