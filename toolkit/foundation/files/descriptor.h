// Closes a file descriptor that nobody has taken over.

#pragma once

#include <unistd.h>

#include <cstdio>
#include <utility>

class Descriptor {
public:
    explicit Descriptor(int number) : number_(number) {}
    ~Descriptor()
    {
        if (number_ >= 0)
            ::close(number_);
    }
    Descriptor(Descriptor const&) = delete;
    Descriptor& operator=(Descriptor const&) = delete;

    explicit operator bool() const { return number_ >= 0; }
    int number() const { return number_; }

    int release() { return std::exchange(number_, -1); }
    // Null with errno set when there is no memory; the descriptor is still held then.
    std::FILE* releaseToStdio(char const* mode)
    {
        std::FILE* const file = ::fdopen(number_, mode);
        if (file)
            release();
        return file;
    }

private:
    int number_;
};
