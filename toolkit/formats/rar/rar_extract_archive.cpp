/*
 * Reads RAR archives through the library, which opens them by path and asks back through
 * MyRarCallback. An Operation registers the context for these questions and, unless told to leave
 * it open, closes the archive at its end. During a listing, findFirstEntry opens the archive and
 * readEntry goes from header to header, skipping the data between them. Errors go to fail, which
 * drops a password that didn't work and reports the callback's reason before the library's code.
 */
#include "formats/rar/rar_extract_archive.h"

#include "formats/rar/rar_callback.h"
#include "formats/rar/rar_volume_end.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"
#include "foundation/files/write_failure.h"

#include <Brimcore/foundation/text_conversion.h>

#include <cstring>

namespace {

constexpr unsigned int notRar = 1226, noFileName = 1228;
constexpr unsigned int closingFailed = 300, readingFailed = 305;

[[noreturn]] void reportError(int code, ZuString const& path)
{
    switch (code) {
    case Rar::noMemory:
        throw ZuException(ZuStatus::outOfMemory);
    case Rar::badData:
        throw ZuException(ZuStatus::wrongCheckValue);
    case Rar::badArchive:
    case Rar::unknownFormat:
        throw ZuException(notRar);
    case Rar::openFailed:
        throw ZuFileException(ZuStatus::fileNotFound, path, 0);
    case Rar::createFailed:
        // Only of temporary files.
        throw WriteFailure(ZuStatus::fileNotFound, path);
    case Rar::closeFailed:
        throw ZuFileException(closingFailed, path, 0);
    case Rar::readFailed:
        throw ZuFileException(readingFailed, path, 0);
    case Rar::writeFailed:
        throw ZuFileException(ZuStatus::writingFailed, path, 0);
    case Rar::missingPassword:
    case Rar::wrongPassword:
        throw ZuException(ZuStatus::passwordNeeded);
    // Codes without a case of their own end here. The function must throw for them, too, as it is
    // declared not to return.
    default:
        throw ZuException(ZuStatus::notImplemented);
    }
}

} // namespace

RarExtractArchive::Operation::Operation(RarExtractArchive& reader, ZuArchiveContext* context) : reader_(reader)
{
    ZuPtr<RarContext> const operation = makeObject<RarContext>(context, &reader);
    RarContextMap::get().add(operation);
    // openArchive, readPartHeader and fail use operation_ without a check, so they may run only
    // while an Operation lives.
    reader.operation_ = operation;
}

RarExtractArchive::Operation::~Operation()
{
    RarContextMap::get().remove(reader_.operation_->id);
    if (!leavesOpen_) {
        // The archive is closed before the temporary folder is deleted.
        reader_.handle_.reset();
        reader_.removeFiles();
    }
    reader_.operation_ = nullptr;
}

RarExtractArchive::RarExtractArchive(UnrarLibrary const& library)
    : library_(library), handle_(nullptr, library.closeArchive)
{
    // Entries are best taken in the order of the archive.
    archiveFlags_ |= ZuArchiveFlag::solid;
}

RarExtractArchive::~RarExtractArchive()
{
    handle_.reset();
    cleanup();
}

void RarExtractArchive::cleanup() noexcept
{
    // RarContextMap calls this as well, for operations that are still registered when the process
    // ends.
    answers.password.release();
    removeFiles();
}

void RarExtractArchive::removeFiles() noexcept
try {
    // The member is emptied before the deletion, so a second call does nothing even if the first
    // one failed, and the next extraction makes a new folder.
    if (!temporaryFolder_.empty())
        g_pFileSystem->deleteFolder(std::exchange(temporaryFolder_, {}), true);
} catch (...) {
    // Nobody could do more about it.
}

void* RarExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<RarExtractArchive>(this, id);
    return part ? part : ExtractArchive::getInterface(id);
}

bool RarExtractArchive::initializeStream(ZuStream* stream)
{
    if (!ExtractArchive::initializeStream(stream))
        return false;
    ZuStat stat;
    stream->getStat(&stat);
    // The path of a real file goes before the name in the stat, which needn't say where the file
    // lies.
    auto* const file = interfaceOf<FileStream>(stream);
    ZuString const name = file ? file->getPath() : stat.getName();
    if (name.empty())
        throw ZuException(noFileName);
    // The library names further volumes alike, and listeners are told their folder.
    g_pFileSystem->getFullPath(archivePath_, name);
    return true;
}

