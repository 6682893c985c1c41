/*
 * Writes one file as UU, XX or Base64 text. writeHead gives the begin line, TextEncoder the
 * encoded data in place of a compressor, and writeTail the end line; all three write to the
 * archive's stream, so they must come in this order. UUDecodeArchive reads the result back.
 */
#include "formats/encoded_text/uu_encode_archive.h"

#include "codecs/push_compress_stream.h"
#include "formats/encoded_text/uu_decode_archive.h"
#include "foundation/text_streams/encode_stream.h"

#include <Brimcore/foundation/text_conversion.h>

#include <cstdio>

namespace {

constexpr unsigned int bufferSize = 4096;
// Readers have room for so much.
constexpr std::size_t longestBeginLine = 1023;

// The encoding in the place of a codec.
class TextEncoder : public PushCompressStream {
public:
    explicit TextEncoder(ZU_ENCODE_TYPE type) : type_(type) {}
    // Closing has to happen here: in the destructor of the base class the overrides below could no
    // longer be reached.
    ~TextEncoder() override { closeQuietly(); }

protected:
    void algorithmStart() override
    {
        encoder_ = EncodeStream::create(stream_, type_, ZU_EOL_LF, bufferSize);
        PushCompressStream::algorithmStart();
    }
    void algorithmEnd() override
    {
        encoder_ = nullptr;
        PushCompressStream::algorithmEnd();
    }
    void compressData(std::span<unsigned char const> data) override { encoder_->write(data.data(), data.size()); }
    void finishData() override { encoder_->close(); }

private:
    ZU_ENCODE_TYPE const type_;
    ZuPtr<EncodeStream> encoder_;
};

} // namespace

void* UUEncodeArchive::getInterface(unsigned int id)
{
    void* const part = partOf<UUEncodeArchive>(this, id);
    return part ? part : CreateArchive::getInterface(id);
}

ZU_ARCHIVE_TYPE UUEncodeArchive::getArchiveType()
{
    return type_ == ZU_ENCODE_XX ? ZU_ARCHIVE_XX : ZU_ARCHIVE_UU;
}

ZuPtr<BaseArchiveItem> UUEncodeArchive::newItem()
{
    return UUArchiveItem::create();
}

// Text has no compression level, so the one that was asked for is dropped.
ZuPtr<ZuCompressStream> UUEncodeArchive::newEncoder(unsigned short)
{
    ZuPtr<TextEncoder> const encoder = makeObject<TextEncoder>(type_);
    encoder->reset(stream_, CompressStream::noLevel, 0);
    return encoder;
}

ZuPtr<ExtractArchive> UUEncodeArchive::newReader()
{
    return UUDecodeArchive::create(type_);
}

void UUEncodeArchive::writeText(std::string_view text)
{
    if (stream_->write(text.data(), text.size()) != text.size())
        throw ZuException(ZuStatus::shortWrite);
}

void UUEncodeArchive::writeHead(BaseArchiveItem& item)
{
    constexpr unsigned int permissions = 07777, usual = 0766;

    std::string const name = nativeFromWide(ZuString(item.getName()).view());
    // The upper half holds the Unix mode: 0100644 there leaves 644 and gives "begin 644 name". A
    // mode of 0 becomes 766.
    unsigned int const mode = item.getAttributes() >> 16 & permissions;
    std::string line = type_ == ZU_ENCODE_UU_BASE64 ? "begin-base64 " : "begin ";
    char digits[8];
    // Four octal digits, a space and the null need 6 of the 8 places.
    std::snprintf(digits, sizeof digits, "%o ", mode ? mode : usual);
    line.append(digits).append(name);
    // What stands behind a line end in a name would be read as data.
    if (line.size() > longestBeginLine || name.find_first_of("\r\n") != name.npos)
        throw ZuException(ZuStatus::invalidArgument);
    // Written only after the checks, so a refused name puts nothing into the stream.
    writeText(line + '\n');
}

void UUEncodeArchive::writeTail(BaseArchiveItem& item)
{
    writeText(type_ == ZU_ENCODE_UU_BASE64 ? "====\r\n" : "end\r\n");
    // Taken after the end line, so that it counts too.
    item.setCompressSize(stream_->tell());
}
