/*
 * Shows the first file in a UU, XX or Base64 text as an archive of one item. Loading reads the
 * begin line and, unless the archive is sequential, decodes the whole text once to learn the size
 * and whether the text is whole; extraction then starts anew from the begin line. In a sequential
 * archive neither is possible, so lines_ and decoder_ carry the state from loading over extraction
 * to the check. type_ can change while a begin line is read.
 */
#include "formats/encoded_text/uu_decode_archive.h"

#include "archive/progress_stream.h"

#include <string_view>

namespace {

constexpr unsigned int bufferSize = 4096;
constexpr unsigned int longestBeginLine = 1024;

bool take(std::string_view& line, std::string_view start)
{
    if (!line.starts_with(start))
        return false;
    line.remove_prefix(start.size());
    return true;
}

// The digits are octal: 644 becomes 6, 52 and then 420.
unsigned int takeMode(std::string_view& line)
{
    unsigned int mode = 0;
    for (; !line.empty() && line.front() >= '0' && line.front() <= '9'; line.remove_prefix(1))
        mode = mode * 8 + (line.front() - '0');
    return mode;
}

ZuPtr<LineStream> linesOf(ZuStream* stream)
{
    return LineStream::create(stream, LineStream::skipsEmptyLines, bufferSize);
}

} // namespace

ZuPtr<UUDecodeArchive> UUDecodeArchive::create(ZU_ENCODE_TYPE type)
{
    if (type < ZU_ENCODE_UU_SPACE || type > ZU_ENCODE_XX)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<UUDecodeArchive>(type);
}

void* UUDecodeArchive::getInterface(unsigned int id)
{
    void* const part = partOf<UUDecodeArchive>(this, id);
    return part ? part : ExtractArchive::getInterface(id);
}

ZU_ARCHIVE_TYPE UUDecodeArchive::getArchiveType()
{
    return type_ == ZU_ENCODE_XX ? ZU_ARCHIVE_XX : ZU_ARCHIVE_UU;
}

bool UUDecodeArchive::readHeader(LineStream& lines, ZuStat& stat)
{
    char buffer[longestBeginLine];
    std::string_view line;
    do {
        line = {buffer, lines.read(buffer, sizeof buffer)};
        if (line.empty())
            return false;
    } while (!take(line, "begin"));
    // For "begin-base64 644 a.txt" the type changes to Base64, the mode is 420 and the name a.txt.
    if (take(line, "-base64"))
        type_ = ZU_ENCODE_UU_BASE64;
    if (!take(line, " "))
        return false;
    unsigned int const mode = takeMode(line);
    take(line, " ");
    if (line.empty())
        return false;
    stat.setName(ZuString(line.data(), line.size(), 0));
    stat.setAttributes(mode << 16);
    return true;
}

unsigned int UUDecodeArchive::readItem(ZuStream* archive, BaseArchiveItem& item)
{
    ZuPtr<LineStream> const lines = linesOf(archive);
    ZuStat stat;
    archive->getStat(&stat);
    if (!readHeader(*lines, stat))
        return ZuStatus::directoryNotLoaded;
    unsigned long long const textSize = stat.knows(ZuStatField::size) ? stat.getSize() : 0;
    // The size so far is that of the text; it mustn't pass for the size of the decoded file.
    stat.setUsageMask(0, ZuStatField::size);
    item.setStat(stat, 0);
    item.setCompressSize(textSize);
    if (isSequential()) {
        lines_ = lines;
        return 0;
    }
    // A second load needn't decode again.
    if (!size_)
        measure(*lines, item);
    item.setSize(*size_);
    return 0;
}

void UUDecodeArchive::measure(LineStream& lines, BaseArchiveItem& item)
{
    ZuPtr<DecodeStream> const decoder = DecodeStream::create(&lines, type_, bufferSize);
    ZuPtr<ProgressStream> const progress = loadContext_ ? ProgressStream::create(loadContext_, this) : nullptr;
    if (progress)
        progress->reset(nullptr, &item, ZU_PROGRESS_HASH, item.getCompressSize(), nullptr);
    unsigned long long size = 0;
    // Without a listener progress is null, and the bytes are only counted.
    zuStreamCopyTo(decoder, progress, zuCopyAll, &size);
    size_ = size;
    isWhole_ = decoder->isWhole();
    // The decoder has used up the first file by now, so the search begins behind it.
    if (hasAnotherFile(lines))
        loadStatus_ = ZuStatus::invalidTarget;
}

// Further files behind the first aren't listed, so they would be lost when the text is saved.
bool UUDecodeArchive::hasAnotherFile(LineStream& lines)
{
    ZU_ENCODE_TYPE const type = type_;
    ZuStat stat;
    // Prose can also begin a line with the word, but has no mode: "begin now" gives 0, "begin 644
    // b.txt" doesn't. Reading the line can set type_, which must stay that of the first file.
    bool const isThere = readHeader(lines, stat) && stat.getAttributes() != 0;
    type_ = type;
    return isThere;
}

bool UUDecodeArchive::loadDirectory(ZuArchiveContext* context)
{
    // readItem gets no context, so measure finds it in this field.
    loadContext_ = ownContext(context);
    bool const loaded = SingleItemReader::loadDirectory(context);
    loadContext_ = nullptr;
    return loaded;
}

ZuPtr<ZuStream> UUDecodeArchive::newDecoder(ZuStream* stored)
{
    ZuPtr<LineStream> lines = std::move(lines_);
    if (!isSequential()) {
        lines = linesOf(stored);
        ZuStat none;
        // Only to get past the begin line; what it says is known already.
        readHeader(*lines, none);
    }
    ZuPtr<DecodeStream> const decoder = DecodeStream::create(lines, type_, bufferSize);
    if (isSequential())
        decoder_ = decoder;
    return decoder;
}

// The text has no checksum, but an end, and lines that tell how long they are.
unsigned long long UUDecodeArchive::extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                                  ZuStream* target)
{
    unsigned long long const written = SingleItemReader::extractVerify(context, item, source, target);
    // decoder_ is set only for a sequential archive; otherwise measure has found out.
    bool const isWhole = decoder_ ? decoder_->isWhole() : isWhole_;
    if (ArchiveContext* const own = ownContext(context))
        own->notifyProgressResult(this, item, ZU_PROGRESS_CHECK_SUM, nullptr, isWhole ? 0 : +ZuStatus::wrongCheckValue);
    return written;
}
