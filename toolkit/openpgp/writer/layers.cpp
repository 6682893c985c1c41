/*
 * Builds the message as a stack of streams, each writing into the one outside it. From the outside
 * in stand the buffer, the armor, the encryption with its hash, the compression, the literal
 * packet, the hash to sign and a counter. Headers and codes go through writeInside to whatever
 * layer is innermost at that moment, so the order of calls makes the format. finishMessage closes
 * the layers from the inside out, and dropLayers gives them up unclosed.
 */
#include "crypto/provider/crypto_key.h"
#include "foundation/streams/counting_stream.h"
#include "foundation/text_streams/encode_stream.h"
#include "openpgp/packets/packet_header.h"
#include "openpgp/packets/segmented_stream.h"
#include "openpgp/writer/message_writer.h"

#include <Brimcore/codecs/compress_stream.h>
#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>

void PGPCreateArchive::initPGP(ZuArchiveContext* context, ZU_CONTENT_TYPE contentType)
{
    constexpr unsigned int bufferSize = 0x10000;

    buffer_ = BufferedStream::create(stream_, bufferSize);
    enterLayer(buffer_);
    // The comment goes into the armor header, so setting one turns the armor on even without the
    // option.
    isArmored_ = (archiveOptions_->getFlags() & ZuArchiveOption::armor) || !rootFolder_->getComment().empty();
    if (isArmored_) {
        writeArmorHeader();
        enterLayer(EncodeStream::create(buffer_, ZU_ENCODE_RADIX64, ZU_EOL_LF, 0));
    }
    if (ZuPtr<CryptoKey> const sessionKey = setupEncryption(context))
        encryptedStreamBegin(context, sessionKey);
    makeCompressedStream();
    signedStreamBegin(context);
    makeLiteralStream(contentType);
    // The literal header is written by now, so the hash covers the data but not their format, name
    // and date.
    if (signature_) {
        ZuPtr<HashStream> const hashing = HashStream::create(session_, &innermost(), ZU_HASH_NONE);
        hashing->addHash(signature_->hash);
        enterLayer(hashing);
    }
    enterLayer(makeObject<CountingStream>(&innermost()));
}

void PGPCreateArchive::makeCompressedStream()
{
    constexpr unsigned char deflated = 1;
    constexpr unsigned short bestLevel = 9;
    constexpr unsigned int bufferSize = 32768;

    enterPacket(PgpTag::compressed);
    writeInside({&deflated, 1});
    compressed_ = zuCreateCompressStreamEx(session_, &innermost(), true, ZU_METHOD_DEFLATE, bestLevel, 0, bufferSize);
    enterLayer(compressed_);
}

void PGPCreateArchive::makeLiteralStream(ZU_CONTENT_TYPE contentType)
{
    constexpr std::size_t longestName = 255;

    std::string const name = literalName();
    if (name.size() > longestName)
        throw ZuException(ZuStatus::invalidArgument);
    auto const date = static_cast<unsigned int>(ZuDate::currentTime().getStdTime64());
    std::vector<unsigned char> header = {static_cast<unsigned char>(contentType == ZU_CONTENT_TEXT ? 't' : 'b'),
                                         static_cast<unsigned char>(name.size())};
    header.insert(header.end(), name.begin(), name.end());
    for (int shift = 24; shift >= 0; shift -= 8)
        header.push_back(static_cast<unsigned char>(date >> shift));
    enterPacket(PgpTag::literal);
    writeInside(header);
}

// A message without a file's name holds whatever its own name says.
std::string PGPCreateArchive::literalName()
{
    // With the four of ".tar" this makes 255, the most that the length byte can tell, while each
    // character takes one byte. An archive "backup.pgp" gives "backup.tar".
    constexpr unsigned int longestBeforeExtension = 251;

    ZuString name = item_->getName();
    if (name.empty()) {
        ZuStat archive(nullptr, 0);
        getStat(&archive);
        name = archive.getName().empty() ? L"archive" : zuFileNameFindName(archive.getName());
        if (int const dot = ZuString::lastIndexOf(name, L'.'); dot >= 0)
            name.truncate(dot);
        name.truncate(std::min(name.length(), longestBeforeExtension));
        name.append(L".tar");
    }
    return nativeFromWide(name.view());
}

void PGPCreateArchive::writeInside(std::span<unsigned char const> bytes)
{
    innermost().write(bytes.data(), static_cast<unsigned int>(bytes.size()));
}

void PGPCreateArchive::enterPacket(unsigned int tag)
{
    constexpr unsigned int segmentSize = 4096;

    auto const newFormat = static_cast<unsigned char>(0xC0 | tag);
    writeInside({&newFormat, 1});
    // The tag went to the layer outside. The body goes out in segments, as its length isn't known
    // yet.
    enterLayer(SegmentedStream::create(&innermost(), segmentSize, true));
}

// The given layer stays open and becomes the innermost, ready for more. With null all are closed.
void PGPCreateArchive::closeLayersIn(ZuStream* layer)
{
    while (!layers_.empty() && layers_.back() != layer) {
        innermost().close();
        layers_.pop_back();
    }
}

void PGPCreateArchive::finishMessage(ZuArchiveContext* context)
{
    if (layers_.empty())
        return;
    // The signature stands behind the literal packet, but still inside the compressed one.
    closeLayersIn(compressed_);
    try {
        signedStreamEnd();
    } catch (ZuException const& failure) {
        // A short write is a failure of the output, so it isn't reported as one of signing. Either
        // way save gives the message up.
        if (failure.getStatus() != ZuStatus::shortWrite)
            reportNotSigned(context, failure.getStatus());
        throw;
    }
    if (integrity_) {
        closeLayersIn(integrity_);
        encryptedStreamEnd();
    }
    // The last armor line is plain text, so the encoder must be closed before it and the buffer
    // still open.
    closeLayersIn(buffer_);
    if (isArmored_)
        writeArmorEnd();
    closeLayersIn(nullptr);
}

void PGPCreateArchive::dropLayers()
{
    if (buffer_)
        buffer_->letGo();
    while (!layers_.empty())
        layers_.pop_back();
    buffer_ = nullptr;
    integrity_ = nullptr;
    compressed_ = nullptr;
    signature_.reset();
}
