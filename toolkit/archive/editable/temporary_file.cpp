/*
 * Makes the name of a temporary file, either in a new folder of its own or beside the target, and
 * cleans up in the destructor.
 */
#include "archive/editable/temporary_file.h"

#include "foundation/files/file_system.h"

#include <Brimcore/foundation/replace_file.h>
#include <Brimcore/foundation/text_conversion.h>

#include <unistd.h>

TemporaryFile TemporaryFile::inFolder(wchar_t const* folder)
{
    ZuString own;
    g_pFileSystem->createTempFolder(own, folder);
    ZuString name = own;
    // This is only a name; the file itself isn't created here.
    name.append(L"/archive");
    return TemporaryFile(std::move(name), std::move(own));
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
    // The file goes first, since rmdir only takes an empty folder.
    g_pFileSystem->deleteFile(name_);
    if (!folder_.empty())
        ::rmdir(nativeFromWide(folder_.view()).c_str());
}
