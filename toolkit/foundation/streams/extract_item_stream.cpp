/*
 * Makes the stream of an archive item and settles who answers when an interface is asked for: the
 * stream itself first, then the data stream, then the item, with progress kept apart.
 */
#include "foundation/streams/extract_item_stream.h"

ZuPtr<ExtractArchiveItemStream> ExtractArchiveItemStream::create(ZuStream* stream, ZuArchiveItem* item,
                                                                 unsigned int flags, ZuStream* firstHeld,
                                                                 ZuStream* secondHeld, ZuStream* progress)
{
    return makeObject<ExtractArchiveItemStream>(stream, item, flags, firstHeld, secondHeld, progress);
}

void* ExtractArchiveItemStream::getInterface(unsigned int id)
{
    if (void* const part = partOf<ZuStream, ExtractArchiveItemStream>(this, id))
        return part;
    // Never that of a stream further down, which would report another extraction.
    if (id == zuInterfaceNumber<ProgressStream>)
        return progress_ ? progress_->getInterface(id) : nullptr;
    // Either of the two may be null and is then passed over.
    void* const part = stream_ ? stream_->getInterface(id) : nullptr;
    return part || !item_ ? part : item_->getInterface(id);
}
