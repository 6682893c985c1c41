// The folders on the way down while a tree of the disk is walked with its links followed.

#pragma once

#include <sys/types.h>

#include <vector>

class VisitedFolders {
public:
    // True when the folder isn't on the way already; leave takes it off again.
    bool enter(wchar_t const* path);
    void leave() { onTheWay_.pop_back(); }

private:
    struct Folder {
        dev_t device;
        ino_t serialNumber;
        bool operator==(Folder const&) const = default;
    };
    std::vector<Folder> onTheWay_;
};
