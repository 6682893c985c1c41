/*
 * Decodes a whole ARJ entry in one go, through ArjExtract, and keeps the outcome for getStatus().
 */
#include "formats/arj/arj_extract_stream.h"

#include "formats/arj/arj_extract.h"

ZuPtr<ArjExtractStream> ArjExtractStream::create(ZuStream* in, ZuArchiveItem* item)
{
    if (!in || !item)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ArjExtractStream> const stream = makeObject<ArjExtractStream>(item);
    stream->reset(in, noLevel, 0);
    return stream;
}

void* ArjExtractStream::getInterface(unsigned int id)
{
    void* const part = partOf<ArjExtractStream>(this, id);
    return part ? part : WholeExtractStream::getInterface(id);
}

unsigned int ArjExtractStream::extractAll()
{
    // A mismatch or a missing volume is kept in status_ and not thrown, so extractAll() returns 0
    // even then.
    status_ = ArjExtract().extract(item_, stream_, target());
    compressBytes_ += item_->getCompressSize();
    normalBytes_ += item_->getSize();
    return 0;
}
