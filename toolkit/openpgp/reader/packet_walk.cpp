// The walk reads one packet after the other. Where one holds others, the stream inside it becomes the current one, and
// the one outside waits on a stack. When the inner stream ends, the walk reads what is left of the packet, so that the
// next header is found, and goes on outside. At the literal data it may stop: what comes behind them, such as
// signatures, is read by a further call, which finds the stack in the archive context.

#include "openpgp/reader/packet_walk.h"

#include "foundation/streams/buffer_window_stream.h"
#include "foundation/streams/stream_with_hash.h"
#include "foundation/streams/sub_stream.h"
#include "openpgp/packets/packet_header.h"
#include "openpgp/packets/segmented_stream.h"

bool PGPExtractArchive::PacketStart::hasEnd() const
{
    return !definite || length != pgpOpenLength;
}

unsigned int PGPExtractArchive::PacketStart::wholeLength() const
{
    constexpr unsigned int longest = 16 << 20;
    if (!definite || length > longest)
        throw ZuException(ZuStatus::invalidArgument);
    return length;
}

ZuPtr<ZuStream> PGPExtractArchive::parsePGPStream(ZuArchiveContext* context, ZuStream* stream, unsigned int mode)
try {
    if (!stream || !context)
        throw ZuException(ZuStatus::missingObject);
    Walk walk{context, PgpWalkObject::find<ZuStreamStack>(context, this, PgpWalkObject::layers), stream,
              (mode & toLiteralMask) != 0};
    if (walk.layers) {
        leaveLiteral(walk);
    } else {
        walk.armorAllowed = true;
        walk.layers = ZuStreamStack::create();
        context->setArchiveObject(this, PgpWalkObject::layers, walk.layers);
        context->setArchiveObject(this, PgpWalkObject::signatures, ZuBufferStack::create());
    }
    return walkPackets(walk);
} catch (std::bad_alloc const&) {
    forgetWalk(context);
    throw ZuException(ZuStatus::outOfMemory);
} catch (...) {
    // What is left of this message must not be taken for a part of the next.
    forgetWalk(context);
    throw;
}

void PGPExtractArchive::forgetWalk(ZuArchiveContext* context)
{
    if (!context)
        return;
    for (wchar_t const* const name : PgpWalkObject::all)
        context->setArchiveObject(this, name, nullptr);
}

ZuPtr<ZuStream> PGPExtractArchive::walkPackets(Walk& walk)
{
    for (;;) {
        PacketStart const packet = nextPacket(walk);
        if (packet.tag == PgpTag::literal) {
            if (ZuPtr<ZuStream> const data = readLiteral(walk, packet))
                return data;
        } else if (packet.tag != PgpTag::none) {
            readPacket(walk, packet);
        } else if (!walk.layers->empty()) {
            leaveLayer(walk);
        } else {
            endMessage(walk);
            return {};
        }
    }
}

PGPExtractArchive::PacketStart PGPExtractArchive::readHeader(ZuStream* stream, bool armorAllowed, bool isOver)
{
    constexpr std::string_view blanks = " \t\r\n";

    PacketStart packet;
    unsigned char first = 0;
    bool afterBlank = false;
    while (stream->read(&first, 1) != 0) {
        if (blanks.find(static_cast<char>(first)) != blanks.npos) {
            afterBlank = true;
            continue;
        }
        packet.tag = pgpPacketTypeBehind(first, stream, armorAllowed, packet.length, packet.definite);
        if (packet.tag != PgpTag::none && (packet.tag == PgpTag::armor || !afterBlank))
            return packet;
        if (!isOver)
            throw ZuException(ZuStatus::invalidArgument);
        // The armor tells only at its end whether all was well.
        zuStreamCopyTo(stream, nullptr, zuCopyAll);
        return {};
    }
    return packet;
}

PGPExtractArchive::PacketStart PGPExtractArchive::nextPacket(Walk& walk)
{
    PacketStart packet = firstPacket_;
    if (packet.tag != PgpTag::none)
        firstPacket_ = {};
    else
        packet = readHeader(walk.current, walk.armorAllowed, walk.hadLiteral && walk.layers->empty());
    // Keys lie together, and the packet behind them is known once they were read.
    while (PgpTag::isPrimaryKey(packet.tag))
        parseKeyRing(walk, packet, keyRing_);
    return packet;
}

namespace {

bool isWhole(ZuStream& body)
{
    if (auto* const segments = dynamic_cast<SegmentedStream*>(&body))
        return segments->isWhole();
    ZuStat stat(nullptr, 0);
    body.getStat(&stat);
    return body.tell() == stat.getSize();
}

// Reads what is left of a body that ends before what holds it, and throws when some of it is missing.
void finishBody(ZuStream* body)
{
    zuStreamCopyTo(body, nullptr, zuCopyAll);
    if (!isWhole(*body))
        throw ZuException(ZuStatus::missingData);
}

} // namespace

