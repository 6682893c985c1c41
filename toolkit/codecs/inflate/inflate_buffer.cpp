/*
 * Runs InflateDecoder inside memory that the caller provides, behind plain functions. The work
 * area holds one BufferInflate, which fetches input through a callback into its own buffer and
 * passes it to the decoder. zuinflate builds that object and pushes all output to a write
 * callback; zuinflate_reset only builds it, and has to come before zuinflate_read, zuinflate_error
 * and zuinflate_unused, which go on with its state.
 */
#include "codecs/decoder_buffer.h"
#include "codecs/inflate/inflate_decoder.h"

#include <Brimcore/codecs/codec_library.h>

#include <algorithm>
#include <new>

namespace {

using Stop = InflateDecoder::Stop;

// What the work area holds.
class BufferInflate {
public:
    BufferInflate(zu_read_func* read, void* parameter, bool isDeflate, bool handsOut)
        : read_(read), parameter_(parameter), handsOut_(handsOut)
    {
        decoder_.start(!isDeflate);
    }

    std::int32_t writeAll(zu_write_func* write);
    std::uint32_t read(std::uint8_t* target, std::uint32_t size);

    std::int32_t failure() const;
    std::span<std::uint8_t const> unused() const;

private:
    // False when there is nothing more, because the data are over or damaged.
    bool decodeMore();
    bool refill();
    // What stands before a fault is not handed out.
    bool hasOutput() const { return (stop_ == Stop::halfDone || stop_ == Stop::finished) && decoder_.hasOutput(); }

    zu_read_func* read_;
    void* parameter_;
    std::span<std::uint8_t const> input_;
    Stop stop_ = Stop::needsInput;
    bool handsOut_;
    bool sawInput_ = false;
    bool inputEnded_ = false;
    InflateDecoder decoder_;
    std::uint8_t buffer_[decoderBufferSize];
};

bool BufferInflate::refill()
{
    if (inputEnded_)
        return false;
    // The old input can be overwritten: the decoder asks for more only when it has taken in every
    // byte. An empty answer is remembered as the end, and the callback isn't called again.
    input_ = {buffer_, read_(buffer_, sizeof buffer_, parameter_)};
    inputEnded_ = input_.empty();
    sawInput_ |= !inputEnded_;
    return !inputEnded_;
}

bool BufferInflate::decodeMore()
{
    // The decoder would report the same end again and again, and writeAll would never leave its
    // loop.
    if (stop_ == Stop::finished)
        return false;
    // The first round has no input yet, so the decoder stops at once and refill brings the first
    // bytes.
    do
        stop_ = decoder_.decode(input_);
    while (stop_ == Stop::needsInput && refill());
    return stop_ == Stop::halfDone || stop_ == Stop::finished;
}

std::int32_t BufferInflate::failure() const
{
    // Data that end too early look like a code without its last bits. No data at all are fine.
    if (stop_ == Stop::needsInput && inputEnded_ && sawInput_)
        return static_cast<std::int32_t>(InflateDecoder::Damage::code);
    return static_cast<std::int32_t>(decoder_.damage());
}

std::int32_t BufferInflate::writeAll(zu_write_func* write)
{
    while (decodeMore()) {
        auto const output = decoder_.takeOutput();
        write(output.data(), output.size(), parameter_);
    }
    return failure();
}

std::uint32_t BufferInflate::read(std::uint8_t* target, std::uint32_t size)
{
    std::uint32_t copied = 0;
    while (copied < size) {
        // Output has to be taken before decoding goes on, since the decoder forgets the rest of a
        // full half when it begins the next.
        if (!hasOutput() && !decodeMore())
            break;
        // What goes beyond the limit stays for the next call. If 10 bytes are wanted and 6 are
        // there, the next round takes at most 4.
        auto const output = decoder_.takeOutput(size - copied);
        std::copy_n(output.data(), output.size(), target + copied);
        copied += output.size();
    }
    return copied;
}

std::span<std::uint8_t const> BufferInflate::unused() const
{
    // Behind the end, input_ is what the decoder handed back untouched. It counts only once the
    // last output was taken, and it points into buffer_, so a reset ends its use.
    bool const isOver = handsOut_ && stop_ == Stop::finished && !decoder_.hasOutput();
    return isOver ? input_ : std::span<std::uint8_t const>();
}

BufferInflate& in(void* workArea)
{
    // The caller's pointer is older than the object that placement new put there; launder makes it
    // point to that object.
    return *std::launder(static_cast<BufferInflate*>(workArea));
}

} // namespace

std::uint32_t zuGetInflateBufferSize()
{
    return sizeof(BufferInflate);
}

std::int32_t zuinflate(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter,
                       std::int32_t isDeflate)
{
    // A new start builds over the old object without destroying it, so BufferInflate must hold
    // nothing that needs a destructor.
    return (new (workArea) BufferInflate(read, parameter, isDeflate, false))->writeAll(write);
}

std::uint32_t zuinflate_reset(zu_read_func* read, void* workArea, void* parameter, std::int32_t isDeflate)
{
    new (workArea) BufferInflate(read, parameter, isDeflate, true);
    return 0;
}

std::uint32_t zuinflate_read(void* workArea, void* buffer, std::uint32_t size)
{
    return workArea && buffer ? in(workArea).read(static_cast<std::uint8_t*>(buffer), size) : 0;
}

std::int32_t zuinflate_error(void* workArea)
{
    return workArea ? in(workArea).failure() : -1;
}

std::int32_t zuinflate_unused(void* workArea, std::uint8_t const** first)
{
    auto const unused = workArea ? in(workArea).unused() : std::span<std::uint8_t const>();
    if (first)
        *first = unused.empty() ? nullptr : unused.data();
    return unused.size();
}
