// The base of all codec streams. By itself it is the codec of stored data, which pass through unchanged.

#pragma once

#include <Brimcore/codecs/compress_stream.h>

#include <exception>
#include <optional>

class CompressStream : public ZuCounted<ZuCompressStream> {
public:
    // The level of codecs that have none.
    static constexpr unsigned short noLevel = 0xFFFF;

    static ZuPtr<ZuCompressStream> create(ZuStream* stream, bool compress);
    // The stream for a method and direction; see zuCreateCompressStream.
    static ZuPtr<ZuCompressStream> create(ZuSession* session, ZuStream* stream, bool compress,
                                          ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options,
                                          unsigned int bufferSize);

    explicit CompressStream(bool compressing) : compressing_(compressing) {}

    void* getInterface(unsigned int id) override;

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    void flush() override;
    // Tells the bytes produced so far, and goes back to the start where the inner stream can; nothing else.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    bool isOpen() override { return stream_; }
    void close() override;
    bool setSize(unsigned long long size) override;
    unsigned int getStat(ZuStat* stat) override;
    bool reserve(unsigned int size, unsigned int flags) override;

    // How many data will be written, as far as anybody knows: codecs that have only copyFrom take them piece by piece
    // from then on.
    virtual void expectData(unsigned long long /*size*/) {}

    // Where the compressed data are; null once it is closed.
    ZuStream* getInnerStream() const { return stream_; }

    // Leaves the data unfinished, without writing any more of them. reset puts the codec to use again.
    void letGo() { CompressStream::close(); }

    // For streams whose codec has no status of its own for this: it wanted more than the inner stream had.
    bool isCutShort() const { return inputDone_ && !isOver_; }

    // How many bytes from the start have passed checksums on the way. Nothing where the codec has none before its end.
    virtual std::optional<unsigned long long> getCheckedBytes() { return std::nullopt; }

    void reset(ZuStream* stream, unsigned short level, unsigned short options) override;
    bool isCompressing() override { return compressing_; }
    unsigned long long getCompressBytes() override { return compressBytes_; }
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_STORE; }
    float getCompressRatio() override;
    unsigned long long getNormalBytes() override { return normalBytes_; }

protected:
    // Called by reset and by close. A codec sets itself up in the first, and marks itself as running.
    virtual void algorithmStart() { running_ = true; }
    virtual void algorithmEnd() { running_ = inputDone_ = false; }

    void requireOpen() const;
    // The level that was asked for, brought into the range of the method.
    unsigned short usableLevel();
    // Decoders read too far: an inner stream that can seek takes back what lies behind the compressed data.
    void giveBack(unsigned int unused);
    // For the destructors of compressors. Whoever wants to know of failures calls close.
    void closeQuietly() noexcept;

    // The callbacks for codecs that take their input from the inner stream, or give their output to it; the parameter
    // is the CompressStream. No exception may pass through a codec: the first failure is kept, nothing is read or
    // written from then on, and once the codec has returned throwKeptFailure throws it. Only reset forgets it, so that
    // a stream with a gap can't end in success.
    static std::uint32_t readCompressed(void* buffer, std::uint32_t size, void* compressStream);
    static std::uint32_t writeCompressed(void const* data, std::uint32_t size, void* compressStream);
    void throwKeptFailure() const;

    // For callbacks of other kinds: does the action unless something has failed before.
    template <class Action>
    void keepFailure(Action action) noexcept
    {
        if (failure_)
            return;
        try {
            action();
        } catch (ZuException const&) {
            failure_ = std::current_exception();
        } catch (...) {
            failure_ = std::make_exception_ptr(ZuException(ZuStatus::foreignException));
        }
    }

    ZuPtr<ZuStream> stream_;
    unsigned short level_ = 0;
    unsigned short options_ = 0;
    bool running_ = false;
    // The inner stream has ended.
    bool inputDone_ = false;
    // A decoder has given all its data. It reads ahead, so its inner stream may have ended long before.
    bool isOver_ = false;
    unsigned long long compressBytes_ = 0;
    unsigned long long normalBytes_ = 0;

private:
    bool const compressing_;
    std::exception_ptr failure_;
    unsigned long long startPosition_ = 0;
    unsigned int startSegment_ = 0;
};
