// The program of an archive that is being rewritten, for the new archive's front.

#pragma once

#include <Brimcore/archive/sfx_engine.h>

class CurrentSfxEngine : public ZuCounted<ZuSfxEngine> {
public:
    explicit CurrentSfxEngine(ZuStream* program) : program_(program) {}

    void* getInterface(unsigned int id) override { return partOf<ZuSfxEngine>(this, id); }
    unsigned long long getSize() override;
    void save(ZuStream* out) override;

private:
    ZuPtr<ZuStream> program_;
};
