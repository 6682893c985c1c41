// 7z, HFS, ISO and UDF archives, read by the format plug-in of 7-Zip, which is loaded at run time. The caller delivers
// the archive's bytes and takes the items' data through callbacks.

#pragma once

#include <Brimcore/codecs/codec_library.h>

#include <mutex>

// What the functions and callbacks answer: the plug-in's codes, which pass through both ways. Others may occur.
namespace ZuSevenZipStatus {

inline constexpr int ok = 0;
inline constexpr int notThisFormat = 1; // or the password is wrong
inline constexpr int noInterface = static_cast<int>(0x80004002);
inline constexpr int failed = static_cast<int>(0x80004005);
inline constexpr int invalidArgument = static_cast<int>(0x80070057);

} // namespace ZuSevenZipStatus

// What became of an item's data.
namespace ZuSevenZipItemResult {

inline constexpr int ok = 0;
inline constexpr int unsupportedMethod = 1;
inline constexpr int dataError = 2;
inline constexpr int checkSumError = 3;

} // namespace ZuSevenZipItemResult

// Moves as lseek does and answers the new position, where that isn't null.
typedef void zu_seek_func(std::int64_t offset, std::uint32_t origin, std::uint64_t* position, void* parameter);

// The plug-in works with threads of its own, so these may come from another thread than the caller's, though never two
// for the same stream at once. What a callback throws ends the call, and the bridge's function throws it again.
class zuSevenZipCallbacks {
public:
    // Writes the password, with its 0, and answers 0. Any other answer refuses it.
    virtual int getPassword(wchar_t* buffer, unsigned long capacity) = 0;
    // Ends an item, with one of ZuSevenZipItemResult. An answer other than 0 ends the extraction.
    virtual int setOperationResult(int result) = 0;
    // Begins an item: 0 asks getWriteBuf for its target, 1 goes on without one, others end the extraction. The mode is
    // 0 when the item is wanted, else the plug-in only passes through it: to test it, or to reach another one.
    virtual int setStream(unsigned int index, int askExtractMode) = 0;
    virtual unsigned int getCount() = 0;
    // These give a function and its last argument. A target whose argument is null takes no data.
    virtual zu_read_func* getReadBuf(void** parameter) = 0;
    virtual zu_seek_func* getSeekBuf(void** parameter) = 0;
    virtual zu_write_func* getWriteBuf(void** parameter) = 0;
    virtual ~zuSevenZipCallbacks() = default;
};

// Which fields of an item's properties hold values.
namespace ZuSevenZipField {

inline constexpr std::uint32_t attributes = 0x001;
inline constexpr std::uint32_t checkSum = 0x002;
inline constexpr std::uint32_t flags = 0x004;
inline constexpr std::uint32_t creationTime = 0x008;
inline constexpr std::uint32_t accessTime = 0x010;
inline constexpr std::uint32_t modificationTime = 0x020;
inline constexpr std::uint32_t packedSize = 0x040;
inline constexpr std::uint32_t size = 0x080;
inline constexpr std::uint32_t method = 0x100;
inline constexpr std::uint32_t path = 0x200;

} // namespace ZuSevenZipField

struct _zuSevenZipFileProperties {
    static constexpr std::uint32_t folder = 1;
    static constexpr std::uint32_t encrypted = 2;

    std::uint32_t valid;
    // Those of DOS, and the Unix mode in the high half.
    std::uint32_t attributes;
    std::uint32_t checkSum;
    std::uint32_t flags;
    // In steps of 100 ns since 1601.
    std::uint64_t creationTime;
    std::uint64_t accessTime;
    std::uint64_t modificationTime;
    std::uint64_t packedSize;
    std::uint64_t size;
    // Cut where they are longer.
    wchar_t method[1024];
    wchar_t path[1024];
};

// The plug-in is looked for in the folder of this program. A host may set the full path of its own before the first
// archive is opened.
extern "C" BRIMCORE_API char const* _pgmptr;

// Held while the plug-in is loaded.
extern "C" BRIMCORE_API std::mutex g_SZOpenCrit;

// A handle of the dynamic loader, or null.
BRIMCORE_FUNCTION void* zuSevenZipLoadLib();

// One archive at a time, and one thread. The handle is there to be closed even when the plug-in is missing, which
// answers failed.
BRIMCORE_FUNCTION int zuSevenZipOpen(void** handle);
BRIMCORE_FUNCTION void zuSevenZipClose(void** handle);

// The type is one of ZU_ARCHIVE_7Z, _HFS, _ISO and _UDF, and the archive begins at the current position. The plug-in
// goes on reading through the functions that the callbacks gave: their parameters have to live until the archive is
// closed or another one loaded, the callbacks not.
BRIMCORE_FUNCTION int zuSevenZipLoadDirectory(void* handle, unsigned int* count, unsigned int archiveType,
                                              zuSevenZipCallbacks* callbacks);
// Without a path, an item answers invalidArgument.
BRIMCORE_FUNCTION int zuSevenZipGetFileProperties(void* handle, unsigned int index,
                                                  _zuSevenZipFileProperties* properties);
// One item, or all in the archive's order.
BRIMCORE_FUNCTION int zuSevenZipExtractStream(void* handle, unsigned int index, zuSevenZipCallbacks* callbacks);
BRIMCORE_FUNCTION int zuSevenZipExtract(void* handle, zuSevenZipCallbacks* callbacks);
