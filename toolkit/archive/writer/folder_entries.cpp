#include "archive/writer/folder_entries.h"

#include "foundation/files/file_find.h"
#include "foundation/files/file_system.h"

#include <cerrno>
#include <optional>
#include <vector>

namespace {

// The entries one after the other, with what ended them early.
class Listing {
public:
    explicit Listing(wchar_t const* folder)
    {
        ZuString pattern;
        zuFileNameMakePath(pattern, folder, L"*");
        // A folder that can be read lists at least itself.
        found_ = step([&] { return entries_.find(pattern); });
        if (!found_ && status_ == 0)
            status_ = g_pFileSystem->lookupError(errno);
    }

    explicit operator bool() const { return found_; }
    void next()
    {
        found_ = step([&] { return entries_.next(); });
    }
    FileFind& entry() { return entries_; }
    unsigned int getStatus() const { return status_; }

private:
    template <class Step>
    bool step(Step const& take)
    try {
        return take();
    } catch (ZuFileException const& failure) {
        status_ = failure.getStatus();
        return false;
    }

    FileFind entries_;
    unsigned int status_ = 0;
    bool found_ = false;
};

FolderEntry readEntry(FileFind& found, wchar_t const* folder, ZuItemOptions& options, bool opensFile)
{
    ZU_NAME_CONVERT const conversion = options.getNameConvert();
    FolderEntry entry;
    // Read under its own name, stored under the converted one.
    ZuString name;
    found.getName(name, ZU_NAME_LONG);
    zuFileNameMakePath(entry.path, folder, name);
    if (opensFile)
        entry.file = found.openFile(entry.path, entry.stat, conversion);
    if (entry.file.stream)
        return entry;
    bool const followsLinks = options.getOptionFlags() & ZuItemOption::followLinks;
    ZuStat link;
    found.getStat(entry.stat, conversion, followsLinks ? nullptr : &link);
    if (!followsLinks && link.getUsageMask())
        entry.stat = link;
    return entry;
}

} // namespace

unsigned int forEachEntry(VisitedFolders& visited, wchar_t const* folder, ZuItemOptions* options, bool opensFiles,
                          std::function<void(FolderEntry& entry)> const& add)
{
    // Their turn comes when the listing is closed: a deep tree would need more open files than a process may have.
    std::vector<FolderEntry> folders;
    std::optional<Listing> listing(folder);
    VisitedFolders::Visit const visit(visited, folder);
    for (; visit && *listing; listing->next()) {
        if (listing->entry().isDots())
            continue;
        FolderEntry entry = readEntry(listing->entry(), folder, *options, opensFiles);
        if (entry.stat.isFolder())
            folders.push_back(std::move(entry));
        else
            add(entry);
    }
    unsigned int const status = listing->getStatus();
    listing.reset();
    for (FolderEntry& entry : folders)
        add(entry);
    return status;
}
