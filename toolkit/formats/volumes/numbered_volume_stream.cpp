/*
 * Finds the files of a numbered set and makes one of them current. openSegment leaves the search
 * to loadSplitSegment, which tries findFile and, as long as that fails, asks the listener for
 * another folder. The flag openEnd says that more files may follow those known; the first miss
 * behind them clears it for good.
 */
#include "formats/volumes/numbered_volume_stream.h"

#include "foundation/files/file_system.h"
#include "foundation/files/segment_names.h"

#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/text_conversion.h>

#include <filesystem>

NumberedVolumeStream::NumberedVolumeStream(ZuSplitArchiveListener* listener, wchar_t const* name,
                                           std::initializer_list<wchar_t const*> extensions)
{
    flags_ = openEnd;
    listener_ = listener;
    g_pFileSystem->getFullPath(streamName_, name);
    // Points into streamName_, which therefore mustn't change until folder and name are copied.
    wchar_t const* const last = zuFileNameFindName(streamName_);
    folder_ = ZuString(std::wstring_view(streamName_.str(), last));
    name_ = last;
    baseName_ = nameWithout(extensions, name_);
}

bool NumberedVolumeStream::openSegment(unsigned int segment)
{
    if (segment == zuCurrentSegment)
        segment = currentSegment_;
    if (segment == currentSegment_ && current_)
        return true;
    ZuPtr<ZuStream> const file = loadSplitSegment(segment);
    // A segment that isn't found leaves the current one in place.
    if (file)
        setCurrent(file, segment);
    return file;
}

ZuPtr<ZuStream> NumberedVolumeStream::loadSplitSegment(unsigned int segment)
{
    bool const isKnown = segment < segmentCount_;
    if (!isKnown && !(flags_ & openEnd))
        return {};
    ZuString folder = folder_;
    ZuPtr<ZuStream> file = findFile(segment, folder);
    // Ends only with a file or a refusal: a wrong folder just leads to the next question.
    while (!file && mayExist(segment) && askForFolder(segment, folder))
        file = findFile(segment, folder);
    // The new folder is kept only once it has proved right, and the next segments are looked for
    // there first. A known segment that is missing doesn't end the set.
    if (file)
        folder_ = folder;
    else if (!isKnown)
        flags_ &= ~openEnd;
    return file;
}

ZuPtr<ZuStream> NumberedVolumeStream::findFile(unsigned int segment, ZuString const& folder)
{
    // Segments may lie in different folders, so the name found earlier goes before the current
    // folder.
    if (wchar_t const* const known = getSegmentName(segment)) {
        if (ZuPtr<ZuStream> const file = openFile(nullptr, known, nullptr))
            return file;
    }
    ZuString extension = segment == 0 ? ZuString() : extensionOf(segment);
    ZuString const& name = segment == 0 ? name_ : baseName_;
    ZuPtr<ZuStream> file = openFile(folder, name, extension);
    // Old systems had only capital letters.
    if (!file && segment != 0)
        file = openFile(folder, name, extension.toUpper());
    if (file)
        setSegmentName(segment, fileName_);
    return file;
}

bool NumberedVolumeStream::askForFolder(unsigned int segment, ZuString& folder)
{
    if (!listener_)
        return false;
    unsigned int const answer = listener_->onNeedSegment(segment, 0, name_, folder);
    // Cancelling throws, while any other answer but 0 just means that the segment isn't to be had.
    throwIfCancelled(answer);
    if (answer != 0)
        return false;
    folder = folderOfAnswer(folder);
    return true;
}

bool mayHaveVolumes(wchar_t const* path)
{
    // With an error code, status doesn't throw. A file that isn't there counts as true, so the
    // listener can still be asked for it.
    std::error_code error;
    std::filesystem::file_status const file = std::filesystem::status(nativeFromWide(path), error);
    return !std::filesystem::exists(file) || std::filesystem::is_regular_file(file);
}
