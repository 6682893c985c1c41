#include "engine/content_hashes.h"

#include "engine/engine_log.h"
#include "engine/recorded_files.h"
#include "engine/sync_pair.h"
#include "support/disk_items.h"
#include "support/md5_helper.h"
#include "support/path_relations.h"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <fcntl.h>
#include <memory>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace Daxel {

namespace {

constexpr std::size_t renameIdLength = 32;

// A regular file. What only looks like one, a pipe or a link that somebody put there, opens as nothing.
class PlainFile {
public:
    PlainFile(std::string const& path, int flags)
        : descriptor_(open(path.c_str(), flags | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0666))
    {
        isOpen_ = descriptor_ >= 0 && fstat(descriptor_, &status_) == 0 && S_ISREG(status_.st_mode);
    }
    ~PlainFile()
    {
        if (descriptor_ >= 0)
            ::close(descriptor_);
    }
    PlainFile(PlainFile const&) = delete;
    PlainFile& operator=(PlainFile const&) = delete;

    bool isOpen() const { return isOpen_; }
    std::size_t size() const { return static_cast<std::size_t>(status_.st_size); }
    int descriptor() const { return descriptor_; }

    // How much there was; nothing when the disk fails.
    std::optional<std::size_t> read(char* buffer, std::size_t size) const
    {
        std::size_t done = 0;
        while (done < size) {
            ssize_t const count = ::read(descriptor_, buffer + done, size - done);
            if (count < 0)
                return std::nullopt;
            if (count == 0)
                break;
            done += static_cast<std::size_t>(count);
        }
        return done;
    }

private:
    int const descriptor_;
    struct stat status_ {};
    bool isOpen_ = false;
};

// Of the names and sizes in it: whatever is added, removed or renamed changes it.
std::wstring hashOfListing(std::string const& folder, std::time_t time)
{
    std::wstring text = std::to_wstring(time);
    FolderListing listing(folder);
    while (auto const entry = listing.next()) {
        if (entry->version.kind == ItemKind::link)
            continue;
        text += L'/' + wideFromNative(entry->name);
        if (entry->version.kind != ItemKind::folder)
            text += std::to_wstring(static_cast<std::int32_t>(entry->version.size));
    }
    return Md5Helper::GetHashFromString(text);
}

} // namespace

std::wstring hashOfFile(std::string const& path)
{
    PlainFile const file(path, O_RDONLY);
    if (!file.isOpen())
        return {};
    if (file.size() == 0)
        return L"0";
    std::size_t const limit = std::min<std::size_t>(file.size(), Md5Helper::MaxHashReadSize());
    auto const buffer = std::make_unique_for_overwrite<char[]>(limit);
    auto const read = file.read(buffer.get(), limit);
    return read ? Md5Helper::GetHashFromData(buffer.get(), *read) : std::wstring();
}

std::wstring SyncPair::generateFileHash(std::wstring const& path)
{
    std::string const native = nativeFromWide(path);
    ItemVersion const item = ItemVersion::at(native);
    if (item.kind == ItemKind::file)
        return hashOfFile(native);
    if (item.kind != ItemKind::folder)
        return {};
    if (!isSrcFolder(path))
        return L'+' + hashOfListing(native, item.time.tv_sec);
    std::wstring const id = getFolderRenameId(path);
    return L'+' + (id.empty() && setFolderRenameId(path) ? getFolderRenameId(path) : id);
}

void SyncPair::renewContainers(std::wstring const& folder, std::function<void()> const& renew)
{
    std::wstring const root = absoluteFolder(folder);
    std::vector<std::pair<std::wstring, ItemVersion>> unchanged;
    for (auto state = destStateList.lower_bound(root); state != destStateList.end(); ++state) {
        auto const& [path, fields] = *state;
        if (!path.starts_with(root))
            break;
        ItemVersion const now = ItemVersion::at(path);
        if (liesIn(root, path) && now.kind == ItemKind::file && isAsRecorded(path, now, fields))
            unchanged.emplace_back(path, now);
    }
    renew();
    bool isAnyNew = false;
    for (auto const& [path, before] : unchanged) {
        std::wstring hash = generateFileHash(path);
        std::wstring& recorded = destStateList[path][1];
        if (hash == recorded || !isSameTime(ItemVersion::at(path).time, before.time))
            continue;
        recorded = std::move(hash);
        isAnyNew = true;
    }
    if (isAnyNew)
        writeStateLists();
}

bool SyncPair::setFolderRenameId(std::wstring const& folder)
{
    ItemVersion const item = ItemVersion::at(folder);
    if (item.kind != ItemKind::folder || !isSrcFolder(folder))
        return false;
    std::wstring const id = Md5Helper::GetHashFromString(std::to_wstring(item.time.tv_sec) + folder);
    if (getFolderRenameId(folder) == id)
        return true;
    // In place: a new file would change the folder's time, and with it the next id.
    PlainFile const file(nativeFromWide(folder) + "/.rid", O_RDWR | O_CREAT);
    std::string const text = nativeFromWide(id);
    return file.isOpen() && pwrite(file.descriptor(), text.data(), text.size(), 0) == ssize_t(text.size()) &&
           ftruncate(file.descriptor(), off_t(text.size())) == 0;
}

std::wstring SyncPair::getFolderRenameId(std::wstring const& folder)
{
    if (!isSrcFolder(folder))
        return {};
    PlainFile const file(nativeFromWide(folder) + "/.rid", O_RDONLY);
    char text[renameIdLength + 1];
    if (!file.isOpen() || file.read(text, sizeof text) != renameIdLength)
        return {};
    std::string_view const id(text, renameIdLength);
    bool const isId = id.find_first_not_of("0123456789abcdefABCDEF") == id.npos;
    return isId ? wideFromNative(id) : std::wstring();
}

} // namespace Daxel
