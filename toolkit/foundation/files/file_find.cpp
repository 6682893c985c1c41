/*
 * Walks one folder and offers the entries whose names match a pattern. find splits the path, opens
 * the folder and goes to the first match; next moves entry_ and name_ on, and the other methods
 * answer for that entry. Stats and files are reached through the open folder's descriptor, so they
 * don't depend on the path still leading there.
 */
#include "foundation/files/file_find.h"

#include "foundation/files/entry_stat.h"

#include <Brimcore/foundation/exception.h>
#include <Brimcore/foundation/text_conversion.h>

#include <fcntl.h>

bool FileFind::find(wchar_t const* path)
{
    close();
    pattern_ = zuFileNameFindName(path);
    ZuString folder;
    zuFileNameGetPathComponents(folder, path, zuFileNameGetPathComponentCount(path) - 1);
    // A bare pattern such as *.txt has no folder part and means the current folder.
    folder_ = folder.empty() ? "./" : nativeFromWide(folder.view());
    open_ = openFolder(AT_FDCWD, folder_.c_str(), 0);
    return next();
}

bool FileFind::next()
{
    if (!open_)
        return false;
    while ((entry_ = nextEntry(open_, folder_))) {
        name_ = entry_->d_name;
        if (zuFileMatchUnix(name_, pattern_))
            return true;
    }
    return false;
}

bool FileFind::isDots()
{
    return entry_ && ::isDots(entry_);
}

bool FileFind::mayBeFolder() const
{
    // A link may lead to a folder, and some file systems don't tell the type, so both count until
    // a stat decides.
    return entry_ && (entry_->d_type == DT_DIR || entry_->d_type == DT_LNK || entry_->d_type == DT_UNKNOWN);
}

void FileFind::getStat(ZuStat& out, ZU_NAME_CONVERT mode, ZuStat* linkStat)
{
    out.setUsageMask(0);
    if (!entry_)
        return;
    readEntryStat(::dirfd(open_.get()), entry_->d_name, out, linkStat);
    putName(out, mode);
    if (linkStat && linkStat->getUsageMask())
        putName(*linkStat, mode);
}

OpenedFile FileFind::openFile(wchar_t const* path, ZuStat& out, ZU_NAME_CONVERT mode)
{
    if (!entry_ || entry_->d_type != DT_REG)
        return {};
    OpenedFile const file = FileStream::openEntry(::dirfd(open_.get()), entry_->d_name, path, out);
    if (file.stream)
        putName(out, mode);
    return file;
}

void FileFind::putName(ZuStat& out, ZU_NAME_CONVERT mode)
{
    ZuString name;
    getName(name, mode);
    setEntryName(out, name);
}

void FileFind::getName(ZuString& out, ZU_NAME_CONVERT mode)
{
    if (!entry_)
        return;
    switch (mode) {
    case ZU_NAME_LONG:
        out = name_;
        break;
    case ZU_NAME_DOS:
        zuFileNameMakeShortDOS(out, name_);
        break;
    case ZU_NAME_OS2:
        zuFileNameMakeShortOS2(out, name_);
        break;
    }
}

void FileFind::close()
{
    // entry_ points into the listing that open_ holds, so it is dropped together with it.
    entry_ = nullptr;
    open_ = nullptr;
}
