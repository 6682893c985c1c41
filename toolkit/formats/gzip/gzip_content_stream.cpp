#include "formats/gzip/gzip_content_stream.h"

#include "codecs/kvd_streams/kvd_extract_stream.h"
#include "formats/gzip/gzip_archive_item.h"
#include "foundation/streams/buffer_window_stream.h"
#include "foundation/values/record_fields.h"

namespace {

constexpr unsigned int windowSize = 65536;
constexpr unsigned int codecBufferSize = 32768;

} // namespace

ZuPtr<GZipContentStream> GZipContentStream::create(ZuStream* stream, Damage damage)
{
    ZuPtr<GZipContentStream> const content = makeObject<GZipContentStream>(damage);
    content->reset(stream, noLevel, 0);
    return content;
}

ZU_COMPRESS_METHOD GZipContentStream::getCompressMethodID()
{
    return ZU_METHOD_DEFLATE;
}

void GZipContentStream::algorithmStart()
{
    window_ = BufferWindowStream::create(stream_, windowSize);
    checkResult_ = 0;
    startMember();
    CompressStream::algorithmStart();
}

void GZipContentStream::algorithmEnd()
{
    member_ = window_ = nullptr;
    CompressStream::algorithmEnd();
}

void GZipContentStream::startMember()
{
    member_ = KVDExtractStream::create(window_, ZU_METHOD_DEFLATE, codecBufferSize);
    hash_ = HashStream::create(nullptr, nullptr, ZU_HASH_CRC32);
}

unsigned int GZipContentStream::read(void* buffer, unsigned int size)
{
    requireOpen();
    unsigned int count = 0;
    while (size != 0 && !isOver_ && (count = readMember(buffer, size)) == 0)
        isOver_ = !goToNextMember();
    if (count != 0)
        hash_->write(buffer, count);
    else if (damage_ == Damage::thrown && checkResult_ != 0)
        throw ZuException(checkResult_);
    normalBytes_ += count;
    compressBytes_ = window_->tell();
    return count;
}

// Who reads an archive in these data can use all in front of a cut, but not what stands shortly before damage.
unsigned int GZipContentStream::readMember(void* buffer, unsigned int size)
try {
    return member_->read(buffer, size);
} catch (ZuException const& failure) {
    if (failure.getStatus() == ZuStatus::codecFailed && interfaceOf<CompressStream>(+member_)->isCutShort() &&
        !hasTrailer())
        throw ZuException(ZuStatus::truncatedData);
    throw;
}

// Damage may lead the decoder astray until the file ends. But that end is still the size of the data, which can't be
// far from what was decoded.
bool GZipContentStream::hasTrailer()
{
    constexpr unsigned int shortest = 1 << 20, part = 8;

    if (!(stream_->getStat(nullptr) & ZuStreamState::canSeek))
        return true;
    unsigned long long const position = stream_->tell();
    unsigned char end[4];
    stream_->seek(-static_cast<long long>(sizeof end), ZU_SEEK_END);
    bool const isThere = readFully(stream_, end, sizeof end) == sizeof end;
    stream_->seek(position, ZU_SEEK_BEGIN);
    unsigned long long const decoded = interfaceOf<CompressStream>(+member_)->getNormalBytes();
    auto const difference = static_cast<std::int32_t>(FieldReader(end, sizeof end, 0).take<std::uint32_t>() -
                                                      static_cast<std::uint32_t>(decoded));
    return isThere && std::abs(static_cast<long long>(difference)) < shortest + static_cast<long long>(decoded / part);
}

bool GZipContentStream::goToNextMember()
{
    checkResult_ = checkTrailer();
    if (checkResult_ != 0 || !isAtMember())
        return false;
    if (GZipArchiveItem::create()->readHeader(window_, 0, false) != 0) {
        checkResult_ = ZuStatus::truncatedData;
        return false;
    }
    startMember();
    return true;
}

unsigned int GZipContentStream::checkTrailer()
{
    constexpr unsigned int sumSize = 4;
    // The size behind the sum doesn't matter, but where a file ends before, further members may be missing.
    unsigned char trailer[8];
    unsigned int const size = readFully(window_, trailer, sizeof trailer);
    if (size >= sumSize && FieldReader(trailer, sumSize, 0).take<std::uint32_t>() != hash_->getCheckSum(ZU_HASH_CRC32))
        return ZuStatus::wrongCheckValue;
    return size < sizeof trailer ? +ZuStatus::truncatedData : 0;
}

// Tapes and careless tools leave other bytes behind the last member, which mean nothing. But where a member begins, a
// file that ends in its header is cut short.
bool GZipContentStream::isAtMember()
{
    unsigned char mark[2];
    unsigned int const size = readFully(window_, mark, sizeof mark);
    window_->seek(-static_cast<int>(size), ZU_SEEK_CURRENT);
    return size > 0 && mark[0] == 0x1F && (size < sizeof mark || mark[1] == 0x8B);
}
