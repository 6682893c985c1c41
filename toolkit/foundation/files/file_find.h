// Lists the entries of one folder.

#pragma once

#include "foundation/files/file_stream.h"
#include "foundation/files/open_folder.h"

#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/item_stat.h>

// for (bool found = entries.find(pattern); found; found = entries.next())
class FileFind {
public:
    FileFind() = default;
    FileFind(FileFind const&) = delete;
    FileFind& operator=(FileFind const&) = delete;
    virtual ~FileFind() = default;

    // The last component is a pattern, the others are taken as they are. False also when the folder can't be opened.
    bool find(wchar_t const* path);
    // Throws a ZuFileException when the folder can't be read any further.
    bool next();
    // "." or ".."
    bool isDots();
    // False when the listing tells already that it is neither a folder nor a link to one.
    bool mayBeFolder() const;
    // Follows a link; linkStat, if given, gets the link itself, or an empty usage mask when the entry is none.
    void getStat(ZuStat& out, ZU_NAME_CONVERT mode, ZuStat* linkStat);
    // For whoever reads the file at once: what the stat tells is true of the very file that is open. Nothing for all
    // but regular files that can be opened.
    OpenedFile openFile(wchar_t const* path, ZuStat& out, ZU_NAME_CONVERT mode);
    void getName(ZuString& out, ZU_NAME_CONVERT mode);
    void close();

private:
    void putName(ZuStat& out, ZU_NAME_CONVERT mode);

    std::string folder_;
    ZuString pattern_;
    OpenFolder open_;
    dirent* entry_ = nullptr;
    ZuString name_;
};
