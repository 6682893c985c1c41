#include "archive/editable/delay_archive.h"
#include "archive/extract/extract_file_set.h"
#include "archive/progress_stream.h"
#include "foundation/streams/hash_stream.h"

ZuPtr<ZuStream> DelayArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags)
{
    if (auto* const changed = interfaceOf<DelayArchiveItem>(item)) {
        if (!context)
            throw ZuException(ZuStatus::invalidArgument);
        ZuDataLink* const link = changed->getDataLink();
        return link ? link->getStream(context, flags) : ZuPtr<ZuStream>();
    }
    // Without an item it is the archive's own stream that is wanted.
    if (!item && (flags != ZuExtractFlag::raw || !source_))
        throw ZuException(ZuStatus::invalidArgument);
    return source_->extractStream(context, item, flags);
}

unsigned long long DelayArchive::extractToStream(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* target,
                                                 unsigned int flags)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (!interfaceOf<DelayArchiveItem>(item))
        return source_->extractToStream(context, item, target, flags);
    ZuPtr<ZuStream> const source = extractStream(context, item, flags);
    if (!source)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<ProgressStream> progress;
    if (context && (flags & ZuExtractFlag::progress)) {
        ZuString name;
        item->getFullName(name, nullptr, true);
        progress = ProgressStream::create(context, item->getArchive());
        progress->reset(target, item, ZU_PROGRESS_EXTRACT_DATA,
                        (flags & ZuExtractFlag::raw) ? item->getCompressSize() : item->getSize(), name);
    }
    unsigned long long written = 0;
    source->copyTo(progress ? static_cast<ZuStream*>(progress) : target, zuCopyAll, nullptr, &written);
    return written;
}

unsigned long long DelayArchive::extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                               ZuStream* target)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuArchiveContext> const used =
        context ? ZuPtr(context) : ZuPtr<ZuArchiveContext>(ArchiveContext::create(session_));
    auto* const changed = interfaceOf<DelayArchiveItem>(item);
    if (!changed)
        return source_->extractVerify(used, item, source, target);
    // Data of another archive have check values there.
    if (changed->getLinkType() == ZuDataLink::archiveItem && changed->getDataLink()) {
        auto* const from = interfaceOf<ZuExtractArchive>(changed->getDataLink());
        auto* const original = interfaceOf<ZuArchiveItem>(changed->getDataLink());
        if (from && original)
            return from->extractVerify(used, original, source, target);
    }
    unsigned long long copied = 0;
    if (source) {
        ZuPtr<ZuStream> const counting = target ? ZuPtr(target) : HashStream::create(session_, nullptr, ZU_HASH_CRC32);
        source->copyTo(counting, zuCopyAll, nullptr, &copied);
    }
    return copied;
}

unsigned int DelayArchive::extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                          unsigned int flags)
{
    constexpr unsigned int endWalk = 3;

    if (!callback)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int count = source_ ? source_->extractArchive(context, callback, userData, flags) : 0;
    auto const ask = [&](ZuArchiveItem* item, unsigned int phase, ZuPtr<ZuStream>& stream, unsigned int result) {
        unsigned int const answer = callback(context, item, phase, stream, result, userData);
        if (answer == ZuStatus::cancelled)
            throw ZuException(ZuStatus::cancelled);
        return answer;
    };
    ZuPtr<ZuIterator> const items =
        itemIterator(ZuItemFlag::file, true, ZU_SORT_NONE, ZuItemFlag::unchanged | ZuItemFlag::deleted);
    while (ZuArchiveItem* const item = items->next()) {
        ZuPtr<ZuStream> stream;
        unsigned int const offered = ask(item, 0, stream, 0);
        if (offered == endWalk)
            break;
        if (offered != 0)
            continue;
        unsigned int result = ask(item, 1, stream, 0);
        if (result == 0) {
            try {
                if (stream)
                    extractToStream(context, item, stream, flags);
                ++count;
            } catch (ZuException const& failure) {
                result = failure.getStatus();
                if (result == ZuStatus::cancelled) {
                    callback(context, item, 2, stream, result, userData);
                    throw;
                }
            }
        }
        if (ask(item, 2, stream, result) == endWalk)
            break;
    }
    return count;
}

unsigned int DelayArchive::extractFile(ZuArchiveContext* context, ZuArchiveItem* item, wchar_t const* targetPath,
                                       ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                                       unsigned int flags)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    return ExtractFile(context, this, options).extractItem(item, targetPath, folder, filter, flags);
}

unsigned int DelayArchive::extractFilePattern(ZuArchiveContext* context, wchar_t const* pattern,
                                              wchar_t const* targetPath, ZuArchiveFolder* folder,
                                              ZuItemOptions* options, ZuItemFilter* filter, unsigned int flags)
{
    return ExtractFileSet(context, this, options).extractPattern(pattern, targetPath, folder, filter, flags);
}

unsigned int DelayArchive::extractFileSet(ZuArchiveContext* context, ZuArchiveItemSet* set, wchar_t const* targetPath,
                                          ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                                          unsigned int flags, unsigned int includeFlags, unsigned int excludeFlags,
                                          unsigned int recurse)
{
    return ExtractFileSet(context, this, options)
        .extractItemSet(set, targetPath, folder, filter, flags, includeFlags, excludeFlags, recurse);
}
