#pragma once

#include <Brimcore/archive/archive_context.h>

#include <utility>
#include <vector>

// Somebody who wants to stop at one of the reports, counted from 0. Keeps the failures that it is told.
class CancellingListener : public ZuCounted<ZuProgressListener> {
public:
    // Whoever insists asks again at each further report. The ends of steps don't count then: they may come too late.
    enum Manner { asksOnce, insists };
    static constexpr unsigned int never = ~0U;

    explicit CancellingListener(unsigned int at = never, Manner manner = asksOnce) : at_(at), manner_(manner) {}

    std::vector<std::pair<ZU_PROGRESS, unsigned int>> failures;
    bool hasAsked() const { return count_ > at_; }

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
    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                             unsigned int result) override
    {
        if (result != 0)
            failures.emplace_back(kind, result);
        return manner_ == insists ? 0 : answer();
    }

private:
    unsigned int answer()
    {
        unsigned int const number = count_++;
        return number == at_ || (manner_ == insists && number > at_) ? ZuStatus::cancelled : 0;
    }

    unsigned int const at_;
    Manner const manner_;
    unsigned int count_ = 0;
};
