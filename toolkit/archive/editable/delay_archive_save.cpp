// Saves an editable archive. Entries that haven't changed are read from the old file while the new one is written. So a
// save in place writes into a temporary file, which takes the old one's place only when it is whole, and when nobody
// else has changed the archive meanwhile. A save under another name needs no such step. After both, the tree goes on
// from the new file, and files that were to move into the archive are removed from the disk. A copy leaves the tree as
// it is.

#include "archive/editable/delay_archive_tree_writer.h"
#include "archive/editable/replace_archive_file.h"
#include "archive/editable/temporary_file.h"
#include "archive/extract/current_sfx_engine.h"
#include "archive/extract_archive.h"
#include "archive/factory/archive_streams.h"
#include "archive/format_extras.h"
#include "foundation/files/current_umask.h"
#include "foundation/files/descriptor.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"

#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/crypto/crypto_method.h>

#include <fcntl.h>

#include <algorithm>

namespace {

// An archive that is being written: unless it is finished, nothing of it stays.
class Unfinished {
public:
    // Throws for a missing writer, so code behind this object can use the writer without a test.
    // No destructor runs then, and there is nothing to abort.
    Unfinished(ArchiveContext* context, ZuCreateArchive* writer) : context_(context), writer_(writer)
    {
        if (!writer)
            throw ZuException(ZuStatus::missingObject);
    }
    ~Unfinished()
    {
        if (!writer_)
            return;
        // The destructor may run while another exception is on its way; one more leaving it would
        // end the program.
        try {
            writer_->abort(context_);
        } catch (...) {
            // What made the save fail is on its way to the caller already.
        }
    }
    Unfinished(Unfinished const&) = delete;
    Unfinished& operator=(Unfinished const&) = delete;

    // Call it when the new archive is complete and in its place. Before that, any exception must
    // still lead to abort.
    void finish() { writer_ = nullptr; }

private:
    ArchiveContext* context_;
    ZuPtr<ZuCreateArchive> writer_;
};

// The old archive's program goes in front of the new one. It is read from the old file, so later saves can't use it.
class KeptProgram {
public:
    // Acts when three things hold: the options ask for it, the old archive has a program, and the
    // options bring no engine of their own, which would win.
    KeptProgram(DelayArchive& archive, ArchiveOptions& options)
    {
        if (!(options.getFlags() & ZuArchiveOption::keepSelfExtractor) ||
            !(archive.getArchiveFlags() & ZuArchiveFlag::selfExtractor) || options.getSfxEngine())
            return;
        if (ZuPtr<ZuStream> const program = archive.getSfxStream()) {
            options.setSfxEngine(makeObject<CurrentSfxEngine>(program), nullptr);
            // Remembered when the engine was set here. Otherwise the destructor would also take
            // away an engine that the caller had chosen.
            options_ = &options;
        }
    }
    ~KeptProgram()
    {
        if (options_)
            options_->setSfxEngine(nullptr, nullptr);
    }
    KeptProgram(KeptProgram const&) = delete;
    KeptProgram& operator=(KeptProgram const&) = delete;

private:
    ZuPtr<ArchiveOptions> options_;
};

// Uses the caller's context where ownContext finds one behind it, and otherwise a new one, so the
// methods below can rely on having a context.
ZuPtr<ArchiveContext> contextOr(ZuArchiveContext* context, ZuSession* session)
{
    ArchiveContext* const own = ownContext(context);
    return own ? ZuPtr(own) : ArchiveContext::create(session);
}

// Does nothing for a reader of another class. writeOver needs it before the file is moved;
// reopened then gives the reader a new stream.
void closeStream(ZuExtractArchive* archive)
{
    if (auto* const reader = interfaceOf<ExtractArchive>(archive))
        reader->closeStream();
}

} // namespace

// Both 0 and the highest value stand for one undivided file: 0 and 0xFFFFFFFFFFFFFFFF give false,
// 65536 gives true.
bool DelayArchive::isSplit(ZuArchiveOptions& options)
{
    unsigned long long const size = options.getSegmentSize();
    return size != 0 && size != ~0ULL;
}

