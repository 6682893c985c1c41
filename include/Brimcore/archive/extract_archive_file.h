// Extracts an archive to the disk.

#pragma once

#include <Brimcore/archive/extract_archive.h>

namespace ZuExtractFileFlag {

inline constexpr unsigned int keepPaths = 0x0001; // without it all files land flat in the target folder
inline constexpr unsigned int recurse = 0x0002;
inline constexpr unsigned int wholeTree = keepPaths | recurse;
inline constexpr unsigned int keepFolders = 0x0004; // doesn't ask about folders that are there
inline constexpr unsigned int testOnly = 0x0010;
inline constexpr unsigned int resourceForks = 0x0020;
inline constexpr unsigned int alternateStreams = 0x0040;
inline constexpr unsigned int readerShift = 16; // ZuExtractFlag bits for the reader

} // namespace ZuExtractFileFlag

// Why an item wasn't extracted, where nothing failed.
namespace ZuItemResult {

inline constexpr unsigned int volumeLabel = 1;
inline constexpr unsigned int cancelled = 4;
inline constexpr unsigned int targetMissing = 12;
inline constexpr unsigned int targetKept = 13;
inline constexpr unsigned int targetNewer = 14;
inline constexpr unsigned int targetSameAge = 15;
inline constexpr unsigned int filtered = 16;
inline constexpr unsigned int noFreeName = 17;

} // namespace ZuItemResult

// All answer how many items were extracted; what happened to the others goes to the progress listeners.
class BRIMCORE_API ZuExtractArchiveFile : public ZuExtractArchive {
public:
    virtual unsigned int extractFile(ZuArchiveContext* context, ZuArchiveItem* item, wchar_t const* targetPath,
                                     ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                                     unsigned int flags) = 0;
    virtual unsigned int extractFilePattern(ZuArchiveContext* context, wchar_t const* pattern,
                                            wchar_t const* targetPath, ZuArchiveFolder* folder, ZuItemOptions* options,
                                            ZuItemFilter* filter, unsigned int flags) = 0;
    virtual unsigned int extractFileSet(ZuArchiveContext* context, ZuArchiveItemSet* set, wchar_t const* targetPath,
                                        ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                                        unsigned int flags, unsigned int includeFlags, unsigned int excludeFlags,
                                        unsigned int recurse) = 0;

protected:
    ~ZuExtractArchiveFile() override = default;
};
