// Finds the files that a path with wildcards names, and the names under which an archive stores them.

#pragma once

#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/item_stat.h>
#include <Brimcore/foundation/object.h>

namespace ZuSearchFlag {

inline constexpr unsigned int recurse = 0x01;
inline constexpr unsigned int caseSensitive = 0x02;
inline constexpr unsigned int folders = 0x04;  // are results too
inline constexpr unsigned int inFolder = 0x08; // an absolute path names the folder to search in
inline constexpr unsigned int followLinks = 0x10;
inline constexpr unsigned int keepRecurse = 0x80; // also for an absolute path without wildcards

} // namespace ZuSearchFlag

class BRIMCORE_API ZuFileSearch : public ZuObject {
public:
    virtual ZU_NAME_CONVERT getNameConvert() = 0;
    virtual void setNameConvert(ZU_NAME_CONVERT mode) = 0;
    virtual ZU_PATH_STORE getPathStorage() = 0;
    virtual void setPathStorage(ZU_PATH_STORE storage) = 0;
    virtual wchar_t const* getRelativePath() = 0;
    virtual unsigned int setRelativePath(wchar_t const* path) = 0;
    // Answers the number of entries, which the others count from 0.
    virtual unsigned int find(wchar_t const* path, unsigned int flags, ZuItemFilter* filter,
                              ZuItemFilterListener* listener) = 0;
    virtual wchar_t const* getSearchPath() = 0;
    virtual unsigned int getCount() = 0;
    virtual void getItem(unsigned int index, ZuStat& out) = 0;
    virtual void getFileName(unsigned int index, ZuString& out) = 0;
    virtual unsigned int getFileAttributes(unsigned int index) = 0;

protected:
    virtual ~ZuFileSearch() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuFileSearch> zuCreateFileSearch(ZuArchiveContext* context);
