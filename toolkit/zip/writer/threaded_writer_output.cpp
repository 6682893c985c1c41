#include "foundation/streams/temp_buffer_stream.h"
#include "zip/writer/threaded_writer.h"

namespace {

constexpr unsigned int buffersPerThread = 8;

} // namespace

// Brings the buffer back, emptied, whatever became of its item.
class ZipCreateArchiveMT::BufferLoan : public ZuCounted<ZuObject> {
public:
    BufferLoan(BufferPool& pool, ZuStream* buffer) : pool_(pool), buffer_(buffer) {}
    ~BufferLoan() override
    {
        try {
            buffer_->close();
            pool_.push(buffer_);
        } catch (...) {
            // Nobody may wait for a buffer that doesn't come back.
            pool_.abort();
        }
    }

    void* getInterface(unsigned int) override { return nullptr; }

private:
    BufferPool& pool_;
    ZuPtr<ZuStream> buffer_;
};

void ZipCreateArchiveMT::startOutput()
{
    unsigned int const count = buffersPerThread * archiveOptions_->getThreadLimit();
    for (unsigned int i = 0; i < count; ++i)
        buffers_.push(TempBufferStream::create(archiveOptions_->getTempPath(), archiveOptions_->getThreadBufferSize()));
    output_.start([this] { doOutputThread(); });
}

void ZipCreateArchiveMT::openBuffer(ZipCreateItemData& data)
{
    data.bufferLoan = nullptr;
    ZuPtr<ZuStream> buffer;
    if (!buffers_.pop(buffer))
        throw ZuException(status_ ? +status_ : ZuStatus::outOfMemory);
    data.buffer = buffer;
    data.bufferLoan = makeObject<BufferLoan>(buffers_, buffer);
}

void ZipCreateArchiveMT::writeItem(ZipCreateItemData& data)
{
    // The codec stays with this thread.
    data.hashStream = nullptr;
    data.encryptStream = nullptr;
    if (data.compressStream)
        data.compressStream->letGo();
    data.compressStream = nullptr;
    data.handedOver = true;
    outputQueue_.push(&data);
}

void ZipCreateArchiveMT::doOutputThread()
{
    ZuPtr<ZipCreateItemData> data;
    while (outputQueue_.pop(data)) {
        try {
            writeFinished(*data);
        } catch (ZuException const& failure) {
            fail(failure.getStatus());
        } catch (std::bad_alloc const&) {
            fail(ZuStatus::outOfMemory);
        } catch (...) {
            fail(ZuStatus::foreignException);
        }
        data = nullptr;
    }
}

void ZipCreateArchiveMT::writeFinished(ZipCreateItemData& data)
{
    {
        std::lock_guard const lock(outputMutex_);
        {
            // The path in it comes from the tree.
            std::lock_guard const tree(writerMutex_);
            writeLocalHeader(data);
        }
        if (data.buffer)
            copyBuffer(data);
    }
    data.buffer = nullptr;
    data.bufferLoan = nullptr;
}

void ZipCreateArchiveMT::withOutput(ZipCreateItemData& data, std::function<void()> const& write)
{
    std::lock_guard const lock(outputMutex_);
    if (!stream_)
        throw ZuException(ZuStatus::noOutput);
    try {
        write();
    } catch (...) {
        // Before the next item stands behind it.
        takeBackData(data);
        throw;
    }
}

void ZipCreateArchiveMT::fail(unsigned int status)
{
    unsigned int none = 0;
    status_.compare_exchange_strong(none, status);
    outputQueue_.abort();
    buffers_.abort();
}

void ZipCreateArchiveMT::joinOutput()
{
    std::lock_guard const end(endMutex_);
    output_.join();
}
