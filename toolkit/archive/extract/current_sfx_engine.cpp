/*
 * Measures the program by seeking to its end, and copies it from the start wherever the stream was
 * left.
 */
#include "archive/extract/current_sfx_engine.h"

unsigned long long CurrentSfxEngine::getSize()
{
    unsigned long long const size = program_->seek(0, ZU_SEEK_END);
    program_->seek(0, ZU_SEEK_BEGIN);
    return size;
}

void CurrentSfxEngine::save(ZuStream* out)
{
    if (!out)
        throw ZuException(ZuStatus::invalidArgument);
    program_->seek(0, ZU_SEEK_BEGIN);
    program_->copyTo(out, zuCopyAll, nullptr, nullptr);
}
