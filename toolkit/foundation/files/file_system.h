// The file system with the operations that only the toolkit calls.

#pragma once

#include <Brimcore/foundation/file_system.h>

#include <mutex>
#include <string>

class FileSystem : public ZuCounted<ZuFileSystem2> {
public:
    static ZuPtr<FileSystem> create() { return makeObject<FileSystem>(); }

    void* getInterface(unsigned int id) override;

    bool isUnicodeAPI() override { return false; }
    bool isFolder(wchar_t const* path) override;
    bool createFolder(wchar_t const* path, ZuStat const* stat) override;
    bool deleteFile(wchar_t const* path) override;
    bool deleteFolder(wchar_t const* path, bool recursive) override;
    void getFullPath(ZuString& out, wchar_t const* path) override;
    void getShortPath(ZuString& out, wchar_t const* path) override;
    bool getFileAttributes(unsigned int& out, wchar_t const* path) override;
    void setFileAttributes(wchar_t const* path, unsigned int mode, unsigned int options) override;
    bool getFileStat(ZuStat& out, wchar_t const* path, ZuStat* linkStat) override;
    void setFileStat(wchar_t const* path, ZuStat const& stat, unsigned int options) override;
    bool getFreeSpace(wchar_t const* path, unsigned long long& out) override;
    bool getUserDirectory(ZuString& out, unsigned int flags) override;
    ZuString& getTempPath(ZuString& out) override;
    ZuString& getTempName(ZuString& out, wchar_t const* folder) override;
    unsigned int getTempFile(std::FILE** file, ZuString& name, wchar_t const* folder, unsigned int flags) override;
    ZuString& getCurrentFolder(ZuString& out) override;
    bool moveFile(wchar_t const* from, wchar_t const* to) override;
    unsigned int getDriveType(wchar_t const* path) override;
    void getVolumeLabel(ZuString& out, wchar_t const* path) override;
    void setVolumeLabel(wchar_t const* path, wchar_t const* label) override;
    ZuString& createTempFolder(ZuString& out, wchar_t const* folder) override;

    // Answers 0 or the status. Special files, links and sockets that are made leave file as it was. Flag 1 refuses a
    // link at the path's end.
    unsigned int openFile(std::FILE** file, wchar_t const* path, unsigned int access, unsigned int share,
                          unsigned int disposition, unsigned int flags, ZuStat const* stat);
    int closeFile(std::FILE* file);
    // The same for what no stat says to be special, without stdio.
    unsigned int openRegularFile(int& descriptor, wchar_t const* path, unsigned int access, unsigned int disposition,
                                 unsigned int flags);
    // How stdio names the access to a file that is open already.
    static char const* stdioMode(unsigned int access);
    // The same as above for a file that is open, which needn't be looked up; the path only tells what failed. Without a
    // descriptor the path counts.
    void setFileStat(int descriptor, std::string const& path, ZuStat const& stat, unsigned int options);
    unsigned int lookupError(unsigned int systemError);
    void convertName(ZuString& out, wchar_t const* name, unsigned int length);
    void getFullPathNoResolveLinks(ZuString& out, wchar_t const* path);
    void getLongPath(ZuString& out, wchar_t const* path);
    bool getUserDirectoryA(ZuBuffer& out, unsigned int flags);
    // The 32 bytes that another system's file manager keeps for a file. Option 1 doesn't follow a link.
    bool getMacCmnFinderData(wchar_t const* path, unsigned char* data, unsigned int size, unsigned int options);
    // The same of an open file, which needn't be looked up.
    bool getMacCmnFinderData(int descriptor, unsigned char* data, unsigned int size);
    bool setMacCmnFinderData(wchar_t const* path, unsigned char const* data, unsigned int size, unsigned int options);

private:
    // The path as the system takes it. Throws 104 without a path.
    static std::string nativePath(wchar_t const* path);
    // Only the superuser can give files away.
    static void setOwner(int descriptor, std::string const& path, ZuStat const& stat);
    std::string const& homeFolder(unsigned int flags);

    std::once_flag homeFound_;
    std::string home_;
};

// The one that the whole toolkit uses. It outlives every stream, also those that are closed while the process ends.
extern ZuPtr<FileSystem>& g_pFileSystem;
