#include "archive/extract/extraction_pass.h"
#include "formats/rar/rar_callback.h"
#include "formats/rar/rar_extract_archive.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"
#include "foundation/streams/extract_item_stream.h"

#include <Brimcore/foundation/text_conversion.h>

#include <sys/stat.h>

#include <algorithm>
#include <vector>

struct RarExtractArchive::Pass : ExtractionPass {
    unsigned int extractFlags;
    // Of the entry under way: whether the library has gone behind it, and its data or why there are none.
    bool isPassed = false;
    ZuPtr<ZuStream> data = nullptr;
    unsigned int status = 0;
};

namespace {

ZuPtr<ZuStream> openWritten(ZuString const& path)
{
    std::string const file = nativeFromWide(path.view());
    struct stat info;
    if (::lstat(file.c_str(), &info) != 0 || !S_ISREG(info.st_mode))
        throw ZuException(ZuStatus::notImplemented);
    // It has the entry's rights, which may let nobody read it.
    ::chmod(file.c_str(), S_IRUSR | S_IWUSR);
    return FileStream::create(path, ZuFileAccess::read, 0, ZuFileDisposition::openExisting, nullptr, nullptr,
                              ZuFileFlag::temporary);
}

unsigned int resultOf(int code, ZuArchiveItem* item)
{
    bool const wasEncrypted = code == Rar::badData && (item->getFlags() & ZuItemFlag::encrypted);
    bool const lacksPassword = code == Rar::missingPassword || code == Rar::wrongPassword || wasEncrypted;
    return lacksPassword ? ZuStatus::passwordNeeded : ZuStatus::notImplemented;
}

} // namespace

int RarExtractArchive::writeFile(ZuArchiveItem* item, ZuString& path)
{
    operation_->item = item;
    // The library would look for the file that a link names on this disk, from the process's folder on.
    if (header_.RedirType != 0) {
        skipEntry();
        return Rar::unsupported;
    }
    // Earlier files may still be read.
    path = temporaryFolder_;
    path.append((L'/' + std::to_wstring(filesWritten_++)).c_str());
    std::string target = nativeFromWide(path.view());
    // In a solid archive the library needs the password for entries that it skips, too, and asks for it itself.
    if (isSolid_ || !(header_.Flags & Rar::encrypted))
        return processEntry(Rar::extractFile, target.data());

    bool const isTried = std::exchange(hasPassword_, true);
    // Once the library has asked in vain, it reads nothing more.
    if (!isTried)
        operation_->status = findRarPassword(*operation_, operation_->password);
    if (operation_->status != 0) {
        hasPassword_ = false;
        skipEntry();
        return Rar::missingPassword;
    }
    int const code = processEntry(Rar::extractFile, target.data());
    // What it knows to be wrong, the library forgets. Old archives can't tell a wrong password from damage.
    hasPassword_ = code != Rar::wrongPassword;
    bool const mayBeWrong = !hasPassword_ || (code == Rar::badData && header_.UnpVer < Rar::version5);
    if (!isTried || !mayBeWrong)
        return code;
    // It was the one of an earlier entry.
    returnToEntry();
    return writeFile(item, path);
}

void RarExtractArchive::returnToEntry()
{
    unsigned long long const entry = headersRead_;
    openArchive(Rar::extract);
    while (readHeader() && headersRead_ < entry)
        skipEntry();
}

ZuPtr<ZuStream> RarExtractArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags)
{
    if (!item && flags == ZuExtractFlag::raw)
        return archiveStream_;
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (item->getFlags() & ZuItemFlag::folder)
        return {};
    Operation operation(*this, context);
    unsigned long long const index = item->getStreamOffset(0);
    // From where it stands, the library only goes on.
    if (handle_ && index >= headersRead_)
        library_.setCallback(handle_.get(), MyRarCallback, operation_->id);
    else
        openArchive(Rar::extract);
    while (readHeader()) {
        if (headersRead_ <= index) {
            skipEntry();
            continue;
        }
        ZuString path;
        int const code = writeFile(item, path);
        if (code != Rar::success || operation_->status != 0)
            fail(code, path);
        ZuPtr<ZuStream> const file = openWritten(path);
        operation.leaveOpen();
        return ExtractArchiveItemStream::create(file, item, flags, nullptr, nullptr, nullptr);
    }
    throw ZuException(ZuStatus::missingObject);
}

