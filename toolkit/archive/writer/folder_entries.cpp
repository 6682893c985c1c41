#include "archive/writer/folder_entries.h"

#include "foundation/files/file_find.h"
#include "foundation/files/file_system.h"

#include <cerrno>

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

} // namespace

unsigned int forEachEntry(VisitedFolders& visited, wchar_t const* folder, ZuItemOptions* options, bool opensFiles,
                          std::function<void(FolderEntry& entry)> const& add)
{
    Listing listing(folder);
    VisitedFolders::Visit const visit(visited, folder);
    if (!visit)
        return listing.getStatus();
    bool const followLinks = (options->getOptionFlags() & ZuItemOption::followLinks) != 0;
    ZU_NAME_CONVERT const conversion = options->getNameConvert();
    ZuString name;
    for (; listing; listing.next()) {
        if (listing.entry().isDots())
            continue;
        FolderEntry entry;
        // Read under its own name, stored under the converted one.
        listing.entry().getName(name, ZU_NAME_LONG);
        zuFileNameMakePath(entry.path, folder, name);
        if (opensFiles)
            entry.file = listing.entry().openFile(entry.path, entry.stat, conversion);
        if (!entry.file.stream) {
            ZuStat link;
            listing.entry().getStat(entry.stat, conversion, followLinks ? nullptr : &link);
            if (!followLinks && link.getUsageMask())
                entry.stat = link;
        }
        add(entry);
    }
    return listing.getStatus();
}

void reportUnlisted(ArchiveContext* context, ZuArchiveRootFolder* archive, wchar_t const* folder, unsigned int status)
{
    if (status != 0 && context)
        context->notifyProgressResult(archive, nullptr, ZU_PROGRESS_ADD_FILE, folder, status);
}
