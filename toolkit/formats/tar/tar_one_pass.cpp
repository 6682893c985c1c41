// From the first header to the end of the archive, for streams that lead nowhere else. What a callback answers decides
// what becomes of an entry; its data have to be read in any case.

#include "formats/tar/tar_extract_archive.h"

#include "archive/extract/extraction_pass.h"

struct TarExtractArchive::Pass : ExtractionPass {
    ZuPtr<ZuStream> archive;
    // Whether the archive was listed before. Otherwise nobody has been told yet whether it is whole.
    bool isListed;

    // False when the archive ends before.
    bool skipTo(unsigned long long end)
    {
        unsigned long long const position = archive->tell();
        unsigned long long skipped = 0;
        if (position < end)
            zuStreamCopyTo(archive, nullptr, end - position, &skipped);
        return position + skipped >= end;
    }

    void skipToNextHeader(unsigned long long at)
    {
        if (!skipTo(at) && !isListed)
            throw ZuException(TarStatus::missingData);
    }
};

unsigned int TarExtractArchive::extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                               unsigned int flags)
{
    if (!(archiveFlags_ & (ZuArchiveFlag::solid | ZuArchiveFlag::sequential)))
        return ExtractArchive::extractArchive(context, callback, userData, flags);
    if (!callback)
        throw ZuException(ZuStatus::invalidArgument);
    bool const sequential = archiveFlags_ & ZuArchiveFlag::sequential;
    Pass pass{{context, callback, userData}, streamFor(context), !sequential};
    if (!pass.archive)
        throw ZuException(ZuStatus::missingObject);

    // Names don't tell the entries apart: an archive may hold the same one several times.
    auto const listed = itemsByOffset();
    if (!sequential)
        pass.archive->seek(0, ZU_SEEK_BEGIN);
    for (;;) {
        ZuPtr<TarArchiveItem> const header = TarArchiveItem::create();
        if (!header->readHeader(pass.archive))
            break;
        auto const known = listed.find(header->getStreamOffset(0));
        ZuArchiveItem* const item = sequential ? addToTree(header) : known == listed.end() ? nullptr : known->second;
        if (!passItem(pass, *header, item))
            return pass.count;
    }
    // A codec tells only at its end whether all was well, and whoever writes into a pipe wants to get rid of the rest.
    if (!(pass.archive->getStat(nullptr) & ZuStreamState::canSeek))
        zuStreamCopyTo(pass.archive, nullptr, zuCopyAll);
    return pass.count;
}

// False when the callback has seen enough.
bool TarExtractArchive::passItem(Pass& pass, TarArchiveItem& header, ZuArchiveItem* item)
{
    unsigned long long const size = header.getSize();
    unsigned long long const end = header.getStreamOffset(0) + TarArchiveItem::paddedSize(size);
    ZuPtr<ZuStream> target;
    unsigned int const answer = item ? pass.ask(item, Pass::offered, target, 0) : Pass::skipItem;
    if (answer == Pass::endWalk)
        return false;
    if (answer != 0) {
        pass.skipToNextHeader(end);
        return true;
    }
    unsigned int result = header.isPartial() ? +ZuStatus::notImplemented : codecDamageOf(header);
    if (result == 0)
        result = pass.ask(item, Pass::begins, target, 0);
    if (result == 0) {
        ++pass.count;
        try {
            unsigned long long read = 0;
            if (target)
                pass.archive->copyTo(target, size, &read, nullptr);
            if (target ? read < size : !pass.skipTo(header.getStreamOffset(0) + size))
                result = TarStatus::missingData;
        } catch (ZuException const& failure) {
            // A target that takes no more ends its own entry only.
            result = failure.getStatus();
        }
    }
    bool const goesOn = pass.ask(item, Pass::ended, target, result) != Pass::endWalk;
    target = nullptr;
    if (goesOn && result != TarStatus::missingData)
        pass.skipToNextHeader(end);
    return goesOn;
}
