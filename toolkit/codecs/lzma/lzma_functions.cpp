// ZIP keeps LZMA data behind a head of its own: a version, and the properties that the decoder needs.

#include <Brimcore/codecs/codec_library.h>

#include <lzma.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>
#include <span>

namespace {

enum Result : std::int32_t { success = 0, refused = 2, failed = 3, noHead = 7, noMemory = 8 };

constexpr unsigned int propertiesSize = 5;
constexpr std::array<std::uint8_t, 4> versionAndSize = {4, 65, propertiesSize, 0};
constexpr std::uint32_t smallestDictionary = 4096;
constexpr std::uint64_t unknownSize = ~std::uint64_t{0};

class Coder {
public:
    Coder() = default;
    Coder(Coder const&) = delete;
    Coder& operator=(Coder const&) = delete;
    ~Coder() { lzma_end(&stream_); }

    lzma_stream* get() { return &stream_; }

    // From the first read to the end of the data, or up to the size of what is written.
    Result run(zu_read_func* read, zu_write_func* write, void* readParameter, void* writeParameter,
               std::uint64_t size = unknownSize);

private:
    lzma_stream stream_ = LZMA_STREAM_INIT;
    std::array<std::uint8_t, 32 * 1024> input_;
    std::array<std::uint8_t, 32 * 1024> output_;
};

Result Coder::run(zu_read_func* read, zu_write_func* write, void* readParameter, void* writeParameter,
                  std::uint64_t size)
{
    lzma_action action = LZMA_RUN;
    for (std::uint64_t left = size; left > 0;) {
        if (stream_.avail_in == 0 && action == LZMA_RUN) {
            stream_.next_in = input_.data();
            stream_.avail_in = read(input_.data(), input_.size(), readParameter);
            if (stream_.avail_in == 0)
                action = LZMA_FINISH;
        }
        std::size_t const room = std::min<std::uint64_t>(output_.size(), left);
        stream_.next_out = output_.data();
        stream_.avail_out = room;
        lzma_ret const answer = lzma_code(&stream_, action);
        if (std::uint32_t const count = room - stream_.avail_out) {
            write(output_.data(), count, writeParameter);
            left -= count;
        }
        if (answer == LZMA_STREAM_END)
            return size == unknownSize || left == 0 ? success : failed;
        if (answer != LZMA_OK)
            return answer == LZMA_MEM_ERROR ? noMemory : failed;
    }
    return success;
}

bool readHead(zu_read_func* read, void* parameter, std::span<std::uint8_t> head)
{
    while (!head.empty()) {
        std::uint32_t const size = read(head.data(), head.size(), parameter);
        if (size == 0)
            return false;
        head = head.subspan(size);
    }
    return true;
}

} // namespace

std::int32_t zuLZMA(zu_read_func* read, zu_write_func* write, void* readParameter, void* writeParameter,
                    std::uint32_t level, std::uint32_t option, std::uint32_t dictionarySize)
{
    // From here on longer contexts for literals pay off.
    constexpr std::uint32_t largeDictionary = 12 << 20;

    lzma_options_lzma options = {};
    options.dict_size = std::max(dictionarySize, smallestDictionary);
    options.lc = dictionarySize > largeDictionary ? 4 : 3;
    options.lp = 0;
    options.pb = 2;
    options.mode = level & 1 ? LZMA_MODE_NORMAL : LZMA_MODE_FAST;
    options.nice_len = 128;
    options.mf = LZMA_MF_BT4;
    options.ext_flags = option & 1 ? 0 : LZMA_LZMA1EXT_ALLOW_EOPM;
    lzma_filter const filters[] = {{LZMA_FILTER_LZMA1EXT, &options}, {LZMA_VLI_UNKNOWN, nullptr}};

    std::array<std::uint8_t, versionAndSize.size() + propertiesSize> head;
    std::uint8_t* const properties = std::ranges::copy(versionAndSize, head.data()).out;
    Coder encoder;
    if (lzma_ret const answer = lzma_raw_encoder(encoder.get(), filters); answer != LZMA_OK)
        return answer == LZMA_MEM_ERROR ? noMemory : refused;
    if (lzma_properties_encode(filters, properties) != LZMA_OK)
        return refused;
    write(head.data(), head.size(), writeParameter);
    return encoder.run(read, write, readParameter, writeParameter);
}

std::int32_t zuLZMAExtract(zu_read_func* read, zu_write_func* write, void* readParameter, void* writeParameter,
                           std::uint64_t size)
{
    std::array<std::uint8_t, versionAndSize.size() + propertiesSize> head;
    if (!readHead(read, readParameter, head) || head[2] != propertiesSize || head[3] != 0)
        return noHead;
    // Data of known size may have an end mark or not. liblzma can find out by itself, but takes good data for damaged
    // ones when the mark lies across two pieces of input: so it isn't told the size, and stopped there.
    lzma_filter filters[] = {{LZMA_FILTER_LZMA1, nullptr}, {LZMA_VLI_UNKNOWN, nullptr}};
    if (lzma_properties_decode(filters, nullptr, &head[versionAndSize.size()], propertiesSize) != LZMA_OK)
        return refused;
    std::unique_ptr<void, decltype(&std::free)> const owner(filters[0].options, &std::free);
    // The data may ask for gigabytes, but nothing refers to what lies before their start.
    std::uint32_t& dictionary = static_cast<lzma_options_lzma*>(filters[0].options)->dict_size;
    dictionary = std::max<std::uint64_t>(std::min<std::uint64_t>(dictionary, size), smallestDictionary);
    Coder decoder;
    if (lzma_ret const answer = lzma_raw_decoder(decoder.get(), filters); answer != LZMA_OK)
        return answer == LZMA_MEM_ERROR ? noMemory : refused;
    return decoder.run(read, write, readParameter, writeParameter, size);
}
