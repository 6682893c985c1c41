// The disk under wide paths. Questions are answered by their result; what must change something or deliver a value
// throws a ZuFileException that names the path.

#pragma once

#include <Brimcore/foundation/stream.h>

#include <cstdio>

class BRIMCORE_API ZuFileSystem : public ZuObject {
public:
    virtual bool isUnicodeAPI() = 0;
    // A link to a folder is no folder.
    virtual bool isFolder(wchar_t const* path) = 0;
    // Makes missing parents too; true when the folder is there.
    virtual bool createFolder(wchar_t const* path, ZuStat const* stat = nullptr) = 0;
    virtual bool deleteFile(wchar_t const* path) = 0;
    // False when the folder isn't empty. A link inside is removed, never followed.
    virtual bool deleteFolder(wchar_t const* path, bool recursive) = 0;
    // Resolves links; the last component may be missing on the disk.
    virtual void getFullPath(ZuString& out, wchar_t const* path) = 0;
    virtual void getShortPath(ZuString& out, wchar_t const* path) = 0;
    virtual bool getFileAttributes(unsigned int& out, wchar_t const* path) = 0;
    // The umask applies unless options has bit 1.
    virtual void setFileAttributes(wchar_t const* path, unsigned int mode, unsigned int options) = 0;
    // Follows a link; linkStat, if given, gets the link itself, or an empty usage mask when there is none.
    virtual bool getFileStat(ZuStat& out, wchar_t const* path, ZuStat* linkStat = nullptr) = 0;
    virtual void setFileStat(wchar_t const* path, ZuStat const& stat, unsigned int options) = 0;
    virtual bool getFreeSpace(wchar_t const* path, unsigned long long& out) = 0;
    virtual bool getUserDirectory(ZuString& out, unsigned int flags) = 0;
    virtual ZuString& getTempPath(ZuString& out) = 0;
    // A name that is free now: another user may take it, so create the file with disposition 1.
    virtual ZuString& getTempName(ZuString& out, wchar_t const* folder) = 0;
    virtual unsigned int getTempFile(std::FILE** file, ZuString& name, wchar_t const* folder, unsigned int flags) = 0;
    virtual ZuString& getCurrentFolder(ZuString& out) = 0;
    // False when the names lie on different file systems.
    virtual bool moveFile(wchar_t const* from, wchar_t const* to) = 0;
    virtual unsigned int getDriveType(wchar_t const* path) = 0;
    virtual void getVolumeLabel(ZuString& out, wchar_t const* path) = 0;
    virtual void setVolumeLabel(wchar_t const* path, wchar_t const* label) = 0;

protected:
    ~ZuFileSystem() = default;
};

class BRIMCORE_API ZuFileSystem2 : public ZuFileSystem {
public:
    virtual ZuString& createTempFolder(ZuString& out, wchar_t const* folder) = 0;

protected:
    virtual ~ZuFileSystem2() = default;
};

// What a file stream knows beyond its ZuStat: equal device and serial numbers mean the same file.
class BRIMCORE_API ZuExtraStat : public ZuObject {
public:
    struct Info {
        long long device;
        unsigned long long serialNumber;
        unsigned long long linkCount;
    };

    virtual unsigned int getExtraStat(ZuStat* stat, Info* info) = 0;

protected:
    ~ZuExtraStat() = default;
};

// How files are opened. The share mode is only reported.
namespace ZuFileAccess {

inline constexpr unsigned int read = 1;
inline constexpr unsigned int write = 2;
inline constexpr unsigned int readWrite = 3;

} // namespace ZuFileAccess

namespace ZuFileDisposition {

inline constexpr unsigned int createNew = 1;
inline constexpr unsigned int createAlways = 2;
inline constexpr unsigned int openExisting = 3;
inline constexpr unsigned int openAlways = 4;
inline constexpr unsigned int truncateExisting = 5;
// Added to one of them: makes missing folders of the path and tries again.
inline constexpr unsigned int createFolders = 0x8000;

} // namespace ZuFileDisposition

namespace ZuFileFlag {

inline constexpr unsigned short temporary = 0x0001; // removed when the stream is closed
inline constexpr unsigned short noFollow = 0x0002;  // refuses a link at the path's end
inline constexpr unsigned short borrowed = 0x0004;  // the file stays the caller's
inline constexpr unsigned short syncOnFlush = 0x0008;
inline constexpr unsigned short notRegular = 0x0020;
// For descriptors of pipes, sockets and devices.
inline constexpr unsigned short block = 0x1000;
inline constexpr unsigned short select = 0x2000;
inline constexpr unsigned short socket = 0x4000;
inline constexpr unsigned short lookAhead = 0x8000;

} // namespace ZuFileFlag

BRIMCORE_FUNCTION ZuPtr<ZuFileSystem2> zuCreateFileSystem();

// Without status a failure throws; with it the result is empty and status tells why.
BRIMCORE_FUNCTION ZuPtr<ZuStream> zuCreateFileStream(wchar_t const* path, unsigned int access, unsigned int share,
                                                     unsigned int disposition, unsigned int* status = nullptr,
                                                     ZuStat const* stat = nullptr, unsigned short flags = 0);
BRIMCORE_FUNCTION ZuPtr<ZuStream> zuCreateFileStreamFromHandle(std::FILE* file, unsigned short flags);
BRIMCORE_FUNCTION ZuPtr<ZuStream> zuCreateFileStreamFromDescriptor(int descriptor, unsigned short flags,
                                                                   unsigned short blockSize, unsigned short timeout,
                                                                   char const* mode);
