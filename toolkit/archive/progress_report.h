// Tells the listeners of one piece of work from its beginning to its end, whatever way it ends.

#pragma once

#include "archive/archive_context.h"

struct ProgressReport {
    // Null when nobody listens.
    ArchiveContext* context;
    ZuArchiveRootFolder* root;
    ZuArchiveItem* item;
    ZU_PROGRESS kind;
    wchar_t const* name;

    void begin(unsigned long long total) const
    {
        if (context)
            throwIfCancelled(context->notifyProgressBegin(root, item, kind, name, total));
    }

    // False when a listener cancels.
    bool progress(unsigned long long done, unsigned long long total) const
    {
        return !context || context->notifyProgress(root, item, kind, name, done, total) != ZuStatus::cancelled;
    }

    void end(unsigned int result) const
    {
        if (context)
            context->notifyProgressEnd(root, item, kind, name, result);
    }

    // Tells the end of what fails, too. Answers the action's result.
    template <class Action>
    unsigned int during(Action const& action) const
    {
        unsigned int result = 0;
        try {
            result = action();
        } catch (ZuException const& failure) {
            end(failure.getStatus());
            throw;
        } catch (...) {
            end(ZuStatus::foreignException);
            throw;
        }
        end(result);
        return result;
    }
};
