// What the system's error numbers mean to the toolkit.

#pragma once

#include <string>

unsigned int statusOfSystemError(int error);

// Throws a ZuFileException with the error's status. The error is errno unless given.
[[noreturn]] void throwSystemError(std::string const& nativePath);
[[noreturn]] void throwSystemError(wchar_t const* path, int error);