// Options of the caller go through create. Without them the archive's own are used, and if they
// are of our class it is the object itself: what a save sets there, such as an engine or a segment
// size, shows in the archive's options too.
ZuPtr<ArchiveOptions> DelayArchive::validateOptions(ZuArchiveOptions* options)
{
    ZuPtr<ArchiveOptions> used;
    if (options)
        used = ArchiveOptions::create(options);
    else if (auto* const own = interfaceOf<ArchiveOptions>(static_cast<ZuArchiveOptions*>(archiveOptions_)))
        used = own;
    else
        used = ArchiveOptions::create(archiveOptions_);
    // With 8 processors, a limit of 32 becomes 8 and a limit of 4 stays. Archives without the
    // threaded flag keep the limit as it is.
    if (archiveFlags_ & ZuArchiveFlag::threaded)
        used->setThreadLimit(std::min(zuGetCPUCount(), used->getThreadLimit()));
    return used;
}

// The writer of an encrypted directory finds the method, and with it the key, in the context. Where the whole archive
// is encrypted only the cipher stays: whoever saves it is asked for whom.
void DelayArchive::carryDirectoryMethod(ArchiveContext& context, ArchiveOptions& options, ZU_ARCHIVE_TYPE type)
{
    // Cleared before any return: the context may come from the caller and still hold the method of
    // an earlier save, whose key must not get into this archive.
    context.setObject(ContextObject::centralMethod, nullptr);
    // A new directory key, another type or a missing old directory all mean that there is no
    // method to carry on.
    if (!directory_ || type != archiveType_ || (options.getFlags() & ZuArchiveOption::newDirectoryKey))
        return;
    if (ZuCryptoMethod* const method = directory_->getCentralMethod()) {
        context.setObject(ContextObject::centralMethod, method);
    } else if (formatOf(type).encryption == ArchiveEncryption::everything &&
               options.getEncryptMethod(nullptr, nullptr) == ZU_ENCRYPT_NONE) {
        unsigned int keyBits = 0, flags = 0;
        if (ZU_ENCRYPT_METHOD const method = getDirectoryEncryption(&keyBits, &flags); method != ZU_ENCRYPT_NONE)
            options.setEncryptMethod(method, keyBits, flags);
    }
}

// The total has one step more than there are entries, which saveEnd takes on success. With 3
// entries the total is 4: the entries bring it to 3, the end to 4 of 4.
void DelayArchive::saveBegin(ArchiveContext* context, wchar_t const* name, ZuArchiveOptions& options)
{
    itemsDone_ = 0;
    itemsTotal_ = rootFolder_.itemCount(ZuItemFlag::any, true) + 1;
    // Told before the item limit is checked, so that the end which reported sends for a refused
    // save has a beginning.
    throwIfCancelled(context->notifyProgressBegin(this, nullptr, ZU_PROGRESS_SAVE, name, itemsTotal_));
    if (options.getItemLimit() < itemsTotal_)
        throw ZuException(ZuStatus::tooManyItems);
}

// Counts first, then tells, so the first entry is number 1. The answer goes back unchecked: it is
// up to the caller to stop on it.
unsigned int DelayArchive::saveIncrement(ArchiveContext* context, ZuArchiveItem* item)
{
    return context->notifyProgress(this, item, ZU_PROGRESS_SAVE, nullptr, ++itemsDone_, itemsTotal_);
}

// After a failure the last step is left out, so the progress doesn't look complete.
void DelayArchive::saveEnd(ArchiveContext* context, unsigned int result)
{
    if (result == 0)
        saveIncrement(context, nullptr);
    context->notifyProgressEnd(this, nullptr, ZU_PROGRESS_SAVE, nullptr, result);
}

// Runs a save between its beginning and its end. The end carries the status of a failure, and the
// exception then goes on to the caller.
template <class Write>
void DelayArchive::reported(ArchiveContext* context, wchar_t const* name, ZuArchiveOptions& options, Write const& write)
{
    try {
        saveBegin(context, name, options);
        write();
    } catch (ZuException const& failure) {
        saveEnd(context, failure.getStatus());
        throw;
    } catch (...) {
        // Exceptions of other kinds carry no status of ours, but the progress must be ended for
        // them too.
        saveEnd(context, ZuStatus::foreignException);
        throw;
    }
    // Outside the try block: if this call throws, the handlers above don't send a second end.
    saveEnd(context, 0);
}

