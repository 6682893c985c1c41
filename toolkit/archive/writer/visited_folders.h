// The folders on the way down while a tree of the disk is walked with its links followed.

#pragma once

#include <sys/types.h>

#include <filesystem>
#include <vector>

class VisitedFolders {
public:
    // True when the folder isn't on the way already.
    bool enter(wchar_t const* path);

    // Takes the folder off the way again; false when it couldn't be entered.
    class Visit {
    public:
        Visit(VisitedFolders& folders, wchar_t const* path) : folders_(folders), entered_(folders.enter(path)) {}
        Visit(Visit const&) = delete;
        Visit& operator=(Visit const&) = delete;
        ~Visit()
        {
            if (entered_)
                folders_.onTheWay_.pop_back();
        }
        explicit operator bool() const { return entered_; }

    private:
        VisitedFolders& folders_;
        bool const entered_;
    };

private:
    struct Folder {
        dev_t device;
        ino_t serialNumber;
        // Only where the disk numbers no folders.
        std::filesystem::path path;
        bool operator==(Folder const&) const = default;
    };
    std::vector<Folder> onTheWay_;
};
