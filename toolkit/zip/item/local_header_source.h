// The stream through which items look up their local headers long after the directory was read. It is their own: the
// archive's stream may be in the middle of another item's data.

#pragma once

#include <Brimcore/foundation/stream.h>

#include <mutex>

class LocalHeaderSource : public ZuCounted<ZuObject> {
public:
    explicit LocalHeaderSource(ZuStream* stream) : stream_(stream) {}

    void* getInterface(unsigned int) override { return nullptr; }

    template <class Action>
    void withStream(Action action)
    {
        std::lock_guard const lock(mutex_);
        if (stream_)
            action(static_cast<ZuStream*>(stream_));
    }

    void close()
    {
        std::lock_guard const lock(mutex_);
        stream_ = nullptr;
    }

private:
    std::mutex mutex_;
    ZuPtr<ZuStream> stream_;
};
