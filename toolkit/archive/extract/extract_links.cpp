/*
 * Makes hard links, symbolic links, pipes, sockets and devices in the target folder, where other
 * items get a regular file. keepWrittenPath records with the context, per archive, where an item's
 * file went; writtenPath looks that up later, and setHardLink turns the answer into the stat
 * fields that isNode and makeNode test. An empty path stands for "nothing to link to". makeNode
 * settles the link target and its refusals first, then conflicts at the path, and only then
 * creates the node and applies its metadata.
 */
#include "archive/extract/extract_file.h"

#include "archive/editable/file_version.h"
#include "archive/extract/extraction_pass.h"
#include "foundation/files/file_system.h"
#include "foundation/files/make_in_place.h"

#include <Brimcore/foundation/text_conversion.h>

#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace {

// No file system takes a longer one.
constexpr unsigned int maxLinkTarget = 4096;

struct WrittenFiles : ZuCounted<ZuObject> {
    struct File {
        // An archive that is edited lets items go, and no other may get the address meanwhile.
        ZuPtr<ZuArchiveItem> item;
        ZuString path;
        FileVersion version;
    };
    std::map<ZuArchiveItem*, File> files;

    void* getInterface(unsigned int) override { return nullptr; }
};

[[noreturn]] void fail(wchar_t const* path)
{
    // Saved before anything else runs, because any later call may overwrite errno.
    int const error = errno;
    throw ZuFileException(g_pFileSystem->lookupError(error), path, error);
}

} // namespace

// Answers the path a hard link to item can point at, or an empty string. It is also empty if the
// item was written to this very path, since a file can't become a link to itself.
ZuString ExtractFile::writtenPath(ZuArchiveItem* item, ZuString const& path)
{
    ZuPtr<ZuObject> const kept = context_ ? context_->getArchiveObject(archive_, ContextObject::writtenFiles) : nullptr;
    auto* const written = dynamic_cast<WrittenFiles*>(static_cast<ZuObject*>(kept));
    if (!written)
        return {};
    auto const known = written->files.find(item);
    if (known == written->files.end() || known->second.path == path)
        return {};
    // An earlier extraction may have gone to another place, and the file may be gone or changed since.
    try {
        struct stat status;
        bool const isSame =
            targetFolder().getStat(status, known->second.path) && FileVersion::of(status) == known->second.version;
        return isSame ? known->second.path : ZuString();
    } catch (ZuFileException const&) {
        return {};
    }
}

// Call this only once the file is finished: the version taken here is what writtenPath compares
// later, and a file whose version has changed no longer counts as a link target. Without a context
// there is nowhere to keep the record.
void ExtractFile::keepWrittenPath(ZuArchiveItem* item, ZuString const& path)
{
    struct stat status;
    if (!context_ || !targetFolder().getStat(status, path) || !S_ISREG(status.st_mode))
        return;
    ZuPtr<ZuObject> const kept = context_->getArchiveObject(archive_, ContextObject::writtenFiles);
    ZuPtr<WrittenFiles> written = dynamic_cast<WrittenFiles*>(static_cast<ZuObject*>(kept));
    if (!written) {
        written = makeObject<WrittenFiles>();
        context_->setArchiveObject(archive_, ContextObject::writtenFiles, written);
    }
    // An item extracted again replaces its earlier record, so links go to the latest copy.
    written->files.insert_or_assign(item, WrittenFiles::File{item, path, FileVersion::of(status)});
}

void ExtractFile::setHardLink(ZuStat& stat, ZuString const& writtenPath)
{
    // Two is the lowest count that isHardLink accepts. With no path, count and name are cleared so
    // that the item passes for a plain file; a symbolic link is left alone, as its link name is
    // its target.
    if (!writtenPath.empty()) {
        stat.setLinkCount(2);
        stat.setLinkName(writtenPath);
    } else if (!S_ISLNK(stat.getMode())) {
        stat.setLinkCount(0);
        stat.setLinkName(nullptr);
    }
}

namespace {

bool isHardLink(ZuStat const& stat)
{
    return stat.getLinkCount() >= 2 && !stat.getLinkName().empty() && !S_ISLNK(stat.getMode());
}

} // namespace

bool ExtractFile::isNode(ZuStat const& stat)
{
    unsigned int const mode = stat.getMode();
    return isHardLink(stat) || S_ISLNK(mode) || S_ISFIFO(mode) || S_ISCHR(mode) || S_ISBLK(mode) || S_ISSOCK(mode);
}

