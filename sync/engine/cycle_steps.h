// The steps of a cycle. Each scans or carries over one tree; its file tells the rules.

#pragma once

namespace Daxel {

struct PairParts;
struct Tree;

struct ScanResult {
    int changed = 0;
    int deleted = 0;
    int foldersAdded = 0;
    int foldersDeleted = 0;
};

// What the scans find goes to the tree's changes and to its candidates for renames.
ScanResult scanForUpdates(PairParts& pair, Tree& tree, int pauseEvery);
ScanResult scanForDeletes(PairParts& pair, Tree& tree, int pauseEvery);

// Renames found in the first tree are carried over to the second.
void resolveRename(PairParts& pair, Tree& tree1, Tree& tree2);

// So are all other changes; where both trees have changed, the newer change wins.
void resolveSync(PairParts& pair, Tree& tree1, Tree& tree2);

} // namespace Daxel
