#include "zip/segments/zip_multi_stream.h"

#include "archive/archive_context.h"
#include "archive/writer/removable_media_check.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"
#include "foundation/files/segment_names.h"
#include "foundation/files/written_file.h"

#include <Brimcore/foundation/file_names.h>

#include <algorithm>

ZuString zipSegmentSuffix(unsigned int segment, bool threeDigits)
{
    return numbered(threeDigits ? L".%03u" : L".z%02u", segment + 1);
}

ZuString zipVolumeLabel(unsigned int segment)
{
    ZuString label = spannedVolumeLabel;
    return label.append(numbered(L"# %03u", segment + 1));
}

ZuPtr<ZipMultiStream> ZipMultiStream::create(ZuArchiveContext* context, wchar_t const* name, ZuStat const* stat,
                                             unsigned long long segmentSize, unsigned short flags,
                                             ZuArchiveRootFolder* root, ZuArchiveOptions* options)
{
    if (!context)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<ZipMultiStream>(context, name, stat, segmentSize, flags, root, options);
}

ZipMultiStream::ZipMultiStream(ZuArchiveContext* context, wchar_t const* name, ZuStat const* stat,
                               unsigned long long segmentSize, unsigned short flags, ZuArchiveRootFolder* root,
                               ZuArchiveOptions* options)
    : root_(root), context_(context), options_(options)
{
    flags_ = flags;
    segmentSize_ = segmentSize;
    listener_ = context->getSplitListener();
    if (stat) {
        stat_ = *stat;
        flags_ |= hasStat;
    }
    g_pFileSystem->getFullPath(streamName_, name);
    currentPath_ = streamName_;
    wchar_t const* const last = zuFileNameFindName(streamName_);
    folder_ = ZuString(std::wstring_view(streamName_.str(), last));
    name_ = last;
    baseName_ = nameWithout({L".zip", L".exe", L".z01"}, name_);
}

void* ZipMultiStream::getInterface(unsigned int id)
{
    void* const part = partOf<ZipMultiStream>(this, id);
    return part ? part : MultiStream::getInterface(id);
}

bool ZipMultiStream::openSegment(unsigned int segment)
{
    if (segment == zuCurrentSegment)
        segment = currentSegment_;
    if (segment == currentSegment_ && current_ && current_->isOpen())
        return true;
    ZuPtr<ZuStream> const stream = (flags_ & writing)   ? createSegment(segment)
                                   : (flags_ & spanned) ? loadSpanSegment(segment)
                                                        : loadSplitSegment(segment);
    if (!stream)
        return false;
    // Whoever asked for the last segment didn't know its number.
    setCurrent(stream, segment == noSegment ? segmentCount_ - 1 : segment);
    return true;
}

void ZipMultiStream::close()
{
    bool const finished = current_ && (flags_ & writing);
    MultiStream::close();
    if (finished)
        applyStat(currentPath_, currentSegment_ == 0);
}

ZuPtr<ZuStream> ZipMultiStream::clone()
{
    if ((flags_ & writing) || segmentCount_ != 1 || !openSegment(zuCurrentSegment))
        return {};
    // What can't be opened twice can't be cloned either.
    if (!current_->clone())
        return {};
    ZuPtr<ZipMultiStream> const copy =
        create(context_, currentPath_, (flags_ & hasStat) ? &stat_ : nullptr, segmentSize_, flags_, root_, options_);
    copy->currentSegment_ = currentSegment_;
    copy->segmentCount_ = segmentCount_;
    return copy;
}

ZuPtr<ZuStream> ZipMultiStream::reopenForReading(bool reopen, ArchiveOptions*)
{
    close();
    if (!reopen)
        return {};
    unsigned short const layout = flags_ & (selfExtracting | spanned);
    ZuPtr<ZipMultiStream> const reader =
        create(context_, (flags_ & spanned) ? streamName_ : currentPath_, nullptr, ~0ULL, layout, root_, options_);
    reader->segmentCount_ = segmentCount_;
    reader->currentSegment_ = currentSegment_;
    for (unsigned int segment = 0; segment < segmentCount_; ++segment) {
        if (wchar_t const* const name = getSegmentName(segment))
            reader->setSegmentName(segment, name);
    }
    return reader;
}

bool ZipMultiStream::hasWritten(ZuExtraStat::Info const& file)
{
    std::lock_guard const lock(writtenMutex_);
    return std::ranges::any_of(written_, [&](auto const& segment) { return isSameFile(file, segment.second); });
}

unsigned int ZipMultiStream::deleteSegments()
{
    try {
        MultiStream::close();
    } catch (ZuException const&) {
        // The volumes go anyway: what couldn't be written to them doesn't matter any more.
    }
    bool gone = true;
    std::lock_guard const lock(writtenMutex_);
    for (unsigned int segment = 0; segment < segmentCount_; ++segment) {
        if (wchar_t const* const name = getSegmentName(segment))
            gone &= removeWrittenFile(name, written_[segment]);
    }
    segmentCount_ = 1;
    clearSegmentNames();
    return gone ? 0 : ZuStatus::notImplemented;
}

bool ZipMultiStream::isLast(unsigned int segment) const
{
    return segment == noSegment || (!(flags_ & openEnd) && segment + 1 == segmentCount_);
}

bool ZipMultiStream::askForFolder(unsigned int segment, unsigned int mode)
{
    if (!listener_)
        throw ZuException(ZuStatus::missingObject);
    ZuString folder = folder_;
    unsigned int const answer = listener_->onNeedSegment(segment, mode, name_, folder);
    throwIfCancelled(answer);
    if (answer != 0)
        return false;
    folder_ = folderOfAnswer(folder);
    currentPath_ = folder_;
    currentPath_.append(name_);
    return true;
}
