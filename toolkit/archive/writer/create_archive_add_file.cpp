/*
 * Adds one file from the disk to the archive. performAddFile decides by type whether an entry goes
 * in without data, as a hard link to an earlier entry or with the file's contents, and addItemEx
 * stores it. Files with several names are found again through linkMap_, by device and serial
 * number and under linkMutex_. The archive itself, or the file it is to replace, is left out when
 * it turns up among the files.
 */
#include "archive/create_archive.h"
#include "archive/disk/special_file.h"
#include "archive/writer/hard_link_memory.h"
#include "archive/writer/replaced_file.h"
#include "archive/writer/stored_name.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"

#include <Brimcore/archive/create_archive_file.h>
#include <Brimcore/archive/items/alternate_streams.h>

#include <sys/stat.h>

bool CreateArchive::isOutput(ZuExtraStat::Info const& file)
{
    return isSameFile(file, output_) || (replaced_ && isSameFile(file, replaced_->getFile()));
}

// True when putting the new archive in place would lose the old file: that file was left out, and
// it was either to be moved in or nothing else has been added.
bool CreateArchive::onlyDestroys()
{
    return replaced_ && replaced_->isLeftOut() && (replaced_->wasToMove() || itemCount(ZuItemFlag::any, false) == 0);
}

bool CreateArchive::protectLeftOutFile()
{
    if (!replaced_ || !replaced_->isLeftOut())
        return false;
    replaced_->noteMove();
    return true;
}

namespace {

// On failure the stream is null, info is not filled in, and status tells why.
OpenedFile openRegularFile(wchar_t const* path, unsigned int& status)
{
    OpenedFile file{
        FileStream::create(path, ZuFileAccess::read, 1, ZuFileDisposition::openExisting, &status, nullptr, 0)};
    if (file.stream)
        file.stream->getExtraStat(nullptr, &file.info);
    return file;
}

void followLink(ZuStat& stat, wchar_t const* path, ZuItemOptions* options)
{
    // getFileStat fills the whole stat anew, but the entry must keep the name it was given.
    ZuString const name = stat.getName();
    g_pFileSystem->getFileStat(stat, path, nullptr);
    stat.setName(name);
    if (options)
        stat.setAttributes(storedAttributes(stat, options));
}

// Some files of the system report a size of 0 and hold something all the same.
bool holdsNothing(ZuStream* stream)
{
    char first[128];
    if (stream->read(first, sizeof first) == 0)
        return true;
    // The test has used up to 128 bytes, which the copy must still get.
    stream->seek(0, ZU_SEEK_BEGIN);
    return false;
}

// Somebody has written to the file while it was copied: the archive may lack its end, or have a part of the old data
// and a part of the new.
void reportChange(ZuArchiveContext* context, CreateArchive* writer, ZuArchiveItem* item, wchar_t const* path)
{
    ArchiveContext* const own = ownContext(context);
    if (own)
        throwIfCancelled(
            own->notifyProgressResult(writer, item, ZU_PROGRESS_SOURCE_FAILED, path, ZuStatus::missingData));
}

} // namespace

// The item becomes a regular file that holds what was read.
ZuPtr<ZuStream> CreateArchive::openSpecialSource(ZuArchiveContext* context, ZuStat& stat, wchar_t const* path,
                                                 ZuItemOptions* options)
{
    // Opening a pipe can wait for its other end. The callback answers true once the user has
    // cancelled.
    ZuPtr<ZuStream> const data = openSpecialFile(path, stat.getMode(), ZuFileAccess::read, [&] {
        ArchiveContext* const own = ownContext(context);
        return own && own->notifyProgress(this, nullptr, ZU_PROGRESS_ADD_FILE, path, 0, 0) == ZuStatus::cancelled;
    });
    // The low 16 bits stay and the Unix mode above them is exchanged: 0x11B60020, a pipe, becomes
    // 0x81B60020, a regular file.
    stat.setAttributes((stat.getAttributes() & 0xFFFF) | (S_IFREG | 0666U) << 16);
    stat.setAttributes(storedAttributes(stat, options));
    return data;
}

