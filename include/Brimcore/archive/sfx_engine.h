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
protected:
    ~ZuSfxOptions() = default;
};
