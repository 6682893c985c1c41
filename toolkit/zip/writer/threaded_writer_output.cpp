#include "foundation/streams/temp_buffer_stream.h"
#include "zip/writer/threaded_writer.h"

namespace {

constexpr unsigned int buffersPerThread = 8;

// An output that wants a password or certificate mustn't be taken for an item that does.
unsigned int outputStatus(unsigned int status)
{
    constexpr unsigned int outputNeedsPassword = 1014, outputNeedsCertificate = 1015;
    return status == ZuStatus::passwordNeeded      ? outputNeedsPassword
           : status == ZuStatus::certificateNeeded ? outputNeedsCertificate
                                                   : status;
}

// What is being caught.
std::exception_ptr outputFailure()
try {
    throw;
} catch (ZuException const& failure) {
    unsigned int const status = outputStatus(failure.getStatus());
    return status == failure.getStatus() ? std::current_exception() : std::make_exception_ptr(ZuException(status));
} catch (...) {
    return std::current_exception();
}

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

void ZipCreateArchiveMT::fillPool()
{
    unsigned int const count = buffersPerThread * archiveOptions_->getThreadLimit();
    for (unsigned int i = 0; i < count; ++i)
        buffers_.push(TempBufferStream::create(archiveOptions_->getTempPath(), archiveOptions_->getThreadBufferSize()));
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
    measureLocalHeader(data);
    data.handedOver = true;
    finishedItems_.push(&data);
    writeFinishedItems();
}

// While one thread writes, the others only leave their items there and go on. A thread that does nothing else would
// have to be woken for each small item, which takes longer than writing it.
void ZipCreateArchiveMT::writeFinishedItems()
{
    // An item may come when the last one is written but the output not free yet.
    do {
        std::unique_lock const output(outputMutex_, std::try_to_lock);
        if (!output)
            return;
        ZuPtr<ZipCreateItemData> data;
        while (finishedItems_.tryPop(data)) {
            try {
                writeFinished(*data);
            } catch (ZuException const& failure) {
                fail(outputStatus(failure.getStatus()));
            } catch (std::bad_alloc const&) {
                fail(ZuStatus::outOfMemory);
            } catch (...) {
                fail(ZuStatus::foreignException);
            }
            data = nullptr;
        }
    } while (finishedItems_.hasElements());
}

void ZipCreateArchiveMT::writeFinished(ZipCreateItemData& data)
{
    writeMeasuredItem(data);
    data.buffer = nullptr;
    data.bufferLoan = nullptr;
}

void ZipCreateArchiveMT::withOutput(ZipCreateItemData& data, std::function<void()> const& write)
{
    std::exception_ptr failure;
    {
        std::lock_guard const lock(outputMutex_);
        // Whatever gave the archive up says more than that it is gone.
        if (!stream_)
            throw ZuException(status_ ? +status_ : ZuStatus::noOutput);
        try {
            write();
        } catch (...) {
            failure = outputFailure();
            // The data have to go before the next item stands behind them.
            takeBackData(data);
        }
    }
    // Whoever finished an item meanwhile found the output taken.
    writeFinishedItems();
    if (failure)
        std::rethrow_exception(failure);
}

void ZipCreateArchiveMT::fail(unsigned int status)
{
    unsigned int none = 0;
    status_.compare_exchange_strong(none, status);
    finishedItems_.abort();
    buffers_.abort();
}
