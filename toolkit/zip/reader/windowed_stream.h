// Reads a file in another order than that in which it was written, such as an archive in the order of its tree. Then
// some places are read on by turns (1, 10, 100, 11), or a directory's worth of entries criss-cross.

#pragma once

#include "foundation/files/file_stream.h"
#include "foundation/streams/filtered_stream.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

class WindowedStream : public FilteredStream {
public:
    explicit WindowedStream(ZuStream* parent) : FilteredStream(parent) {}

    unsigned int read(void* buffer, unsigned int size) override
    {
        unsigned int done = 0;
        while (done < size) {
            Window const& window = windowAt(position_);
            std::size_t const offset = position_ - window.start;
            if (offset >= window.size)
                break;
            unsigned int const count = std::min<std::size_t>(size - done, window.size - offset);
            std::memcpy(static_cast<char*>(buffer) + done, window.bytes.get() + offset, count);
            done += count;
            position_ += count;
        }
        return done;
    }
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int) override
    {
        if (origin == ZU_SEEK_END)
            throw ZuException(ZuStatus::cannotSeek);
        return position_ = offset + (origin == ZU_SEEK_CURRENT ? position_ : 0);
    }
    unsigned long long tell() override { return position_; }

private:
    static constexpr std::size_t windowSize = 1 << 16;
    static constexpr unsigned long long nowhere = ~0ULL;

    struct Window {
        unsigned long long start = nowhere;
        std::size_t size = 0;
        unsigned long long lastUse = 0;
        std::unique_ptr<unsigned char[]> bytes;
    };

    Window const& windowAt(unsigned long long position)
    {
        unsigned long long const start = position / windowSize * windowSize;
        if (current_->start == start)
            return *current_;
        current_->lastUse = ++uses_;
        current_ = std::ranges::find(windows_, start, &Window::start);
        if (current_ == windows_.end()) {
            current_ = std::ranges::min_element(windows_, {}, &Window::lastUse);
            load(*current_, start);
        }
        return *current_;
    }

    void load(Window& window, unsigned long long start)
    {
        window.start = nowhere;
        if (!window.bytes)
            window.bytes = std::make_unique_for_overwrite<unsigned char[]>(windowSize);
        openParent().seek(start, ZU_SEEK_BEGIN, zuCurrentSegment);
        window.size = readFully(&openParent(), window.bytes.get(), windowSize);
        window.start = start;
    }

    std::array<Window, 16> windows_;
    std::array<Window, 16>::iterator current_ = windows_.begin();
    unsigned long long uses_ = 0;
    unsigned long long position_ = 0;
};

// Streams that are no files have their data at hand, or can't move freely.
inline ZuPtr<ZuStream> inWindows(ZuStream* stream)
{
    return interfaceOf<FileStream>(stream) ? ZuPtr<ZuStream>(makeObject<WindowedStream>(stream)) : ZuPtr(stream);
}
