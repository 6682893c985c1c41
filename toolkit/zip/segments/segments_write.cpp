#include "archive/item_failure.h"
#include "archive/writer/removable_media_check.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"
#include "foundation/files/write_failure.h"
#include "foundation/files/written_file.h"
#include "foundation/values/byte_order.h"
#include "zip/segments/zip_multi_stream.h"

#include <array>

namespace {

constexpr unsigned int removable = 2;
constexpr unsigned int executable = 0111u << 16;
// A new segment is refused where less than this fits in.
constexpr unsigned int smallestRoom = 16384;

} // namespace

void ZipMultiStream::applyStat(ZuString const& path, bool isProgram)
{
    if (!(flags_ & hasStat))
        return;
    ZuStat stat = stat_;
    if ((flags_ & selfExtracting) && !isProgram && stat.knows(ZuStatField::attributes))
        stat.setAttributes(stat.getAttributes() & ~executable);
    setWrittenFileStat(path, stat, 0);
}

// There is no way back to a finished segment: what fails between it and the next one ends the archive.
ZuPtr<ZuStream> ZipMultiStream::createSegment(unsigned int segment)
try {
    return (flags_ & spanned) ? createSpanSegment(segment) : createSplitSegment(segment);
} catch (ZuException const& failure) {
    if (current_ || !canArchiveGoOn(failure.getStatus()))
        throw;
    throw ZuException(ZuStatus::shortWrite, failure.getText());
}

// While there was one segment, its first bytes said so.
void ZipMultiStream::adjustSpanSignature()
{
    constexpr std::uint32_t temporary = 0x30304B50, segmented = 0x08074B50;

    std::array<unsigned char, 64> start;
    current_->seek(0, ZU_SEEK_BEGIN);
    if (readFully(current_, start.data(), start.size()) != start.size())
        return;
    for (unsigned int at = 0; at + 4 <= start.size(); ++at) {
        if (loadLittleEndian<std::uint32_t>(start.data() + at) != temporary)
            continue;
        std::array<unsigned char, 4> marker;
        storeLittleEndian(marker.data(), segmented);
        current_->seek(at, ZU_SEEK_BEGIN);
        if (current_->write(marker.data(), marker.size()) != marker.size())
            throw ZuException(ZuStatus::shortWrite);
        return;
    }
}

ZuPtr<ZuStream> ZipMultiStream::createFile(ZuString const& path, unsigned int segment)
{
    constexpr unsigned int disposition = ZuFileDisposition::createNew | ZuFileDisposition::createFolders;

    std::lock_guard const lock(writtenMutex_);
    unsigned int status = 0;
    ZuPtr<FileStream> const file = FileStream::create(path, ZuFileAccess::readWrite, 0, disposition, &status,
                                                      (flags_ & hasStat) ? &stat_ : nullptr, 0);
    if (!file)
        return {};
    ZuExtraStat::Info& written = written_[segment];
    file->getExtraStat(nullptr, &written);
    if (file->reserve(smallestRoom, 0)) {
        file->setSize(0);
        return file;
    }
    file->close();
    removeWrittenFile(path, written);
    return {};
}

// Gives the segment before its number: until now it bore the name that only the last one keeps.
void ZipMultiStream::finishPreviousSegment(unsigned int segment)
{
    if (segment == 0)
        return;
    bool const isProgram = (flags_ & selfExtracting) && segment == 1;
    ZuString path = folder_;
    path.append(baseName_).append(zipSegmentSuffix(segment - 1));
    // "a", "a.zip" and "a.exe" call their volumes alike, and one of them may be what is copied here.
    if (unsigned int attributes = 0; !isProgram && g_pFileSystem->getFileAttributes(attributes, path))
        throw WriteFailure(ZuStatus::alreadyExists, path);
    if (segment == 1 && current_)
        adjustSpanSignature();
    MultiStream::close();
    if (isProgram) {
        applyStat(currentPath_, true);
        return;
    }
    if (!g_pFileSystem->moveFile(currentPath_, path))
        throw ZuFileException(ZuStatus::writingFailed, path, 0);
    setSegmentName(segment - 1, path);
    applyStat(path, false);
}

ZuPtr<ZuStream> ZipMultiStream::createSplitSegment(unsigned int segment)
{
    finishPreviousSegment(segment);
    do {
        currentPath_ = folder_;
        if (flags_ & selfExtracting)
            currentPath_.append(baseName_).append(segment == 0 ? L".exe" : L".zip");
        else
            currentPath_.append(name_);
        if (ZuPtr<ZuStream> const file = createFile(currentPath_, segment)) {
            setSegmentName(segment, currentPath_);
            return file;
        }
    } while (askForFolder(segment, 0));
    return {};
}

void ZipMultiStream::finishPreviousVolume(unsigned int segment)
{
    if (!current_)
        return;
    if (segment == 1) {
        adjustSpanSignature();
        g_pFileSystem->setVolumeLabel(folder_, zipVolumeLabel(0));
    }
    MultiStream::close();
    applyStat(currentPath_, segment == 1);
}

ZuPtr<ZuStream> ZipMultiStream::createSpanSegment(unsigned int segment)
{
    constexpr unsigned int toBeWritten = 1;

    if (g_pFileSystem->getDriveType(folder_) != removable)
        throw ZuException(ZuStatus::invalidArgument);
    finishPreviousVolume(segment);
    // The volume that was just filled is recognised by its date.
    ZuDate lastWritten;
    ZuStat previous(nullptr, 0);
    bool check = segment == 0;
    if (!check && g_pFileSystem->getFileStat(previous, currentPath_, nullptr) &&
        previous.knows(ZuStatField::modifyDate))
        lastWritten = previous.getModifyDate();
    CheckFormat const medium{context_, listener_, root_, options_ ? options_->getFormatOption() : ZU_DISK_CHECK};
    for (;; check = true) {
        bool const usable = !check || medium.doCheck(currentPath_, overwriteAll_, lastWritten) == CheckFormat::usable;
        if (check && usable)
            g_pFileSystem->deleteFile(currentPath_);
        ZuPtr<ZuStream> const file = usable ? createFile(currentPath_, segment) : ZuPtr<ZuStream>();
        if (file) {
            if (segment > 0)
                g_pFileSystem->setVolumeLabel(folder_, zipVolumeLabel(segment));
            return file;
        }
        if (!askForFolder(segment, toBeWritten))
            throw ZuException(ZuStatus::cancelled);
    }
}
