#include "archive/writer/replaced_file.h"

#include "archive/editable/replace_archive_file.h"
#include "foundation/files/file_system.h"

#include <Brimcore/foundation/text_conversion.h>

#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

// Links followed. Empty when no new file can take its place.
ZuString replaceableFile(wchar_t const* path)
{
    std::error_code error;
    fs::path const file = fs::canonical(nativeFromWide(path), error);
    // Renaming asks nobody whether the old file may be written.
    if (error || ::access(file.c_str(), W_OK) != 0 || ::access(file.parent_path().c_str(), W_OK) != 0)
        return {};
    return wideFromNative(file.native()).c_str();
}

} // namespace

std::shared_ptr<ReplacedFile> ReplacedFile::at(wchar_t const* path)
{
    struct stat status;
    if (!path || ::stat(nativeFromWide(path).c_str(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_size == 0)
        return {};
    return std::make_shared<ReplacedFile>(path, status);
}

ReplacedFile::ReplacedFile(wchar_t const* path, struct stat const& status)
    : path_(path), file_{static_cast<long long>(status.st_dev), status.st_ino, status.st_nlink}
{
    ZuString const target = replaceableFile(path);
    if (target.empty())
        return;
    beside_.reset(new TemporaryFile(TemporaryFile::beside(target)));
    ZuStat rights(status);
    rights.setUsageMask(ZuStatField::attributes | ZuStatField::userId | ZuStatField::groupId);
    g_pFileSystem->setFileStat(beside_->name(), rights, 1);
}

bool ReplacedFile::isSameFile(ZuExtraStat::Info const& file) const
{
    return file.serialNumber == file_.serialNumber && file.device == file_.device;
}

void ReplacedFile::replace()
{
    if (beside_)
        replaceArchiveFile(nullptr, nullptr, path_, beside_->name(), nullptr, ZU_WIPE_NONE, {});
}