void PGPExtractArchive::readPacket(Walk& walk, PacketStart const& packet)
{
    ZuArchiveContext* const context = walk.context;
    switch (packet.tag) {
    case PgpTag::publicKeySessionKey:
        unwrapKey(context, walk.current, packet.wholeLength());
        break;
    case PgpTag::passphraseSessionKey:
        unwrapSymKey(context, walk.current, packet.wholeLength());
        break;
    case PgpTag::signature:
        readSignature(context, walk.current, walk.keep(packet));
        break;
    case PgpTag::onePassSignature:
        // A signature that follows before the data has to wait for them: of no data at all it might be good.
        context->setArchiveObject(this, PgpWalkObject::signatures, ZuBufferStack::create());
        readSignature1(context, walk.current, packet.wholeLength());
        break;
    case PgpTag::compressed: {
        ZuPtr<ZuStream> const body = getBody(walk.current, packet.length, packet.definite);
        walk.enter(packet.hasEnd() ? +body : nullptr, getCompressed(context, body, walk.current));
        break;
    }
    case PgpTag::encrypted: {
        ZuPtr<ZuStream> const body = getBody(walk.current, packet.length, packet.definite);
        unsigned int blockSize = 0;
        walk.enter(packet.hasEnd() ? +body : nullptr, getEncrypted(context, body, blockSize, true));
        break;
    }
    case PgpTag::protectedData:
        enterProtectedData(walk, packet);
        break;
    case PgpTag::integrityCode:
        checkIntegrity(walk);
        break;
    case PgpTag::newerEncrypted:
        throw ZuException(ZuStatus::unknownAlgorithm);
    case PgpTag::armor:
        walk.current = armorStream_ ? std::exchange(armorStream_, {}) : decodeStream(walk.current, true);
        walk.armorAllowed = false;
        break;
    default:
        skipPacket(walk.current, packet);
    }
}

ZuPtr<ZuStream> PGPExtractArchive::getBody(ZuStream* stream, unsigned long long length, bool definite)
{
    if (!definite)
        return SegmentedStream::create(stream, length, false);
    return SubStream::create(stream, length == pgpOpenLength ? SubStream::noLimit : length);
}

void PGPExtractArchive::skipPacket(ZuStream* stream, PacketStart const& packet)
{
    ZuPtr<ZuStream> const body = getBody(stream, packet.length, packet.definite);
    if (packet.hasEnd())
        finishBody(body);
    else
        zuStreamCopyTo(body, nullptr, zuCopyAll);
}

void PGPExtractArchive::leaveLayer(Walk& walk)
{
    // A codec may end before its packet does, and the next one begins behind that.
    if (ZuPtr<ZuStream> const body = walk.pop())
        finishBody(body);
    walk.current = walk.pop();
}

void PGPExtractArchive::leaveLiteral(Walk& walk)
{
    // The signatures cover what the reader has left, too.
    zuStreamCopyTo(walk.pop(), nullptr, zuCopyAll);
    verifySignatures(walk.context);
    leaveLayer(walk);
    walk.hadLiteral = true;
}

void PGPExtractArchive::endMessage(Walk const& walk)
{
    bool const isUnchecked = PgpWalkObject::find<StreamWithHash>(walk.context, this, PgpWalkObject::protectedData);
    reportMissingSignatures(walk.context, walk.hadLiteral);
    forgetWalk(walk.context);
    if (isUnchecked)
        throw ZuException(PgpStatus::notDecrypted);
}

void PGPExtractArchive::enterProtectedData(Walk& walk, PacketStart const& packet)
{
    constexpr unsigned char knownVersion = 1;
    constexpr unsigned int windowSize = 65536;

    ZuPtr<ZuStream> const body = getBody(walk.current, packet.length, packet.definite);
    unsigned char version = 0;
    if (body->read(&version, 1) != 0 && version != knownVersion)
        throw ZuException(ZuStatus::unknownAlgorithm);
    unsigned int blockSize = 0;
    ZuPtr<ZuStream> const plain = getEncrypted(walk.context, body, blockSize, false);
    ZuPtr<StreamWithHash> const hashed = StreamWithHash::create(plain, plain, ZU_HASH_SHA1, session_, false);
    // Protected data that still wait for their code would never be checked.
    if (walk.context->setArchiveObject(this, PgpWalkObject::protectedData, hashed))
        throw ZuException(PgpStatus::notDecrypted);
    // A decoder must be able to give back the integrity code, which follows right behind its data.
    ZuPtr<ZuStream> const window = BufferWindowStream::create(hashed, windowSize);
    readPrefix(window, blockSize);
    walk.enter(packet.hasEnd() ? +body : nullptr, window);
}

void PGPExtractArchive::checkIntegrity(Walk& walk)
{
    constexpr unsigned int codeSize = 20;

    ZuPtr<ZuObject> const kept = walk.context->setArchiveObject(this, PgpWalkObject::protectedData, nullptr);
    auto* const hashed = dynamic_cast<StreamWithHash*>(+kept);
    // Nothing may follow the code: it wouldn't be covered.
    char code[codeSize + 1];
    if (readFully(walk.current, code, sizeof code) != codeSize || !hashed || !hashed->checkHash())
        throw ZuException(PgpStatus::notDecrypted);
}
