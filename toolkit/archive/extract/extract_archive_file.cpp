/*
 * Puts extraction to the disk on top of an archive reader. Each of the three extract calls builds
 * its own ExtractFile or ExtractFileSet from the context, the reader and the options, lets it do
 * the work and returns its count, so nothing but the reader is kept from one call to the next.
 * Interface requests are answered by this object first and by the reader after that.
 */
#include "archive/extract/extract_archive_file.h"

#include "archive/extract/extract_file_set.h"

ZuPtr<ExtractArchiveFile> ExtractArchiveFile::create(ZuExtractArchive* reader)
{
    // The forwarding methods use the reader without a check, so a null one has to be refused here.
    if (!reader)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<ExtractArchiveFile>(reader);
}

void* ExtractArchiveFile::getInterface(unsigned int id)
{
    // A caller that made the archive asks for the file interface under the writer's number.
    if (id == zuInterfaceNumber<ZuCreateArchiveFile>)
        return static_cast<ZuExtractArchiveFile*>(this);
    // What this object offers itself wins over the reader, or a caller could end up with an
    // interface that bypasses the extract methods here.
    void* const part = partOf<ExtractArchiveFile>(this, id);
    return part ? part : reader_->getInterface(id);
}

unsigned int ExtractArchiveFile::extractFile(ZuArchiveContext* context, ZuArchiveItem* item, wchar_t const* targetPath,
                                             ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                                             unsigned int flags)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    return ExtractFile(context, reader_, options).extractItem(item, targetPath, folder, filter, flags);
}

unsigned int ExtractArchiveFile::extractFilePattern(ZuArchiveContext* context, wchar_t const* pattern,
                                                    wchar_t const* targetPath, ZuArchiveFolder* folder,
                                                    ZuItemOptions* options, ZuItemFilter* filter, unsigned int flags)
{
    return ExtractFileSet(context, reader_, options).extractPattern(pattern, targetPath, folder, filter, flags);
}

unsigned int ExtractArchiveFile::extractFileSet(ZuArchiveContext* context, ZuArchiveItemSet* set,
                                                wchar_t const* targetPath, ZuArchiveFolder* folder,
                                                ZuItemOptions* options, ZuItemFilter* filter, unsigned int flags,
                                                unsigned int includeFlags, unsigned int excludeFlags,
                                                unsigned int recurse)
{
    return ExtractFileSet(context, reader_, options)
        .extractItemSet(set, targetPath, folder, filter, flags, includeFlags, excludeFlags, recurse);
}
