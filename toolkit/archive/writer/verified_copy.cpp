/*
 * Copies items between archives with their checks applied. openForPipe() supplies the stream that
 * copyVerified() then reads, after a trial run where a wrong password could otherwise show too
 * late.
 */
#include "archive/writer/verified_copy.h"

#include "archive/extract/extraction_pass.h"
#include "archive/progress_stream.h"

unsigned long long copyVerified(ArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& item, ZuStream* data,
                                ZuStream* target)
{
    if (!data)
        throw ZuException(ZuStatus::missingData);
    // Drops a result left by an earlier item, which would otherwise be thrown for this one.
    context->takeCheckResult();
    unsigned long long const written = source.extractVerify(context, &item, data, target);
    if (unsigned int const result = context->takeCheckResult())
        throw ZuException(result);
    return written;
}

ZuPtr<ZuStream> openForPipe(ArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& item)
{
    // Such archives are read in one pass, so a trial run would use up the data.
    constexpr unsigned int onePass = ZuArchiveFlag::solid | ZuArchiveFlag::sequential;

    // Some wrong passwords seem to open a ZIP item. Its reader finds the right one only when it has read all the data.
    if (source.getArchiveType() == ZU_ARCHIVE_ZIP && (item.getFlags() & ZuItemFlag::encrypted) &&
        !(source.getArchiveFlags() & onePass)) {
        ZuPtr<ProgressStream> const nowhere = ProgressStream::create(context, &source);
        nowhere->reset(nullptr, &item, ZU_PROGRESS_EXTRACT_DATA, item.getSize(), nullptr);
        // A failed check throws here, before the real target has received anything.
        copyVerified(context, source, item, source.extractStream(context, &item, extractDecoded), nowhere);
    }
    return source.extractStream(context, &item, extractDecoded);
}
