// The library that reads RAR archives. It is no free software, so the toolkit neither links it nor has its header:
// where the user installed it, it is loaded when the first RAR archive is opened.

#pragma once

#include <array>
#include <cstdint>

#pragma pack(push, 1)

struct RAROpenArchiveDataEx {
    char* ArcName;
    wchar_t* ArcNameW;
    std::uint32_t OpenMode;
    std::uint32_t OpenResult;
    char* CmtBuf;
    std::uint32_t CmtBufSize;
    std::uint32_t CmtSize;
    std::uint32_t CmtState;
    std::uint32_t Flags;
    std::array<char, 128> reserved;
};
static_assert(sizeof(RAROpenArchiveDataEx) == 176);

struct RARHeaderDataEx {
    std::array<char, 1024> ArcName;
    std::array<wchar_t, 1024> ArcNameW;
    std::array<char, 1024> FileName;
    std::array<wchar_t, 1024> FileNameW;
    std::uint32_t Flags;
    std::uint32_t PackSize;
    std::uint32_t PackSizeHigh;
    std::uint32_t UnpSize;
    std::uint32_t UnpSizeHigh;
    std::uint32_t HostOS;
    std::uint32_t FileCRC;
    std::uint32_t FileTime;
    std::uint32_t UnpVer;
    std::uint32_t Method;
    std::uint32_t FileAttr;
    char* CmtBuf;
    std::uint32_t CmtBufSize;
    std::uint32_t CmtSize;
    std::uint32_t CmtState;
    std::uint32_t DictSize;
    std::uint32_t HashType;
    std::array<char, 32> Hash;
    std::uint32_t RedirType;
    wchar_t* RedirName;
    std::uint32_t RedirNameSize;
    std::uint32_t DirTarget;
    std::uint32_t MtimeLow;
    std::uint32_t MtimeHigh;
    std::array<char, 3968> reserved;
};
static_assert(sizeof(RARHeaderDataEx) == 14'340);

#pragma pack(pop)

namespace Rar {

enum OpenMode : unsigned int { list = 0, extract = 1 };
enum Operation : int { skipFile = 0, extractFile = 2 };

enum ArchiveFlag : unsigned int { volume = 0x01, solid = 0x08, encryptedHeaders = 0x80, firstVolume = 0x100 };
enum HeaderFlag : unsigned int { continuation = 0x01, continued = 0x02, encrypted = 0x04 };
// Of the format, as the entries tell it.
inline constexpr unsigned int version5 = 50;
// Entries without data of their own. A reference has the data of an equal file.
enum Redirection : unsigned int { symbolicLink = 1, hardLink = 4, reference = 5 };

enum Result : int {
    success = 0,
    endOfArchive = 10,
    noMemory = 11,
    badData = 12,
    badArchive = 13,
    unknownFormat = 14,
    openFailed = 15,
    createFailed = 16,
    closeFailed = 17,
    readFailed = 18,
    writeFailed = 19,
    unsupported = 21,
    missingPassword = 22,
    wrongPassword = 24,
};

// What the library's callback is told or asked. The wide form of a request comes first.
enum Message : unsigned int { changeVolume = 0, needPassword = 2, needWidePassword = 4 };

using Callback = int(unsigned int message, long context, long first, long second);

} // namespace Rar

struct UnrarLibrary {
    void* (*openArchive)(RAROpenArchiveDataEx*);
    int (*readHeader)(void*, RARHeaderDataEx*);
    int (*processFile)(void*, int operation, char* folder, char* file);
    void (*setCallback)(void*, Rar::Callback*, long context);
    int (*closeArchive)(void*);

    // Stays loaded until the process ends. 103 with its name when it, or one of its functions, isn't there.
    static UnrarLibrary const& get();
    // From now on takes this library; another one that was in use stays loaded.
    static void setPath(char const* path);
};