bool RarExtractArchive::lock(ZuArchiveContext* context, ZU_EXTRACT_LT type)
{
    if (!EntryChainReader::lock(context, type))
        return false;
    // Only one caller at a time can have the stream itself. exchange tests and sets the flag in
    // one step, so of two callers one sees false and wins; the other gives back the lock that the
    // base class has just granted.
    if (type != ZU_LOCK_OWN_STREAM || !isTaken_.exchange(true))
        return true;
    EntryChainReader::unlock(context, type);
    return false;
}

bool RarExtractArchive::unlock(ZuArchiveContext* context, ZU_EXTRACT_LT type)
{
    if (type == ZU_LOCK_OWN_STREAM)
        isTaken_ = false;
    return EntryChainReader::unlock(context, type);
}

bool RarExtractArchive::loadDirectory(ZuArchiveContext* context)
{
    Operation const listing(*this, context);
    // A listing that broke off still counts when it has entries: the status tells what is missing,
    // and the rest can be used. Without any entry it fails.
    return EntryChainReader::loadDirectory(context) && (loadStatus_ == 0 || itemCount(ZuItemFlag::any, true) != 0);
}

bool RarExtractArchive::findFirstEntry()
{
    std::array<char, 16384> comment{};
    openArchive(Rar::list, comment);
    // What stands in those before is missing, also of a file that ends here.
    if (isLaterVolume_)
        loadStatus_ = ZuStatus::missingSegment;
    // The length is limited to the buffer, in case a long comment fills it without an ending 0.
    if (comment.front() != 0)
        rootFolder_->setComment(wideFromNative({comment.data(), ::strnlen(comment.data(), comment.size())}).c_str());
    return true;
}

ZuPtr<BaseArchiveItem> RarExtractArchive::readEntry()
{
    // The last entry is skipped only now: it stays listed when its volumes end the listing.
    if (headersRead_ > 0)
        skipEntry();
    std::array<char, 8> comment{};
    return readHeader(comment) ? newItem() : nullptr;
}

ZuPtr<RarArchiveItem> RarExtractArchive::newItem()
{
    // readHeader has counted this header already, so the first one gets index 0.
    ZuPtr<RarArchiveItem> const item = RarArchiveItem::create(header_, headersRead_ - 1);
    if (header_.RedirType != Rar::hardLink && header_.RedirType != Rar::reference)
        return item;
    // Hard links and references have no data of their own. They get the position of the entry they
    // name, so that its data are taken for them.
    ZuArchiveItem* const file = rootFolder_->findItem(linkName_.data(), ZuItemFlag::file);
    // Where the other file was replaced later, the data of the reference are gone.
    if (file && (header_.RedirType == Rar::hardLink || file->getSize() == item->getSize()))
        item->setStreamPosition(file->getStreamOffset(0), 0, 0);
    return item;
}

void RarExtractArchive::openArchive(Rar::OpenMode mode, std::span<char> comment)
{
    // The library wants a pointer to writable characters, so the path needs a variable that lives
    // through the call.
    std::string path = nativeFromWide(archivePath_.view());
    RAROpenArchiveDataEx request{};
    request.ArcName = path.data();
    request.OpenMode = mode;
    request.CmtBuf = comment.data();
    request.CmtBufSize = comment.size();
    headersRead_ = 0;
    lastFailure_ = 0;
    // The old archive is closed before the next one is opened. The second reset alone would have
    // both open for a while.
    handle_.reset();
    handle_.reset(library_.openArchive(&request));
    if (request.OpenResult != Rar::success || !handle_)
        fail(request.OpenResult, archivePath_);
    areHeadersEncrypted_ = request.Flags & Rar::encryptedHeaders;
    isSolid_ = request.Flags & Rar::solid;
    // Both bits are looked at: a volume that isn't marked as the first is a later one, while an
    // archive in one piece has neither bit.
    isLaterVolume_ = (request.Flags & (Rar::volume | Rar::firstVolume)) == Rar::volume;
    hasPassword_ = false;
    operation_->openVolume.clear();
    // Through this number MyRarCallback finds the operation again.
    library_.setCallback(handle_.get(), MyRarCallback, operation_->id);
    // A folder made before is used again when the archive is opened anew. Listing needs none.
    if (mode == Rar::extract && temporaryFolder_.empty())
        makeTemporaryFolder();
}

