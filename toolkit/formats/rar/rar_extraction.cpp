#include "archive/extract/extraction_pass.h"
#include "formats/rar/rar_callback.h"
#include "formats/rar/rar_extract_archive.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"
#include "foundation/streams/extract_item_stream.h"

#include <Brimcore/foundation/text_conversion.h>

#include <sys/stat.h>

struct RarExtractArchive::Pass : ExtractionPass {
    unsigned int extractFlags;
};

namespace {

// For a link the library leaves nothing, or the link, which must not be followed.
ZuPtr<ZuStream> openWritten(ZuString const& path)
{
    struct stat info;
    if (::lstat(nativeFromWide(path.view()).c_str(), &info) != 0 || !S_ISREG(info.st_mode))
        throw ZuException(ZuStatus::notImplemented);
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
    // Earlier files may still be read.
    path = temporaryFolder_;
    path.append((L'/' + std::to_wstring(filesWritten_++)).c_str());
    std::string target = nativeFromWide(path.view());
    operation_->item = item;
    int const code = library_.processFile(handle_.get(), Rar::extractFile, nullptr, target.data());
    if (code == Rar::openFailed || code == Rar::missingPassword)
        lastFailure_ = code;
    return code;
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
    Operation const operation(*this, context);
    Pass pass{{context, callback, userData}, flags};
    auto const listed = itemsByOffset();
    openArchive(Rar::extract);
    while (readHeader()) {
        unsigned long long const index = headersRead_ - 1;
        auto const known = listed.find(index);
        ZuArchiveItem* item = known == listed.end() ? nullptr : known->second;
        if (!item && (archiveFlags_ & ZuArchiveFlag::sequential))
            item = rootFolder_->addItem(RarArchiveItem::create(header_, index), ZuAddItem::number);
        ZuPtr<ZuStream> target;
        unsigned int const answer = item ? pass.ask(item, Pass::offered, target, 0) : Pass::skipItem;
        if (answer == Pass::endWalk)
            break;
        if (answer != 0) {
            skipEntry();
            continue;
        }
        unsigned int const result = passEntry(pass, item, target);
        pass.ask(item, Pass::ended, target, result);
        throwIfCancelled(result);
    }
    return pass.count;
}

unsigned int RarExtractArchive::passEntry(Pass& pass, ZuArchiveItem* item, ZuPtr<ZuStream>& target)
try {
    if (!(item->getFlags() & ZuItemFlag::file)) {
        unsigned int const answer = pass.ask(item, Pass::begins, target, 0);
        // What it means when this fails, the next header tells.
        library_.processFile(handle_.get(), Rar::skipFile, nullptr, nullptr);
        ++pass.count;
        return answer;
    }
    ZuString path;
    int const code = writeFile(item, path);
    if (code != Rar::success || operation_->status != 0)
        return operation_->status != 0 ? operation_->status : resultOf(code, item);
    ZuPtr<ZuStream> const file = openWritten(path);
    unsigned int const answer = pass.ask(item, Pass::begins, target, 0);
    if (answer == 0)
        extractVerify(pass.context, item,
                      ExtractArchiveItemStream::create(file, item, pass.extractFlags, nullptr, nullptr, nullptr),
                      target);
    ++pass.count;
    return answer;
} catch (ZuException const& failure) {
    // A target that takes no more ends its own entry only.
    return failure.getStatus();
}
