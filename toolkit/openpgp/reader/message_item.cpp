/*
 * Describes the one file that a message holds, as far as the message's own stream can tell.
 * SetPGPItemData derives the name from that of the message and takes over its other file data, but
 * not its size. The real size comes later through setSize.
 */
#include "openpgp/reader/message_item.h"

#include "archive/tree/archive_folder.h"

#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/stream.h>

#include <sys/stat.h>

void* PGPArchiveItem::getInterface(unsigned int id)
{
    void* const part = partOf<PGPArchiveItem>(this, id);
    return part ? part : BaseArchiveItem::getInterface(id);
}

void PGPArchiveItem::setSize(unsigned long long size)
{
    BaseArchiveItem::setSize(size);
    usageMask_ |= ZuStatField::size;
}

namespace {

// So report.txt.gpg becomes report.txt, and letter.asc becomes letter.asc.out. Without a dot the
// extension is empty, so truncate never gets -1.
ZuString nameOfContent(ZuString const& messageName)
{
    ZuString name = messageName;
    int const dot = ZuString::lastIndexOf(name, L'.');
    wchar_t const* const extension = dot < 0 ? L"" : name.str() + dot + 1;
    if (ZuString::compareIgnoreCase(extension, L"gpg") == 0 || ZuString::compareIgnoreCase(extension, L"pgp") == 0)
        name.truncate(dot);
    else if (!name.empty())
        name.append(L".out");
    return ArchiveFolder::namesNothing(name) ? ZuString(L"data") : name;
}

} // namespace

void SetPGPItemData(ZuStream* stream, ZuArchiveItemUpdate* item)
{
    ZuStat stat(nullptr, 0);
    stream->getStat(&stat);
    ZuString const messageName = stat.getName().empty() ? L"" : zuFileNameFindName(stat.getName());
    stat.setName(nameOfContent(messageName));
    // The size of the message is the packed size of its content. It must be read before the mask
    // drops it, or the item would show it as its own.
    if (stat.knows(ZuStatField::size))
        item->setCompressSize(stat.getSize());
    stat.setUsageMask(0, ZuStatField::size);
    // What comes through a pipe is a file all the same.
    unsigned int const type = stat.getMode() & S_IFMT;
    if (type != 0 && type != S_IFREG)
        stat.setUsageMask(0, ZuStatField::attributes);
    item->setStat(stat, 0);
}
