// The text decoders have to get through anything, and to give the same bytes in pieces of any size.

#include <Brimcore/foundation/text_encoding.h>

#include <cstdlib>
#include <vector>

namespace {

std::vector<std::uint8_t> decode(std::vector<std::uint8_t>& text, ZU_ENCODE_TYPE type, unsigned int piece)
{
    ZuPtr<ZuStream> const decoder = zuCreateDecodeStream(zuCreateMemoryStream(text.data(), text.size()), type, 100);
    std::vector<std::uint8_t> data;
    // The count starts at 1 just to enter the loop. Each round adds room for a piece and cuts it
    // back to what was read; a read of 0 ends it. An exception from read isn't caught, and so ends
    // the run as a failure.
    for (unsigned int count = 1; count > 0;) {
        std::size_t const size = data.size();
        data.resize(size + piece);
        count = decoder->read(data.data() + size, piece);
        data.resize(size + count);
    }
    try {
        decoder->close();
    } catch (ZuException const& e) {
        // Arbitrary text may well fail its check value; any other status from close counts as an
        // error.
        if (e.getStatus() != ZuStatus::wrongCheckValue)
            std::abort();
    }
    return data;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    if (size < 3)
        return 0;
    auto const type = static_cast<ZU_ENCODE_TYPE>(data[0] % 10);
    std::vector<std::uint8_t> text(data + 2, data + size);
    // The piece is 1 to 256 bytes, never 0, which would end the loop at once.
    if (decode(text, type, 1 + data[1]) != decode(text, type, 10'000))
        std::abort();
    return 0;
}
