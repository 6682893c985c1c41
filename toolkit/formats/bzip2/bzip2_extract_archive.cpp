/*
 * Reads a bzip2 file as an archive of one item. What is known of the item comes from the archive's
 * stream through SetBZip2ItemData, both on loading and when a stream is set, while newDecoder does
 * the unpacking.
 */
#include "formats/bzip2/bzip2_extract_archive.h"

#include "codecs/bzip2/bzip2_extract_stream.h"

namespace {

constexpr std::wstring_view extensions[] = {L"bz2", L"bz", L"bzip2"};
constexpr std::wstring_view tarExtensions[] = {L"tbz2", L"tbz"};

constexpr unsigned int codecBufferSize = 32768;

} // namespace

void* BZip2ArchiveItem::getInterface(unsigned int id)
{
    void* const part = partOf<BZip2ArchiveItem>(this, id);
    return part ? part : BaseArchiveItem::getInterface(id);
}

ZU_COMPRESS_METHOD BZip2ArchiveItem::getCompressMethodID()
{
    return ZU_METHOD_BZIP2;
}

void SetBZip2ItemData(ZuStream* archive, ZuArchiveItemUpdate* item)
{
    setPackedFileData(archive, item, {extensions, tarExtensions});
}

void* BZip2ExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<BZip2ExtractArchive>(this, id);
    return part ? part : ExtractArchive::getInterface(id);
}

bool BZip2ExtractArchive::initializeStream(ZuStream* stream)
{
    bool const isUsable = SingleItemReader::initializeStream(stream);
    // There may be no item yet, and then nothing is renamed.
    if (auto* const item = interfaceOf<ZuArchiveItemUpdate>(rootFolder_->getItem(0, ZuItemFlag::file)))
        SetBZip2ItemData(stream, item);
    return isUsable;
}

ZuPtr<BaseArchiveItem> BZip2ExtractArchive::newItem()
{
    return BZip2ArchiveItem::create();
}

unsigned int BZip2ExtractArchive::readItem(ZuStream* archive, BaseArchiveItem& item)
{
    SetBZip2ItemData(archive, &item);
    // In a pipe the decoder finds out.
    if (!(archive->getStat(nullptr) & ZuStreamState::canSeek))
        return 0;
    // An empty or one-byte file leaves zeros in the mark, so it is refused without a case of its
    // own.
    unsigned char mark[2] = {};
    unsigned int const size = readFully(archive, mark, sizeof mark);
    // Goes back by what was really read, as the decoder needs the mark too.
    archive->seek(-static_cast<int>(size), ZU_SEEK_CURRENT);
    return mark[0] == 'B' && mark[1] == 'Z' ? 0 : +ZuStatus::directoryNotLoaded;
}

ZuPtr<ZuStream> BZip2ExtractArchive::newDecoder(ZuStream* stored)
{
    return BZip2ExtractStream::create(stored, codecBufferSize);
}
