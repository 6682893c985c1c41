// Everything that can happen to one file in both trees between two cycles, or in the middle of one.

#include "synced_folders.h"

#include <algorithm>
#include <array>
#include <ostream>

namespace Daxel {
namespace {

namespace fs = std::filesystem;
using Tree = std::map<std::string, std::string>;

// The order counts: changeNames is indexed by these values, and allCases() runs from nothing to
// replacedByFolder, so a new change belongs between those two, with its name at the same place.
enum Change { nothing, saved, deleted, renamed, moved, replacedByFolder };
constexpr std::array changeNames = {"nothing", "saved", "deleted", "renamed", "moved", "replaced by a folder"};

enum Moment { beforeTheCycle, betweenTheScans, afterTheScans };
constexpr std::array momentNames = {"before the cycle", "between the scans", "after the scans"};

struct Case {
    std::array<Change, 2> changes; // in the plain tree, in the encrypted one
    bool isPlainFirst;
    Moment moment; // of the second change; the first one comes before the cycle
    std::string folder;

    // With isPlainFirst true, isAfter(true) is false and isAfter(false) is true.
    bool isAfter(bool isPlain) const { return isPlain != isPlainFirst; }
    friend std::ostream& operator<<(std::ostream& out, Case const& of)
    {
        return out << of.folder << ": plain " << changeNames[of.changes[0]] << ", encrypted "
                   << changeNames[of.changes[1]] << (of.isPlainFirst ? ", the encrypted" : ", the plain") << " one "
                   << momentNames[of.moment];
    }
};

class PairsOfChanges : public SyncedFolders {
protected:
    // Each in a folder of its own, with texts of its own, so that all can share the cycles.
    static std::vector<Case> allCases()
    {
        std::vector<Case> cases;
        // Six changes in each tree, two orders and three moments make 216 cases, from "case 0" to
        // "case 215".
        for (int plain = nothing; plain <= replacedByFolder; ++plain)
            for (int encrypted = nothing; encrypted <= replacedByFolder; ++encrypted)
                for (bool const isPlainFirst : {true, false})
                    for (Moment const moment : {beforeTheCycle, betweenTheScans, afterTheScans})
                        cases.push_back({{Change(plain), Change(encrypted)},
                                         isPlainFirst,
                                         moment,
                                         "case " + std::to_string(cases.size())});
        return cases;
    }

    void change(Case const& of, bool isPlain)
    {
        // Moves on even if nothing happens below, so the second change of a case always gets a
        // later time than the first.
        ++now;
        std::string const who = isPlain ? "plain" : "encrypted", extension = isPlain ? "" : ".daxel";
        fs::path const folder = (isPlain ? inside : outside) / of.folder, file = folder / ("a" + extension);
        auto const save = [&](std::string const& name, std::string const& text) {
            isPlain ? savePlain(of.folder + name, of.folder + text) : saveContainer(of.folder + name, of.folder + text);
        };
        // The plain tree's change has index 0, hence the negation. A save is dealt with before the
        // check for the file, because it can also bring back one that is gone. A replacement
        // passes that check too: fs::remove merely returns false for a missing file.
        Change const change = of.changes[!isPlain];
        if (change == saved)
            save("/a", " saved " + who);
        else if (change == nothing || (!fs::exists(file) && change != replacedByFolder))
            return; // the other one's change has been carried over already
        else if (change == renamed)
            fs::rename(file, folder / ("renamed " + who + extension));
        else if (change == moved)
            fs::rename(file, folder / "sub" / ("moved " + who + extension));
        else
            fs::remove(file);
        if (change == replacedByFolder)
            save("/a/b", " in folder " + who);
    }

    // Makes the second change of each case that has this moment, so in the tree that didn't come
    // first. The test makes the first ones itself.
    void changeAll(Moment moment)
    {
        for (Case const& each : cases)
            if (each.moment == moment)
                change(each, !each.isPlainFirst);
    }

    // The slash keeps "case 1" from taking in "case 10/a". What is left of "case 1/sub/b" is
    // "sub/b", so the parts of both trees can be compared.
    static Tree part(Tree const& tree, std::string const& folder)
    {
        Tree part;
        for (auto const& [name, text] : tree)
            if (name.starts_with(folder + '/'))
                part[name.substr(folder.size() + 1)] = text;
        return part;
    }

    // Looks for the text under any name, since a rename or a move may have carried it elsewhere.
    static bool holds(Tree const& tree, std::string const& text)
    {
        return std::ranges::any_of(tree, [&](auto const& item) { return item.second == text; });
    }

    std::vector<Case> const cases = allCases();
};

TEST_F(PairsOfChanges, EndWithBothTreesEqualAndNoSaveLost)
{
    // "a" is the file that changes. "sub/b" is there so that the folder "sub" exists: fs::rename
    // fails if the target's folder is missing, so the cycles below have to create it in the
    // encrypted tree too.
    for (Case const& each : cases) {
        savePlain(each.folder + "/a", each.folder + " old");
        savePlain(each.folder + "/sub/b", each.folder + " other");
    }
    cycle();
    cycle();
    for (Case const& each : cases)
        change(each, each.isPlainFirst);
    changeAll(beforeTheCycle);
    ++now;
    // The steps of a cycle are called one by one here, so that the second changes can fall between
    // them.
    pair->scanSrcChanges();
    changeAll(betweenTheScans);
    ++now;
    pair->scanDestChanges();
    changeAll(afterTheScans);
    ++now;
    pair->syncChanges();
    pair->syncEnd();
    // Changes made after the scans can't be part of the cycle above and need later ones to be
    // carried over.
    for (int i = 0; i < 3; ++i)
        cycle();

    Tree const plainSide = plainTree(), encryptedSide = encryptedTree();
    for (Case const& each : cases) {
        Tree const tree = part(plainSide, each.folder);
        EXPECT_EQ(tree, part(encryptedSide, each.folder)) << each;
        for (bool const isPlain : {true, false}) {
            Change const own = each.changes[!isPlain], other = each.changes[isPlain];
            std::string const who = isPlain ? "plain" : "encrypted";
            // Tells whether the other tree's change may rightly win over a save in this one. A
            // save wins only if it came second. A deletion or a replacement may also win when it
            // came first, provided that both changes were made before the first scan.
            bool const isOtherNewer = other == saved ? !each.isAfter(isPlain)
                                                     : (other == deleted || other == replacedByFolder) &&
                                                           (!each.isAfter(isPlain) || each.moment == beforeTheCycle);
            // The old text has to outlive a rename or a move, unless the other tree deleted,
            // replaced or overwrote it.
            bool const mayOldBeGone = other == deleted || other == replacedByFolder || other == saved;
            // Each expectation is an implication: it holds at once if this tree's own change is of
            // another kind. Both trees are equal by now, so looking into the plain one is enough.
            EXPECT_TRUE(own != saved || isOtherNewer || holds(tree, each.folder + " saved " + who)) << each;
            EXPECT_TRUE((own != renamed && own != moved) || mayOldBeGone || holds(tree, each.folder + " old")) << each;
            // If both trees put a folder there, both write "a/b", and the text of the earlier one
            // may give way to the later one's.
            EXPECT_TRUE(own != replacedByFolder || (other == replacedByFolder && !each.isAfter(isPlain)) ||
                        holds(tree, each.folder + " in folder " + who))
                << each;
        }
    }
}

} // namespace
} // namespace Daxel
