/*
 * Packs a stream with libbz2, one step at a time as the base class asks for it. The blocks that
 * libbz2 allocates come from memory_, which outlives each run, so a restarted stream gets them
 * again without a new allocation.
 */
#include "codecs/bzip2/bzip2_compress_stream.h"

#include "codecs/bzip2/work_factor.h"
#include "codecs/record_step.h"

ZuPtr<ZuCompressStream> BZip2CompressStream::create(ZuStream* stream, unsigned short level, unsigned int bufferSize)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<BZip2CompressStream> const result = makeObject<BZip2CompressStream>(bufferSize);
    result->reset(stream, level, 0);
    return result;
}

BZip2CompressStream::BZip2CompressStream(unsigned int bufferSize) : SteppedCompressStream(bufferSize)
{
    record_.opaque = &memory_;
    record_.bzalloc = [](void* memory, int items, int size) {
        // Widened before the multiplication, so that the product isn't limited to int.
        return static_cast<KeptMemory*>(memory)->take(static_cast<std::size_t>(items) * size);
    };
    record_.bzfree = [](void* memory, void* block) { static_cast<KeptMemory*>(memory)->giveBack(block); };
}

void BZip2CompressStream::algorithmStart()
{
    if (BZ2_bzCompressInit(&record_, usableLevel(), 0, bzip2WorkFactor) != BZ_OK)
        throw ZuException(ZuStatus::codecNotStarted);
    CompressStream::algorithmStart();
}

void BZip2CompressStream::algorithmEnd()
{
    // Hands the blocks back to memory_, where the next algorithmStart() finds them.
    BZ2_bzCompressEnd(&record_);
    CompressStream::algorithmEnd();
}

BZip2CompressStream::Step BZip2CompressStream::compress(std::span<unsigned char const>& input,
                                                        std::span<unsigned char>& output, bool isLast)
{
    // After BZ_FINISH, libbz2 refuses BZ_RUN, so isLast must stay true until the step is complete.
    int const result =
        stepOnRecord(record_, input, output, [&] { return BZ2_bzCompress(&record_, isLast ? BZ_FINISH : BZ_RUN); });
    return result < 0 ? Step::failed : result == BZ_STREAM_END ? Step::complete : Step::goesOn;
}
