#include "foundation/files/system_error_status.h"

#include <Brimcore/foundation/exception.h>
#include <Brimcore/foundation/text_conversion.h>

#include <cerrno>

unsigned int statusOfSystemError(int error)
{
    switch (error) {
    case 0:
        return 0;
    case EPERM:
    case EACCES:
        return ZuStatus::accessDenied;
    case ENOENT:
        return ZuStatus::fileNotFound;
    case ENOMEM:
    case ENOSPC:
    case EMFILE:
    case ENFILE:
        return ZuStatus::diskFull;
    case EEXIST:
        return ZuStatus::alreadyExists;
    case EISDIR:
        return ZuStatus::pathIsFolder;
    case EINVAL:
        return ZuStatus::invalidRequest;
    case EFBIG:
        return ZuStatus::fileTooLarge;
    case ESPIPE:
        return ZuStatus::cannotSeek;
    case EROFS:
        return ZuStatus::readOnlyFileSystem;
    case EPIPE:
        return ZuStatus::notOpen;
    case ELOOP:
        return ZuStatus::tooManyLinks;
    case EDQUOT:
        return ZuStatus::quotaExceeded;
    default:
        return ZuStatus::fileError;
    }
}

void throwSystemError(std::string const& nativePath)
{
    int const error = errno;
    throwSystemError(wideFromNative(nativePath).c_str(), error);
}

void throwSystemError(wchar_t const* path, int error)
{
    throw ZuFileException(statusOfSystemError(error), path, error);
}
