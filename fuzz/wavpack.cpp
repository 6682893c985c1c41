#include "codecs/wavpack/wavpack_extract_stream.h"
#include "helpers/test_stream.h"

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    ZuPtr<TestStream> const inner = new TestStream({reinterpret_cast<char const*>(data), size});
    ZuPtr<WavPackExtractStream> const stream = WavPackExtractStream::create(inner, 0);
    try {
        // Silence takes no room: a few bytes can stand for hours of it.
        stream->copyTo(nullptr, 3'000'000, nullptr, nullptr);
    } catch (ZuException const&) {
    }
    return 0;
}
