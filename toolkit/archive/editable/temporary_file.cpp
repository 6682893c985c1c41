#include "archive/editable/temporary_file.h"

#include "foundation/files/file_system.h"

#include <Brimcore/foundation/replace_file.h>
#include <Brimcore/foundation/text_conversion.h>

TemporaryFile TemporaryFile::inFolder(wchar_t const* folder)
{
    std::FILE* file = nullptr;
    ZuString name;
    if (unsigned int const status = g_pFileSystem->getTempFile(&file, name, folder, 0))
        throw ZuFileException(status, folder, 0);
    g_pFileSystem->closeFile(file);
    return TemporaryFile(std::move(name));
}

TemporaryFile TemporaryFile::beside(wchar_t const* target)
{
    std::error_code error;
    std::filesystem::path const path = createBeside(nativeFromWide(target), error, 0600);
    if (error)
        throw ZuFileException(ZuStatus::replacingFailed, target, error.value());
    return TemporaryFile(wideFromNative(path.native()).c_str());
}

TemporaryFile::~TemporaryFile()
{
    g_pFileSystem->deleteFile(name_);
}
