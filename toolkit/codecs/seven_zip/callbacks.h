// The objects that the plug-in calls: for the archive's bytes, an item's target, and all that it asks on the way.

#pragma once

#include "codecs/seven_zip/plugin_interfaces.h"

#include <Brimcore/codecs/seven_zip_bridge.h>

#include <atomic>
#include <exception>
#include <memory>
#include <utility>

// No exception may pass through the plug-in: the first one is kept until it has returned. It may come from any of the
// plug-in's threads.
class KeptException {
public:
    // What the action answers, or failed when it throws.
    template <class Action>
    int unlessItThrows(Action action) noexcept
    try {
        return action();
    } catch (...) {
        std::lock_guard const lock(mutex_);
        if (!exception_)
            exception_ = std::current_exception();
        return ZuSevenZipStatus::failed;
    }

    // For the time after the plug-in's call has returned. With nothing kept it does nothing.
    void throwAgain()
    {
        std::lock_guard const lock(mutex_);
        // The exception is taken out before it is thrown, so the next call on the same handle
        // doesn't fail with an old error. Unwinding frees the lock.
        if (exception_)
            std::rethrow_exception(std::exchange(exception_, nullptr));
    }

private:
    std::mutex mutex_;
    std::exception_ptr exception_;
};

// unique_ptr leaves null pointers alone, so an empty InterfacePtr releases nothing. A plain delete
// would be wrong here, as the plug-in may still hold references.
struct ReleaseInterface {
    void operator()(IUnknown* object) const { object->Release(); }
};

// Holds one reference.
template <class T>
using InterfacePtr = std::unique_ptr<T, ReleaseInterface>;

// Counts for an object that several interfaces share. The plug-in's threads may take and drop references at once.
class ReferenceCount {
public:
    std::uint32_t add() noexcept { return ++count_; }

    // Object has to be the concrete class, since delete runs the destructor of the type it sees.
    // The callers are final classes that pass this.
    template <class Object>
    std::uint32_t drop(Object* object) noexcept
    {
        // The decision rests on the result of this one atomic step. If two threads drop the last
        // two references, one gets 1 and the other 0, and only the latter deletes; reading count_
        // again could let both see 0.
        std::uint32_t const left = --count_;
        if (left == 0)
            delete object;
        return left;
    }

private:
    // Starts with the creator's reference, which an InterfacePtr or the plug-in takes over without
    // AddRef.
    std::atomic<std::uint32_t> count_ = 1;
};

class CCBInStream final : public IInStream {
public:
    CCBInStream(zuSevenZipCallbacks& callbacks, KeptException& kept);

    int QueryInterface(InterfaceId const& wanted, void** object) noexcept override;
    std::uint32_t AddRef() noexcept override { return references_.add(); }
    std::uint32_t Release() noexcept override { return references_.drop(this); }
    int Read(void* data, std::uint32_t size, std::uint32_t* processed) noexcept override;
    int Seek(std::int64_t offset, std::uint32_t origin, std::uint64_t* newPosition) noexcept override;

private:
    ReferenceCount references_;
    zu_read_func* read_;
    zu_seek_func* seek_;
    void* readParameter_ = nullptr;
    void* seekParameter_ = nullptr;
    // Belongs to the context, which must outlive this stream, as the archive may go on reading
    // through it after opening.
    KeptException& kept_;
};

// GetStream makes one for an item, and its first reference goes to the plug-in, whose last Release
// deletes it.
class CCBOutStream final : public ISequentialOutStream {
public:
    CCBOutStream(zu_write_func* write, void* parameter, KeptException& kept)
        : write_(write), parameter_(parameter), kept_(kept)
    {
    }

    int QueryInterface(InterfaceId const& wanted, void** object) noexcept override;
    std::uint32_t AddRef() noexcept override { return references_.add(); }
    std::uint32_t Release() noexcept override { return references_.drop(this); }
    int Write(void const* data, std::uint32_t size, std::uint32_t* processed) noexcept override;

private:
    ReferenceCount references_;
    zu_write_func* const write_;
    void* const parameter_;
    KeptException& kept_;
};

// One object with one count for all three interfaces: each AddRef and Release here overrides those
// of every base, whichever pointer the plug-in uses.
class IntSevenZipCallback final : public IArchiveExtractCallback,
                                  public ICryptoGetTextPassword,
                                  public IArchiveOpenCallback {
public:
    // Decides which interfaces QueryInterface admits to.
    enum class Mode { open, extract };

    IntSevenZipCallback(zuSevenZipCallbacks& callbacks, SysAllocStringFunction* allocate, Mode mode,
                        KeptException& kept)
        : callbacks_(callbacks), allocate_(allocate), mode_(mode), kept_(kept)
    {
    }

    int QueryInterface(InterfaceId const& wanted, void** object) noexcept override;
    std::uint32_t AddRef() noexcept override { return references_.add(); }
    std::uint32_t Release() noexcept override { return references_.drop(this); }

    // Progress isn't passed on, but ok is needed, as another answer would stop the plug-in. The
    // calls with one number belong to extracting, those with two to opening.
    int SetTotal(std::uint64_t) noexcept override { return ZuSevenZipStatus::ok; }
    int SetCompleted(std::uint64_t const*) noexcept override { return ZuSevenZipStatus::ok; }
    int SetTotal(std::uint64_t const*, std::uint64_t const*) noexcept override { return ZuSevenZipStatus::ok; }
    int SetCompleted(std::uint64_t const*, std::uint64_t const*) noexcept override { return ZuSevenZipStatus::ok; }

    int GetStream(std::uint32_t index, ISequentialOutStream** stream, std::int32_t askExtractMode) noexcept override;
    // Nothing is left to prepare, since GetStream was already told the mode.
    int PrepareOperation(std::int32_t) noexcept override { return ZuSevenZipStatus::ok; }
    int SetOperationResult(std::int32_t result) noexcept override;
    int CryptoGetTextPassword(wchar_t** password) noexcept override;

private:
    ReferenceCount references_;
    // Only referred to, so the host's object must last until the plug-in's call returns.
    zuSevenZipCallbacks& callbacks_;
    SysAllocStringFunction* const allocate_;
    Mode const mode_;
    KeptException& kept_;
};
