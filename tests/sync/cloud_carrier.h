// Keeps the encrypted folders of two laptops alike, as cloud clients do: late, in any order and a file in parts, with
// dates of its own, and with a copy beside the file where both have changed.

#pragma once

#include "random_trees.h"

#include <ctime>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace Daxel {

class CloudCarrier {
public:
    struct Surroundings {
        std::function<int(int below)> random;
        // What the clock of a laptop says.
        std::function<std::time_t(int laptop)> now;
        std::function<void(std::string const& event)> note;
    };

    // Else what is downloaded keeps its date. There are only whole seconds in either case.
    bool datesByArrival = false;

    CloudCarrier(std::filesystem::path const& folder0, std::filesystem::path const& folder1, Surroundings surroundings);

    // One step on the way. False when both folders are alike.
    bool work();
    // Gives some container a new date and leaves its text alone.
    void changeDate();

    // What both folders held when they last agreed on it.
    ItemTree const& known() const { return known_; }
    bool isBringing(std::string const& name) const;
    bool isBringingInto(std::string const& folder) const;
    // Whether both have ever changed a file.
    bool hasKeptBoth() const { return hasKeptBoth_; }

private:
    struct Download {
        int to;
        std::string name, content;
        std::time_t time;
        std::optional<std::string> replaced; // the container that was there when it began
        bool isComplete = false;
    };

    void look();
    void clearAbandoned() const;
    void bring(std::string const& name);
    void removeAt(int laptop, std::string const& name);
    bool renameAt(int laptop, std::string const& name);
    void keepBoth(std::string const& name);
    void fetch(int to, std::string const& name);
    void makeFolder(int laptop, std::string const& name);
    void goOn(Download& download);

    bool hasChanged(int laptop, std::string const& name) const;
    std::filesystem::path pathOf(int laptop, std::string const& name) const;
    std::filesystem::path partOf(Download const& download) const;

    std::filesystem::path const folders_[2];
    Surroundings const surroundings_;
    ItemTree trees_[2];
    ItemTree known_; // what both had when they were last equal
    std::vector<std::string> differences_;
    std::vector<Download> downloads_;
    bool hasKeptBoth_ = false;
};

} // namespace Daxel