void RarExtractArchive::makeTemporaryFolder()
try {
    g_pFileSystem->createTempFolder(temporaryFolder_, archiveOptions_->getTempPath());
} catch (ZuException const& failure) {
    // Thrown anew as a failure to write, with the path of the temporary folder.
    throw WriteFailure(failure.getStatus(), archiveOptions_->getTempPath());
}

bool RarExtractArchive::readHeader(std::span<char> comment)
{
    while (readPartHeader(comment)) {
        // An entry that runs over several volumes has a header in each. Its further ones are
        // skipped and not counted: A, A continued and B get the indexes 0 and 1, and both entries
        // keep the same index in every pass.
        if (!(header_.Flags & Rar::continuation)) {
            ++headersRead_;
            return true;
        }
        skipEntry();
    }
    return false;
}

bool RarExtractArchive::readPartHeader(std::span<char> comment)
{
    // Clears the pointers to the buffers as well, so they are set again for each header.
    header_ = {};
    header_.CmtBuf = comment.data();
    header_.CmtBufSize = comment.size();
    linkName_.front() = 0;
    header_.RedirName = linkName_.data();
    header_.RedirNameSize = linkName_.size();
    // Without an item, findRarPassword takes a question for one about the archive and keeps the
    // answer for all of it. The old status goes, too, or fail would report a reason from an
    // earlier step.
    operation_->item = nullptr;
    operation_->status = 0;
    int code = library_.readHeader(handle_.get(), &header_);
    if (code == Rar::success) {
        lastFailure_ = 0;
        return true;
    }
    // A volume or password that was missing while data were processed is the real cause of what
    // the next header brings, so it goes before the new code.
    if (lastFailure_ != 0)
        code = lastFailure_;
    // A volume that was cut off can look like the end of the archive or like damage, so it is
    // checked before either is believed.
    if (code == Rar::endOfArchive || code == Rar::badData)
        requireWholeVolume();
    if (code == Rar::endOfArchive)
        return false;
    // Without the right password, encrypted headers can't be told from damaged ones.
    if (code == Rar::badData && headersRead_ == 0 && areHeadersEncrypted_)
        code = Rar::wrongPassword;
    // fail throws in every case, hence no return value here.
    fail(code, archivePath_);
}

void RarExtractArchive::requireWholeVolume()
{
    // This is empty until a further volume was opened; then the first file is the one to check.
    std::string const& later = operation_->openVolume;
    ZuString const path = later.empty() ? archivePath_ : ZuString(wideFromNative(later).c_str());
    unsigned int status = 0;
    // A volume that can't be opened here goes unchecked, and the library's code decides.
    ZuPtr<FileStream> const volume =
        FileStream::create(path, ZuFileAccess::read, 1, ZuFileDisposition::openExisting, &status, nullptr, 0);
    if (volume)
        requireWholeRarVolume(volume);
}

int RarExtractArchive::processEntry(Rar::Operation operation, char* target)
{
    int const code = library_.processFile(handle_.get(), operation, nullptr, target);
    // Kept for readPartHeader, as the next header read may fail with a code that says less.
    if (code == Rar::openFailed || code == Rar::missingPassword)
        lastFailure_ = code;
    return code;
}

void RarExtractArchive::skipEntry()
{
    int const code = processEntry(Rar::skipFile, nullptr);
    if (code != Rar::success)
        fail(code, archivePath_);
}

void RarExtractArchive::fail(int code, ZuString const& path)
{
    // A wrong password must not answer the next request.
    if (code == Rar::badData || code == Rar::missingPassword || code == Rar::wrongPassword)
        answers.password.release();
    // The callback knows more than the code: when the user cancels the question for a password,
    // the library only sees that it got none.
    if (operation_->status != 0)
        throw ZuException(operation_->status);
    reportError(code, path);
}