// Works out mode, attributes and dates of the new archive file, from the given stat or from the
// defaults for a new file. The caller sets the name.
ZuStat DelayArchive::getTargetArchiveStat(ZuStat const* stat, ZuArchiveOptions& options)
{
    constexpr unsigned int newFile = 0666U, executable = 0111;
    constexpr unsigned short dates = ZuStatField::accessDate | ZuStatField::modifyDate | ZuStatField::createDate;
    // They would make a link or a device of the new file.
    constexpr unsigned short others =
        ZuStatField::size | ZuStatField::device | ZuStatField::linkCount | ZuStatField::linkName;

    ZuStat target = stat ? *stat : ZuStat(nullptr, 0);
    // Without a stat and with a umask of 022, 0666 becomes 0644. With a program in front it is
    // 0777 first and then 0755, because the umask is applied after the executable bits.
    unsigned int mode = stat ? target.getMode() : newFile;
    if (options.getSfxEngine())
        mode |= executable;
    // A given stat brings a mode that somebody has already settled on, so the umask must not
    // narrow it.
    if (!stat)
        mode &= ~currentUmask();
    // The upper 16 bits hold the Unix mode, the lower 16 stay as they were: 0644 is 0x1A4 and
    // becomes 0x01A40000.
    target.setAttributes((target.getAttributes() & 0xFFFF) | mode << 16);
    // The dates of the stat are dropped along with the rest; those that the options want are put
    // in below.
    target.setUsageMask(0, dates | others);

    ZU_ARCHIVE_DATE const wanted = options.getArchiveDate();
    if (wanted == ZU_ARCHIVE_DATE_KEPT && source_) {
        ZuStat old;
        source_->getStat(&old);
        // Cut down to the dates before the copy, because the mode and attributes worked out above
        // have to hold.
        old.setUsageMask(old.getUsageMask() & dates);
        target.copy(old);
    } else if (wanted == ZU_ARCHIVE_DATE_NEWEST || wanted == ZU_ARCHIVE_DATE_OLDEST) {
        // An empty date means that none has been found yet, so the first file sets it. Of 3, 7 and
        // 5 May the newest gives the 7th, the oldest the 3rd.
        ZuDate found;
        ZuPtr<ZuIterator> const files = rootFolder_.itemIterator(ZuItemFlag::file, true, ZU_SORT_NONE, 0);
        while (ZuArchiveItem* const item = files->next()) {
            ZuDate const date = item->getDate(ZU_DATE_MODIFY);
            if (found == ZuDate() || (wanted == ZU_ARCHIVE_DATE_NEWEST ? found < date : date < found))
                found = date;
        }
        // With no dated file in the tree there is nothing to set. Otherwise all three dates get
        // the same value.
        if (found != ZuDate()) {
            for (ZU_DATE_TYPE const type : {ZU_DATE_ACCESS, ZU_DATE_MODIFY, ZU_DATE_CREATE})
                target.setDate(found, type);
        }
    }
    return target;
}

// Some formats hold a single file. One file at the top keeps such a type; two files, or one
// folder, lead to the type for several. Counting the top level is enough, as anything deeper lies
// in a folder that is counted.
ZU_ARCHIVE_TYPE DelayArchive::typeToWrite(ZU_ARCHIVE_TYPE type, ArchiveOptions& options)
{
    bool const single =
        rootFolder_.itemCount(ZuItemFlag::folder, false) == 0 && rootFolder_.itemCount(ZuItemFlag::file, false) < 2;
    std::optional<ZU_ARCHIVE_TYPE> const typeForSeveral = formatOf(type).typeForSeveral;
    if (!typeForSeveral || single)
        return type;
    // The type is about to change, so the comment is also handed over as the one for the outer
    // archive.
    if (!comment_.empty())
        options.outerComment = comment_;
    return *typeForSeveral;
}

// A solid archive comes in one pass, which can't feed several threads.
unsigned int DelayArchive::flagsToWrite()
{
    // For a solid archive both bits are masked out. Otherwise the mask is the complement of 0,
    // which lets every flag through.
    return archiveFlags_ & ~(isSolid() ? ZuArchiveFlag::threaded | ZuArchiveFlag::solid : 0);
}

