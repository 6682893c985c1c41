#include "foundation/files/written_file.h"

#include "foundation/files/file_system.h"

#include <Brimcore/foundation/text_conversion.h>

#include <cerrno>
#include <cstdlib>
#include <memory>
#include <sys/stat.h>

bool removeWrittenFile(wchar_t const* path, ZuExtraStat::Info const& file)
{
    std::unique_ptr<char, decltype(&std::free)> const real(::realpath(nativeFromWide(path).c_str(), nullptr),
                                                           &std::free);
    struct stat found;
    bool const isThere = real && ::lstat(real.get(), &found) == 0 && S_ISREG(found.st_mode) &&
                         found.st_ino == file.serialNumber && static_cast<long long>(found.st_dev) == file.device;
    return !isThere || g_pFileSystem->deleteFile(wideFromNative(real.get()).c_str());
}

void setWrittenFileStat(wchar_t const* path, ZuStat const& stat, unsigned int options)
{
    constexpr unsigned short rights = ZuStatField::attributes | ZuStatField::userId | ZuStatField::groupId;
    constexpr unsigned short dates = ZuStatField::accessDate | ZuStatField::modifyDate;
    for (unsigned short const fields : {rights, dates}) {
        ZuStat part = stat;
        part.setUsageMask(stat.getUsageMask() & fields);
        try {
            g_pFileSystem->setFileStat(path, part, options);
        } catch (ZuFileException const& refusal) {
            if (refusal.getSystemError() != EPERM && refusal.getSystemError() != ENOTSUP)
                throw;
        }
    }
}
