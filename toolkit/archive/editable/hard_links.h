// The hard links of an editable archive. In an archive a link knows its file by the path alone, and has no data of its
// own: whoever moves, replaces or deletes the file would take them from it. So each link is tied to its file when the
// archive is opened, and only a save writes paths again.

#pragma once

#include <Brimcore/archive/items/archive_folder.h>

#include <deque>
#include <unordered_map>
#include <vector>

class HardLinks {
public:
    // Links to nothing stay what they are.
    void add(ZuArchiveItem* link);
    void clear();

    // The entry's data stay the same, but another object stands for it in the tree.
    void moveEntry(ZuArchiveItem* from, ZuArchiveItem* to);
    // The entry gets other data. Its links keep the old ones.
    void releaseEntry(ZuArchiveItem* entry);

    // Whose data the link stands for: the entry in the tree, or else the item as it lies in the archive. Null when link
    // is none of these links.
    ZuArchiveItem* fileOf(ZuArchiveItem* link) const;
    bool isEmpty() const { return files_.empty(); }
    // Where the item's data lie in the old archive: for a link whose file the tree has given up, with that file.
    ZuArchiveItem* dataOf(ZuArchiveItem* item) const;

    // How a save writes a link whose file has another path now, or isn't in the tree any more: then the first link
    // takes over the data, and the others lead to it. With copies each link gets the data.
    struct Written {
        ZuArchiveItem* data;
        ZuString path;
    };
    using Changes = std::unordered_map<ZuArchiveItem*, Written>;
    Changes findChanges(bool copies) const;

private:
    struct File {
        ZuPtr<ZuArchiveItem> stored;
        // Null since the data were replaced.
        ZuPtr<ZuArchiveItem> entry;
        std::vector<ZuPtr<ZuArchiveItem>> links;

        bool isInTree() const;
    };
    std::deque<File> files_;
    std::unordered_map<ZuArchiveItem*, File*> byEntry_;
    std::unordered_map<ZuArchiveItem*, File*> byLink_;
};

// The same for any archive. Null when it hasn't got the file.
ZuArchiveItem* fileOfHardLink(ZuExtractArchive* archive, ZuArchiveItem* link);
