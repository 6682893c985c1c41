#include "container/one_file_job.h"

#include "support/process_exit.h"

#include <algorithm>

namespace Daxel {

unsigned int FirstFailure::progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                    unsigned long long, unsigned long long)
{
    // Half a directory would make a container look like something else.
    return kind != ZU_PROGRESS_LOAD_DIRECTORY && ProcessExit::endsWork() ? ZuStatus::cancelled : 0;
}

unsigned int FirstFailure::progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                       unsigned int result)
{
    // An item that the filter has left out is none that failed.
    constexpr unsigned int leftOut = 16;
    if (status_ == 0 && result != leftOut && std::ranges::find(kinds_, kind) != kinds_.end())
        status_ = kind == ZU_PROGRESS_VERSION_NEEDED ? ZuStatus::newerVersion : result;
    return 0;
}

OneFileJob::OneFileJob(std::initializer_list<ZU_PROGRESS> failures)
    : session(zuCreateSession(nullptr)), context(zuCreateArchiveContext(session)),
      failure(makeObject<FirstFailure>(failures))
{
    context->addProgressListener(failure);
}

void OneFileJob::requireSuccess() const
{
    if (failure->status() != 0)
        throw ZuException(failure->status());
}

} // namespace Daxel
