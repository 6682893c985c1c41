#include "container/one_file_job.h"

#include "support/process_exit.h"

#include <Brimcore/archive/extract_archive_file.h>

#include <algorithm>
#include <stdexcept>
#include <sys/stat.h>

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
    // The name of a disk is in the archive like a file.
    bool const isNoFile = kind == ZU_PROGRESS_EXTRACT_ITEM && result == ZuItemResult::volumeLabel;
    // That something was left out on purpose must not hide that the rest isn't all there.
    bool const isFirst = status_ == 0 || status_ == ZuItemResult::filtered;
    if (isFirst && result != 0 && !isNoFile && std::ranges::find(kinds_, kind) != kinds_.end())
        status_ = kind == ZU_PROGRESS_VERSION_NEEDED ? ZuStatus::newerVersion : result;
    return 0;
}

OneFileJob::OneFileJob(std::initializer_list<ZU_PROGRESS> failures, ZuPasswordListener* passwords)
    : session(zuCreateSession(nullptr)), context(zuCreateArchiveContext(session)),
      failure(makeObject<FirstFailure>(failures))
{
    context->addProgressListener(failure);
    if (passwords)
        context->setPasswordListener(passwords);
}

void OneFileJob::requireSuccess() const
{
    if (failure->status() != 0)
        throw ZuException(failure->status());
}

bool isRegularFile(ZuArchiveItem* item)
{
    unsigned int const type = item->getAttributes() >> 16 & S_IFMT;
    return (item->getFlags() & (ZuItemFlag::file | ZuItemFlag::link)) == ZuItemFlag::file &&
           (type == 0 || type == S_IFREG);
}

unsigned long long OneFileJob::extract(ZuExtractArchive& archive, ZuArchiveItem* item, ZuStream* target) const
{
    constexpr unsigned int decode = 0x2;
    try {
        unsigned long long const size = archive.extractToStream(context, item, target, ZuExtractFlag::verify | decode);
        requireSuccess();
        return size;
    } catch (ZuException const&) {
        // What the reader reported first is the reason.
        requireSuccess();
        throw;
    }
}

std::string OneFileJob::readEntry(ZuExtractArchive& archive, wchar_t const* name) const
{
    // Far more than any list of assets needs.
    constexpr unsigned int maxEntrySize = 1 << 20;
    ZuArchiveItem* const item = archive.findItem(name, ZuItemFlag::file);
    if (!item || !isRegularFile(item))
        throw std::runtime_error("No such entry");
    if (item->getSize() > maxEntrySize)
        throw std::runtime_error("The entry is too large");
    // One byte more: the stream takes no empty block.
    std::string text(item->getSize() + 1, '\0');
    ZuPtr<ZuStream> const target =
        zuCreateMemoryStream(reinterpret_cast<unsigned char*>(text.data()), static_cast<unsigned int>(text.size()));
    text.resize(extract(archive, item, target));
    return text;
}

} // namespace Daxel
