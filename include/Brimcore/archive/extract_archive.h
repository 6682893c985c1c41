// Reads an archive.

#pragma once

#include <Brimcore/archive/items/archive_folder.h>
#include <Brimcore/foundation/stream.h>

// Threads that read one archive at the same time take ownStream, each with a context of its own.
enum ZU_EXTRACT_LT : unsigned int { ZU_LOCK_SHARED = 0, ZU_LOCK_OWN_STREAM = 1, ZU_LOCK_EXCLUSIVE = 2 };

namespace ZuExtractFlag {

inline constexpr unsigned int raw = 0x0001; // the stored bytes
// The item's own data. Without this or raw those in a ZIP archive can't be read. That they are damaged, only the
// progress listeners are told.
inline constexpr unsigned int verify = 0x0004 | 0x0008;
inline constexpr unsigned int eolShift = 8; // a ZU_EOL for the target
inline constexpr unsigned int progress = 0x1000;

} // namespace ZuExtractFlag

// Phase 0: an item begins (3 ends the walk, 4 cancels, another value skips it); 1: stream takes the item's target; 2:
// it has ended with result.
typedef unsigned int ZuExtractCallback(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int phase,
                                       ZuPtr<ZuStream>& stream, unsigned int result, void* userData);

class BRIMCORE_API ZuExtractArchive : public ZuArchiveRootFolder {
public:
    // The item's data, or empty when there are none to be had.
    virtual ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) = 0;
    virtual unsigned long long extractToStream(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* target,
                                               unsigned int flags) = 0;
    // Copies source to target, if there is one, and reports what the item's check values say.
    virtual unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                             ZuStream* target) = 0;
    virtual unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                        unsigned int flags) = 0;
    virtual ZuPtr<ZuStream> getSfxStream() = 0;
    virtual bool lock(ZuArchiveContext* context, ZU_EXTRACT_LT type) = 0;
    virtual bool unlock(ZuArchiveContext* context, ZU_EXTRACT_LT type) = 0;
    virtual unsigned int queryLockCount(ZU_EXTRACT_LT type) = 0;

protected:
    virtual ~ZuExtractArchive() = default;
};
