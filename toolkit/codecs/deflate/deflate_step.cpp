#include "codecs/deflate/deflate_encoder.h"

#include <algorithm>
#include <new>

namespace {

constexpr std::int32_t inputComplete = 2;

class DeflateSteps {
public:
    DeflateSteps(unsigned level, DeflateMethod method) : encoder_(level, method, nullptr, nullptr) {}

    std::int32_t step(zu_stream& stream, bool isInputComplete);

private:
    bool deliver(zu_stream& stream);
    void takeInput(zu_stream& stream);

    DeflateEncoder encoder_;
    std::size_t delivered_ = 0;
    bool isCompressing_ = false;
    bool isComplete_ = false;
};

// Answers whether the caller had room for all.
bool DeflateSteps::deliver(zu_stream& stream)
{
    auto const waiting = encoder_.output().waiting().subspan(delivered_);
    std::size_t const count = std::min<std::size_t>(waiting.size(), stream.avail_out);
    stream.next_out = std::copy_n(waiting.data(), count, stream.next_out);
    stream.avail_out -= count;
    stream.total_out += count;
    delivered_ += count;
    if (count < waiting.size())
        return false;
    encoder_.output().take();
    delivered_ = 0;
    return true;
}

void DeflateSteps::takeInput(zu_stream& stream)
{
    std::size_t const count = std::min<std::size_t>(stream.avail_in, encoder_.room().size());
    std::copy_n(stream.next_in, count, encoder_.room().data());
    encoder_.addInput(count);
    stream.next_in += count;
    stream.avail_in -= count;
    stream.total_in += count;
    isCompressing_ = encoder_.room().empty();
}

std::int32_t DeflateSteps::step(zu_stream& stream, bool isInputComplete)
{
    while (deliver(stream)) {
        if (isComplete_)
            return 1;
        if (isCompressing_) {
            // Without input at hand, the rest of the window isn't kept waiting for more.
            isCompressing_ = encoder_.compress() || (stream.avail_in == 0 && encoder_.hasData());
        } else if (stream.avail_in > 0) {
            takeInput(stream);
        } else if (isInputComplete) {
            isComplete_ = !encoder_.finish();
        } else {
            return 0;
        }
    }
    return 0;
}

} // namespace

std::int32_t zuDeflateStreamInit(zu_stream* stream, std::uint32_t level, std::int8_t isDeflate)
{
    if (!stream)
        return -1;
    if (!stream->zalloc || !stream->zfree)
        return -3;
    stream->state = stream->zalloc(stream->opaque, 1, sizeof(DeflateSteps));
    if (!stream->state)
        return -3;
    new (stream->state) DeflateSteps(level, isDeflate ? DeflateMethod::deflate : DeflateMethod::deflate64);
    return 0;
}

std::int32_t zuDeflateStream(zu_stream* stream, std::int32_t flush)
{
    if (!stream || !stream->next_in)
        return -1;
    if (!stream->state)
        return -2;
    return static_cast<DeflateSteps*>(stream->state)->step(*stream, flush == inputComplete);
}

std::int32_t zuDeflateStreamEnd(zu_stream* stream)
{
    if (!stream)
        return -1;
    if (stream->state)
        stream->zfree(stream->opaque, stream->state);
    stream->state = nullptr;
    return 0;
}
