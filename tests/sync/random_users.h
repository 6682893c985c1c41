// A user in the plain tree and another device in the encrypted one, both at work at random, and a ledger of what they
// may expect to find again: every text that nobody deleted or saved over.
//
// They keep apart only where the engine has to give up one of two versions, as every such tool does: nobody touches an
// item while the other one's change of it is on its way.

#pragma once

#include "random_containers.h"
#include "random_host.h"
#include "random_trees.h"

#include <filesystem>
#include <map>
#include <random>
#include <set>
#include <string>

namespace Daxel {

class RandomUsers {
public:
    enum Side { user, device };

    RandomUsers(unsigned seed, RandomHost const& host, RandomContainers& containers);

    // At most so many changes, by either of them.
    void work(int most);

    ItemTree tree(Side side);
    // Whether it has ever shown both versions of a conflict.
    bool hasSeenConflict() const { return hasSeenConflict_; }

    std::set<std::string> const& ledger() const { return ledger_; }

    // What happened, for whoever has to find out why a text was lost.
    void note(std::string const& event);
    std::string const& story() const { return story_; }

    int random(int below) { return std::uniform_int_distribution(0, below - 1)(random_); }

    // Whether the engine keeps all that it knows. Else what was deleted shortly before can come back, and would meet
    // what has taken its name since.
    bool mayMeetOldNames = true;
    // Seconds since 1970 on everybody's clock.
    std::time_t now = 1'600'000'000;

private:
    struct Hand {
        Side side;
        int cycle;
    };

    struct View {
        Side side;
        ItemTree own, other;
    };

    void save(View& view);
    void create(View& view);
    void copy(View& view);
    void createFolder(View& view);
    void remove(View& view);
    void move(View& view);

    std::filesystem::path pathOf(Side side, std::string const& name) const;
    std::string pick(ItemTree const& tree, bool isFolder);
    std::string newName(View const& view);
    bool isOnBothSides(View const& view, std::string const& folder) const;
    bool mayTouch(View const& view, std::string const& name) const;
    bool isFree(View const& view, std::string const& name, bool isNewText) const;
    bool isLeftBy(Side side, std::string const& name) const;
    bool isMovedAway(View const& view, std::string const& name) const;
    bool isKnownText(Side side, std::string const& name) const;
    void touch(View const& view, std::string const& name);
    void noteChange(std::string const& name);
    void giveUp(View const& view, std::string const& name);
    void write(Side side, std::string const& name);
    void noteSave(Side side, std::string const& name, std::string const& text);
    void sign(Side side, std::string name);

    std::mt19937 random_;
    RandomHost const& host_;
    RandomContainers& containers_;
    std::set<std::string> ledger_;
    std::map<std::string, Hand> lastHand_; // on this name

    // An old name that one of them has given up for another, and what the other one has saved there since.
    struct Renaming {
        std::string newName, savedText;
        bool isRecognisable = true; // else it can't be told from a deletion beside a new file
    };
    std::map<std::string, Renaming> renamings_[2];
    bool hasSeenConflict_ = false;
    int saves_ = 0;
    int names_ = 0;
    std::string story_;
};

} // namespace Daxel
