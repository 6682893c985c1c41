/*
 * Lists the entries of an archive by walking from header to header. loadDirectory asks the format
 * for the first entry, then listEntries calls readEntry until it answers null and adds what it
 * gets to the root folder. Formats get behind an entry's data with skipData.
 */
#include "formats/entry_chain_reader.h"

#include "archive/progress_report.h"
#include "foundation/files/multi_stream.h"

#include <limits>

bool EntryChainReader::loadDirectory(ZuArchiveContext* context)
{
    if (!archiveStream_)
        throw ZuException(ZuStatus::missingObject);
    ArchiveContext* const own = ownContext(context);
    ProgressReport const report{own, this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr};
    bool isFound = true;
    // Headers lie in one volume. Only the format knows whether there is another.
    MultiStream::StayInSegment const stay(interfaceOf<MultiStream>(static_cast<ZuStream*>(archiveStream_)));
    report.during([&] {
        try {
            report.begin(0);
            isFound = findFirstEntry();
            if (!isFound)
                return +ZuStatus::directoryNotLoaded;
            listEntries(own);
        } catch (ZuException const& failure) {
            // The status is kept instead of thrown on, so entries listed before the damage stay
            // and isFound is still true. Callers learn of the damage from loadStatus_.
            loadStatus_ = failure.getStatus();
            throwIfCancelled(loadStatus_);
        }
        return loadStatus_;
    });
    return isFound;
}

void EntryChainReader::listEntries(ArchiveContext* context)
{
    unsigned long long count = 0;
    while (ZuPtr<BaseArchiveItem> const item = readEntry()) {
        if (ArchiveFolder::namesNothing(item->getName()))
            continue;
        ZuArchiveItem* const entry = rootFolder_->addItem(item, ZuAddItem::number);
        if (!entry)
            throw ZuException(ZuStatus::invalidTarget);
        ++count;
        if (context)
            throwIfCancelled(context->notifyProgress(this, entry, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, count, 0));
    }
}

void EntryChainReader::skipData(ZuStream* stream, unsigned long long size)
{
    // The seek takes a signed offset: a claimed size of 2^64 - 1 would become -1 and step back,
    // and the walk might never end.
    if (size > std::numeric_limits<long long>::max() - stream->tell())
        throw ZuException(EntryChainStatus::damagedHeader);
    if (size != 0)
        stream->seek(size, ZU_SEEK_CURRENT);
}