ZuString ExtractFile::linkTargetIn(ZuStream* data)
{
    // The position serves as the length, so the caller must leave the stream where writing ended.
    // A length of 4096 passes, 0 and 4097 are refused.
    unsigned long long const size = data->seek(0, ZU_SEEK_CURRENT);
    if (size == 0 || size > maxLinkTarget)
        throw ZuException(ZuStatus::invalidRequest);
    std::string target(size, 0);
    data->seek(0, ZU_SEEK_BEGIN);
    readFully(data, target.data(), target.size());
    return ZuString(std::wstring_view(wideFromNative(target)));
}

ZuString ExtractFile::symbolicLinkTarget(ZuArchiveItem* item, ZuStat const& stat)
{
    if (!stat.getLinkName().empty())
        return stat.getLinkName();
    if (item->getSize() > maxLinkTarget)
        throw ZuException(ZuStatus::invalidRequest);
    ZuPtr<ZuStream> const data = archive_->extractStream(context_, item, extractDecoded);
    if (!data)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<ZuStream> const text = zuCreateMemoryStream(nullptr, maxLinkTarget + 1);
    // Drops any result left from earlier work, so that the one taken after extractVerify belongs
    // to this link alone.
    takeCheckResult();
    archive_->extractVerify(context_, item, data, text);
    if (unsigned int const damaged = takeCheckResult())
        throw ZuException(damaged);
    return linkTargetIn(text);
}

unsigned int ExtractFile::makeNode(ZuArchiveItem* item, ZuString& path, ZuStat& stat, unsigned int flags)
{
    unsigned int const mode = stat.getMode();
    // Whoever wants copies in place of links gets no link, also not from an item that nothing can be copied for.
    if (S_ISLNK(mode) && (itemOptions_->getOptionFlags() & ZuItemOption::followLinks))
        return ZuStatus::fileNotFound;
    bool const hardLink = isHardLink(stat);
    // Read before the test-only return, so that a test also finds a symbolic link whose data are
    // damaged or too long.
    ZuString const linkTarget = S_ISLNK(mode) ? symbolicLinkTarget(item, stat) : ZuString();
    if (flags & ZuExtractFileFlag::testOnly)
        return 0;
    // A device gives access to what is behind it: only whoever restores owners may ask for one.
    bool const device = !hardLink && (S_ISCHR(mode) || S_ISBLK(mode));
    if (device && (!stat.knows(ZuStatField::device) || !(itemOptions_->getOptionFlags() & ZuItemOption::restoreOwner)))
        return ZuStatus::openFailed;

    ZU_OVERWRITE const rule = itemOptions_->getOverwrite();
    bool replace = rule == ZU_OVERWRITE_ALWAYS || rule == ZU_OVERWRITE_ALWAYS_3 ||
                   itemOptions_->getProcessMode() != ZU_PROCESS_ALL;
    struct stat status;
    // resolveConflict gets path and replace by reference. The loop ends when the path is free or
    // replacing is allowed, so a changed path is checked again for a file already there.
    while (!replace && targetFolder().getStat(status, path)) {
        ZuStat existing(status);
        existing.setName(zuFileNameFindName(path));
        if (unsigned int const result = resolveConflict(path, existing, stat, replace))
            return result;
    }

    TargetFolder::Place const place = targetFolder().locate(path, true);
    auto const make = [&](char const* at) {
        if (hardLink)
            return ::link(targetFolder().locate(stat.getLinkName(), false).path(), at);
        if (S_ISLNK(mode))
            return ::symlink(nativeFromWide(linkTarget.view()).c_str(), at);
        // Only the type bits come from the item: a pipe with mode 010644 is made with 010600. The
        // stat is applied further down.
        return ::mknod(at, (mode & S_IFMT) | 0600, makedev(stat.getMajorDevice(), stat.getMinorDevice()));
    };
    auto const takePlace = [&](char const* finished) { return targetFolder().replace(path, place, finished); };
    // Creating directly at the place comes first. Only if the name is taken and may be replaced
    // does makeInPlaceOf run; any other error goes to fail, which reads errno.
    if (make(place.path()) == 0)
        targetFolder().noteWritten(path, place);
    else if (errno != EEXIST || !replace || !makeInPlaceOf(place.path(), make, takePlace))
        fail(path);
    // lstat records the device and inode of a symbolic link itself, not those of the file it
    // points to.
    if (!hardLink && ::lstat(place.path(), &status) == 0)
        madeNodes_.emplace(status.st_dev, status.st_ino);
    // A hard link has the metadata of its file already.
    if (!hardLink)
        targetFolder().applyStat(path, stat);
    return 0;
}
