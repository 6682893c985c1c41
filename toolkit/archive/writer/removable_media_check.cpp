/*
 * Decides whether the drive of a segment path can take the next segment. doCheck() tests the drive
 * type, label, free space, earlier use and write access in turn, and the first test that fails
 * settles the answer. Problems go to the listener, whose reply counts only when no medium is found
 * or a spanned volume is in use.
 */
#include "archive/writer/removable_media_check.h"

#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"

#include <Brimcore/archive/secure_wipe.h>

namespace {

constexpr unsigned int removable = 2;
constexpr unsigned long long smallestSegment = 65536;

// A ZuException becomes false, which doCheck() takes as a drive without a medium.
bool readLabel(ZuString& label, wchar_t const* drive)
try {
    g_pFileSystem->getVolumeLabel(label, drive);
    return true;
} catch (ZuException const&) {
    return false;
}

bool isSpannedVolume(ZuString const& label)
{
    // Only the prefix is compared, so a label like "davovo007" matches whatever its number.
    return ZuString::compareIgnoreCase(label, spannedVolumeLabel, ZuString::length(spannedVolumeLabel)) == 0;
}

bool canWrite(wchar_t const* drive)
{
    // The drive ends where a file name can begin, so the name is appended as it is. createNew
    // keeps the probe from replacing an existing file.
    ZuString probe = drive;
    probe.append(L"albiuxwb.u1q");
    unsigned int status = 0;
    ZuPtr<FileStream> const file =
        FileStream::create(probe, ZuFileAccess::readWrite, 0, ZuFileDisposition::createNew, &status, nullptr, 0);
    if (!file || !file->isOpen())
        return false;
    file->close();
    g_pFileSystem->deleteFile(probe);
    return true;
}

} // namespace

bool CheckFormat::isInUse(wchar_t const* segmentPath, ZuString const& label, bool lacksSpace, bool& overwriteAll,
                          ZuDate const& lastWritten) const
{
    ZuStat segment(nullptr, 0);
    bool const exists = g_pFileSystem->getFileStat(segment, segmentPath, nullptr);
    // The date of the segment before shows that its medium is still in the drive.
    if (exists && segment.knows(ZuStatField::modifyDate) && segment.getModifyDate() == lastWritten) {
        listener->onMediaProblem(ZuSplitArchiveListener::sameMedium);
        return true;
    }
    // An existing segment file would be overwritten, so scarce space rules the medium out only
    // without one.
    if (lacksSpace && !exists) {
        listener->onMediaProblem(ZuSplitArchiveListener::noSpace);
        return true;
    }
    // Once overwriteAll is set, the listener isn't asked. Otherwise any answer but 0 rejects the
    // medium.
    return !overwriteAll && listener->onMediaInUse(label, overwriteAll) != 0;
}

unsigned int CheckFormat::doCheck(wchar_t const* segmentPath, bool& overwriteAll, ZuDate const& lastWritten) const
{
    constexpr unsigned int driveLength = 3;

    ZuString drive;
    // From "A:/set.zip" this takes "A:/", so the path must have at least three characters.
    drive.append(segmentPath, driveLength);
    if (g_pFileSystem->getDriveType(drive) != removable)
        return usable;
    ZuString label;
    if (!readLabel(label, drive)) {
        if (formatOption == ZU_DISK_AS_IS || formatOption == ZU_DISK_AS_IS_2)
            return usable;
        return listener->onMediaProblem(ZuSplitArchiveListener::noMedium) != 0 ? anotherWanted : usable;
    }
    unsigned long long space = 0;
    // Space matters only for ZU_DISK_CHECK. A failed query counts as too little, as do 65535
    // bytes; 65536 are enough.
    bool const lacksSpace =
        formatOption == ZU_DISK_CHECK && (!g_pFileSystem->getFreeSpace(drive, space) || space < smallestSegment);
    if (isSpannedVolume(label)) {
        if (isInUse(segmentPath, label, lacksSpace, overwriteAll, lastWritten))
            return anotherWanted;
    } else if (lacksSpace) {
        listener->onMediaProblem(ZuSplitArchiveListener::noSpace);
        return anotherWanted;
    }
    if (!canWrite(drive)) {
        listener->onMediaProblem(ZuSplitArchiveListener::notWritable);
        return anotherWanted;
    }
    // Erasing comes last, when the listener has had its chance to keep a volume in use.
    if (formatOption == ZU_DISK_ERASE && !zuFileWipe(context, rootFolder, nullptr, drive, ZU_WIPE_NONE)) {
        listener->onMediaProblem(ZuSplitArchiveListener::notErasable);
        return anotherWanted;
    }
    return usable;
}