unsigned int RarExtractArchive::extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                               unsigned int flags)
{
    if (!callback)
        throw ZuException(ZuStatus::invalidArgument);
    // The data of a link have gone by when the link comes. So it gets them together with the entry that has them.
    bool const isListed = !(archiveFlags_ & ZuArchiveFlag::sequential) || itemCount(ZuItemFlag::any, true) != 0;
    if (!isListed && !loadDirectory(context))
        throw ZuException(loadStatus_);
    Operation const operation(*this, context);
    std::vector<ZuArchiveItem*> const items = itemsInOrder();
    auto next = items.begin();
    openArchive(Rar::extract);
    Pass pass{{context, callback, userData}, flags};
    while (readHeader()) {
        auto const end = std::find_if(next, items.end(),
                                      [&](ZuArchiveItem* item) { return item->getStreamOffset(0) >= headersRead_; });
        if (!passEntry(pass, {next, end}))
            break;
        next = end;
    }
    return pass.count;
}

std::vector<ZuArchiveItem*> RarExtractArchive::itemsInOrder()
{
    std::vector<ZuArchiveItem*> found;
    // Folders that only stand in paths have no place in the archive.
    ZuPtr<ZuIterator> const items = itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, ZuItemFlag::virtualFolder);
    while (ZuArchiveItem* const item = items->next())
        found.push_back(item);
    std::ranges::stable_sort(found, {}, [](ZuArchiveItem* item) { return item->getStreamOffset(0); });
    return found;
}

bool RarExtractArchive::passEntry(Pass& pass, std::span<ZuArchiveItem* const> items)
{
    pass.isPassed = false;
    pass.data = nullptr;
    for (ZuArchiveItem* const item : items) {
        ZuPtr<ZuStream> target;
        unsigned int const answer = pass.ask(item, Pass::offered, target, 0);
        if (answer == Pass::endWalk)
            return false;
        if (answer != 0)
            continue;
        unsigned int const result = passItem(pass, item, target);
        pass.ask(item, Pass::ended, target, result);
        throwIfCancelled(result);
    }
    if (!pass.isPassed)
        skipEntry();
    return true;
}

unsigned int RarExtractArchive::passItem(Pass& pass, ZuArchiveItem* item, ZuPtr<ZuStream>& target)
try {
    bool const isFile = item->getFlags() & ZuItemFlag::file;
    if (isFile && !std::exchange(pass.isPassed, true))
        readData(pass, item);
    if (isFile && !pass.data)
        return pass.status;
    unsigned int const answer = pass.ask(item, Pass::begins, target, 0);
    if (isFile && answer == 0) {
        pass.data->seek(0, ZU_SEEK_BEGIN);
        extractVerify(pass.context, item,
                      ExtractArchiveItemStream::create(pass.data, item, pass.extractFlags, nullptr, nullptr, nullptr),
                      target);
    }
    ++pass.count;
    return answer;
} catch (ZuException const& failure) {
    // A target that takes no more ends its own entry only.
    return failure.getStatus();
}

void RarExtractArchive::readData(Pass& pass, ZuArchiveItem* item)
try {
    ZuString path;
    int const code = writeFile(item, path);
    if (operation_->status != 0)
        pass.status = operation_->status;
    else if (code != Rar::success)
        pass.status = resultOf(code, item);
    else
        pass.data = openWritten(path);
} catch (ZuException const& failure) {
    pass.status = failure.getStatus();
}
