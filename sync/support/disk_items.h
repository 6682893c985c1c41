// What lies on the disk, seen without following links.

#pragma once

#include <cstdint>
#include <ctime>
#include <dirent.h>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>

namespace Daxel {

enum class ItemKind { none, file, folder, link, other };

// What lay at a path at one moment. Two equal ones mean that nobody saved there in between, unless a program has given
// the file its old time back.
struct ItemVersion {
    ItemKind kind = ItemKind::none;
    timespec time{};
    std::uintmax_t size = 0;
    // These two change whenever somebody saves, too, but also with many things that leave the content as it is.
    std::uint64_t inode = 0; // 0 when it tells nothing
    timespec statusTime{};
    unsigned int rights = 0;

    // Throws a boost::filesystem::filesystem_error when the disk can't tell.
    static ItemVersion at(std::string const& path);
    static ItemVersion at(std::wstring_view path);

    explicit operator bool() const { return kind != ItemKind::none; }
    friend bool operator==(ItemVersion const& a, ItemVersion const& b);
};

// When the item was made, under whatever name. Zero on disks that don't keep that.
timespec birthOf(std::string const& path);
timespec birthOf(int descriptor);

// Whether nobody can have done anything to the item in between.
bool isUntouched(ItemVersion const& a, ItemVersion const& b);

// The entries of one folder in the disk's own order, with one question to the disk for each.
class FolderListing {
public:
    struct Entry {
        std::string_view name; // until the next call
        ItemVersion version;
    };

    // All of these throw a boost::filesystem::filesystem_error.
    explicit FolderListing(std::string const& folder, bool mayBeLink = true);
    // A folder directly in another. Never a link that somebody has put in its place.
    FolderListing(FolderListing const& parent, std::string const& name);
    std::optional<Entry> next();

    int descriptor() const { return dirfd(handle_.get()); }

private:
    struct Closer {
        void operator()(DIR* handle) const { closedir(handle); }
    };

    std::string const folder_;
    std::unique_ptr<DIR, Closer> handle_;
};

// Whether the item that the path leads to has another name by now: many disks take letters of either case.
bool isSpelledOtherwise(std::string const& path);

// The names of the files in a folder, and those of its folders with a "/" at the end. On most disks much faster than a
// question about each.
std::unordered_set<std::string> quickListing(std::string const& folder);

} // namespace Daxel
