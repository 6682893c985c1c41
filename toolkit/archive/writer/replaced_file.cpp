/*
 * Keeps an old file whole while its successor is written under a temporary name, then puts the new
 * one in its place. The constructor settles which way is taken: without beside_, the archive is
 * written over the old file and replace() has nothing to do.
 */
#include "archive/writer/replaced_file.h"

#include "foundation/files/file_system.h"
#include "foundation/files/written_file.h"

#include <Brimcore/foundation/replace_file.h>
#include <Brimcore/foundation/text_conversion.h>

#include <sys/stat.h>
#include <unistd.h>

std::shared_ptr<ReplacedFile> ReplacedFile::at(wchar_t const* path, struct stat const& status)
{
    if (!S_ISREG(status.st_mode) || status.st_size == 0)
        return {};
    return std::make_shared<ReplacedFile>(path, status);
}

ReplacedFile::ReplacedFile(wchar_t const* path, struct stat const& status)
    : path_(path), file_{static_cast<long long>(status.st_dev), status.st_ino, status.st_nlink}
{
    // A link stays, and leads to the new archive.
    std::error_code error;
    target_ = std::filesystem::canonical(nativeFromWide(path), error);
    // Renaming asks nobody whether the old file may be written.
    if (error || ::eaccess(target_.c_str(), W_OK) != 0 || ::eaccess(target_.parent_path().c_str(), W_OK) != 0)
        return;
    // The temporary file is made next to the link's target, not next to the link, so the final
    // move stays within one folder.
    beside_.reset(new TemporaryFile(TemporaryFile::beside(wideFromNative(target_.native()).c_str())));
    ZuStat rights(status);
    // Mode and owner carry over from the old file, but not its dates.
    rights.setUsageMask(ZuStatField::attributes | ZuStatField::userId | ZuStatField::groupId);
    setWrittenFileStat(beside_->name(), rights, 1);
}

void ReplacedFile::replace()
{
    // Without beside_, the empty error code counts as success.
    std::error_code const error = beside_ ? replaceFile(nativeFromWide(beside_->name()), target_) : std::error_code();
    if (error)
        throw ZuFileException(g_pFileSystem->lookupError(error.value()), path_, error.value());
}