// False means that no entry holds the data yet, and the caller has to store it.
bool CreateArchive::addHardLink(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                ZuItemOptions* options, ZuExtraStat::Info const& file, ZuArchiveItem** item)
{
    {
        // Held until the name is copied into stat, as the text belongs to the map, but not while
        // the entry is added.
        std::lock_guard const lock(linkMutex_);
        wchar_t const* const stored = (*linkMap_)[file.device].find(file.serialNumber);
        if (!stored)
            return false;
        stat.setLinkName(stored);
    }
    // Without a Unix mode no reader takes the entry for a link.
    if (stat.getMode() == 0)
        stat.setAttributes(stat.getAttributes() | (S_IFREG | 0644U) << 16);
    // The field has 16 bits: 70000 links are stored as 65535, where a plain cast would leave 4464.
    stat.setLinkCount(static_cast<unsigned short>(std::min(file.linkCount, 0xFFFFULL)));
    // The data lies with the entry that the link names.
    stat.setSize(0);
    *item = addItemEx(context, stat, folder, nullptr, nullptr, options, ZuWriterAdd::usual);
    return true;
}

// Called once the entry has been added, so that later links name one that exists.
void CreateArchive::rememberForHardLinks(ZuExtraStat::Info const& file, ZuArchiveItem& item)
{
    ZuString fullName;
    item.getFullName(fullName, nullptr, true);
    std::lock_guard const lock(linkMutex_);
    (*linkMap_)[file.device].insert(file.serialNumber, fullName);
}

// Returns 0 or the status of a failed opening. The item stays null when nothing was added, which
// is no error for the output file or a link to a folder.
unsigned int CreateArchive::performAddFile(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                           wchar_t const* path, ZuItemOptions* options, unsigned int addFlags,
                                           unsigned int linkFlags, ZuArchiveItem** item, OpenedFile const& opened)
{
    *item = nullptr;
    // An archive of one item has no place for a link, and would hold an empty file instead.
    if (S_ISLNK(stat.getMode()) && (archiveFlags_ & ZuArchiveFlag::singleItem)) {
        followLink(stat, path, options);
        if (stat.isFolder())
            return 0;
    }
    unsigned short const optionFlags = options ? options->getOptionFlags() : 0;
    // Read after followLink, which may have changed the mode to that of the target.
    unsigned int const type = stat.getMode() & S_IFMT;
    bool const special = isSpecialFile(type);
    if ((type == S_IFLNK && !(optionFlags & ZuItemOption::followLinks)) ||
        (special && !(optionFlags & ZuItemOption::specialFiles))) {
        *item = addItemEx(context, stat, folder, path, nullptr, options, addFlags);
        return 0;
    }

    ZuPtr<ZuStream> data;
    OpenedFile file;
    std::optional<FileVersion> version;
    unsigned int status = 0;
    if (special) {
        data = openSpecialSource(context, stat, path, options);
    } else if (file = opened.stream ? opened : openRegularFile(path, status); file.stream) {
        // An archive in a folder that it takes in would go on swallowing its own end.
        if (isOutput(file.info)) {
            // Noted for onlyDestroys, which must know that the old file is not in the new archive.
            if (replaced_)
                replaced_->leaveOut();
            return 0;
        }
        file.stream->endAtKnownSize();
        data = file.stream;
        // It may have grown or shrunk since somebody looked at it.
        version = FileVersion::ofDescriptor(file.stream->getDescriptor());
        if (version)
            stat.setSize(version->size);
    }
    if (!data)
        return status;
    bool const hasLinks = version && (optionFlags & ZuItemOption::hardLinks) && file.info.linkCount >= 2;
    if (hasLinks) {
        // The map learns the version before addHardLink asks it for a name.
        std::lock_guard const lock(linkMutex_);
        (*linkMap_)[file.info.device].expect(file.info.serialNumber, *version);
    }
    if (hasLinks && addHardLink(context, stat, folder, options, file.info, item))
        return 0;
    // Special files are not tested, since what is read from a pipe can't be put back by seeking.
    if (!special && stat.getSize() == 0 && holdsNothing(data))
        data = nullptr;
    *item = addItemEx(context, stat, folder, path, data, options, addFlags);
    if (version && version != FileVersion::ofDescriptor(file.stream->getDescriptor()))
        reportChange(context, this, *item, path);
    // addItemEx may give no item, and then there is no name to remember.
    if (*item && hasLinks)
        rememberForHardLinks(file.info, **item);
    if (*item && (linkFlags & ZuAddFlag::alternateStreams))
        zuAltStreamAddFile(context, this, *item, path, options, nullptr, nullptr);
    return status;
}
