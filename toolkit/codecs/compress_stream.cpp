/*
 * Passes stored data through unchanged and does the bookkeeping that codec streams build on: the
 * inner stream, where it started, the byte counters and the first failure. reset begins a run with
 * algorithmStart; close or another reset ends it with algorithmEnd. Codecs that call back for
 * their input or output use readCompressed and writeCompressed, which keep an exception until
 * throwKeptFailure can throw it outside the codec.
 */
#include "codecs/compress_stream.h"

namespace {

using namespace ZuStreamState;

// The compressed side can't be reached from the plain one.
constexpr unsigned int lostByCompressing = readable | canSeek | segmented | resizable | readAccess;
constexpr unsigned int lostByExtracting = writable | canSeek | segmented | resizable;

} // namespace

ZuPtr<ZuCompressStream> CompressStream::create(ZuStream* stream, bool compress)
{
    ZuPtr<CompressStream> const result = makeObject<CompressStream>(compress);
    // reset calls the virtual algorithmStart, so it has to wait until the object is complete.
    result->reset(stream, noLevel, 0);
    return result;
}

void* CompressStream::getInterface(unsigned int id)
{
    return partOf<ZuCompressStream, ZuStream, CompressStream>(this, id);
}

void CompressStream::requireOpen() const
{
    if (!stream_)
        throw ZuException(ZuStatus::notOpen);
}

unsigned short CompressStream::usableLevel()
{
    // A temporary ZuCompressMethod does the work: for Deflate, 12 comes back as 9 and 0 as 5.
    ZuCompressMethod method;
    method.setMethod(getCompressMethodID(), level_, options_);
    return method.getLevel();
}

void CompressStream::giveBack(unsigned int unused)
{
    // The cast comes before the minus, since negating an unsigned 100 would give a huge step
    // forward instead of -100.
    if (unused != 0 && (stream_->getStat(nullptr) & canSeek))
        stream_->seek(-static_cast<long long>(unused), ZU_SEEK_CURRENT);
}

void CompressStream::closeQuietly() noexcept
{
    try {
        close();
    } catch (...) {
    }
}

unsigned int CompressStream::read(void* buffer, unsigned int size)
{
    requireOpen();
    if (compressing_)
        throw ZuException(ZuStatus::cannotRead);
    unsigned int const count = stream_->read(buffer, size);
    compressBytes_ += count;
    normalBytes_ += count;
    return count;
}

unsigned int CompressStream::write(void const* buffer, unsigned int size)
{
    requireOpen();
    if (!compressing_)
        throw ZuException(ZuStatus::cannotWrite);
    if (stream_->write(buffer, size) < size)
        throw ZuException(ZuStatus::shortWrite);
    compressBytes_ += size;
    normalBytes_ += size;
    return size;
}

void CompressStream::flush()
{
    requireOpen();
    stream_->flush();
}

unsigned long long CompressStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    requireOpen();
    bool const isHere = segment == 0 || segment == zuCurrentSegment;
    if (isHere && offset == 0 && origin == ZU_SEEK_CURRENT)
        return compressing_ ? compressBytes_ : normalBytes_;
    if (!isHere || offset != 0 || origin != ZU_SEEK_BEGIN || !(stream_->getStat(nullptr) & canRewind))
        throw ZuException(ZuStatus::cannotSeek);
    // The inner stream must go back first, because reset takes its current position as the new
    // start.
    stream_->seek(startPosition_, ZU_SEEK_BEGIN, startSegment_);
    reset(stream_, level_, options_);
    return 0;
}

void CompressStream::close()
{
    // algorithmEnd may still need the inner stream, so that is released last.
    if (running_)
        algorithmEnd();
    stream_ = nullptr;
}

bool CompressStream::setSize(unsigned long long)
{
    throw ZuException(ZuStatus::cannotResize);
}

bool CompressStream::reserve(unsigned int, unsigned int)
{
    throw ZuException(ZuStatus::cannotResize);
}

unsigned int CompressStream::getStat(ZuStat* stat)
{
    requireOpen();
    unsigned int const state = stream_->getStat(stat) & ~(compressing_ ? lostByCompressing : lostByExtracting);
    // Compressors and stored data take atEnd from the inner stream. A decoder may have read that
    // to its end and still hold output, so there isOver_ decides.
    if (compressing_ || getCompressMethodID() == ZU_METHOD_STORE)
        return state;
    return isOver_ ? state | atEnd : state & ~atEnd;
}

void CompressStream::reset(ZuStream* stream, unsigned short level, unsigned short options)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    if (running_)
        algorithmEnd();
    inputDone_ = isOver_ = false;
    failure_ = nullptr;
    stream_ = stream;
    // Noted before algorithmStart, which may already move the inner stream, so that seek can come
    // back to here.
    startPosition_ = stream->tell();
    startSegment_ = stream->getSegment();
    level_ = level;
    options_ = options;
    compressBytes_ = 0;
    normalBytes_ = 0;
    algorithmStart();
}

float CompressStream::getCompressRatio()
{
    auto const normal = static_cast<float>(static_cast<long long>(normalBytes_));
    auto const compressed = static_cast<float>(static_cast<long long>(compressBytes_));
    // The share that was saved, in percent: 200 bytes packed into 50 give 75, and data that grew
    // give a negative number.
    return (normal - compressed) / normal * 100;
}

std::uint32_t CompressStream::readCompressed(void* buffer, std::uint32_t size, void* compressStream)
{
    auto& self = *static_cast<CompressStream*>(compressStream);
    std::uint32_t count = 0;
    if (!self.inputDone_)
        self.keepFailure([&] { count = self.stream_->read(buffer, size); });
    // A failed read leaves count at 0, which looks to the codec like the end of the input. From
    // then on the inner stream isn't asked again.
    self.inputDone_ = count == 0;
    self.compressBytes_ += count;
    return count;
}

std::uint32_t CompressStream::writeCompressed(void const* data, std::uint32_t size, void* compressStream)
{
    auto& self = *static_cast<CompressStream*>(compressStream);
    std::uint32_t count = 0;
    self.keepFailure([&] {
        count = self.stream_->write(data, size);
        // Counts even a partial write before it becomes a failure. Later calls write nothing and
        // answer 0.
        self.compressBytes_ += count;
        if (count < size)
            throw ZuException(ZuStatus::shortWrite);
    });
    return count;
}

void CompressStream::throwKeptFailure() const
{
    if (failure_)
        std::rethrow_exception(failure_);
}
