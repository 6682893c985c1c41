#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"
#include "foundation/files/segment_names.h"
#include "zip/segments/zip_multi_stream.h"

ZuPtr<ZuStream> ZipMultiStream::tryNames(unsigned int segment, std::initializer_list<wchar_t const*> extensions)
{
    for (wchar_t const* const extension : extensions) {
        for (ZuString const& name : {baseName_, name_}) {
            if (ZuPtr<ZuStream> const file = openFile(folder_, name, extension)) {
                currentPath_ = fileName_;
                setSegmentName(segment, fileName_);
                return file;
            }
        }
    }
    return {};
}

ZuPtr<ZuStream> ZipMultiStream::findSplitSegment(unsigned int segment, bool last)
{
    if (wchar_t const* const known = getSegmentName(segment)) {
        if (ZuPtr<ZuStream> const file = openFile(nullptr, known, nullptr)) {
            currentPath_ = fileName_;
            return file;
        }
    }
    if (last)
        return tryNames(segment, {L".zip", L""});
    ZuPtr<ZuStream> file = tryNames(segment, {zipSegmentSuffix(segment)});
    if (!file && segment >= 99)
        file = tryNames(segment, {zipSegmentSuffix(segment, true)});
    if (!file && segment == 0 && programFirst_)
        file = tryNames(segment, {L".exe"});
    if (!file && (flags_ & openEnd)) {
        file = tryNames(segment, {L".zip"});
        if (file) {
            segmentCount_ = segment + 1;
            flags_ &= ~openEnd;
        }
    }
    return file;
}

ZuPtr<ZuStream> ZipMultiStream::loadSplitSegment(unsigned int segment)
{
    if (!(flags_ & openEnd) && segment != noSegment && segment >= segmentCount_)
        return {};
    bool const last = isLast(segment);
    do {
        if (ZuPtr<ZuStream> const file = findSplitSegment(segment, last))
            return file;
    } while (askForFolder(last ? noSegment : segment, 0));
    flags_ &= ~openEnd;
    return {};
}

ZuPtr<ZuStream> ZipMultiStream::loadSpanSegment(unsigned int segment)
{
    do {
        ZuString label;
        g_pFileSystem->getVolumeLabel(label, folder_);
        bool const several = segmentCount_ > 1 || segmentCount_ < segment;
        if (several && !label.empty() && ZuString::compareIgnoreCase(label, zipVolumeLabel(segment)) != 0)
            continue;
        unsigned int status = 0;
        if (ZuPtr<ZuStream> const file = FileStream::create(currentPath_, ZuFileAccess::read, 1,
                                                            ZuFileDisposition::openExisting, &status, nullptr, 0))
            return file;
    } while (askForFolder(isLast(segment) ? noSegment : segment, 0));
    return {};
}

bool ZipMultiStream::loadEndFrom(ZuString const& path, ZipCentralDirEnd& end)
{
    ZuPtr<ZuStream> const file = openFile(nullptr, path, nullptr);
    unsigned long long offset = 0;
    unsigned int tailLength = 0;
    if (!file || !ZipCentralDirEnd::find(file, &offset, &tailLength))
        return false;
    // The records tell which segment this is.
    currentPath_ = path;
    setCurrent(file, 0);
    file->seek(offset, ZU_SEEK_BEGIN);
    end.load(this, tailLength);
    loadCentral(end.getSegment());
    return true;
}

bool ZipMultiStream::loadCentralDirEnd(ZipCentralDirEnd& end)
{
    // Whoever opens the first segment means the whole archive. The end that it has may be that of an archive in it.
    bool const isFirst = nameWithout({L".z01", L".exe"}, name_) != name_;
    do {
        ZuString const own = currentPath_;
        ZuString last = folder_;
        last.append(baseName_).append(L".zip");
        if (isFirst && loadEndFrom(last, end) && end.getSegment() != 0)
            return true;
        if (loadEndFrom(own, end) && !(isFirst && end.isFollowedByHeaders()))
            return true;
    } while (listener_ && askForFolder(noSegment, flags_ & writing));
    return false;
}

void ZipMultiStream::findWithoutEnd()
{
    ZuString first = folder_;
    first.append(baseName_).append(zipSegmentSuffix(0));
    unsigned int attributes = 0;
    // A single file may have any name, and another archive of nearly the same beside it.
    if (baseName_ == name_ || !g_pFileSystem->getFileAttributes(attributes, first))
        setSegmentName(0, streamName_);
    else
        flags_ |= openEnd;
}

void ZipMultiStream::loadCentral(unsigned int segment)
{
    constexpr unsigned int removable = 2;

    currentSegment_ = segment;
    segmentCount_ = segment + 1;
    if (segment != 0)
        setSegmentName(segment, currentPath_);
    flags_ &= ~spanned;
    if (segment == 0 || g_pFileSystem->getDriveType(folder_) != removable)
        return;
    ZuString label;
    g_pFileSystem->getVolumeLabel(label, folder_);
    if (ZuString::compareIgnoreCase(label, zipVolumeLabel(segment)) == 0)
        flags_ |= spanned;
}
