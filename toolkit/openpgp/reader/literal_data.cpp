/*
 * Reads the literal packet: its header describes the item, and its body becomes a stream that also
 * feeds the hashes of the expected signatures. If the name is that of a TAR archive, a reader for
 * it is opened on this stream, and its tree stands in for the single file. The stream then goes to
 * the caller, or is read to its end here so that the walk can go on.
 */
#include "openpgp/reader/packet_walk.h"

#include "archive/factory/format_table.h"
#include "foundation/text_streams/eol_translation_stream.h"
#include "foundation/values/byte_order.h"
#include "openpgp/packets/packet_header.h"

#include <Brimcore/archive/archive_detection.h>
#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/hash_stream.h>
#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>

// Returns the data if the caller is to read them, and null if they were read here.
ZuPtr<ZuStream> PGPExtractArchive::readLiteral(Walk& walk, PacketStart const& packet)
{
    // With a second one, the signatures of one text would stand over both.
    if (std::exchange(walk.hadLiteral, true))
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int dataLength = 0;
    ZuPtr<PGPArchiveItem> const item = loadPGPItem(walk.current, packet.length, packet.definite, dataLength);
    if (!item_)
        item_ = item;
    ZuPtr<ZuStream> const body = getBody(walk.current, dataLength, packet.definite);
    ZuPtr<ZuStream> const data = hashData(walk.context, body);
    bool const isSequential = archiveFlags_ & ZuArchiveFlag::sequential;
    // Opening a TAR archive that isn't sequential reads its directory from these data. On the way
    // to the literal data of such a message that must not happen, for the caller wants them from
    // their beginning.
    if (!walk.toLiteral || isSequential)
        openTar(walk.context, data);
    walk.enter(packet.hasEnd() ? +body : nullptr, data);
    walk.layers->push(data);
    if (walk.toLiteral || isSequential)
        return data;
    // The TAR reader may have stopped early. The hashes need the rest too, before the walk leaves
    // the literal data.
    zuStreamCopyTo(data, nullptr, zuCopyAll);
    // The size is taken from the body, since translated line ends can change the length of what
    // comes out of data.
    item_->setSize(body->tell());
    leaveLiteral(walk);
    return {};
}

// Leaves the stream at the first byte of the data. With a length of 20 and a name of 8 bytes, 2
// bytes go for format and name length, 8 for the name and 4 for the date, so dataLength is 6. The
// header is read even for a listed item, because the data stand behind it.
ZuPtr<PGPArchiveItem> PGPExtractArchive::loadPGPItem(ZuStream* stream, unsigned int length, bool definite,
                                                     unsigned int& dataLength)
{
    // That is the format, the length of the name, and the date.
    constexpr unsigned int fixedSize = 6;

    if (!stream)
        throw ZuException(ZuStatus::missingObject);
    unsigned char start[2];
    if (length < fixedSize)
        throw ZuException(ZuStatus::invalidArgument);
    if (readFully(stream, start, sizeof start) < sizeof start)
        throw ZuException(ZuStatus::notImplemented);
    unsigned int const nameLength = start[1];
    if (nameLength + fixedSize > length)
        throw ZuException(ZuStatus::invalidArgument);
    // The length of the name is a single byte, so 255 is its maximum; the date takes the other 4.
    unsigned char rest[255 + 4];
    if (readFully(stream, rest, nameLength + 4) < nameLength + 4)
        throw ZuException(ZuStatus::notImplemented);
    dataLength = length == pgpOpenLength ? length : length - nameLength - fixedSize;

    ZuPtr<PGPArchiveItem> const item = item_ ? item_ : PGPArchiveItem::create();
    // The item stands in the tree under its name, and whoever extracts it has chosen it by that.
    if (isListed())
        return item;
    if (start[0] != 'b')
        item->setFlags(PGPArchiveItem::text, 0);
    // Text from a pipe has no name.
    std::wstring const path = wideFromNative({reinterpret_cast<char*>(rest), nameLength});
    if (!ArchiveFolder::namesNothing(path.c_str())) {
        ZuString name;
        zuFileNameTrimPath(name, ZU_PATH_NAME_ONLY, nullptr, path.c_str());
        item->setName(name);
    }
    if (auto const seconds = loadBigEndian<std::uint32_t>(rest + nameLength))
        item->setDate(ZuDate(seconds), ZU_DATE_MODIFY);
    // Otherwise the size isn't known yet, and readLiteral sets it when it has read the data to
    // their end.
    if (definite && length != pgpOpenLength)
        item->setSize(dataLength);
    return item;
}

