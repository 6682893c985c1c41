#include "zip/reader/record_length_stream.h"

#include "foundation/values/byte_order.h"

#include <algorithm>
#include <string_view>

namespace {

// The line ends by their ZU_EOL; those of EBCDIC have numbers of their own.
constexpr std::string_view lineEnds[] = {"", "\r\n", "\r", "\n", "\r", "\x15", "\x25", "\r\x25", "\x25\r", "\r\x15"};

} // namespace

ZipRecordLenStream::ZipRecordLenStream(ZuStream* parent, ZU_EOL mode) : FilteredStream(parent), mode_(mode) {}

void ZipRecordLenStream::writeLineEnd()
{
    std::string_view const lineEnd = static_cast<std::size_t>(mode_) < std::size(lineEnds) ? lineEnds[mode_] : "";
    if (!lineEnd.empty())
        writeAll(lineEnd.data(), lineEnd.size());
}

unsigned int ZipRecordLenStream::write(void const* buffer, unsigned int size)
{
    openParent();
    auto const* from = static_cast<unsigned char const*>(buffer);
    for (unsigned int left = size; left > 0;) {
        if (recordLeft_ > 0) {
            unsigned int const part = std::min(left, recordLeft_);
            writeAll(from, part);
            recordLeft_ -= part;
            from += part;
            left -= part;
            continue;
        }
        // The last record of the text stays without an end.
        if (lengthBytes_ == lengthField_.size()) {
            writeLineEnd();
            lengthBytes_ = 0;
        }
        lengthField_[lengthBytes_++] = *from++;
        --left;
        if (lengthBytes_ == lengthField_.size())
            recordLeft_ = loadLittleEndian<std::uint32_t>(lengthField_.data());
    }
    return size;
}
