/*
 * Counts the readers of an archive, and gives those that take ZU_LOCK_OWN_STREAM after the first a
 * stream of their own through their context. The counts and unreadStream_ are guarded by
 * lockMutex_. A successful lock has to be matched by an unlock of the same type, since
 * unreadStream_ is released with the last one.
 */
#include "archive/extract_archive.h"

namespace {

ArchiveContext& requireContext(ZuArchiveContext* context)
{
    ArchiveContext* const own = ownContext(context);
    if (!own)
        throw ZuException(ZuStatus::invalidArgument);
    return *own;
}

bool drop(unsigned int& count)
{
    // The count is unsigned: going below zero would wrap round to a huge number.
    if (count == 0)
        return false;
    --count;
    return true;
}

} // namespace

bool ExtractArchive::lock(ZuArchiveContext* context, ZU_EXTRACT_LT type)
{
    ArchiveContext& own = requireContext(context);
    std::lock_guard const guard(lockMutex_);
    switch (type) {
    case ZU_LOCK_SHARED:
        ++sharedLocks_;
        return true;
    case ZU_LOCK_OWN_STREAM:
        // The first reader keeps the archive's own stream, and may be reading when the others come: each of them gets a
        // copy of one that nobody reads.
        if (streamLocks_ == 0) {
            unreadStream_ = archiveStream_ ? archiveStream_->clone() : nullptr;
        } else {
            ZuPtr<ZuStream> const copy = unreadStream_ ? unreadStream_->clone() : nullptr;
            // No copy, no lock: the count stays as it was, so the caller has nothing to unlock.
            if (!copy)
                return false;
            own.setArchiveStream(this, copy);
        }
        ++streamLocks_;
        return true;
    case ZU_LOCK_EXCLUSIVE:
        return false;
    }
    return true;
}

bool ExtractArchive::unlock(ZuArchiveContext* context, ZU_EXTRACT_LT type)
{
    ArchiveContext& own = requireContext(context);
    std::lock_guard const guard(lockMutex_);
    switch (type) {
    case ZU_LOCK_SHARED:
        return drop(sharedLocks_);
    case ZU_LOCK_OWN_STREAM:
        own.setArchiveStream(this, nullptr);
        if (!drop(streamLocks_))
            return false;
        // The count isn't tied to contexts: after two locks and one unlock it is 1, and the next
        // reader still gets a copy, whichever of the two has left.
        if (streamLocks_ == 0)
            unreadStream_ = nullptr;
        return true;
    case ZU_LOCK_EXCLUSIVE:
        return false;
    }
    return true;
}

unsigned int ExtractArchive::queryLockCount(ZU_EXTRACT_LT type)
{
    std::lock_guard const guard(lockMutex_);
    return type == ZU_LOCK_SHARED ? sharedLocks_ : type == ZU_LOCK_OWN_STREAM ? streamLocks_ : 0;
}