// Has to run before the tree is written: it changes the options of the entries, and these count
// when an entry is written. Formats that can't encrypt their directory are left alone.
void DelayArchive::passDirectoryProperties(ZuCreateArchive* writer, ArchiveOptions& options)
{
    if (formatOf(writer->getArchiveType()).encryption != ArchiveEncryption::directory)
        return;
    if (options.getEncryptMethod(nullptr, nullptr) != ZU_ENCRYPT_NONE) {
        // What was readable before must not stay so under hidden names.
        auto const encrypt = [](ZuItemOptions& item) {
            item.setOptionFlags(item.getOptionFlags() | ZuItemOption::encryptCopies);
        };
        // The writer's own options need this when the old directory was readable. Changed entries
        // carry options of their own and get the flag in either case.
        if (getDirectoryEncryption(nullptr, nullptr) == ZU_ENCRYPT_NONE)
            encrypt(*writer->getItemOptions());
        ZuPtr<ZuIterator> const files =
            rootFolder_.itemIterator(ZuItemFlag::file, true, ZU_SORT_NONE, ZuItemFlag::unchanged | ZuItemFlag::deleted);
        while (ZuArchiveItem* const item = files->next()) {
            if (auto* const changed = interfaceOf<DelayArchiveItem>(item))
                encrypt(changed->getOptions());
        }
    }
    auto* const target = dynamic_cast<TakesCentralExtraData*>(interfaceOf<CreateArchive>(writer));
    // The fields are fetched after target and directory_ have been tested, and an empty list is
    // not passed on.
    if (std::span<unsigned char const> fields;
        target && directory_ && !(fields = directory_->getCentralExtraFields()).empty())
        target->setCentralExtraData(fields.data(), fields.size());
    // Whoever asks for a new directory key must not get the old list of recipients with it.
    if (!(options.getFlags() & ZuArchiveOption::newDirectoryKey))
        passRecipients(writer);
}

// The key that the old directory had goes on; so does the list of those who can open it.
void DelayArchive::passRecipients(ZuCreateArchive* writer)
{
    constexpr unsigned short recipientsField = 0x0019;

    auto* const target = dynamic_cast<TakesCertificates*>(interfaceOf<CreateArchive>(writer));
    auto* const reader =
        dynamic_cast<DirectoryRecipients*>(interfaceOf<ExtractArchive>(static_cast<ZuExtractArchive*>(source_)));
    // Both sides must support such a list. If one doesn't, or the list is null, the writer stays
    // as it is.
    ZuPtr<ZuCertificateStore> const recipients =
        target && reader ? reader->getRecipientList() : ZuPtr<ZuCertificateStore>();
    if (recipients)
        target->setCertificateStore(recipientsField, recipients);
}

// Fills the new archive from the tree but doesn't complete it: the callers do that with saveFile
// or save. The replacing flag tells the tree writer whether the old file will be replaced.
void DelayArchive::saveArchive(ArchiveContext* context, ZuCreateArchive* writer, ArchiveOptions& options,
                               ZU_ITEM_SORT sort, bool replacing)
{
    auto* const base = interfaceOf<CreateArchive>(writer);
    if (!base)
        throw ZuException(ZuStatus::invalidArgument);
    // Checked before and after writing. The first check spares a useless run; the second finds a
    // change made while entries were being copied, before the caller can put the result in the old
    // archive's place.
    requireUnchangedSource();
    passDirectoryProperties(writer, options);
    writer->setComment(comment_);
    // Headers go over when both archives have a root folder of our own class.
    auto* const oldTree = interfaceOf<ArchiveRootFolder>(static_cast<ZuExtractArchive*>(source_));
    if (auto* const tree = interfaceOf<ArchiveRootFolder>(writer); tree && oldTree)
        tree->getHeaders() = oldTree->getHeaders();
    TreeWriter(*this, context, base, replacing).run(sort, options.getThreadLimit());
    requireUnchangedSource();
}

// Throws when the file that source_ reads is still the same file but in another version than the
// recorded one. Without a source or a recorded version there is nothing to compare, and a file
// that can't be found passes.
void DelayArchive::requireUnchangedSource()
{
    if (!source_ || !archiveFile_)
        return;
    ZuStat stat;
    source_->getStat(&stat);
    // The open stream is asked first, as it stays with the file that is being read. The name is
    // for streams that can't tell a version.
    std::optional<FileVersion> now =
        FileVersion::ofStream(interfaceOf<ZuStream>(static_cast<ZuExtractArchive*>(source_)));
    if (!now)
        now = FileVersion::ofPath(stat.getName());
    // When another file has taken its name, the reader still has the old one.
    if (now && now->isSameFile(*archiveFile_) && now != archiveFile_)
        throw ZuException(ZuStatus::archiveFileChanged, stat.getName());
}

