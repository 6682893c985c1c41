#pragma once

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <string>

// What is reported of signatures: kind, name and result of each step that ended. It cancels the steps of one kind.
class ReportLog : public ZuCounted<ZuProgressListener> {
public:
    std::string text;
    unsigned int cancelledKind = 0;
    // Cancels while a time-stamp is waited for.
    bool isImpatient = false;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*,
                               unsigned long long) override
    {
        return 0;
    }
    unsigned int progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*, unsigned long long,
                          unsigned long long) override
    {
        return isImpatient && kind == ZU_PROGRESS_REQUEST_TIMESTAMP ? ZuStatus::cancelled : 0;
    }
    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const* name,
                             unsigned int result) override
    {
        constexpr ZU_PROGRESS ofSignatures[] = {ZU_PROGRESS_SIGNATURE,        ZU_PROGRESS_SIGNATURE_STATUS,
                                                ZU_PROGRESS_SIGNER_STATUS,    ZU_PROGRESS_SIGN_DIRECTORY,
                                                ZU_PROGRESS_NOT_SIGNED,       ZU_PROGRESS_REQUEST_TIMESTAMP,
                                                ZU_PROGRESS_EVIDENCE_RECORD,  ZU_PROGRESS_TIMESTAMP,
                                                ZU_PROGRESS_TIMESTAMP_STATUS, ZU_PROGRESS_AUTHORITY_STATUS};
        if (std::ranges::find(ofSignatures, kind) == std::end(ofSignatures))
            return 0;
        std::string shown = name ? nativeFromWide(name) : "";
        // A time is different in each run: only its millennium is shown.
        if (kind == ZU_PROGRESS_TIMESTAMP_STATUS)
            shown.resize(shown.size() == 19 ? 1 : 0);
        text += std::to_string(kind) + (name ? "(" + shown + ")" : "") + "=" + std::to_string(result) + " ";
        return kind == cancelledKind ? ZuStatus::cancelled : 0;
    }
};