// Wraps the body in layers, and each byte read from the outermost passes through all of them.
// Without expected signatures the body comes back as it is.
ZuPtr<ZuStream> PGPExtractArchive::hashData(ZuArchiveContext* context, ZuStream* body)
{
    ZuPtr<ZuStream> data = body;
    auto const expected = PgpWalkObject::find<ExpectedSignatures>(context, this, PgpWalkObject::expectedSignatures);
    if (!expected)
        return data;
    // A stream takes only one hash of each kind.
    auto const sendThrough = [&](ZuHash* hash) {
        if (!hash)
            return;
        ZuPtr<ZuHashStream> const hashing = zuCreateHashStream(session_, data, ZU_HASH_NONE);
        hashing->addHash(hash);
        data = hashing;
    };
    // These hashes sit below the translation and see the bytes as they are stored. Those added
    // after it see the translated line ends, as does whoever reads the data.
    for (ExpectedSignature const& signature : *expected)
        sendThrough(signature.stored);
    if (std::ranges::any_of(*expected, &ExpectedSignature::isOfText))
        data = EOLTranslationStream::create(data, ZU_EOL_CRLF, 0);
    for (ExpectedSignature const& signature : *expected)
        sendThrough(signature.delivered);
    return data;
}

void PGPExtractArchive::attachToTar(ExtractArchive& reader, ZuStream* data) const
{
    reader.initializeStream(data);
    unsigned int flags = reader.getArchiveFlags();
    // The message can begin anew, though this stream can't.
    if (!(archiveFlags_ & ZuArchiveFlag::sequential))
        flags &= ~ZuArchiveFlag::sequential;
    reader.setArchiveFlags(flags | ZuArchiveFlag::solid);
}

// May return null if there is no reader for TAR; the message then stays a single file.
ZuPtr<ExtractArchive> PGPExtractArchive::newTarReader()
{
    auto* const create = formatOf(ZU_ARCHIVE_TAR).createReader;
    ZuPtr<ExtractArchive> const reader = create ? create(ZU_ARCHIVE_TAR) : nullptr;
    if (auto* const copying = dynamic_cast<KeepsCopies*>(+reader))
        copying->forbidCopies();
    return reader;
}

// The name decides first: a message backup.tar.gpg gives the item backup.tar, unless the literal
// data bring a name of their own.
void PGPExtractArchive::openTar(ZuArchiveContext* context, ZuStream* data)
{
    if (tarReader_ || zuDetectArchiveFileExt(item_->getName()) != ZU_ARCHIVE_TAR)
        return;
    ZuPtr<ExtractArchive> const reader = newTarReader();
    if (!reader)
        return;
    reader->initialize(session_, archiveOptions_, nullptr, nullptr, nullptr);
    attachToTar(*reader, data);
    // Data that come only once can't be listed beforehand, so there the name alone has to do.
    if (!(archiveFlags_ & ZuArchiveFlag::sequential)) {
        reader->loadDirectory(context);
        // A file that only has such a name is one like any other.
        if (reader->itemCount(ZuItemFlag::any, true) == 0)
            return;
        loadStatus_ = reader->getLoadStatus();
    }
    auto* const tree = interfaceOf<ArchiveRootFolder>(+reader);
    // A comment of the message takes precedence over that of the archive; an empty one leaves it
    // in place.
    if (!rootFolder_->getComment().empty())
        tree->setComment(rootFolder_->getComment());
    rootFolder_->getHeaders() = tree->getHeaders();
    // This comes last, so that a failure or an early return above leaves the message as one file.
    tarReader_ = reader;
}