// Compares the files themselves, not their names, so a link to the archive is found as well. A
// path without a file gives false, and so does an archive without a recorded version.
bool DelayArchive::isArchiveFile(wchar_t const* path) const
{
    std::optional<FileVersion> const file = FileVersion::ofPath(path);
    return file && archiveFile_ && file->isSameFile(*archiveFile_);
}

bool DelayArchive::isArchiveStream(ZuStream* stream) const
{
    // The same stream object is recognized even when no file lies behind it, as with an archive in
    // memory. Another stream on the same file is found by the comparison below.
    if (source_ && source_->extractStream(nullptr, nullptr, ZuExtractFlag::raw) == stream)
        return true;
    std::optional<FileVersion> const version = FileVersion::ofStream(stream);
    return version && archiveFile_ && version->isSameFile(*archiveFile_);
}

// Saves under the given name or, without one, under the archive's own. The tree then goes on from
// what was written.
void DelayArchive::save(ZuArchiveContext* context, wchar_t const* name, ZuStat const* stat, ZuArchiveOptions* options,
                        ZuItemOptions*, ZU_ITEM_SORT sort)
{
    ZuString const target = name ? name : archiveName_.str();
    if (target.empty())
        throw ZuException(ZuStatus::missingName);
    // Two spellings of one path have to compare equal, so the full path is used for that. Messages
    // and the new archive name keep the spelling of the caller.
    ZuString fullPath;
    g_pFileSystem->getFullPath(fullPath, target);
    ZuPtr<ArchiveContext> const own = contextOr(context, session_);
    ZuPtr<ArchiveOptions> const used = validateOptions(options);
    // Has to stay until the writing is done, because its destructor takes the engine out of the
    // options again.
    KeptProgram const program(*this, *used);
    carryDirectoryMethod(*own, *used, archiveType_);
    // In an unchanged tree no entry is encrypted or compressed anew. With the method at none,
    // passDirectoryProperties also leaves the entry options alone; the old directory's method is
    // already in the context.
    if (source_ && formatOf(archiveType_).encryption == ArchiveEncryption::directory && !rootFolder_.isDirty()) {
        used->setEncryptMethod(ZU_ENCRYPT_NONE, 0, 0);
        used->setCompressMethodID(ZU_METHOD_STORE, 0, 0);
    }
    // Under another name, too: writing would destroy what is read at the same time.
    bool const inPlace = (!archiveName_.empty() && fullPath == archiveName_) || isArchiveFile(fullPath);
    // The choice is made inside, so that a refusal by either way of saving also ends the progress
    // with its status.
    reported(own, target, *used, [&] {
        if (inPlace)
            saveInPlace(own, fullPath, stat, *used, sort);
        else
            saveElsewhere(own, target, fullPath, stat, *used, sort);
    });
}

void DelayArchive::saveInPlace(ArchiveContext* context, wchar_t const* path, ZuStat const* stat,
                               ArchiveOptions& options, ZU_ITEM_SORT sort)
{
    if (!(delayFlags_ & ZuDelayFlag::savable))
        throw ZuException(ZuStatus::notAllowed);
    // Entries that could not be listed would be gone.
    auto* const reader = interfaceOf<ExtractArchive>(static_cast<ZuExtractArchive*>(source_));
    if (unsigned int const status = reader ? reader->getLoadStatus() : 0)
        throw ZuException(status);
    // Also handed to writeOver, which asks again before the old file is replaced: writing may take
    // long. Without a recorded version it is false, so such an archive can't be saved in place.
    auto const isUnchanged = [&] { return archiveFile_ && FileVersion::ofPath(path) == archiveFile_; };
    if (!isUnchanged())
        throw ZuException(ZuStatus::archiveFileChanged, path);

    // One temporary file is to take the place of one file, so the new archive can't be split.
    // saveComplete then finds isSplit false as well.
    options.setSegmentSize(0);
    ZuStat oldStat;
    // Without a stat from the caller the new file takes its mode and attributes from the old one,
    // not from the defaults.
    if (!stat) {
        getStat(&oldStat);
        stat = &oldStat;
    }
    ZuStat target = getTargetArchiveStat(stat, options);
    // The stat carries the final name, although the data first go into the temporary file.
    target.setName(path);
    TemporaryFile const file = TemporaryFile::inFolder(options.getTempPath());
    ZuPtr<ZuExtractArchive> const archive = writeOver(context, path, file.name(), target, options, sort, isUnchanged);
    finishSave(context, archive, options);
}

