/*
 * Extracts everything in the first copyTo that succeeds, by running extractAll, whose output comes
 * back through writeExtracted; read throws. isOver_ is set only after success, and a later copyTo
 * then reports 0 bytes both ways.
 */
#include "codecs/whole_extract_stream.h"

unsigned int WholeExtractStream::read(void*, unsigned int)
{
    throw ZuException(ZuStatus::cannotRead);
}

void WholeExtractStream::copyTo(ZuStream* target, unsigned long long, unsigned long long* bytesRead,
                                unsigned long long* bytesWritten)
{
    requireOpen();
    unsigned long long const readBefore = compressBytes_, writtenBefore = normalBytes_;
    if (!isOver_) {
        target_ = target;
        if (unsigned int const status = extractAll())
            keepFailure([&] { throw ZuException(status); });
        throwKeptFailure();
        isOver_ = true;
    }
    if (bytesRead)
        *bytesRead = compressBytes_ - readBefore;
    if (bytesWritten)
        *bytesWritten = normalBytes_ - writtenBefore;
}

unsigned int WholeExtractStream::getStat(ZuStat* stat)
{
    return (CompressStream::getStat(stat) & ~ZuStreamState::readable) | ZuStreamState::readAccess;
}

std::uint32_t WholeExtractStream::writeExtracted(void const* data, std::uint32_t size, void* compressStream)
{
    // The pointer was a CompressStream when it became void, so it has to turn back into that
    // before the step down to this class.
    auto& self = *static_cast<WholeExtractStream*>(static_cast<CompressStream*>(compressStream));
    // No exception may run through the codec that calls this. The codec is told size in any case,
    // and copyTo throws the kept failure once extractAll has returned.
    self.keepFailure([&] {
        if (self.target_ && self.target_->write(data, size) < size)
            throw ZuException(ZuStatus::shortWrite);
        self.normalBytes_ += size;
    });
    return size;
}
