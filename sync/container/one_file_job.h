// What every call on an archive needs of the toolkit, and how it ends.

#pragma once

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/archive/extract_archive.h>
#include <Brimcore/archive/session.h>

#include <initializer_list>
#include <string>
#include <vector>

namespace Daxel {

// Many failures are only reported, because the rest of an archive may still be of use. Here they count.
class FirstFailure : public ZuCounted<ZuProgressListener> {
public:
    explicit FirstFailure(std::initializer_list<ZU_PROGRESS> kinds) : kinds_(kinds) {}

    // The status of the first failure among the reports of these kinds, or 0.
    unsigned int status() const { return status_; }
    void forget() { status_ = 0; }

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*,
                               unsigned long long) override
    {
        return 0;
    }
    unsigned int progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*, unsigned long long,
                          unsigned long long) override;
    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                             unsigned int result) override;

private:
    std::vector<ZU_PROGRESS> const kinds_;
    unsigned int status_ = 0;
};

inline constexpr std::initializer_list<ZU_PROGRESS> readingFailures = {
    ZU_PROGRESS_LOAD_DIRECTORY, ZU_PROGRESS_EXTRACT_ITEM,   ZU_PROGRESS_VERSION_NEEDED,
    ZU_PROGRESS_CHECK_SUM,      ZU_PROGRESS_AUTHENTICATION, ZU_PROGRESS_LINK_MISSING};

bool isRegularFile(ZuArchiveItem* item);

// The toolkit's objects for one archive. Making them touches no file.
struct OneFileJob {
    // Whoever has a password gives its listener here: some archives need it to be opened at all.
    explicit OneFileJob(std::initializer_list<ZU_PROGRESS> failures, ZuPasswordListener* passwords = nullptr);

    // Throws what the listener has kept.
    void requireSuccess() const;

    // Answers the number of bytes. A target that has no room ends it.
    unsigned long long extract(ZuExtractArchive& archive, ZuArchiveItem* item, ZuStream* target) const;
    // Answers the text of an entry that isn't encrypted.
    std::string readEntry(ZuExtractArchive& archive, wchar_t const* name) const;

    ZuPtr<ZuSession> const session;
    ZuPtr<ZuArchiveContext> const context;
    ZuPtr<FirstFailure> const failure;
};

// Runs the work of an exported function: 0, the toolkit's status, or 2 for everything else.
template <class Work>
int resultOf(Work const& work) noexcept
{
    constexpr int otherFailure = 2;
    try {
        work();
        return 0;
    } catch (ZuException const& failure) {
        return static_cast<int>(failure.getStatus());
    } catch (...) {
        return otherFailure;
    }
}

} // namespace Daxel
