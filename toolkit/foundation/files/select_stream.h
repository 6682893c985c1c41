// A pipe, socket or character device. It can only go on, and may have to wait for the other side.

#pragma once

#include <Brimcore/foundation/stream.h>

#include <memory>

// Bytes that came in with others before anybody asked for them.
class HeldBytes {
public:
    explicit HeldBytes(unsigned int capacity)
        : bytes_(std::make_unique_for_overwrite<unsigned char[]>(capacity)), capacity_(capacity)
    {
    }

    unsigned int size() const { return end_ - start_; }
    unsigned int take(unsigned char* to, unsigned int size);

    // Read gets the block and its size, and answers how much of it there is. Only for when all is taken.
    template <class Read>
    void refill(Read read)
    {
        start_ = end_ = 0;
        end_ = read(bytes_.get(), capacity_);
    }

private:
    std::unique_ptr<unsigned char[]> bytes_;
    unsigned int capacity_;
    unsigned int start_ = 0;
    unsigned int end_ = 0;
};

class SelectStream : public ZuCounted<ZuStream> {
public:
    // timeout, in seconds, limits each wait; 0 waits for good. With lookAhead, small reads from a pipe are served from
    // a larger one, and there is no time limit.
    static ZuPtr<SelectStream> create(int descriptor, unsigned short timeout, bool socket, bool lookAhead, bool owns);

    SelectStream(int descriptor, unsigned short timeout, bool socket, bool lookAhead, bool owns);
    ~SelectStream() override;

    void* getInterface(unsigned int id) override;

    // Short only at the end of the data.
    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    void flush() override {}
    // Tells the position, and nothing else.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    bool isOpen() override { return descriptor_ != -1; }
    void close() override;
    bool setSize(unsigned long long) override;
    bool reserve(unsigned int, unsigned int) override;
    unsigned int getStat(ZuStat* stat) override;

protected:
    void requireOpen() const;

private:
    void waitFor(short event) const;
    unsigned int receive(void* to, unsigned int size) const;
    unsigned int send(void const* from, unsigned int size) const;

    int descriptor_;
    unsigned short const timeout_;
    bool const socket_;
    bool const owns_;
    // The system moves up to so much at once.
    unsigned int const chunkSize_;
    std::unique_ptr<HeldBytes> const ahead_;
    unsigned long long position_ = 0;
};
