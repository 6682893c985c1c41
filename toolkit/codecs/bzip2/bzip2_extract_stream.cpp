#include "codecs/bzip2/bzip2_extract_stream.h"

#include "codecs/record_step.h"

#include <algorithm>

ZuPtr<ZuCompressStream> BZip2ExtractStream::create(ZuStream* stream, unsigned int bufferSize)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<BZip2ExtractStream> const result = makeObject<BZip2ExtractStream>(bufferSize);
    result->reset(stream, noLevel, 0);
    return result;
}

void BZip2ExtractStream::startDecoder()
{
    if (BZ2_bzDecompressInit(&record_, 0, 0) != BZ_OK)
        throw ZuException(ZuStatus::codecNotStarted);
    isBetweenStreams_ = false;
}

void BZip2ExtractStream::algorithmStart()
{
    startDecoder();
    extractedBytes_ = checkedBytes_ = 0;
    SteppedExtractStream::algorithmStart();
}

void BZip2ExtractStream::algorithmEnd()
{
    BZ2_bzDecompressEnd(&record_);
    SteppedExtractStream::algorithmEnd();
}

bool BZip2ExtractStream::extract(std::span<unsigned char const>& input, std::span<unsigned char>& output, bool isLast)
{
    constexpr unsigned char mark[] = {'B', 'Z', 'h'};

    for (;;) {
        if (isBetweenStreams_) {
            if (input.size() < std::size(mark) && !isLast)
                return false;
            // Something else may follow: the next entry of an archive, or padding. But where only a part of the mark is
            // left, another stream was cut off.
            auto const next = input.first(std::min(input.size(), std::size(mark)));
            if (next.empty() || !std::ranges::equal(next, std::span(mark).first(next.size())))
                return true;
            startDecoder();
        }
        std::size_t const inputBefore = input.size(), roomBefore = output.size();
        int const result = stepOnRecord(record_, input, output, [&] { return BZ2_bzDecompress(&record_); });
        // It takes no more input before the whole block has come out and passed its check.
        if (input.size() < inputBefore)
            checkedBytes_ = extractedBytes_;
        extractedBytes_ += roomBefore - output.size();
        if (result < 0)
            throw ZuException(result == BZ_DATA_ERROR ? ZuStatus::damagedData : ZuStatus::codecFailed);
        if (result != BZ_STREAM_END)
            return false;
        BZ2_bzDecompressEnd(&record_);
        isBetweenStreams_ = true;
    }
}
