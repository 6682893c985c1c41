// One walk of a reader through its archive, in which a callback decides about each item.

#pragma once

#include "archive/archive_context.h"

// The data as they were before they were packed: decrypted, decoded and checked.
inline constexpr unsigned int extractDecoded = ZuExtractFlag::verify | 0x2;

// The result of a ZU_PROGRESS_LINK_MISSING.
inline constexpr unsigned int linkMissing = 5;

struct ExtractionPass {
    enum Phase : unsigned int { offered = 0, begins = 1, ended = 2 };
    // Answers in phase 0, besides 0 to extract the item and 4, which throws.
    static constexpr unsigned int skipItem = 1, endWalk = 3;

    ZuArchiveContext* context;
    ZuExtractCallback* callback;
    void* userData;
    unsigned int count = 0;

    unsigned int ask(ZuArchiveItem* item, Phase phase, ZuPtr<ZuStream>& target, unsigned int result)
    {
        unsigned int const answer = callback(context, item, phase, target, result, userData);
        throwIfCancelled(answer);
        return answer;
    }
};
