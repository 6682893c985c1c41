// Names and paths: wildcards, what of a path an archive stores, short and numbered forms. Nothing here asks the disk.

#pragma once

#include <Brimcore/foundation/wide_string.h>

// How much of a path becomes the stored name.
enum ZU_PATH_STORE : int {
    ZU_PATH_NAME_ONLY = 0,
    ZU_PATH_RELATIVE = 1,
    ZU_PATH_RELATIVE_2 = 2, // as 1
    ZU_PATH_FULL = 3,
};

// Families of operating systems; any bit of a family names it.
enum ZU_OS : unsigned int { ZU_OS_NONE = 0, ZU_OS_DOS = 0x000F, ZU_OS_LOCAL = 0x0400, ZU_OS_UNIX = 0x7FF0 };

enum ZU_NAME_CONVERT : int { ZU_NAME_LONG = 0, ZU_NAME_DOS = 1, ZU_NAME_OS2 = 2 };

// Options of zuFileNameTrimName.
namespace ZuTrim {

inline constexpr unsigned int relative = 0x01;
inline constexpr unsigned int dropFinalSlash = 0x04;
inline constexpr unsigned int dropDrive = 0x08;
inline constexpr unsigned int replaceInvalid = 0x10;
inline constexpr unsigned int shorten = 0x20;

} // namespace ZuTrim

// What zuFileNameTrimName did; its high 16 bits count the ".." that had nothing left to remove.
namespace ZuTrimmed {

inline constexpr unsigned int madeRelative = 0x01;
inline constexpr unsigned int droppedDotDot = 0x02;
inline constexpr unsigned int endsWithSlash = 0x04;
inline constexpr unsigned int droppedDrive = 0x08;
inline constexpr unsigned int replaced = 0x10;
inline constexpr unsigned int shortened = 0x20;

} // namespace ZuTrimmed

// Dialect 1 is that of DOS, every other that of Unix: "*", "?" and "\" before a literal character.
BRIMCORE_API bool zuFileMatch(wchar_t const* name, wchar_t const* pattern, unsigned int dialect);
BRIMCORE_API bool zuFileMatchUnix(wchar_t const* name, wchar_t const* pattern);
BRIMCORE_API bool zuFileMatchDos(wchar_t const* name, wchar_t const* pattern);

BRIMCORE_API unsigned int zuFileNameConvertAttributes(unsigned int attributes, ZU_OS source, ZU_OS target);
BRIMCORE_API unsigned int zuFileNameGetPathComponentCount(wchar_t const* path);
BRIMCORE_API bool zuFileNameGetPathComponent(ZuString& out, wchar_t const* path, unsigned int index);
BRIMCORE_API bool zuFileNameGetPathComponents(ZuString& out, wchar_t const* path, unsigned int count);
BRIMCORE_API unsigned int zuFileNameMakePath(ZuString& out, wchar_t const* folder, wchar_t const* name);
// Where the last component begins; a "/" that ends the path belongs to it.
BRIMCORE_API wchar_t const* zuFileNameFindName(wchar_t const* path, unsigned int length = -1);
BRIMCORE_API void zuFileNameGetNameWithoutExtension(ZuString& out, wchar_t const* name, unsigned int length,
                                                    bool bareName);
BRIMCORE_API unsigned int zuFileNameReplaceInvalid(wchar_t* name, unsigned int length, ZU_OS target);
BRIMCORE_API unsigned int zuFileNameTrimName(ZuString& out, wchar_t const* path, ZU_OS target, unsigned int options);
BRIMCORE_API void zuFileNameTrimPath(ZuString& out, ZU_PATH_STORE store, wchar_t const* baseFolder,
                                     wchar_t const* fullPath);

BRIMCORE_API void zuFileNameConvertPath(ZuString& path, ZU_NAME_CONVERT mode);
BRIMCORE_API void zuFileNameMakeShortDOS(ZuString& out, wchar_t const* path);
BRIMCORE_API void zuFileNameMakeShortOS2(ZuString& out, wchar_t const* path);
// The next free name to try when a name is taken; the buffer needs room for 11 characters more.
BRIMCORE_API void zuFileNameIncrementName(wchar_t* name, unsigned int capacity, ZU_NAME_CONVERT mode);
BRIMCORE_API void zuFileNameIncrementShortName(wchar_t* name, ZU_NAME_CONVERT mode);
BRIMCORE_API void zuFileNameIncrementLongName(wchar_t* name, unsigned int capacity);
