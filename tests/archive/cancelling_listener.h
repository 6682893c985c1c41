/*
 * Lets a test stop a running operation at a chosen progress report: begin and progress reports
 * share one countdown, and once it has run out each further one is answered with cancelled.
 */
#pragma once

#include <Brimcore/archive/archive_context.h>

// Somebody who wants to stop, from the report of that number on.
class CancellingListener : public ZuCounted<ZuProgressListener> {
public:
    explicit CancellingListener(unsigned int reportsBefore) : left_(reportsBefore) {}

    bool hasAsked() const { return hasAsked_; }

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*,
                               unsigned long long) override
    {
        return answer();
    }
    unsigned int progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*, unsigned long long,
                          unsigned long long) override
    {
        return answer();
    }
    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*, unsigned int) override
    {
        return 0;
    }

private:
    unsigned int answer()
    {
        // With 2 given, the first two reports get 0 and the third cancels; left_ then stays 0 and
        // can't wrap round.
        hasAsked_ |= left_ == 0;
        left_ -= hasAsked_ ? 0 : 1;
        return hasAsked_ ? ZuStatus::cancelled : 0;
    }

    unsigned int left_;
    bool hasAsked_ = false;
};
