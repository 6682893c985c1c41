// PPMd data decode to something, whatever they are: in bounded time, and within the model's memory.

#include <Brimcore/codecs/codec_library.h>
#include <Brimcore/foundation/exception.h>

#include <span>

namespace {

// The first bytes of the input choose the settings.
constexpr std::size_t settings = 2;

struct TooMuch {};

class Input final : public PPMDStream {
public:
    explicit Input(std::span<std::uint8_t const> data) : rest_(data) {}

    std::int32_t get() override
    {
        if (rest_.empty())
            return -1;
        std::uint8_t const byte = rest_.front();
        rest_ = rest_.subspan(1);
        return byte;
    }
    void put(std::int32_t) override {}
    std::int32_t read(void*, std::int32_t) override { return 0; }

private:
    std::span<std::uint8_t const> rest_;
};

class Output final : public PPMDStream {
public:
    std::int32_t get() override { return -1; }
    void put(std::int32_t) override
    {
        // Good predictions let a byte of input stand for hundreds.
        if (++size_ > 3'000'000)
            throw TooMuch();
    }
    std::int32_t read(void*, std::int32_t) override { return 0; }

private:
    std::size_t size_ = 0;
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    if (size < settings)
        return 0;
    Input input({data + settings, size - settings});
    Output output;
    MEM_CTX* const memory = StartSubAllocator(1);
    try {
        DecodeFile(memory, &output, &input, 2 + data[0] % 15, static_cast<MR_METHOD>(data[1] % 3));
    } catch (TooMuch const&) {
    } catch (ZuException const&) {
    }
    StopSubAllocator(memory);
    return 0;
}
