/*
 * Turns the header that ArjExtract has read into the properties of an archive item, such as its
 * attributes, name, sizes and flags. readHeader() keeps the position of the header itself, since
 * ArjExtract::extract() goes back there and reads it again. Afterwards join() adds the parts from
 * later volumes, and takeDataOf() lets a hard link point at its file's data.
 */
#include "formats/arj/arj_archive_item.h"

#include "formats/entry_chain_reader.h"

#include <Brimcore/foundation/text_conversion.h>

#include <sys/stat.h>

namespace {

// What is neither has no data: the decoder refuses it, whatever type its mode claims.
unsigned int attributesOf(ArjHeader const& header)
{
    constexpr unsigned int permissions = 07777;
    bool const isFolder = header.fileType == ArjHeader::folder;
    if (header.host == ArjHeader::unixHost) {
        // A Unix file with mode 0644 becomes 0100644, that is 0x81A4, and ends up as 0x81A40000.
        unsigned int const mode = (isFolder ? S_IFDIR : S_IFREG) | (header.mode & permissions);
        return mode << 16 | (isFolder ? ZuAttribute::folder : 0);
    }
    // Whether it is a folder is told by the file type alone, so a folder bit in the DOS attributes
    // doesn't count.
    unsigned int const dosBits = header.mode & ~ZuAttribute::folder;
    return isFolder ? 0777U << 16 | dosBits | ZuAttribute::folder : 0666U << 16 | dosBits;
}

// Unix names are mostly UTF-8, but may hold any bytes.
unsigned int codePageOf(ArjHeader const& header)
{
    bool const isNative = header.host == ArjHeader::unixHost || (header.flags & ArjHeader::ansiName);
    return isNative ? zuCodePageNative : zuCodePageDos;
}

} // namespace

void* ArjArchiveItem::getInterface(unsigned int id)
{
    void* const part = partOf<ArjArchiveItem>(this, id);
    return part ? part : BaseArchiveItem::getInterface(id);
}

bool ArjArchiveItem::readHeader(ZuStream* stream, ArjExtract* arj)
{
    if (!stream || !arj)
        throw ZuException(ZuStatus::invalidArgument);
    setStreamPosition(stream->tell(), stream->getSegment(), 0);
    if (!arj->readHeader(stream))
        return false;
    ArjHeader const& header = arj->getHeader();
    setAttributes(attributesOf(header));
    modifyDate_ =
        header.host == ArjHeader::unixHost ? ZuDate(header.time) : ZuDate(header.time >> 16, header.time & 0xFFFF);
    setName(ZuString(header.name.data(), header.name.size(), codePageOf(header)));
    method_ = header.method;
    checkSum_ = header.checkSum;
    compressSize_ = header.compressSize;
    size_ = header.size;
    flags_ |= (method_ != 0 ? +ZuItemFlag::compressed : 0U) |
              (header.flags & ArjHeader::garbled ? +ZuItemFlag::encrypted : 0U) |
              (header.fileType == ArjHeader::text ? +ZuItemFlag::text : 0U);
    if (compressSize_ != 0)
        stream->seek(compressSize_, ZU_SEEK_CURRENT);
    return true;
}

void ArjArchiveItem::join(ArjArchiveItem& continuation)
{
    // The position stays with the first part, where extract() begins; it finds the others by
    // itself.
    compressSize_ += continuation.compressSize_;
    size_ += continuation.size_;
    checkSum_ = continuation.checkSum_;
}

void ArjArchiveItem::takeDataOf(ArjArchiveItem const& file)
{
    // The link now leads to the file's own header. At the link's, extract() would find linkedFile
    // set and answer missingData.
    setStreamPosition(file.streamOffset_, file.streamSegment_, 0);
    method_ = file.method_;
    checkSum_ = file.checkSum_;
    compressSize_ = file.compressSize_;
    size_ = file.size_;
    flags_ |= file.flags_ & (ZuItemFlag::compressed | ZuItemFlag::encrypted | ZuItemFlag::text);
}

ZU_COMPRESS_METHOD ArjArchiveItem::getCompressMethodID()
{
    // Stored data alone have an id here; the name tells the other methods apart, as in "ARJ 1".
    return method_ == 0 ? ZU_METHOD_STORE : static_cast<ZU_COMPRESS_METHOD>(255);
}

wchar_t const* ArjArchiveItem::getCompressMethodName(ZuString& out, unsigned int)
{
    out = std::wstring(L"ARJ " + std::to_wstring(method_)).c_str();
    return out;
}
