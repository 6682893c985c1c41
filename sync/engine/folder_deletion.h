// Deletes the counterpart of a deleted folder, unless the user has just put something there.

#pragma once

#include "engine/step_journal.h"
#include "engine/tree.h"
#include "support/disk_items.h"

#include <string>

namespace Daxel {

class FolderDeletion {
public:
    FolderDeletion(Tree const& tree, StepJournal const& journal) : tree_(tree), journal_(journal) {}

    // False when the folder holds something that nobody has deleted; then all of it stays. Something that appears in
    // the middle of the deletion stays too, with the folders above it. Throws a boost::filesystem::filesystem_error.
    bool remove(std::wstring const& folder);

    unsigned long removedItems() const { return removedItems_; }

private:
    bool holdsNews(FolderListing& listing, std::wstring const& folder) const;
    bool removeItem(int parent, std::string const& name, std::wstring const& path, bool isFolder);
    bool removeContents(FolderListing& listing, std::wstring const& folder);
    bool isNews(FolderListing::Entry const& entry, std::wstring const& path) const;

    Tree const& tree_;
    StepJournal const& journal_;
    unsigned long removedItems_ = 0;
};

} // namespace Daxel
