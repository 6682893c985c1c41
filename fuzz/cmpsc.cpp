// The header, the dictionary and the symbols of z/OS entries, read in pieces of any size.

#include "codecs/zos/cmpsc_extract_stream.h"
#include "helpers/test_stream.h"

#include <vector>

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    if (size == 0)
        return 0;
    ZuPtr<TestStream> const inner = new TestStream({reinterpret_cast<char const*>(data + 1), size - 1});
    ZuPtr<ZOS_CMPSCExtractStream> const stream = ZOS_CMPSCExtractStream::create(inner, 0);
    std::vector<char> piece(1 + data[0] * 4);
    try {
        while (stream->read(piece.data(), piece.size()) > 0) {
        }
    } catch (ZuException const&) {
    }
    return 0;
}
