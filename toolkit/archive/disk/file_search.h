/*
 * Declares a counted object that searches the disk and keeps what it found until it is asked for.
 * A search gets its path, flags and filter as arguments of find, while the name mode, storage mode
 * and relative path are state of the object, set through their own methods. Matches lie in
 * entries_ and are read by index; folders that could not be read lie in unlisted_ and are handed
 * out as a whole.
 */
#pragma once

#include "archive/archive_context.h"
#include "archive/disk/search_path.h"
#include "archive/writer/visited_folders.h"

#include <Brimcore/archive/file_search.h>
#include <Brimcore/archive/options/item_filter.h>

#include <vector>

class FileSearch : public ZuCounted<ZuFileSearch> {
public:
    static ZuPtr<FileSearch> create(ZuArchiveContext* context, ZuArchiveRootFolder* root);
    // Takes an ArchiveContext, where create takes the public ZuArchiveContext: callers that have
    // only the interface go through create.
    FileSearch(ArchiveContext* context, ZuArchiveRootFolder* root) : root_(root), context_(context) {}

    void* getInterface(unsigned int id) override;

    ZU_NAME_CONVERT getNameConvert() override { return nameConvert_; }
    // Only stores the mode and leaves entries_ alone; setPathStorage does likewise.
    void setNameConvert(ZU_NAME_CONVERT mode) override { nameConvert_ = mode; }
    ZU_PATH_STORE getPathStorage() override { return pathStorage_; }
    void setPathStorage(ZU_PATH_STORE storage) override { pathStorage_ = storage; }
    wchar_t const* getRelativePath() override { return relativePath_; }
    unsigned int setRelativePath(wchar_t const* path) override;
    unsigned int find(wchar_t const* path, unsigned int flags, ZuItemFilter* filter,
                      ZuItemFilterListener* listener) override;
    wchar_t const* getSearchPath() override { return searchPath_; }
    unsigned int getCount() override { return entries_.size(); }
    void getItem(unsigned int index, ZuStat& out) override;
    void getFileName(unsigned int index, ZuString& out) override;
    unsigned int getFileAttributes(unsigned int index) override;

    // Folders that couldn't be read: what lies there was not found.
    struct Unlisted {
        ZuString path;
        unsigned int status;
    };
    // Hands out the member itself, not a copy: the reference must not outlive this object, and
    // later changes to unlisted_ show through it.
    std::vector<Unlisted> const& getUnlisted() const { return unlisted_; }

private:
    struct SearchItem {
        // Under the name that an archive stores.
        ZuStat stat;
        ZuString relativeName;
        unsigned int attributes;
    };
    struct PathInfo {
        ZuString relativeName;
        unsigned int depth = 0;
        // The folders around it, while links are followed.
        VisitedFolders way;
    };
    struct Search;

    void clear();
    void setupFilters(Search& search, SearchPath const& path, ZuItemFilter* filter);
    void addExclusion(Search& search, std::wstring_view pattern, SearchPath const& path);
    void performSearch(Search& search);
    void searchFolder(Search& search, PathInfo const& folder);
    void examine(Search& search, PathInfo const& folder, ZuStat& stat);
    bool enters(Search& search, PathInfo const& folder, ZuString const& relativeName, ZuStat const& stat);
    void accept(Search& search, ZuString const& relativeName, ZuStat& stat);
    ZuString storedName(ZuString const& name, ZuString const& fullPath) const;
    SearchItem const& at(unsigned int index) const;

    ZuPtr<ZuArchiveRootFolder> root_;
    ZuPtr<ArchiveContext> context_;
    ZU_NAME_CONVERT nameConvert_ = ZU_NAME_LONG;
    ZU_PATH_STORE pathStorage_ = ZU_PATH_RELATIVE_2;
    ZuString relativePath_;
    ZuString searchPath_;
    std::vector<SearchItem> entries_;
    std::vector<Unlisted> unlisted_;
};
