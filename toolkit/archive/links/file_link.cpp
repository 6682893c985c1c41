/*
 * Links to a file on disk by its path. The file is not touched until somebody needs it: getStream
 * opens it, while processLink goes through processLinkEx to let a writer add it. save and load
 * turn the link into a record and back.
 */
#include "archive/links/file_link.h"

#include "archive/disk/special_file.h"
#include "archive/links/data_link_record.h"
#include "archive/links/link_result.h"
#include "foundation/files/file_stream.h"

#include <Brimcore/foundation/text_conversion.h>

#include <sys/stat.h>

ZuPtr<ZuDataLink> zuCreateDataLinkFile(wchar_t const* path)
{
    return DataLinkFile::create(path, 0);
}

ZuPtr<DataLinkFile> DataLinkFile::create(wchar_t const* path, unsigned int addFlags)
{
    if (!path)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<DataLinkFile>(path, addFlags);
}

void* DataLinkFile::getInterface(unsigned int id)
{
    return partOf<ZuDataLink, DataLinkEx, DataLinkFile, ZuPersistMemory>(this, id);
}

// Opened like a file, a pipe waits for its other end for ever, and some devices never end.
bool DataLinkFile::isPipeOrDevice() const
{
    struct stat status;
    // stat follows symbolic links, so a link to a pipe counts as a pipe. A path that can't be
    // examined gives false, and the error is left to whoever opens it.
    return ::stat(nativeFromWide(path_.view()).c_str(), &status) == 0 && isSpecialFile(status.st_mode);
}

ZuPtr<ZuStream> DataLinkFile::getStream(ZuArchiveContext*, unsigned int)
{
    constexpr unsigned char shareWriting = 0x40;
    if (isPipeOrDevice())
        return {};
    // The flag adds 2 to the share mode, so that others may write to the file while it is read:
    // 0x40 in addFlags_ gives 3, otherwise it is 1.
    unsigned int const share = (addFlags_ & shareWriting) ? 3 : 1;
    return FileStream::create(path_, ZuFileAccess::read, share, ZuFileDisposition::openExisting, nullptr, nullptr, 0);
}

unsigned int DataLinkFile::processLink(ZuArchiveContext* context, ZuCreateArchive* writer, ZuStat& stat,
                                       ZuArchiveFolder* folder, ZuItemOptions* options, ZuArchiveItem** item)
{
    *item = nullptr;
    // processLinkEx calls performAddFile on a CreateArchive, so a writer that doesn't offer this
    // class is refused.
    auto* const base = interfaceOf<CreateArchive>(writer);
    if (!base)
        throw ZuException(ZuStatus::invalidArgument);
    return processLinkEx(context, base, stat, folder, options, ZuWriterAdd::usual, item);
}

unsigned int DataLinkFile::processLinkEx(ZuArchiveContext* context, CreateArchive* writer, ZuStat& stat,
                                         ZuArchiveFolder* folder, ZuItemOptions* options, unsigned int flags,
                                         ZuArchiveItem** item)
{
    *item = nullptr;
    // What was a file may have been replaced since it was added.
    unsigned int const type = stat.getMode() & S_IFMT;
    // Mode 0 means that the record doesn't say what the file is. Such a record, or that of a
    // regular file, needs data that come to an end, so a pipe or device in its place is turned
    // down before anything is opened. A record with another type goes on to the writer.
    if ((type == 0 || type == S_IFREG) && isPipeOrDevice())
        return ZuStatus::openFailed;
    return linkResult(
        [&] { return writer->performAddFile(context, stat, folder, path_, options, flags, addFlags_, item); });
}

unsigned int DataLinkFile::sizeMax(unsigned int) const
{
    // Has to match what save puts: one byte for the type, then the path.
    return 1 + recordTextSize(path_);
}

unsigned int DataLinkFile::load(void const* data, unsigned int size, unsigned int)
{
    // Throws for a record of another type, before path_ is touched. addFlags_ is not in the record
    // and stays as create set it.
    RecordReader record = openLinkRecord(data, size, file);
    path_ = record.takeText().c_str();
    return record.used();
}

unsigned int DataLinkFile::save(void* data, unsigned int size, unsigned int flags) const
{
    RecordWriter record(data, size, sizeMax(flags));
    // The type comes first, as openLinkRecord and zuLoadDataLink read it from the first byte.
    record.put<unsigned char>(file);
    record.putText(path_);
    return record.used();
}
