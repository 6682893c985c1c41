#include "formats/entry_chain_reader.h"

#include "foundation/files/multi_stream.h"

#include <limits>

bool EntryChainReader::loadDirectory(ZuArchiveContext* context)
{
    if (!archiveStream_)
        throw ZuException(ZuStatus::missingObject);
    ArchiveContext* const own = ownContext(context);
    auto const end = [&](unsigned int status) {
        if (own)
            own->notifyProgressEnd(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, status);
    };
    // Headers lie in one volume. Only the format knows whether there is another.
    MultiStream::StayInSegment const stay(interfaceOf<MultiStream>(static_cast<ZuStream*>(archiveStream_)));
    try {
        if (own)
            throwIfCancelled(own->notifyProgressBegin(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, 0));
        if (!findFirstEntry()) {
            end(ZuStatus::directoryNotLoaded);
            return false;
        }
        listEntries(own);
    } catch (ZuException const& failure) {
        loadStatus_ = failure.getStatus();
        if (loadStatus_ == ZuStatus::cancelled) {
            end(loadStatus_);
            throw;
        }
    } catch (...) {
        end(ZuStatus::foreignException);
        throw;
    }
    end(loadStatus_);
    return true;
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
    if (size > std::numeric_limits<long long>::max() - stream->tell())
        throw ZuException(EntryChainStatus::damagedHeader);
    if (size != 0)
        stream->seek(size, ZU_SEEK_CURRENT);
}
