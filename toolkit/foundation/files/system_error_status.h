// Failures of the system as exceptions of the toolkit.

#pragma once

#include <Brimcore/foundation/exception.h>

#include <string>

// Throws a ZuFileException with the error's status. The error is errno unless given.
[[noreturn]] void throwSystemError(std::string const& nativePath);
[[noreturn]] void throwSystemError(wchar_t const* path, int error);