// Makes the archive in the temporary file, which takes the place of the one at path only when it is whole.
ZuPtr<ZuExtractArchive> DelayArchive::writeOver(ArchiveContext* context, wchar_t const* path, wchar_t const* temporary,
                                                ZuStat const& stat, ArchiveOptions& options, ZU_ITEM_SORT sort,
                                                std::function<bool()> const& mayReplace)
{
    ZU_ARCHIVE_TYPE const type = typeToWrite(archiveType_, options);
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFileEx(session_, context, temporary, type, &stat, &options, flagsToWrite());
    // Covers the replacement too: if that fails or is refused, the new archive is given up.
    Unfinished unfinished(context, writer);
    saveArchive(context, writer, options, sort, true);
    ZuPtr<ZuExtractArchive> const archive = writer->saveFile(context, 0);
    // The reader still has the temporary file open, which is about to get another name or place.
    closeStream(archive);
    // As long as it's open, nobody else's file gets its number.
    Descriptor const finished(::open(nativeFromWide(temporary).c_str(), O_RDONLY | O_CLOEXEC));
    auto const [written, isOldWiped] =
        replaceArchiveFile(context, this, path, temporary, &stat, options.getFileWipe(), mayReplace);
    // From here on the archive under its final name is the saved one and must not be aborted, even
    // if opening it fails.
    unfinished.finish();
    // Moving a file can change what its version records, so the version at the path counts if it
    // comes from the written file. If somebody else's file is there already, the written version
    // is kept, and the next save in place notices the difference.
    std::optional<FileVersion> const now = FileVersion::ofPath(path);
    FileVersion const saved = now && now->isMovedFrom(written) ? *now : written;
    // If it isn't opened now, the next save replaces it from the old archive's data, as long as there are any.
    if (!isOldWiped)
        archiveFile_ = saved;
    // Null means that nothing will be loaded in finishSave, and the tree stays with its old
    // source.
    ZuPtr<ZuExtractArchive> const reader = archive ? reopened(archive, path, type, written, options) : archive;
    if (reader)
        archiveFile_ = saved;
    return reader;
}

// The reader that came with the new archive, on the file under its final name. Null when somebody has saved the archive
// once more since: there the reader would find other data than it knows of.
ZuPtr<ZuExtractArchive> DelayArchive::reopened(ZuExtractArchive* archive, wchar_t const* path, ZU_ARCHIVE_TYPE type,
                                               FileVersion const& written, ArchiveOptions& options)
{
    unsigned int const share = (options.getFlags() & ZuArchiveOption::exclusive) ? 0 : 1;
    ZuPtr<FileStream> const file =
        FileStream::create(path, ZuFileAccess::read, share, ZuFileDisposition::openExisting, nullptr, nullptr, 0);
    // Taken from the open descriptor and not from the path: so it is the file that will be read
    // which is compared, even if the name changes hands in between.
    std::optional<FileVersion> const opened = FileVersion::ofDescriptor(file->getDescriptor());
    if (!opened || !opened->isMovedFrom(written))
        return {};
    auto* const reader = interfaceOf<ExtractArchive>(archive);
    if (ZuPtr<ZuStream> const stream = unwrapArchive(session_, file, type); stream && reader)
        reader->initializeStream(stream);
    return archive;
}

// Writes straight to the new name. Name and version are taken over after writeFile has succeeded,
// so a failed save leaves the archive with its old ones.
void DelayArchive::saveElsewhere(ArchiveContext* context, wchar_t const* name, wchar_t const* fullPath,
                                 ZuStat const* stat, ArchiveOptions& options, ZU_ITEM_SORT sort)
{
    if (!(delayFlags_ & ZuDelayFlag::copyable))
        throw ZuException(ZuStatus::notAllowed);
    ZuStat target = getTargetArchiveStat(stat, options);
    target.setName(fullPath);
    ZuPtr<ZuExtractArchive> const archive = writeFile(context, name, archiveType_, target, options, sort);
    archiveName_ = name;
    archiveFile_ = FileVersion::ofPath(name);
    finishSave(context, archive, options);
}

