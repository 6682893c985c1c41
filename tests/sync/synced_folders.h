// A pair of folders with the stand-in handler, and a clock that only the test turns on.

#pragma once

#include "helpers/temporary_folder.h"
#include "open_pair.h"
#include "stand_in_handler.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>

namespace Daxel {

class SyncedFolders : public testing::Test {
protected:
    SyncedFolders();

    // A pair as a host would start it, over the folders and the state that are there.
    void start();
    // Without the console log that every new pair begins with.
    static std::unique_ptr<OpenPair> quietPair();
    PairParts& parts() { return pair->parts(); }
    // Lets a second pass and then runs a cycle, so that nothing is saved in the second of its own copy.
    void cycle();

    // Paths below the two folders. Containers go by the name of their plain file.
    void savePlain(std::string const& name, std::string const& text);
    void saveContainer(std::string const& name, std::string const& text);
    std::optional<std::string> plain(std::string const& name) const;
    std::optional<std::string> container(std::string const& name) const;

    // What the two trees hold, names and texts; without what belongs to the engine.
    std::map<std::string, std::string> plainTree() const;
    std::map<std::string, std::string> encryptedTree() const;

    std::multiset<std::wstring> messages() const;

private:
    TemporaryFolder const folder_;

protected:
    std::filesystem::path const top;
    std::filesystem::path inside = top / "in", outside = top / "out";
    std::filesystem::path const state = top / "state";
    std::time_t now = 1'700'000'000;
    std::unique_ptr<OpenPair> pair;
    StandInHandler* handler = nullptr; // the pair's

private:
    void save(std::filesystem::path const& file, std::string const& content);

    std::mt19937 random_{2};
};

void setTime(std::filesystem::path const& path, std::time_t time);

} // namespace Daxel
