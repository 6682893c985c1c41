/*
 * Puts out the data of one entry in a single go: stored data are copied, all others go through
 * LHarc. create refuses every method that extractAll has no way for.
 */
#include "formats/lha/lha_extract_stream.h"

#include "formats/lha/lharc.h"

#include <algorithm>
#include <string_view>

ZuPtr<LhaExtractStream> LhaExtractStream::create(ZuStream* in, LhaArchiveItem* item)
{
    if (!in || !item)
        throw ZuException(ZuStatus::invalidArgument);
    constexpr std::string_view readable[] = {"-lz4-", "-lh0-", "-lh4-", "-lh5-", "-lh6-", "-lh7-"};
    if (std::ranges::find(readable, item->getMethod()) == std::end(readable))
        throw ZuException(unknownMethod, ZuString(item->getMethod(), -1, 0));
    ZuPtr<LhaExtractStream> const stream = makeObject<LhaExtractStream>(item);
    stream->reset(in, noLevel, 0);
    return stream;
}

unsigned int LhaExtractStream::extractAll()
{
    // Stored data have one size, so the bytes really copied count for both sides.
    if (item_->getCompressMethodID() == ZU_METHOD_STORE) {
        unsigned long long copied = 0;
        zuStreamCopyTo(stream_, target(), item_->getSize(), &copied);
        compressBytes_ += copied;
        normalBytes_ += copied;
        return 0;
    }
    // The fourth character is the digit: '5' for "-lh5-".
    unsigned int const status = LHarc::meltStream(item_->getMethod()[3], item_->getSize(), stream_, target());
    compressBytes_ += item_->getCompressSize();
    normalBytes_ += item_->getSize();
    return status;
}
