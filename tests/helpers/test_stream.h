// A block of memory as the inner stream of a codec, with the faults that a disk or a neighbour may have.

#pragma once

#include <Brimcore/foundation/stream.h>

#include <algorithm>
#include <string>

class TestStream : public ZuCounted<ZuStream> {
public:
    explicit TestStream(std::string content = {}) : data(std::move(content)) {}

    std::string data;
    std::size_t position = 0;
    // What doesn't fit is left out without an error, as full devices do.
    std::size_t room = std::string::npos;
    // What a read delivers at most, as pipes do.
    unsigned int atOnce = ~0U;
    // Thrown by the next call that moves the position, and by all after it.
    unsigned int failure = 0;
    unsigned int state = ZuStreamState::readable | ZuStreamState::writable | ZuStreamState::canRewind |
                         ZuStreamState::canSeek | ZuStreamState::resizable | ZuStreamState::readAccess;

    void* getInterface(unsigned int id) override { return partOf<ZuStream>(this, id); }

    unsigned int read(void* buffer, unsigned int size) override
    {
        failIfAsked();
        // Behind its end a file has nothing to read, but that's no failure.
        if (position >= data.size())
            return 0;
        std::size_t const count = data.copy(static_cast<char*>(buffer), std::min(size, atOnce), position);
        position += count;
        return count;
    }

    unsigned int write(void const* buffer, unsigned int size) override
    {
        failIfAsked();
        std::size_t const count = std::min<std::size_t>(size, room - std::min(room, position));
        data.replace(position, count, static_cast<char const*>(buffer), count);
        position += count;
        return count;
    }

    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int) override
    {
        if (offset != 0)
            failIfAsked();
        std::size_t const from[] = {0, position, data.size()};
        return position = from[origin] + offset;
    }

    void flush() override {}
    void close() override {}
    bool isOpen() override { return true; }
    bool setSize(unsigned long long size) override
    {
        data.resize(size);
        return true;
    }
    unsigned int getStat(ZuStat*) override { return state; }

private:
    void failIfAsked() const
    {
        if (failure)
            throw ZuException(failure);
    }
};
