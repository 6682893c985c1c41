/*
 * Finishes or gives up an archive nested in the single item of another, and reopens the result.
 * save works from the inside out: the inner archive writes its end into the outer one's item, then
 * that item is closed, then the outer archive is saved. A failure on the way aborts both.
 */
#include "archive/factory/nested_create_archive.h"

#include "archive/factory/format_table.h"

#include <Brimcore/archive/archive_factories.h>

ZuPtr<NestedCreateArchive> NestedCreateArchive::create(ZU_ARCHIVE_TYPE type, CreateArchive* outer, CreateArchive* inner)
{
    return makeObject<NestedCreateArchive>(type, outer, inner);
}

unsigned int NestedCreateArchive::abort(ZuArchiveContext* context)
{
    // The inner archive still writes into the outer one's item, so it lets go first. Its own
    // status is dropped.
    inner_->abort(context);
    return outer_->abort(context);
}

ZuPtr<ZuExtractArchive> NestedCreateArchive::save(ZuArchiveContext* context)
{
    // A failure would delete the finished archive.
    if (std::exchange(isSaved_, true))
        throw ZuException(ZuStatus::notOpen);
    try {
        inner_->save(context);
        outer_->addItemEnd(context, true);
        outer_->save(context);
    } catch (...) {
        abort(context);
        throw;
    }
    // Empty is no failure here: the archive is saved, only nobody gets a reader for it.
    if (outer_->getArchiveFlags() & ZuArchiveFlag::noReopen)
        return {};
    ZuPtr<ZuStream> const written = outer_->makeExtractStream(context, nullptr);
    if (!written)
        return {};
    // One that takes the archive apart by itself may need a passphrase to list it, or the key of somebody else.
    auto* const createReader = formatOf(type_).createReader;
    if (!createReader)
        return zuOpenArchiveStream(inner_->getSession(), context, written, type_, nullptr);
    ZuPtr<ExtractArchive> const reader = createReader(type_);
    reader->initialize(inner_->getSession(), inner_->getArchiveOptions(), inner_->getItemOptions(), written,
                       interfaceOf<ArchiveRootFolder>(+inner_));
    reader->initializeStream(written);
    return reader;
}
