// Deletes the counterpart of a deleted folder, unless the user has just put something there.

#pragma once

#include "engine/step_journal.h"
#include "engine/tree.h"
#include "support/disk_items.h"

#include <string>

namespace Daxel {

enum class Deletion {
    done,
    postponed, // for something that somebody has just saved: the next scan sees it
    refused,   // by the disk, or for something that nobody carries over, such as a README.txt
};

class FolderDeletion {
public:
    FolderDeletion(Tree const& tree, StepJournal const& journal) : tree_(tree), journal_(journal) {}

    // When the folder holds something that nobody has deleted, all of it stays. Something that appears in the middle of
    // the deletion stays too, with the folders above it. Throws a boost::filesystem::filesystem_error.
    Deletion remove(std::wstring const& folder);

    unsigned long removedItems() const { return removedItems_; }

private:
    // What would become of a deletion.
    Deletion foresee(FolderListing& listing, std::wstring const& folder) const;
    Deletion removeItem(int parent, std::string const& name, std::wstring const& path, bool isFolder);
    Deletion removeContents(FolderListing& listing, std::wstring const& folder);
    bool isNews(FolderListing::Entry const& entry, std::wstring const& path) const;

    Tree const& tree_;
    StepJournal const& journal_;
    unsigned long removedItems_ = 0;
};

} // namespace Daxel