// Used for a save under another name and for a copy. It changes neither the archive's name nor its
// recorded version; that is up to the caller.
ZuPtr<ZuExtractArchive> DelayArchive::writeFile(ArchiveContext* context, wchar_t const* name, ZU_ARCHIVE_TYPE type,
                                                ZuStat const& stat, ArchiveOptions& options, ZU_ITEM_SORT sort)
{
    type = typeToWrite(type, options);
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFileEx(session_, context, name, type, &stat, &options, flagsToWrite());
    Unfinished unfinished(context, writer);
    saveArchive(context, writer, options, sort, false);
    ZuPtr<ZuExtractArchive> const archive = writer->saveFile(context, 0);
    // Nothing could be put into it, and some formats can't be empty.
    auto* const base = interfaceOf<CreateArchive>(+writer);
    // A missing reader alone is no failure: the archive may be written all the same. Without
    // output, too, there is no archive, and the exception makes Unfinished abort it.
    if (!archive && base && !base->hasOutput())
        throw ZuException(ZuStatus::emptyArchive);
    unfinished.finish();
    return archive;
}

// The sources are removed first, because saveComplete finds them through the links in the present
// tree, which load is about to replace.
void DelayArchive::finishSave(ArchiveContext* context, ZuExtractArchive* archive, ArchiveOptions& options)
{
    auto const takeOver = [&] {
        // The options go in before the load. Without a reader they are all that is taken over.
        setOptions(&options);
        if (archive)
            load(archive);
    };
    try {
        saveComplete(context, options);
    } catch (...) {
        // The archive is saved, whatever became of the sources.
        takeOver();
        throw;
    }
    takeOver();
}

// The archive's own file is refused as a target: it would be overwritten while it is being read,
// and there is no temporary file here. The copy is null when the writer gives no reader.
ZuPtr<ZuDelayArchive> DelayArchive::saveCopy(ZuArchiveContext* context, wchar_t const* name, ZuStat const* stat,
                                             ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options, ZuItemOptions*,
                                             ZU_ITEM_SORT sort)
{
    if (!name)
        throw ZuException(ZuStatus::invalidArgument);
    if (!(delayFlags_ & ZuDelayFlag::copyable) || isArchiveFile(name))
        throw ZuException(ZuStatus::notAllowed);
    ZuPtr<ArchiveContext> const own = contextOr(context, session_);
    ZuPtr<ArchiveOptions> const used = validateOptions(options);
    // Given the type of the copy, so the old directory's method is carried over when both archives
    // are of the same type.
    carryDirectoryMethod(*own, *used, type);
    ZuPtr<ZuDelayArchive> copy;
    reported(own, name, *used, [&] {
        ZuStat target = getTargetArchiveStat(stat, *used);
        target.setName(name);
        if (ZuPtr<ZuExtractArchive> const archive = writeFile(own, name, type, target, *used, sort))
            copy = create(session_, type, archive, used);
    });
    return copy;
}

// Like saveCopy, but into a stream of the caller. There is no file, so no stat is worked out and
// the progress gets no name.
ZuPtr<ZuDelayArchive> DelayArchive::saveCopyStream(ZuArchiveContext* context, ZuStream* stream, ZU_ARCHIVE_TYPE type,
                                                   ZuArchiveOptions* options, ZuItemOptions*, ZU_ITEM_SORT sort)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    if (!(delayFlags_ & ZuDelayFlag::copyable) || isArchiveStream(stream))
        throw ZuException(ZuStatus::notAllowed);
    ZuPtr<ArchiveContext> const own = contextOr(context, session_);
    ZuPtr<ArchiveOptions> const used = validateOptions(options);
    carryDirectoryMethod(*own, *used, type);
    ZuPtr<ZuDelayArchive> copy;
    reported(own, nullptr, *used, [&] {
        ZuPtr<ZuCreateArchive> const writer =
            zuCreateArchiveStreamEx(session_, own, stream, typeToWrite(type, *used), used, flagsToWrite());
        // On an exception the writer is aborted; after finish the stream's content counts as
        // complete, whether or not a reader came with it.
        Unfinished unfinished(own, writer);
        saveArchive(own, writer, *used, sort, false);
        ZuPtr<ZuExtractArchive> const archive = writer->save(own);
        unfinished.finish();
        if (archive)
            copy = create(session_, type, archive, used);
    });
    return copy;
}
