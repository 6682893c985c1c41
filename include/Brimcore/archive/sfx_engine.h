// The program in front of a self-extracting archive.

#pragma once

#include <Brimcore/foundation/stream.h>

class BRIMCORE_API ZuSfxEngine : public ZuObject {
public:
    virtual unsigned long long getSize() = 0;
    virtual void save(ZuStream* out) = 0;

protected:
    ~ZuSfxEngine() = default;
};

// What that program is told; each format has its own.
class BRIMCORE_API ZuSfxOptions : public ZuObject {
public:
    // Finds them in a program; false, and back to the defaults, when there are none.
    virtual bool load(ZuStream* program) = 0;
    virtual void save(ZuStream* out) = 0;
    // The system that a program runs on, by its first bytes or, in hint, its signature; 0 when it is none.
    virtual unsigned int getPlatform(ZuStream* program, unsigned int hint) = 0;

protected:
    ~ZuSfxOptions() = default;
};
