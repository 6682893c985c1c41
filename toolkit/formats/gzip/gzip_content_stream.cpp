#include "formats/gzip/gzip_content_stream.h"

#include "archive/factory/tar_check_sum.h"
#include "codecs/kvd_streams/kvd_extract_stream.h"
#include "formats/gzip/gzip_archive_item.h"
#include "foundation/streams/buffer_window_stream.h"
#include "foundation/values/byte_order.h"

#include <algorithm>
#include <array>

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
    if (failure.getStatus() == ZuStatus::codecFailed && interfaceOf<CompressStream>(+member_)->isCutShort() && isCut())
        throw ZuException(ZuStatus::truncatedData);
    throw;
}

// Whether the file just ends too early. Damage may lead the decoder astray until there, too.
bool GZipContentStream::isCut()
{
    constexpr unsigned int shortest = 1 << 20, part = 8, sizeLength = 4;

    std::array<unsigned char, 32> end;
    if (window_->tell() < end.size())
        return true;
    window_->seek(-static_cast<long long>(end.size()), ZU_SEEK_CURRENT);
    readFully(window_, end.data(), end.size());
    // A download that makes room first leaves zeros where it has broken off.
    if (std::ranges::all_of(end, [](unsigned char byte) { return byte == 0; }))
        return false;
    // Behind damage, the file still ends with the size of the data: whole blocks of a TAR archive, and not far from
    // what was decoded. In front of a cut mostly stand zeros or ones, the codes for the gaps in headers.
    long long const missing = missingBytes(end.data() + end.size() - sizeLength);
    long long const total = normalBytes_ + missing;
    return total <= 0 || total % tarBlockSize != 0 ||
           std::abs(missing) >= shortest + static_cast<long long>(normalBytes_ / part);
}

// By the size at the end of a member; less than 0 when there are too many.
long long GZipContentStream::missingBytes(unsigned char const* size)
{
    auto const decoded = static_cast<std::uint32_t>(interfaceOf<CompressStream>(+member_)->getNormalBytes());
    return static_cast<std::int32_t>(loadLittleEndian<std::uint32_t>(size) - decoded);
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
    constexpr unsigned int sumSize = 4, smallestPiece = 64;

    unsigned char trailer[8];
    unsigned int const size = readFully(window_, trailer, sizeof trailer);
    if (size >= sumSize && loadLittleEndian<std::uint32_t>(trailer) != hash_->getCheckSum(ZU_HASH_CRC32)) {
        // A piece that is missing pushes all headers behind it out of a TAR archive's blocks: so it is behind those
        // that can be read. Other damage may be anywhere, but changes the size by a few bytes at most.
        long long const missing = size == sizeof trailer ? missingBytes(trailer + sumSize) : 0;
        return missing >= smallestPiece && missing % tarBlockSize != 0 ? ZuStatus::damagedData
                                                                       : ZuStatus::wrongCheckValue;
    }
    // Where a file ends before, further members may be missing.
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
