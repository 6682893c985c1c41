// Tells the format of an archive by its content, and by its name where the content leaves a choice. Never throws:
// ZU_ARCHIVE_DETECT means unknown.

#pragma once

#include <Brimcore/archive/archive_type.h>
#include <Brimcore/crypto/algorithm_ids.h>
#include <Brimcore/foundation/stream.h>

// What is told of a ZIP archive: the low 16 bits are the version that it needs.
namespace ZuZipInfo {

inline constexpr unsigned int tooNew = 0x10000;
inline constexpr unsigned int segmented = 0x20000;
inline constexpr unsigned int encryptedDirectory = 0x40000;

} // namespace ZuZipInfo

// A path, a stream or both.
BRIMCORE_FUNCTION ZU_ARCHIVE_TYPE zuDetectArchiveFile(ZuSession* session, wchar_t const* path, ZuStream* stream);
BRIMCORE_FUNCTION ZU_ARCHIVE_TYPE zuDetectArchiveFileEx(ZuSession* session, wchar_t const* path, ZuStream* stream,
                                                        unsigned int* archiveInfo);
BRIMCORE_FUNCTION ZU_ARCHIVE_TYPE zuDetectArchiveFileEx2(ZuSession* session, wchar_t const* path, ZuStream* stream,
                                                         unsigned int* archiveInfo, ZU_ENCRYPT_METHOD* encryptMethod,
                                                         unsigned int* keyBits, unsigned int* encryptFlags);
// By the name alone.
BRIMCORE_FUNCTION ZU_ARCHIVE_TYPE zuDetectArchiveFileExt(wchar_t const* path);
