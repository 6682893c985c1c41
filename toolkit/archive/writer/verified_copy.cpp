#include "archive/writer/verified_copy.h"

unsigned long long copyVerified(ArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& item, ZuStream* data,
                                ZuStream* target)
{
    if (!data)
        throw ZuException(ZuStatus::missingData);
    context->takeCheckResult();
    unsigned long long const written = source.extractVerify(context, &item, data, target);
    if (unsigned int const result = context->takeCheckResult())
        throw ZuException(result);
    return written;
}
