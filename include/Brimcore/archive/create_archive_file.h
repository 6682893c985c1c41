// Fills an archive from the disk.

#pragma once

#include <Brimcore/archive/create_archive.h>

namespace ZuAddFlag {

inline constexpr unsigned int recurse = 0x01;
// Editable archives: a folder of the name that is there already is taken as it is.
inline constexpr unsigned int reuseFolder = 0x02;
// The item options say how much of the path is stored; else it is the name alone.
inline constexpr unsigned int storePaths = 0x04;
inline constexpr unsigned int alternateStreams = 0x20;

} // namespace ZuAddFlag

// In paths a backslash takes the character behind it literally: whoever passes raw paths doubles it.
class BRIMCORE_API ZuArchiveAddFile {
public:
    // A file, or a folder: with ZuAddFlag::recurse it brings its contents. A stored name is used as it is. Null when
    // nothing was added: the progress end tells why, unless there is nothing at that path.
    virtual ZuArchiveItem* addFile(ZuArchiveContext* context, wchar_t const* path, ZuArchiveFolder* folder,
                                   wchar_t const* storedName, ZuItemOptions* options, ZuItemFilter* filter,
                                   unsigned int flags) = 0;
    // All files whose names match. ZuAddFlag::recurse looks for such names in the folders below, too; a folder that
    // matches comes without its contents, so a tree is a matter for addFile. Answers how many items were added.
    virtual unsigned int addFilePattern(ZuArchiveContext* context, wchar_t const* pattern, ZuArchiveFolder* folder,
                                        ZuItemOptions* options, ZuItemFilter* filter, unsigned int flags) = 0;

protected:
    ~ZuArchiveAddFile() = default;
};

class BRIMCORE_API ZuCreateArchiveFile : public ZuCreateArchive, public ZuArchiveAddFile {
public:
    virtual ZuPtr<ZuExtractArchiveFile> saveFile(ZuArchiveContext* context, unsigned int flags) = 0;

protected:
    ~ZuCreateArchiveFile() override = default;
};
