#include "archive/item_failure.h"

#include <algorithm>

bool canArchiveGoOn(unsigned int status)
{
    // Behind foreignException is mostly memory that ran out inside a codec. Nobody knows how it has left the writer.
    constexpr unsigned int endings[] = {ZuStatus::cancelled,     ZuStatus::shortWrite,      ZuStatus::diskFull,
                                        ZuStatus::quotaExceeded, ZuStatus::fileTooLarge,    ZuStatus::timedOut,
                                        ZuStatus::notSigned,     ZuStatus::foreignException};
    return std::ranges::find(endings, status) == std::end(endings);
}

bool mayLeaveItemOut(ZuException const& failure)
{
    // While items are packed, nothing is written but the archive and its buffers.
    auto const* const ofFile = dynamic_cast<ZuFileException const*>(&failure);
    bool const isWriteFailure =
        failure.getStatus() == ZuStatus::writingFailed || (ofFile && ofFile->getSystemError() == ZuStatus::fileError);
    return canArchiveGoOn(failure.getStatus()) && !isWriteFailure && failure.getStatus() != ZuStatus::outOfMemory;
}
